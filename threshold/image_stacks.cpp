/*
 * Combines a stack of integer images pixel by pixel into their mean or median. CombineImageStack
 * checks the stack and readies the destination before CombineRows, chosen by pixel type, shares
 * the rows among threads.
 */
#include "threshold/image_stacks.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/kernels/stack.h"
#include "platform/services/images/pixel_types.h"

namespace {

template <class P>
void CombineRows(StackStatistic statistic, ImageList stack, image_matrix<P> out) {
  using T = ValueOf<P>;
  const auto combine = statistic == StackStatistic::kAverage ? StackMean<T> : StackMedian<T>;
  std::vector<Plane<const T>> planes;
  for (const GRImage_struct* image : stack) planes.push_back(PixelsOf<P>(image));
  // The cost of a row counts the bytes of all images: 41 U16 images 100 pixels wide make 8200. The
  // planes stay whole while `out` is cut to a band, hence `top`.
  ParallelRows(out.height, sizeof(T) * out.width * stack.size(),
               [&](int begin, int end) { combine(planes, out.rows(begin, end), /*top=*/begin); });
}

}  // namespace

Status CheckStackSize(StackStatistic statistic, int64_t count) {
  if (statistic == StackStatistic::kAverage) return count < 2 ? kTooFewImagesForAverage : kSuccess;
  return count < 3 ? kTooFewImagesForMedian : kSuccess;
}

Status CombineImageStack(StackStatistic statistic, ImageList stack, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowIfError(CheckStackSize(statistic, std::ssize(stack)));
    // With each type compared to the destination's, one integer check below covers the stack too.
    for (const GRImage_struct* image : stack) {
      ThrowUnless(image->type == destination->type, kTypesDiffer);
      ThrowUnless(SameSize(image, stack[0]), kSizesDiffer);
    }
    ThrowUnless(IsInteger(destination->type), kTypesDiffer);
    PrepareDestination(stack[0], destination);
    ForIntegerType(destination->type, [&]<class P>(P) {
      CombineRows<P>(statistic, stack, WritablePixelsOf<P>(destination));
    });
  });
}
