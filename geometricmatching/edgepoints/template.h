// What the edge-point matcher learns of a template image; scoring/match.h has the conventions. A
// template never changes once an image carries it. Failures are thrown.
#pragma once

#include <bitset>

#include "COMSupport/px_extra_info.h"
#include "frame/objects/image_holder.h"
#include "geometricmatching/scoring/pose_scores.h"
#include "geometricmatching/scoring/turn_counts.h"
#include "geometricmatching/setup/options.h"

// GHT: the generalised Hough transform, in which edge points vote for the place of a part.
namespace GeometricMatching::GHT {

inline constexpr int32_t kFirstFormat = 0x90001;
inline constexpr int32_t kFormatWithStartFactors = 0x180000;

inline constexpr int kBinCount = 36, kBinWidth = 360 / kBinCount;
// The points of a template fall into three tables, of which a quicker search uses the first ones.
inline constexpr int kTableCount = 3;
inline constexpr int kListsPerPose = kBinCount * kTableCount;
inline constexpr int kUnitScale = 80, kScaleStep = 8;  // the learnt size, and from pose to pose

// A direction, moved so that its bin starts at a multiple of the width.
inline int BinPosition(int direction) { return (direction + kBinWidth / 2) % 360; }

using AngleRange = std::pair<int32_t, int32_t>;  // clockwise, within 0 to 360
using AngleMask = std::bitset<360>;              // counter-clockwise

// Marks every `step`th angle of each range, which turns round: from 30 to 90 clockwise becomes from
// 270 to 330. A range that starts at 0 runs up to 359, and one that also ends at 0 is 0 alone.
template <class Bound>
AngleMask AngleMaskOf(const std::vector<std::pair<Bound, Bound>>& ranges, int step = 1) {
  AngleMask mask;
  for (const auto& [start, end] : ranges) {
    int last = int(start) == int(end) ? 0 : 359;
    if (int(start) > 0) last = 360 - int(start);
    for (int angle = (360 - int(end)) % 360; angle <= last; angle += step) mask.set(angle);
  }
  return mask;
}

// For each bin of directions, the offsets from the edge points of one pose to the level's centre.
struct PoseTables {
  const uint32_t* starts;
  const Point_struct* offsets;

  std::span<const Point_struct> Tables(int bin, int first, int end) const {
    return {offsets + starts[bin * kTableCount + first], offsets + starts[bin * kTableCount + end]};
  }
  std::span<const Point_struct> All() const { return Tables(0, 0, kListsPerPose); }
};

struct GHTTemplateLevel {
  struct Entry {
    int list;  // bin * kTableCount + table
    Point_struct offset;
  };
  struct PoseKey {
    int32_t scaleUnits, angle;
  };

  std::vector<PoseKey> poses;  // scale after scale, each with all learnt angles
  std::vector<uint32_t> starts{0};
  std::vector<Point_struct> offsets;
  int32_t scaleCount = 0, angleCount = 0, minimumScaleUnits = 0, maximumScaleUnits = 0;
  Point_struct centre{};
  PointDouble centreRemainder{};  // in pixels of the template image
  uint32_t pointCount = 0, factor = 1, parentFactor = 1;

  void AddPose(PoseKey key, std::span<const Entry> entries);
  PoseTables Pose(size_t index) const { return {&starts[index * kListsPerPose], offsets.data()}; }
  void Exchange(PropertyExchange& exchange);
};

struct ImageTemplateModelGHTData {
  GHTLearnOptions learnOptions = kDefaultOptions<GHTLearnOptions>;
  TemplateSize size;
  AutoImage maskImage{OVRA_IMAGE_U8}, weightImage{OVRA_IMAGE_U8};  // without pixels for none
  PointFloat originOffset{};
  double angleOffset = 0;
  std::vector<AngleRange> angleRanges;
  TemplateSamples correlation;
  std::vector<PointDouble> learnEdgePoints;
  std::vector<CoverageCurve> edgeModels;
  std::vector<PolarPoint> polarEdgePoints;
  std::vector<uint32_t> edgeDirections;
  PointsAboutMiddle aboutMiddle;                           // the polar edge points; not stored
  std::vector<GHTTemplateLevel> pyramidLevels;             // by falling factor, down to 1
  int32_t subsamplingFactor = 0;                           // below 1: `startFactors` hold
  std::array<int32_t, kTableCount> startFactors{4, 2, 2};  // for one, two and three tables
  int32_t formatVersion = kFormatWithStartFactors;

  void Exchange(PropertyExchange& exchange);
};

inline constexpr ExtraInfoClass kGHTClass{.id = MakeGuid("193F8263-C2E0-4ED8-9A43-D8DEAD71C2AF"),
                                          .version = kFirstFormat,
                                          .tooNew = kGeometricTemplateTooNew,
                                          .learntFromPixels = true,
                                          .kind = kInfoEdgePointTemplate};
using GHTExtraInfo = PXExtraInfo<kGHTClass, std::shared_ptr<ImageTemplateModelGHTData>>;

inline std::shared_ptr<const ImageTemplateModelGHTData> GetGHTTemplate(
    const GRImage_struct* image) {
  auto model = GHTExtraInfo::PayloadOf(image);
  ThrowUnless(bool(model), kNoEdgePointTemplate);
  return model;
}

}  // namespace GeometricMatching::GHT
