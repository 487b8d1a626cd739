// Chooses the points by which a template is found:
//
//   shifted searches  uniform samples, which bear a coarse grid; then these and edge samples
//   turned searches   levels 1 and 2: samples that bear an error of the position at every angle
//                     the fine angles: samples that change most as the template turns
//                     the final angles: those of level 1 and edge samples
//                     level 3: a ring of samples, and others chosen as for shifted searches
//   sub-pixel steps   samples with strong gradients, for turned searches along the turn
#include "patternmatching/samples/second/learn/learn_samples.h"

#include "patternmatching/samples/edge_samples.h"
#include "patternmatching/samples/sample_points.h"
#include "patternmatching/samples/second/learn/stable_points.h"
#include "patternmatching/samples/second/store/sample_tables.h"
#include "patternmatching/samples/uniform_samples.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

constexpr int kDefaultCount = 60, kDefaultWindow = 7;

// Sample counts, which may be rounded to what the vectors take.
struct Counting {
  bool rounds;

  int Nearest(int count) const { return rounds ? RoundSampleCount(count, true) : count; }
  int Down(int count) const { return rounds ? RoundSampleCount(count, false) : count; }
  // If the nearest allowed count lies above the limit, the limit itself is rounded down instead.
  // Without rounding this is the smaller of the two numbers.
  int Within(int count, int limit) const {
    return Nearest(count) > limit ? Down(limit) : Nearest(count);
  }
};

// A count wins over a fraction, and `otherwise` serves if both come to nothing. With 10000 pixels
// a fraction of 0.01 gives 100, while 0.00001 rounds to 0 and so falls back as well.
int CountAskedFor(int count, double fraction, int whole, int otherwise) {
  if (count == 0) count = int(fraction * whole + 0.5);
  return count > 0 ? count : otherwise;
}

// Chooses the points of a template; its tables get their values afterwards.
class PointChooser {
 public:
  // The chooser keeps views of the image and the mask and a reference to the gradients, so all
  // three must outlive it. The mask has to be of 8 bits and of the image's size; LearnPattern2Impl
  // checks that and puts a blank one in place of a missing one.
  PointChooser(const GRImage_struct* image, const GRImage_struct* mask,
               const TemplateGradientData& gradients)
      : pixels_(PixelsOf<PixelU8>(image)),
        mask_(PixelsOf<PixelU8>(mask)),
        maskImage_(mask),
        gradients_(gradients),
        area_(image->width * image->height),
        classes_(QuantizeGreyLevels(pixels_, mask_, /*leastContrast=*/2)),
        edges_(image) {}

  ShiftTemplateData2 LearnShiftStage2(const ShiftLearnOptions2& options) const {
    ShiftTemplateData2 part = ShiftTables(options.given, {options.roundsCounts != 0});
    part.features.points = Features(options, /*withRotation=*/false);
    return part;
  }

  RotationTemplateData2 LearnRotationStage2(const RotationLearnOptions2& options) const {
    const LearnPatternRotationOptions& given = options.given;
    const Counting counting{options.roundsCounts != 0};
    const int count = counting.Within(
        CountAskedFor(given.firstCount, given.firstFraction, area_, kDefaultCount), area_);
    // In a valid setup the steps divide 360, so the angles cover the turn exactly. A coarse step
    // of 0 stands for 6 and gives 60 angles; a fine step of 0 stands for 1 and gives 360.
    const int coarseAngles = 360 / (given.coarseAngleStep != 0 ? given.coarseAngleStep : 6);
    const int fineAngles = 360 / std::max(given.fineAngleStep, 1);
    // `reach` is how far a drawn point may move: 1 pixel for level 1 and 2 pixels for level 2. The
    // rows only get their number here, one for each coarse angle.
    const auto stableTable = [&](int reach) {
      return MultiAngleSampleTable{SelectRotationStablePoints(count, gradients_, reach, mask_),
                                   std::vector<SampleRow>(coarseAngles)};
    };

    RotationTemplateData2 part;
    part.windowSize = given.window;
    if (part.windowSize == 0) part.windowSize = given.searchLevel == 1 ? 3 : 5;
    // A higher level brings the lower ones with it, so that a search may later use a level up to
    // the learnt one. GridStep in match_samples.cpp refuses those above.
    if (given.searchLevel >= 3) part.level3 = RingTables(given);
    if (given.searchLevel >= 2) part.level2 = stableTable(2);
    part.level1 = stableTable(1);
    // Pixels are counted by their centres, so a width of 10 has its middle at 4.5.
    const PointFloat centre{float(pixels_.width - 1) / 2, float(pixels_.height - 1) / 2};
    part.angles = {
        SelectWeightedSamplePoints(count, RotationSampleWeights(gradients_), maskImage_, centre),
        std::vector<SampleRow>(fineAngles)};
    // The fine samples begin with those of level 1, which must therefore be chosen before.
    part.fine = ToBeTurned(FineSamples(part.level1.points, given, counting), fineAngles);
    part.features.points = Features(options, /*withRotation=*/true);
    return part;
  }

