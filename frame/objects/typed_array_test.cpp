/*
 * Checks lists and tables on storage of three kinds: their own, a host handle's and a C caller's
 * buffer. A binding to host data lives in an inner block or a temporary, and the data is read back
 * once it is gone. Edits must show up there, while copies and moves must leave the binding in
 * place.
 */
#include "frame/objects/typed_array.h"

#include <gmock/gmock.h>

#include "frame/objects/host_array.h"
#include "frame/objects/owned_array.h"
#include "testing/checks.h"

namespace {

using testing::ElementsAre;

template <class T>
std::vector<T> Listed(const TypedArray1D<T>& array) {
  return {array.begin(), array.end()};
}

TEST(TypedArray, NewElementsAreZeroAndAFailureLeavesItEmpty) {
  TypedArray1D<int> array(std::vector{1, 2, 3, 4});
  array.Resize(2);
  array.Resize(4);
  EXPECT_THAT(Listed(array), ElementsAre(1, 2, 0, 0));
  // UINT32_MAX passes CheckedCount and is refused by the resize of the storage; 2^32 is stopped by
  // CheckedCount itself. Append puts an element in first, so that the emptiness is due to the
  // failure.
  for (const size_t count : {size_t{UINT32_MAX}, size_t{1} << 32}) {
    array.Append(1);
    EXPECT_EQ(StatusOf([&] { array.Resize(count); }), kCountTooLarge);
    EXPECT_TRUE(array.empty());
  }
}

TEST(TypedArray, AppendingSeldomMovesTheStorage) {
  TypedArray1D<int> array;
  int growths = 0;
  for (int i = 0; i < 100'000; ++i) {
    const uint64_t capacity = array.get()->capacity;
    array.Append(i);
    growths += array.get()->capacity != capacity;
  }
  EXPECT_LT(growths, 40);
  EXPECT_EQ(array[77'777], 77'777);
}

TEST(TypedArray, NestedArraysAreCopiedDeeply) {
  TypedArray1D<TypedArray1D<char>> names;
  for (const char* name : {"first", "", "third"}) {
    names.Append(TypedArray1D<char>::FromCString(name));
  }
  auto copy = names;
  // Copying assigns each inner list in turn, so neither this write nor the destruction of the last
  // two names may reach the copy.
  names[0][0] = 'F';
  names.Resize(1);
  copy.Resize(4);
  EXPECT_THAT(Listed(copy[0]), ElementsAre('f', 'i', 'r', 's', 't'));
  EXPECT_EQ(copy[2].size(), 5u);
  EXPECT_TRUE(copy[3].empty());
}

TEST(TypedArray, ACallerGetsABlockOfItsOwnAndNeverNull) {
  TypedArray1D<double> array(std::vector{1.5, 2.5});
  const double* storage = array.data();
  int32_t count;
  // The array's own storage is handed over and freed with the temporary, so only addresses are
  // compared. The array is then empty, yet still yields a block.
  EXPECT_EQ(array.DetachToCaller(&count).get(), storage);
  EXPECT_EQ(count, 2);
  EXPECT_NE(array.DetachToCaller(&count), nullptr);
  EXPECT_EQ(count, 0);
  double buffer[] = {7};
  EXPECT_EQ(*CZRCArray<double>(buffer, 1)->DetachToCaller(), 7);
}

TEST(TypedArray, ATableKeepsItsCellsInLinearOrder) {
  HostArray2D<float> host(2, 3, {1, 2, 3, 4, 5, 6});
  {
    CZRGWArray2D<float> table(host);
    // A bound table is copied even when moved from. The 2 by 3 cells become 4 by 2: 1 to 6 in
    // order, then two zeros.
    TypedArray2D<float> copy = std::move(*table);
    copy.Resize(4, 2);
    *table = copy;
  }
  EXPECT_EQ(host.rows(), 4u);
  EXPECT_THAT(host.cells(), ElementsAre(1, 2, 3, 4, 5, 6, 0, 0));
}

template <class T>
void ExpectHostArrayIsEditedInPlace() {
  HostArray<T> host{1, 2};
  {
    CZRGWArray<T> list(host);
    list->Append((*list)[1] + 1);
    list->Resize(4);
    TypedArray1D<T> other;
    // A swap is a move construction and two assignments, which all copy here, so the list stays
    // bound. The second swap brings 1, 2, 3, 0 back.
    std::swap(*list, other);
    std::swap(*list, other);
  }
  EXPECT_THAT(host.elements(), ElementsAre(1, 2, 3, 0));
}

TEST(HostArrays, AreEditedInPlaceAtEveryAlignment) {
  ExpectHostArrayIsEditedInPlace<uint8_t>();
  ExpectHostArrayIsEditedInPlace<float>();
  ExpectHostArrayIsEditedInPlace<double>();
}

TEST(HostArrays, ANullHandleIsEmptyAndIsReplacedOnlyInASlot) {
  GWHandle slot = nullptr;
  CZRGWArray<TypedArray1D<char>>(GWHandle{})->Append(TypedArray1D<char>::FromCString("dropped"));
  EXPECT_TRUE(CZRGWArray<double>(&slot)->empty());
  EXPECT_EQ(slot, nullptr);
  CZRGWArray<double>(&slot)->Append(0.5);
  EXPECT_EQ(HostElements<double>(slot).back(), 0.5);
  DisposeHandle(slot);
}

// Matches HostCurve field for field: a typed array is one pointer and stands where the handle is.
struct Curve {
  int32_t id;
  TypedArray1D<double> points;
  auto Arrays() { return std::tie(points); }
};
struct HostCurve {
  int32_t id;
  GWHandle points;
};

TEST(HostArrays, NestedListsAreHandlesAgainAfterAFailure) {
  HostArray<HostCurve> host{{1, nullptr}, {2, nullptr}};
  const Status status = StatusOf([&] {
    CZRGWArray<Curve> curves(host);
    for (Curve& curve : *curves) curve.points.Append(curve.id);
  });
  EXPECT_EQ(status, kSuccess);
  const auto replaceLast = [&] {
    CZRGWArray<Curve> curves(host);
    curves->Resize(1);
    // The new curve needs a handle of its own, or 4.5 would also appear in the first and one
    // handle would be disposed of twice.
    curves->Append({3, (*curves)[0].points});
    (*curves)[1].points.Append(4.5);
    throw kNoPixels;
  };
  EXPECT_EQ(StatusOf(replaceLast), kNoPixels);
  std::vector<std::vector<double>> points;
  for (const HostCurve& curve : host.elements()) {
    const auto values = HostElements<double>(curve.points);
    points.emplace_back(values.begin(), values.end());
    DisposeHandle(curve.points);
  }
  EXPECT_THAT(points, ElementsAre(ElementsAre(1), ElementsAre(1, 4.5)));
}

TEST(HostArrays, ACallersBufferIsNeverOutgrown) {
  // The fourth element lies beyond the bound three, so an overrun would change its 9.
  int buffer[4] = {9, 9, 9, 9};
  CZRCArray<int> array(buffer, 3);
  array->Reset();
  for (const int value : {1, 2, 3}) array->Append(value);
  EXPECT_EQ(StatusOf([&] { array->Append(4); }), kCapacityExceeded);
  EXPECT_THAT(buffer, ElementsAre(1, 2, 3, 9));
}

TEST(OwnedArray2D, GivesBackTypeAndPixels) {
  const TestImage source = RandomImage<PixelFloat32>(7, 3), result(OVRA_IMAGE_U8, 7, 3);
  OwnedArray2D stored;
  stored.Load(source);
  const OwnedArray2D copy = stored;
  stored.Load(nullptr);
  EXPECT_EQ(std::pair(stored.array.rows, stored.array.columns), std::pair(1u, 0u));
  copy.CopyTo(result);
  EXPECT_TRUE(SamePixels(result, source));
}

}  // namespace
