/*
 * The line, row and column functions are tried on small images whose pixels can be followed by
 * eye. Covered are clipping and direction, lists longer or shorter than their line, and sources
 * that overlap the target. Host calls get an array for each type they know, to show that only the
 * fitting one is used.
 */
#include "frame/calls/results.h"
#include "gw/pixels.h"
#include "ovra/pixels.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

using Bytes = std::vector<uint8_t>;

TEST(PixelLines, ALineIsClippedAndKeepsItsDirection) {
  const TestImage image = Drawn({"1234", "5678", "9123"});
  struct Case {
    Point_struct start, end;
    Bytes expected;
  };
  // The values follow the line from start to end: (3, 2) to (1, 0) meets 3, 7 and 2, and the
  // vertical line runs upwards from the last row. The extreme coordinates must not overflow while
  // clipping. The last line stays above the image and gives an empty list.
  for (const Case& c : {Case{{-10, 1}, {300, 1}, {5, 6, 7, 8}}, Case{{3, 2}, {1, 0}, {3, 7, 2}},
                        Case{{2, INT32_MAX}, {2, INT32_MIN}, {2, 7, 3}}, Case{{1, 1}, {1, 1}, {6}},
                        Case{{-5, -5}, {9, -1}, {}}}) {
    int32_t count = -1;
    const CallerResult<uint8_t> line(
        static_cast<uint8_t*>(ovraGetLine(image, c.start, c.end, &count)));
    ASSERT_TRUE(line);
    EXPECT_EQ(Bytes(line.get(), line.get() + count), c.expected);
  }
}

TEST(PixelLines, WhatIsReadCanBeWrittenInEveryTypeButComplex) {
  ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelHSL32, PixelRGBU64>(
      []<class P>(P) {
        const TestImage source = RandomImage<P>(5, 5), result(P::kType, 5, 5);
        int32_t count;
        const CallerResult<void> line(ovraGetLine(source, {0, 0}, {4, 4}, &count));
        ASSERT_TRUE(ovraSetLine(result, line.get(), count, {0, 0}, {4, 4}));
        // Only the diagonal is written, so the other pixels must still be zero.
        const auto diagonal = [&](int x, int y) {
          return x == y ? source.at<P>(x, y) : ValueOf<P>{};
        };
        EXPECT_TRUE(SamePixels(result, GeneratedImage<P>(5, 5, diagonal)));
      });
  const TestImage complex(OVRA_IMAGE_COMPLEX, 2, 2);
  int32_t count = 1;
  EXPECT_EQ(Outcome(ovraGetLine(complex, {0, 0}, {1, 1}, &count)), kTypeNotSupported);
  // The count was 1 and is cleared although the call fails.
  EXPECT_EQ(count, 0);
  // The type is refused even when there are no values to write.
  EXPECT_EQ(Outcome(ovraSetLine(complex, &count, 0, {0, 0}, {1, 1})), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraGetRowCol(complex, 0, 0)), kTypeNotSupported);
}

TEST(PixelLines, WritingEndsWithTheLineOrTheValues) {
  const TestImage image(OVRA_IMAGE_U8, 4, 3);
  const uint8_t values[] = {1, 2, 3, 4, 5, 6};
  // Two values go leftwards from x = 3, which leaves 1 at x = 3 and 2 at x = 2.
  EXPECT_TRUE(ovraSetLine(image, values, 2, {3, 0}, {0, 0}));
  // Clipping moves the start to x = 0, so the first value goes there and only three of the six are
  // used.
  EXPECT_TRUE(ovraSetLine(image, values, 6, {-9, 1}, {2, 1}));
  // A negative count writes nothing and is no error.
  EXPECT_TRUE(ovraSetLine(image, values, -1, {0, 2}, {3, 2}));
  EXPECT_TRUE(SamePixels(image, Drawn({"..21", "123.", "...."})));
  // The source is the row being written. Its pixels 1, 2, 3, 0 come back reversed; without a copy
  // of the values the row would end as 1, 2, 2, 1.
  EXPECT_TRUE(ovraSetLine(image, &image.at<PixelU8>(0, 1), 4, {3, 1}, {0, 1}));
  EXPECT_TRUE(SamePixels(image, Drawn({"..21", ".321", "...."})));
}