 private:
  static RotatedSampleTables ToBeTurned(const SamplePoints& points, int angleCount) {
    // g++ 12 would destroy a part without its type's name twice when the next one fails.
    return {SampleTable{points, {}}, std::vector<SamplePoints>(angleCount)};
  }

  // The share of pixels whose mask value is 0; any other value excludes a pixel. With 2500 of
  // 10000 pixels masked it is 0.75.
  double FreeShare() const {
    int masked = 0;
    for (int y = 0; y < mask_.height; ++y)
      masked += mask_.width - int(std::ranges::count(mask_.line(y), 0));
    return 1 - double(masked) / area_;
  }

  // Returns the window of the last pass.
  static int DrawInShrinkingWindows(UniformSamples& samples, int window) {
    constexpr int kFewestOfClass = 4;
    // From 7 the window goes to 5, 3 and 1 until a draw reaches 8 with at least 4 samples in each
    // class, or the set is full. The window must be odd, as IsWindowSize demands, because an even
    // one would step past the end at 1.
    for (;; window -= 2) {
      const bool fruitful = samples.Draw(window) >= 2 * kFewestOfClass &&
                            std::min(samples.CountOf(0), samples.CountOf(1)) >= kFewestOfClass;
      if (fruitful || samples.IsFull() || window == 1) return window;
    }
  }

  ShiftTemplateData2 ShiftTables(const LearnPatternShiftOptions& given, Counting counting) const {
    const int asked = CountAskedFor(given.firstCount, given.firstFraction, area_, kDefaultCount);
    // The count shrinks with the free area, so the samples stay about as dense: 60 become 45
    // before rounding if a quarter is masked.
    const int count = counting.Within(int(FreeShare() * asked + 0.5), area_);
    const int scarce = classes_.smallerSize;
    // Half of them from each class, if the smaller one has four pixels for each.
    const int quota = scarce / 4 >= count / 2 ? count / 2 : counting.Down(scarce) / 4;
    UniformSamples uniform(pixels_, mask_, classes_, quota, count);
    const int window =
        DrawInShrinkingWindows(uniform, given.window != 0 ? given.window : kDefaultWindow);
    SamplePoints points = uniform.points();
    ThrowUnless(!points.empty(), kTemplateContrastTooLow);
    // Rounding down only drops points from the end. A size above the present one would append
    // points that were never drawn.
    points.resize(counting.Down(int(points.size())));

    ShiftTemplateData2 part;
    // A window of 1 is stored as 0, from which GridStep in match_samples.cpp makes a step of 1
    // again. The same test decides which of the two tables holds the points.
    part.windowSize = window > 1 ? window : 0;
    (window > 1 ? part.stableSamples : part.allSamples).points = points;
    part.contrast = int32_t(RangeOfU16(GreyValuesAt(pixels_, points)));
    // A fortieth of the area, but from 36 to 180: a template of 200 by 200 comes to about 1000 and
    // gets 180. With fewer edge pixels than that, their own number is rounded down, even below 36.
    int usual = Limited(RoundSampleCount(area_ / 40, /*nearest=*/true), 36, 180);
    if (edges_.edgePixelCount() < usual)
      usual = RoundSampleCount(edges_.edgePixelCount(), /*nearest=*/false);
    part.finalSamples.points = WithEdgeSamples(points, uniform.taken(), given, usual, counting);
    return part;
  }

  // `usual` is the number of edge samples unless the caller asks for another.
  SamplePoints WithEdgeSamples(SamplePoints points, GreyPlane taken, const auto& given, int usual,
                               Counting counting) const {
    const int edgePixels = edges_.edgePixelCount(), before = int(points.size());
    const int further = counting.Within(
        CountAskedFor(given.edgeCount, given.edgeFraction, edgePixels, usual), edgePixels);
    // The sum is rounded rather than the edge samples alone, because both kinds share one table.
    // The area caps it, as there are no more pixels to take.
    const int total = std::min(counting.Nearest(before + further), counting.Down(area_));
    std::ranges::copy(edges_.Draw(total - before, taken, Generation::kSecond),
                      std::back_inserter(points));
    // The number of points that Draw really returned decides the final size. If rounding down
    // would remove all the edge samples, they are kept and the size stays unrounded.
    const int rounded = counting.Down(int(points.size()));
    if (rounded > before) points.resize(rounded);
    return points;
  }

  SamplePoints FineSamples(const SamplePoints& base, const LearnPatternRotationOptions& given,
                           Counting counting) const {
    // A copy of the mask in which the base points are marked as well, so that the edge samples can
    // avoid them. Its rows follow each other without padding, hence the width as its step.
    std::vector<uint8_t> storage(area_);
    const Plane<uint8_t> taken{storage.data(), mask_.width, mask_.width, mask_.height};
    for (int y = 0; y < mask_.height; ++y) std::ranges::copy(mask_.line(y), taken.row(y));
    for (const auto [x, y] : base) taken(x, y) = 1;
    return WithEdgeSamples(base, taken, given, kDefaultCount, counting);
  }

