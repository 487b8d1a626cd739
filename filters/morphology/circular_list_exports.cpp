/*
 * Fills and drains a CircularList in twelve rounds beside a std::deque that gets the same pushes
 * and pops, and throws kInternalError at the first difference.
 */
#include <deque>

#include "filters/morphology/circular_list.h"
#include "frame/calls/export.h"
#include "private/filters.h"

namespace {

constexpr size_t kCapacity = 1000;

// Takes the list through both ends and both limits, beside a queue of the standard library.
void CircularListUnitTest() {
  CircularList<int> list(kCapacity);
  std::deque<int> mirror;
  int value = 0;
  for (int round = 0; round < 12; ++round) {
    // Bits 0 and 1 of the round choose the ends. Rounds 0, 3, 6 and 9, which empty the list, have
    // all four pairings.
    const bool pushesFront = round & 1, popsFront = round & 2;
    const auto push = [&] { pushesFront ? list.PushFront(++value) : list.PushBack(++value); };
    const auto pop = [&] { return popsFront ? list.PopFront() : list.PopBack(); };
    while (list.size() < kCapacity) {
      push();
      pushesFront ? mirror.push_front(value) : mirror.push_back(value);
    }
    // The refused push still raises value. List and mirror stay alike, as the next push gives both
    // the next number.
    ThrowUnless(StatusOf(push) == kCapacityExceeded, kInternalError);
    while (list.size() > (round % 3 ? kCapacity / 2 : 0)) {
      ThrowUnless(pop() == (popsFront ? mirror.front() : mirror.back()), kInternalError);
      popsFront ? mirror.pop_front() : mirror.pop_back();
    }
    if (mirror.empty()) ThrowUnless(StatusOf([&] { pop(); }) == kCapacityExceeded, kInternalError);
  }
}

}  // namespace

extern "C" void Priv_GW_CircularListUnitTest(GW_Error_struct* error) {
  GWCall(40181, error, {}, [] { CircularListUnitTest(); });
}
