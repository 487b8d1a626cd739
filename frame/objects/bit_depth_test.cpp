// What the pixels of a result mean is known as long as it has the bit depth of its source.
#include "frame/calls/results.h"
#include "gw/filters.h"
#include "ovra/arithmetic.h"
#include "ovra/binary.h"
#include "ovra/calibration.h"
#include "ovra/copy.h"
#include "ovra/flat_field.h"
#include "ovra/label.h"
#include "ovra/lookup.h"
#include "ovra/particles.h"
#include "ovra/similarity.h"
#include "ovra/stacks.h"
#include "ovra/threshold.h"
#include "ovra/transforms.h"
#include "testing/checks.h"
#include "testing/host.h"

namespace {

constexpr uint32_t kDepth = 12;

TestImage Frame(uint32_t type, uint32_t depth = kDepth) {
  TestImage frame = WithBorder(RandomImage(type, 40, 30), 3);
  EXPECT_EQ(SetBitDepth(frame, depth), kSuccess);
  return frame;
}

TEST(BitDepth, StaysWhereAnOperationTakesNoOtherAttribute) {
  struct Case {
    const char* name;
    int (*run)(GRImage_struct* destination, GRImage_struct* source);
  };
  static const TestImage kAway = [] {  // a mask beside the picture
    TestImage mask = Drawn({"1"});
    EXPECT_EQ(SetOffset(mask, 99, 99), kSuccess);
    return mask;
  }();
  const Case cases[] = {
      {"unwrap",
       [](auto* to, auto* from) {
         const Annulus ring{{20, 15}, 5, 10, 0, 360};
         return ovraUnwrapImage(to, from, &ring, 1, 1);
       }},
      {"tetragon",
       [](auto* to, auto* from) {
         const PointFloat corners[] = {{2, 3}, {30, 5}, {32, 25}, {1, 20}};
         const ExtractTetragonOptions options{};
         return ovraExtractTetragon(from, to, nullptr, corners, &options);
       }},
      {"frame of fields",
       [](auto* to, auto* from) { return ovraInterlaceCombine(to, from, from); }},
      {"field", [](auto* to, auto* from) { return ovraInterlaceSeparate(from, to, nullptr); }},
      {"flat field",
       [](auto* to, auto* from) {
         const FlatFieldModelParameters_struct model{0, 0, 1};
         const FlatFieldRejectionOptions_struct rejection{};
         return ovraEstimateFlatFieldModel(from, to, nullptr, nullptr, &model, &rejection);
       }},
      {"correction",
       [](auto* to, auto* from) -> int {
         const CalibrationGrid grid{2, 2, 0};
         return ovraSetSimpleCalibration2(from, &grid) &&
                ovraCorrectCalibratedImage(to, from, {}, 1, nullptr);
       }},
      {"mean",
       [](auto* to, auto* from) {
         GRImage_struct* const stack[] = {from, from};
         return ovraComputeAverageImage(stack, 2, to);
       }},
      {"inverse", [](auto* to, auto* from) { return ovraInverse(to, from, nullptr); }},
      {"a mask that misses",
       [](auto* to, auto* from) { return ovraMathTransform(to, from, 0, 0, 0, 1, kAway); }},
      {"sum with an empty image",
       [](auto* to, auto* from) { return ovraAdd(to, TestImage(from->type), from); }},
      {"smoothing that keeps edges",
       [](auto* to, auto* from) -> int {
         GW_GRImage_struct source{from}, destination{to};
         HostError error;
         GW_NonLinearFiler(&source, &destination, 0.2, 480, 2, 0, &error);
         return error.Take() == kSuccess;
       }},
  };
  for (const uint32_t type : {OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    for (const Case& c : cases) {
      const TestImage source = Frame(type), fresh(type), used = Frame(type, 8);
      for (GRImage_struct* destination : {fresh.get(), used.get(), source.get()}) {
        ASSERT_EQ(Outcome(c.run(destination, source)), kSuccess) << c.name;
        EXPECT_EQ(BitDepthOf(destination), kDepth) << c.name << ", type " << type;
      }
    }
  }
}

TEST(BitDepth, OfGreyValuesDoesNotStayWithLabelsAndDistances) {
  struct Case {
    const char* name;
    int (*run)(GRImage_struct* destination, GRImage_struct* source);
  };
  const Case cases[] = {
      {"labels", [](auto* to, auto* from) { return ovraLabel(to, from, 1, nullptr); }},
      {"labels to measure", [](auto* to, auto* from) { return ovraLabel2(to, from, 1, nullptr); }},
      {"hulls", [](auto* to, auto* from) { return ovraConvexHull(to, from, 1); }},
      {"zones", [](auto* to, auto* from) { return ovraWatershedTransform(to, from, 1, nullptr); }},
      {"distances", [](auto* to, auto* from) { return ovraDanielssonDistance(to, from); }},
      {"shapes",
       [](auto* to, auto* from) -> int {
         const auto reports = CallerResult<ShapeReport2_struct>(
             ovraMatchShape2(to, from, Drawn({"11", "11"}), 1, 1, 0.1, nullptr));
         return reports != nullptr;
       }},
  };
  for (const uint32_t type : {OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    for (const Case& c : cases) {
      const TestImage source = Frame(type), used = Frame(type);
      for (GRImage_struct* destination : {used.get(), source.get()}) {
        ASSERT_EQ(Outcome(c.run(destination, source)), kSuccess) << c.name;
        EXPECT_EQ(BitDepthOf(destination), 8u) << c.name << ", type " << type;
      }
    }
  }
}

TEST(Attributes, OfAnInverseAndAMeanAreThoseOfTheFirstSource) {
  const TestImage source = Frame(OVRA_IMAGE_U16), second = source, result = source;
  GRImage_struct* const stack[] = {source, second};
  ASSERT_EQ(SetOffset(source, 7, 8), kSuccess);
  ASSERT_TRUE(ovraInverse(result, source, nullptr));
  EXPECT_EQ(result->xOffset, 7);
  ASSERT_EQ(SetOffset(result, 0, 0), kSuccess);
  ASSERT_TRUE(ovraComputeAverageImage(stack, 2, result));
  EXPECT_EQ(result->xOffset, 7);
}

TEST(BitDepth, OfAPictureUnderItsMaskIsThePictures) {
  for (const uint32_t depth : {0, 12}) {
    const TestImage picture = Frame(OVRA_IMAGE_U16, depth), result(OVRA_IMAGE_U16);
    for (const TestImage& mask : {Frame(OVRA_IMAGE_U8), Frame(OVRA_IMAGE_U16, 8)}) {
      ASSERT_TRUE(ovraMultiply(result, picture, mask));
      EXPECT_EQ(BitDepthOf(result), depth);
      ASSERT_TRUE(ovraMultiply(result, mask, picture));
      EXPECT_EQ(BitDepthOf(result), depth) << "mask first";
    }
  }
}

TEST(BitDepth, FitsWhatAThresholdMarks) {
  for (const uint32_t type : {OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    const TestImage source = Frame(type), result(type);
    ASSERT_TRUE(ovraLocalThreshold2(result, source, 5, 5, 0, 0.2, 0, OVRA_BRIGHT_OBJECTS, 1));
    EXPECT_EQ(BitDepthOf(result), 8u);
    ASSERT_TRUE(CallerResult<ThresholdRange_struct>(ovraAutoThreshold2(result, source, 4, 0, {})));
    EXPECT_EQ(BitDepthOf(result), 8u);
  }
}

}  // namespace
