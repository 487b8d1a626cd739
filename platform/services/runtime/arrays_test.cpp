// What the typed arrays do not reach; frame/objects/typed_array_test.cpp covers the rest.
#include "platform/services/runtime/arrays.h"

#include <gtest/gtest.h>

#include "platform/host/handles.h"
#include "platform/services/runtime/threads.h"

namespace {

TEST(Arrays, ARefusedResizeChangesNothing) {
  Array2D table;
  ASSERT_EQ(ResizeArray2D(&table, 8, 2, 3), kSuccess);
  EXPECT_EQ(ResizeArray2D(&table, 8, 1u << 31, 1u << 31), kOutOfMemory);
  EXPECT_EQ(ResizeArray2D(&table, 8, 1u << 24, 1u << 24), kOutOfMemory);
  EXPECT_EQ(ResizeArray2D(&table, 8, kHostView, 0), kCountTooLarge);
  EXPECT_EQ(table.rows, 2u);
  EXPECT_EQ(table.columns, 3u);
  EXPECT_EQ(DisposeArray2DBytes(&table), kSuccess);
}

TEST(Arrays, AFailedBindingReadsAsEmpty) {
  Array1D array{.storage = this, .count = 7};
  EXPECT_EQ(QBX_PtrToArray1D_v2(&array, nullptr, 3, /*own=*/false), kNullPointer);
  EXPECT_EQ(array.count, 0u);
  EXPECT_EQ(array.storage, nullptr);
}

TEST(Arrays, AnArrayMadeForTheHostIsDetachedAsAHandle) {
  Array1D array;
  SetThreadCore(ThreadTag::kHost);
  ASSERT_EQ(InitArray1D(&array), kSuccess);
  SetThreadCore(ThreadTag::kC);
  ASSERT_EQ(ResizeArray1D_v2(&array, sizeof(double), 16, 2), kSuccess);
  static_cast<double*>(array.storage)[1] = 2.5;
  void* handle;
  uint32_t count;
  ASSERT_EQ(Detach1D(&array, &handle, &count), kSuccess);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(HostElements<double>(GWHandle(handle)).back(), 2.5);
  EXPECT_EQ(array.count, 0u);
  DisposeHandle(GWHandle(handle));
}

TEST(Arrays, AHostStringIsCreatedAndThenKeepsItsHandle) {
  GWHandle text = nullptr;
  ASSERT_EQ(GW_SetString_v2("ab", 2, &text), kSuccess);
  const GWHandle first = text;
  for (const std::string_view content : {"a much longer text than the first one", "x", ""}) {
    ASSERT_EQ(GW_SetString_v2(content.data(), content.size(), &text), kSuccess);
    EXPECT_EQ(HostString(first), content);
  }
  DisposeHandle(text);
}

}  // namespace
