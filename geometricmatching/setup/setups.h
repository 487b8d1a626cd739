// The learn and match setups of both geometric matchers, which travel as strings of bytes. Failures
// are thrown.
#pragma once

#include "geometricmatching/setup/options.h"
#include "platform/services/regions/angles.h"

namespace GeometricMatching {

using SetupBytes = std::vector<uint8_t>;
using SetupSpan = std::span<const uint8_t>;

template <class Block>
struct LearnSetup {
  LearnSetup() = default;
  // Null is the default.
  explicit LearnSetup(const CurveOptions* curveOptions);

  Block options = kDefaultOptions<Block>;
  std::array<bool, 4> flags{false, true, true, true};  // these two are only carried
  uint32_t value = 1;

  void Apply(OptionSpan list) { ApplyOptions(options, list); }
  void Exchange(PropertyExchange& exchange);
};

using FloatInterval = std::pair<float, float>;

struct MatchRequest {
  SearchStrategyFlags flags{
      .rotation = 1, .scale = 0, .occlusion = 0, .unused = {}, .fourthMode = 0};
  bool subpixel = false;
  const CurveOptions* curveOptions = nullptr;
  bool useLearnCurveOptions = false;
  std::span<const MatchRangeEntry> ranges = {};
};

template <class Block>
struct MatchSetup {
  explicit MatchSetup(const MatchRequest& request = {});
  // Of a C caller; each may be null.
  static MatchSetup FromRecords(const GeometricMatchOptions_struct* options,
                                const CurveOptions* curves);

  Block options = kDefaultOptions<Block>;
  uint32_t mode = 0;  // GeometricMatchMode_enum
  bool subpixel = false;
  uint32_t curveOptionsSetMask = 0;        // bit n: option n is not taken from the template
  std::vector<FloatInterval> angleRanges;  // clockwise, within 0 to 360; none is all
  FloatInterval scaleRange{1, 1};          // factors
  FloatInterval occlusionRange{0, 25};     // percent
  // Edge points only: the caller's list, by which the template's stored options hold or not.
  OptionList advancedOptions;
  int32_t formatVersion = kWithAdvancedOptions;

  static constexpr int32_t kWithAdvancedOptions = 0x180000;

  bool RotationInvariant() const { return mode & OVRA_GEOMETRIC_ROTATION; }
  bool ScaleInvariant() const { return mode & OVRA_GEOMETRIC_SCALE; }
  bool OcclusionInvariant() const { return mode & OVRA_GEOMETRIC_OCCLUSION; }

  void Apply(OptionSpan list);
  void Exchange(PropertyExchange& exchange);
};

using GHTLearnSetup = LearnSetup<GHTLearnOptions>;
using GPMLearnSetup = LearnSetup<GPMLearnOptions>;
using GHT_MatchSetupData = MatchSetup<GHTMatchOptions>;
using GPM_MatchSetupData = MatchSetup<GPMMatchOptions>;

void CheckMatchLimits(int32_t matchCount, float minScore);

struct KindSwitches {
  bool circles = true, arcs = true, closedCurves = true, legs = true, lines = true;
  bool pairsOfParallelLines = true, parallelLines = true, rectangles = true;

  static constexpr KindSwitches None() { return {0, 0, 0, 0, 0, 0, 0, 0}; }
};

// Only the block is stored with a template.
struct LearnOptions {
  GPMLearnOptions block = kDefaultOptions<GPMLearnOptions>;
  double minimumSeparation = 5;  // of parallel lines
  KindSwitches kinds{};

  uint32_t LeastSide() const { return block.option9; }        // of legs and rectangles
  double LeastAspectRatio() const { return block.option10; }  // of these too
  uint32_t LeastRadius() const { return block.option11; }  // of arcs; circles count from 0.71 of it
  uint32_t LeastLineLength() const { return block.option12; }
};

// What one feature-based match is asked for. Sets of templates can store it with each template.
struct MatchOptions : GPM_MatchSetupData {
  MatchOptions() = default;
  MatchOptions(GPM_MatchSetupData setup, int32_t count, float leastScore);

  int32_t matchCount = 1;
  float minScore = 800;
  // None of these is stored.
  LearnOptions learnOptions{};       // the template's
  bool curveProcessingFlag = false;  // PolylineExtractionOptions::mergeNearStraight
  double parallelLinesAngleTolerance = ToRadians(10);
  double rectangleAngleTolerance = ToRadians(7.5);
  double rectangleMinOverlap = 0.8;
  bool virtualRectangles = true;
  double circleMinScore = 0.7, rectangleMinScore = 0.5;

  // Also takes the curve options that the caller has not set.
  void SetLearnOptions(const LearnOptions& learnt);
  void Exchange(PropertyExchange& exchange);
};

// No bytes stand for the defaults.
template <class Setup>
Setup LoadSetup(SetupSpan bytes) {
  Setup setup;
  if (!bytes.empty()) Lumeno::LoadFromBytes(bytes, setup);
  return setup;
}

template <class Setup>
Setup WithOptions(Setup setup, OptionSpan options) {
  setup.Apply(options);
  return setup;
}

// Replaces the bytes by the setup that `make` returns; a failure leaves none.
void WriteSetup(TypedArray1D<uint8_t>& bytes, const auto& make) {
  try {
    auto setup = make();
    bytes.Assign(Lumeno::SaveToBytes(setup));
  } catch (...) {
    bytes.Reset();
    throw;
  }
}

template <class Setup>
void AmendSetup(TypedArray1D<uint8_t>& bytes, OptionSpan options) {
  WriteSetup(bytes, [&] { return WithOptions(LoadSetup<Setup>(bytes), options); });
}

}  // namespace GeometricMatching