TEST(PixelLines, AnIndexMeansTheNearestRowOrColumn) {
  const auto read = [](const TestImage& image, int index, bool column) {
    const CallerResult<PixelArray_struct> values(ovraGetRowCol(image, index, column));
    const auto* first = static_cast<const uint8_t*>(values->elements);
    return Bytes(first, first + values->count);
  };
  const TestImage image = Drawn({"123", "456"});
  EXPECT_EQ(read(image, -5, false), (Bytes{1, 2, 3}));
  EXPECT_EQ(read(image, 2, false), (Bytes{4, 5, 6}));
  EXPECT_EQ(read(image, 1, true), (Bytes{2, 5}));
  // An image without columns gives an empty list, not a failure.
  EXPECT_EQ(read(TestImage(OVRA_IMAGE_U8, 0, 3), 0, true), Bytes{});

  uint8_t pixels[] = {8, 9};
  const PixelArray_struct two{pixels, 2};
  // Column 99 becomes column 2, which takes 8 above 9.
  EXPECT_TRUE(ovraSetRowCol(image, 99, /*column=*/1, &two));
  const ScopedClasses<TestTemplate> classes;
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  // Two values fit a column but not a row of three. The template must survive, which shows that
  // the refused call did not get as far as the write lock.
  EXPECT_EQ(Outcome(ovraSetRowCol(image, 0, /*column=*/0, &two)), kBadElementCount);
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
  EXPECT_TRUE(SamePixels(image, Drawn({"128", "459"})));
}

TEST(PixelLines, AHostLineOutsideTheImageLeavesTheArrayWhateverTheType) {
  const PixelLine outside{{-9, -9}, {-1, -1}};
  const HostArray<uint8_t> values{7};
  // RGB32 has no array among the three, yet the call succeeds, because a missed line is noticed
  // before an array is chosen.
  for (uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_RGB32}) {
    HostError error;
    GW_GetPixelLine(TestImage(type, 2, 2).ref(), &outside, values, nullptr, nullptr, &error);
    EXPECT_EQ(error.Take(), kSuccess);
    EXPECT_EQ(values.elements(), Bytes{7});
  }
}

// Each array holds its own value, which tells the one that a function has taken.
struct HostLists {
  HostArray<uint8_t> u8{1};
  HostArray<uint16_t> u16{2};
  HostArray<int16_t> i16{3};
  HostArray<float> floats{4};

  // The order must be that of the types in the test below, where `used` serves as an index into
  // both.
  std::vector<uint32_t> Counts() const {
    return {HostCount(u8), HostCount(u16), HostCount(i16), HostCount(floats)};
  }
};

TEST(PixelLines, TheHostArrayOfTheImagesTypeIsUsed) {
  size_t used = 0;
  ForEachType<PixelU8, PixelU16, PixelI16, PixelFloat32>([&]<class P>(P) {
    // The value equals the one in the fitting array of HostLists, from 1 for U8 to 4 for float.
    const ValueOf<P> v = used + 1;
    const TestImage image(P::kType, 3, 2);
    const HostLists in, out;
    const HostArray<int32_t> leftwards{2, 0, 0, 0};
    const PixelLine lowerRow{{1, 1}, {2, 1}};
    HostError error;
    const auto expectRead = [&](uint32_t count) {
      // Every array starts with one element, so only the one that was refilled may differ.
      std::vector<uint32_t> counts(4, 1);
      counts[used] = count;
      EXPECT_EQ(out.Counts(), counts);
    };
    GW_SetPixelLine_v2(image.ref(), leftwards, in.u8, in.u16, in.i16, in.floats, &error);
    GW_SetRowCol_v2(image.ref(), 1, 0, in.u8, in.u16, in.i16, in.floats, &error);
    // Each call has a single value: the line puts it at its start (2, 0), the row at (0, 1).
    EXPECT_TRUE(SamePixels(image, ImageOf<P>({{0, 0, v}, {v, 0, 0}})));
    GW_GetPixelLine_v2(image.ref(), leftwards, out.u8, out.u16, out.i16, out.floats, &error);
    expectRead(3);
    GW_GetRowCol_v2(image.ref(), 0, 1, out.u8, out.u16, out.i16, out.floats, &error);
    expectRead(2);
    EXPECT_EQ(error.Take(), kSuccess);

    const Status ofFirstVersions = P::kType == OVRA_IMAGE_U16 ? kTypeNotSupported : kSuccess;
    GW_SetPixelLine(image.ref(), &lowerRow, in.u8, in.i16, in.floats, &error);
    EXPECT_EQ(error.Take(), ofFirstVersions);
    GW_SetRowCol(image.ref(), 1, 1, in.u8, in.i16, in.floats, &error);
    EXPECT_EQ(error.Take(), ofFirstVersions);
    if (ofFirstVersions == kSuccess) {
      // The first versions add v at (1, 1), where lowerRow starts, and at (1, 0), the top of
      // column 1.
      EXPECT_TRUE(SamePixels(image, ImageOf<P>({{0, v, v}, {v, v, 0}})));
      GW_GetRowCol(image.ref(), 0, 0, out.u8, out.i16, out.floats, &error);
      expectRead(3);
      GW_GetPixelLine(image.ref(), &lowerRow, out.u8, out.i16, out.floats, &error);
      expectRead(2);
    }
    // Three numbers leave the end without its y.
    GW_GetPixelLine_v2(image.ref(), HostArray<int32_t>{0, 0, 1}, out.u8, out.u16, out.i16,
                       out.floats, &error);
    EXPECT_EQ(error.Take(), kTooFewPoints);
    ++used;
  });
}

}  // namespace
