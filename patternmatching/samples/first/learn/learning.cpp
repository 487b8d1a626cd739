// A template is found by samples of uniform regions, which bear a coarse grid, and then by these
// and by samples next to edges. For turned searches a ring of samples tells the angle. Phases
// refine what was found.
#include "geometry/turns.h"
#include "patternmatching/samples/edge_samples.h"
#include "patternmatching/samples/first/learn/sampled_template.h"
#include "patternmatching/samples/uniform_samples.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

namespace PatternMatching::First {
namespace {

constexpr Generation kFirst = Generation::kFirst;

// Returns the window of the last pass.
int DrawRegionSamples(UniformSamples& samples) {
  // The step of 2 ends at 1 only if kLargestUniformWindow is odd. One `samples` object serves all
  // passes, from coarse windows to fine ones.
  for (int window = kLargestUniformWindow;; window -= 2) {
    int drawn = 0;
    for (const int greyClass : {0, 1}) {
      if (!samples.IsFull(greyClass)) drawn += samples.Draw(window, greyClass);
    }
    // `drawn` is counted anew in each pass. With 4 samples of either class, 9 new ones end the
    // loop, but 8 lead on to a smaller window unless the set is full.
    const bool enough = samples.CountOf(0) > 3 && samples.CountOf(1) > 3 && drawn > 8;
    if (enough || samples.IsFull() || window == 1) return window;
  }
}

// Region points come first and edge points follow at once, so that the first regionCount entries
// can be used alone. The values are normalized over all points and again over the regions, whose
// mean differs.
ShiftSampleSet LearnShiftSamples(const GRImage_struct* image) {
  constexpr int kQuota = 32, kPixelsPerEdgeSample = 40, kFewestEdgeSamples = 8;
  const GreyPlane pixels = PixelsOf<PixelU8>(image);
  const GreyClasses classes = QuantizeGreyLevels(pixels, {}, /*leastContrast=*/1);
  // If the smaller class has 100 pixels, the quota is 25; from 128 pixels on it stays at 32.
  UniformSamples uniform(pixels, {}, classes, std::min(kQuota, classes.smallerSize / 4),
                         kMostRegionSamples);
  const int window = DrawRegionSamples(uniform);
  const EdgeSamples edges(image);
  // An image of 16 x 16 gives 256 / 40 = 6, which is raised to 8. The area is computed in 64 bits,
  // as the product of two ints could overflow.
  const auto budget =
      std::clamp<int64_t>(int64_t{pixels.width} * pixels.height / kPixelsPerEdgeSample,
                          kFewestEdgeSamples, kMostEdgeSamples);
  const SamplePoints onEdges =
      edges.Draw(std::min(int(budget), edges.edgePixelCount()), uniform.taken(), kFirst);

  ShiftSampleSet set;
  set.regionCount = set.regionTotal = int32_t(uniform.points().size());
  // Edge samples alone are not enough: the window stored below ends at index regionCount - 1,
  // which would be -1.
  ThrowUnless(set.regionCount > 0, kTemplateContrastTooLow);
  set.edgeCount = int32_t(onEdges.size());
  std::ranges::copy(onEdges, std::ranges::copy(uniform.points(), set.points.begin()).out);
  const auto greys =
      GreyValuesAt(pixels, std::span(set.points).first(set.regionCount + set.edgeCount));
  std::ranges::copy(greys, set.greys.begin());
  set.sumOfSquares = NormalizeSamplesQ14(greys, set.values, kFirst);
  set.windowCount = 1;
  set.windows[0] = {
      window, window, 0, set.regionCount - 1,
      NormalizeSamplesQ14(std::span(greys).first(set.regionCount), set.regionValues, kFirst)};
  return set;
}

// The radii tried depend on the shorter side: 8 to 19 for a side of 40, 5 to 9 for a side of 20,
// and just 8 for a side of 16, where no margin is left.
SampleRing ChooseRing(GreyPlane pixels) {
  const int side = std::min(pixels.width, pixels.height);
  const int reach = side >= 18, greatest = side / 2 - reach;
  int least = side / 5;
  if (side < 30) least = greatest - 4;
  if (reach == 0) least = greatest;
  SampleRing ring = FindBestRing(pixels, {}, least, greatest, reach, kFirst).value();
  if (reach == 0) return ring;
  const auto stability = [&](int within) { return double(RingStability(ring, pixels, within)); };
  // The grid may be as coarse as the ring still sees much the same.
  if (stability(1) > 0 && stability(2) > 0.9 * stability(1)) {
    // In a grid of step 5 every position is within 2 pixels of a grid point, hence the test with
    // 2. If neither branch applies, the ring keeps the step it came with.
    ring.gridStep = 5;
  } else if (stability(1) < 0.5 * stability(0)) {
    ring.gridStep = 1;
  }
  return ring;
}

void LearnRingProfile(GreyPlane pixels, RotationRingSet& set) {
  double radians = 0;
  for (ProfilePoint& point : set.profilePoints) {
    const double x = set.ring.centre.x + set.ring.radius * std::cos(radians);
    const double y = set.ring.centre.y + set.ring.radius * std::sin(radians);
    const double left = std::floor(x), top = std::floor(y);
    // Fractions are kept in 1/2048 of a pixel: x = 12.75 becomes column 12 and fraction 1536. The
    // centre is already added, so a search adds only the place of the template.
    point = {int(left), int(top), uint32_t((x - left) * 2048), uint32_t((y - top) * 2048)};
    radians += std::numbers::pi / 180;
  }
  const RingProfile profile = set.ProfileAt(pixels, {0, 0});
  set.profileFactor = uint16_t(profile.factor);
  // The profile is repeated so that 360 values in a row can be read from any starting degree, as
  // the last loop does.
  for (size_t i = 0; i < set.profile.size(); ++i) set.profile[i] = profile.values[i % kDegrees];

  // Starting below zero lets the first harmonic win even on a flat ring, where the magnitudes may
  // be 0. On a tie the lower harmonic stays.
  double largest = -1;
  for (int harmonic = kLowestHarmonic; harmonic <= kHighestHarmonic; ++harmonic) {
    const Phasors table = FourierTable(harmonic, kDegrees);
    const double magnitude = Coefficient<int16_t>(profile.values, table.data()).Magnitude();
    if (magnitude <= largest) continue;
    largest = magnitude;
    set.harmonic = harmonic;
    std::ranges::copy(table, set.harmonicTable.begin());
  }
  // Indices run clockwise, as y grows downwards. Content turned counter-clockwise by d degrees
  // therefore shows at index i what stood at i + d, which is the profile read from d.
  for (int degrees = 0; degrees < kDegrees; ++degrees)
    set.angleReference[degrees] =
        Coefficient<int16_t>({&set.profile[degrees], kDegrees}, set.harmonicTable.data());
}

// Turning moves the points but not their greys, so the values and sums of squares are shared by
// all angles. Only the positions are worked out per degree, about the centre of the ring.
void BuildRotatedSampleSets(const ShiftSampleSet& shift, RotationRingSet& set) {
  set.regionCount = shift.regionCount;
  set.count = shift.regionCount + shift.edgeCount;
  set.regionSumOfSquares = shift.windows[0].sumOfSquares;
  set.sumOfSquares = shift.sumOfSquares;
  set.values = shift.values;
  std::copy_n(shift.regionValues.begin(), shift.regionCount, set.regionValues.begin());
  const PointDouble centre = PixelCentre(set.ring.centre);
  for (int degrees = 0; degrees < kDegrees; ++degrees) {
    const CounterClockwiseTurn turn(degrees * kDecimalRadiansPerDegree);
    for (int i = 0; i < set.count; ++i)
      set.points[degrees][i] = NearestPixel(turn.About(centre, PixelCentre(shift.points[i])));
  }
}

std::unique_ptr<RotationRingSet> LearnRotationRing(GreyPlane pixels, const ShiftSampleSet& shift) {
  auto set = std::make_unique<RotationRingSet>();
  // The ring must be set before the other steps, which all read its centre or radius.
  const SampleRing& ring = set->ring = ChooseRing(pixels);
  const int radius = ring.radius;
  BuildRotatedPhaseTables(
      pixels.part(ring.centre.x - radius, ring.centre.y - radius, 2 * radius, 2 * radius),
      set->refinement);
  LearnRingProfile(pixels, *set);
  BuildRotatedSampleSets(shift, *set);
  return set;
}

void RecordPixels(GreyPlane pixels, SampledPatternTemplate& learnt) {
  learnt.width = pixels.width;
  learnt.height = pixels.height;
  learnt.lineWidth = int32_t(pixels.step);
  std::vector<uint16_t> greys;
  for (int y = 0; y < pixels.height; ++y)
    greys.insert(greys.end(), pixels.row(y), pixels.row(y) + pixels.width);
  // The normalized values are written into this vector, so it needs its full size beforehand. The
  // greys are packed without the padding that `step` may include.
  learnt.normalizedPixels.resize(greys.size());
  learnt.pixelNormSquared = NormalizeSamplesQ14(greys, learnt.normalizedPixels, kFirst);
  learnt.greyRange = int32_t(RangeOfU16(greys));
}

uint32_t LearnModeOf(std::span<const uint8_t> setup) {
  uint32_t mode = kShiftBit;
  if (setup.size() == sizeof mode) Lumeno::LoadFromBytes(setup, mode);
  // An empty setup means shifts only. A wrong length leaves `mode` at that valid default, so the
  // length has to be tested as well.
  ThrowUnless((setup.empty() || setup.size() == sizeof mode) && IsLearnMode(mode), kBadLearnSetup);
  return mode;
}

}  // namespace

SharedTemplate LearnSampledTemplate(const GRImage_struct* image, uint32_t learnMode) {
  const GreyPlane pixels = PixelsOf<PixelU8>(image);
  const auto learnt = std::make_shared<SampledPatternTemplate>();
  learnt->learnMode = learnMode;
  // Samples are needed in either mode, because the rotated sets are made from them. Too little
  // contrast thus fails a template for rotation too.
  const ShiftSampleSet samples = LearnShiftSamples(image);
  if (Learns(learnMode, kShiftBit)) {
    learnt->shift = samples;
    // This must follow the copy, which overwrites the whole set, refinement included.
    learnt->shift.refinement = BuildSampledPatternTables(pixels);
  }
  if (Learns(learnMode, kRotationBit)) learnt->rotation = LearnRotationRing(pixels, samples);
  RecordPixels(pixels, *learnt);
  return learnt;
}

void LearnPatternImpl(GRImage_struct* image, std::span<const uint8_t> setup) {
  try {
    CheckMinimumTemplateSize(image->width, image->height);
    ThrowUnless(image->type == OVRA_IMAGE_U8, kTypesDiffer);
    AttachSampledPatternTemplate(image, LearnSampledTemplate(image, LearnModeOf(setup)));
  } catch (...) {
    // When memory runs out, the templates attached earlier are kept. After any other failure all
    // four kinds are removed, so that no old template passes for the new one.
    if (StatusOfCurrentException() == kOutOfMemory) throw;
    (void)RemoveLumenoInfo2(image, kInfoPatternTemplate | kInfoColourTemplate |
                                       kInfoGreyValueTemplate | kInfoGradientTemplate);
    throw;
  }
}

}  // namespace PatternMatching::First