  SampleRing SelectRingSamples2() const {
    // The later cases overrule the earlier ones. A side of 100 gives radii from 20 to 49, one of
    // 24 from 7 to 11, and one of 12, where `reach` is 0, from 5 to 6.
    const int side = std::min(pixels_.width, pixels_.height), reach = side >= 18;
    const int greatest = side / 2 - reach;
    int least = side / 5;
    if (side < 30) least = greatest - 4;
    if (reach == 0) least = std::max(greatest - 1, 3);
    const auto ring = FindBestRing(pixels_, mask_, least, greatest, reach, Generation::kSecond);
    ThrowUnless(ring.has_value(), kPatternNoDistinctiveRing);
    return *ring;
  }

  RingTemplateData2 RingTables(const LearnPatternRotationOptions& given) const {
    // Without a wish of the caller this sets 60 edge samples; a 0 would make ShiftTables derive
    // their number from the area.
    const int edgeCount =
        given.edgeCount == 0 && given.edgeFraction == 0 ? kDefaultCount : given.edgeCount;
    // Level 3 starts from a window of 7 and rounds its counts whatever the rotation's own settings
    // say. The sub-pixel fields stay 0 because ShiftTables doesn't read them.
    const ShiftTemplateData2 tables = ShiftTables({.window = kDefaultWindow,
                                                   .firstCount = given.firstCount,
                                                   .firstFraction = given.firstFraction,
                                                   .edgeCount = edgeCount,
                                                   .edgeFraction = given.edgeFraction,
                                                   .subpixelCount = 0,
                                                   .subpixelFraction = 0},
                                                  {.rounds = true});
    return {SelectRingSamples2(), ToBeTurned(tables.gridSamples().points, kRingSize),
            ToBeTurned(tables.finalSamples.points, 360)};
  }

  SamplePoints Features(const auto& options, bool withRotation) const {
    const Counting counting{options.roundsCounts != 0};
    int count = CountAskedFor(options.given.subpixelCount, options.given.subpixelFraction, area_,
                              DefaultFeatureCount(area_, withRotation));
    // Unrounded counts of 1 or 2 are raised to 3. The area still caps the result below.
    if (!counting.rounds) count = std::max(count, 3);
    return SelectWeightedSamplePoints(
        counting.Within(count, area_),
        withRotation ? RotationSampleWeights(gradients_) : GradientSampleWeights(gradients_),
        maskImage_);
  }

  // The order of these members matters: `classes_` is computed from `pixels_` and `mask_`, which
  // must be initialized before it.
  GreyPlane pixels_, mask_;
  const GRImage_struct* maskImage_;
  const TemplateGradientData& gradients_;
  // It fits an int because LearnPattern2Impl refuses larger templates before a chooser is made.
  int area_;
  GreyClasses classes_;
  EdgeSamples edges_;
};

PatternTemplate2 LearnRecord(const GRImage_struct* image, const LearnSetup2& setup,
                             const GRImage_struct* mask) {
  PatternTemplate2 record;
  record.learnMode = setup.learnMode;
  record.width = image->width;
  record.height = image->height;
  record.valueRange = GetImageValueRange(image);
  record.setup = setup;
  // The chooser refers to these gradients, so they are declared first and destroyed last.
  const TemplateGradientData gradients(image);
  const PointChooser chooser(image, mask, gradients);
  record.shift = chooser.LearnShiftStage2(setup.shift);
  // Otherwise `rotation` stays empty, which PartsFor in match_samples.cpp takes into account.
  if (Learns(setup.learnMode, kRotationBit))
    record.rotation = chooser.LearnRotationStage2(setup.rotation);
  // This comes last because it works on the points chosen above.
  CompletePatternTemplate2(record, image, gradients);
  return record;
}

}  // namespace

Descriptors LearnPattern2Impl(const GRImage_struct* image, const std::optional<LearnSetup2>& setup,
                              const GRImage_struct* mask) {
  constexpr int64_t kLargestArea = INT32_MAX / 4;  // so that sums of counts fit
  ThrowUnless(!setup || IsValidLearnSetup2(*setup, image->width, image->height), kBadLearnSetup);
  CheckMinimumTemplateSize(image->width, image->height);
  // The product is formed in 64 bits, since two large sides could overflow an int before the
  // comparison.
  ThrowUnless(int64_t{image->width} * image->height <= kLargestArea, kBadTemplateSize);
  const EightBitView pixels(image);
  ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypesDiffer);
  ThrowUnless(!mask || SameSize(mask, image), kMaskSizeDiffers);
  const AutoGRImage blank(OVRA_IMAGE_U8, image->width, image->height);

  Descriptors parts;
  parts.learntRecord = std::make_shared<PatternTemplate2>(
      LearnRecord(pixels, setup.value_or(DefaultLearnSetup2()), mask ? mask : blank.get()));
  // The caller's mask is kept, not the blank one, so the record still tells whether there was a
  // mask.
  parts.recordMask = SharedCopyOf(mask);
  parts.pair = GetPatternTemplateDescriptors(image).pair;
  return parts;
}

}  // namespace PatternMatching
