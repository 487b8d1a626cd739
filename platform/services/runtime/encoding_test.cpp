#include "platform/services/runtime/encoding.h"

#include <gtest/gtest.h>

#include <numeric>

#include "platform/services/runtime/threads.h"

namespace {

using enum StringEncoding;

TEST(StringEncoding, EveryByteSurvivesTheWayThereAndBack) {
  EXPECT_EQ(ConvertEncoding("a\xE9\x80\x9F", kSingleByte, kUtf8), "a\u00E9\u20AC\u0178");
  std::string all(256, 0);
  std::iota(all.begin(), all.end(), 0);
  EXPECT_EQ(ConvertEncoding(ConvertEncoding(all, kSingleByte, kUtf8), kUtf8, kSingleByte), all);
}

TEST(StringEncoding, WhatCannotBeConvertedLeavesTheArrayAsItWas) {
  Array1D out;
  ASSERT_EQ(StringEncodingConvert("\xE9", 2, &out, kSingleByte, kUtf8), kSuccess);
  for (std::string_view bad : {"\xC3", "\xA9", "\xC3z", "\xC1\x81", "\u0416", "\U0001F600"}) {
    EXPECT_EQ(StringEncodingConvert(bad.data(), bad.size(), &out, kUtf8, kSingleByte),
              kInternalError);
  }
  EXPECT_EQ(out.count, 3u);
  EXPECT_STREQ(static_cast<char*>(out.storage), "\u00E9");
  EXPECT_EQ(DisposeArray1DBytes(&out), kSuccess);
}

TEST(StringEncoding, ACallFromCRestoresTheDefault) {
  SetEncoding(kUtf8);
  SetThreadCore(ThreadTag::kHost);
  EXPECT_EQ(GetEncoding(), kUtf8);
  SetThreadCore(ThreadTag::kC);
  EXPECT_EQ(GetEncoding(), kSingleByte);
}

}  // namespace
