/*
 * Learns a template from an image and its mask. LearnTemplate checks the input and fills in the
 * basic fields, then a Learner builds the image pyramid, chooses the levels and learns the shifted
 * and turned versions that the angle range asks for. Each level goes through the same two steps:
 * SelectPoints picks its pixels and Sample reads their values. The last function runs the
 * selection alone and hands out the edge magnitudes that it keeps.
 */
#include "patternmatching/pyramidal/template/template_learner.h"

#include "frame/parallel.h"
#include "operators/statistics/moments.h"
#include "patternmatching/pyramidal/template/level_points.h"
#include "patternmatching/pyramidal/template/turned_template.h"
#include "patternmatching/samples/sample_points.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

int SampleCountFor(const LearnInfo4& info, int64_t area, bool withRotation) {
  int64_t count =
      info.sampleCount != 0 ? info.sampleCount : int64_t(area * info.sampleFraction + 0.5);
  // Without a count, a fraction of 0.01 of a 100 x 100 template asks for 100 samples. A fraction
  // of 0, or one that rounds to no sample, takes the default.
  if (count < 1) count = DefaultFeatureCount(area, withRotation);
  return int(std::min(count, area));
}

// The highest level that still has 3 pixels along either side, and 25 in all, if its sides were
// rounded down; or 0.
int MaximumLevelOf(int width, int height) {
  // Halving 100 x 60 gives 50 x 30, 25 x 15, 12 x 7 and then 6 x 3, which has only 18 pixels, so
  // the result is 3.
  for (int level = 0;; ++level) {
    width /= 2;
    height /= 2;
    if (std::min(width, height) < 3 || int64_t{width} * height < 25) return level;
  }
}

// Points are 16-bit numbers.
void RequireAddressable(const GRImage_struct* image, bool turns) {
  // A turned template can be as wide as its diagonal: 300 x 400 counts as 501.
  const double extent =
      turns ? std::hypot(image->width, image->height) + 1 : std::max(image->width, image->height);
  ThrowUnless(extent <= INT16_MAX, kBadTemplateSize);
}

void RequireValuesWithinDepth(const GRImage_struct* image) {
  const int depth = GetEffectiveBitDepth(image);
  // A depth of 12 allows a range of up to 4095, and of up to 8191 in an I16 image, whose sign
  // takes a further bit.
  const int bits = std::min(depth, 16) + (image->type == OVRA_IMAGE_I16);
  ThrowUnless(GetImageValueRange(image) < 1 << bits, kPatternBadShiftData);
}

void CopyMask(const GRImage_struct* image, const GRImage_struct* mask, bool hardens,
              GRImage_struct* copy) {
  ThrowIfError(ResizeImage(copy, image->width, image->height));
  if (!mask) return;
  // Type and size are checked before the copy, which reads both images pixel by pixel. When
  // hardened, a mask value of 1 becomes 255 and weighs as much as any other in the mask pyramids.
  ThrowUnless(mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ThrowUnless(SameSize(image, mask), kMaskSizeDiffers);
  MapPixels(
      WritablePixelsOf<PixelU8>(copy),
      [hardens](uint8_t value) { return uint8_t(hardens && value ? 255 : value); },
      PixelsOf<PixelU8>(mask));
}

class Learner {
 public:
  // `learnt` must already hold its kind, info, mask and maximum level, and must outlive the
  // learner together with both images. `pyramid_` has to stay declared before `gradientData_`,
  // which reads its level 0.
  Learner(LearntTemplate& learnt, const GRImage_struct* image, const GRImage_struct* mask)
      : learnt_(learnt),
        info_(learnt.info),
        image_(image),
        mask_(mask),
        bitDepth_(GetEffectiveBitDepth(image)),
        pyramid_(image, image, learnt.maximumLevel, info_.filterMode),
        gradientData_(pyramid_[0]) {}

  // Must run before either Learn method, since they use the initial level and the decision about
  // the rim.
  void ChooseLevels() {
    constexpr int kDefaultInitialLevel = 2;
    const int start = StartLevel();
    const int initial =
        info_.initialLevel < 0 ? std::min(kDefaultInitialLevel, start) : info_.initialLevel;
    // A given initial level may lie above the start level if it is below the maximum: with start 3
    // and maximum 5, an initial level of 4 moves the start up to 4, but 5 is refused.
    ThrowUnless(initial <= start || initial < learnt_.maximumLevel, kBadPyramidLevel);
    learnt_.initialLevel = initial;
    learnt_.startLevel = std::max(start, initial);
    // A mask given by the caller already says what counts, so the rim is judged only without one.
    if (!ByGradients() && !learnt_.mask) LeaveOutRim();
  }

  ShiftLevels LearnShiftLevels() const {
    // Not OfMask: here a small masked part is enough to mask a coarse pixel.
    const ImagePyramid masks(mask_, image_, pyramid_.top());
    ShiftLevels shift;
    for (int level = 0; level <= pyramid_.top(); ++level)
      shift.levels.push_back(
          LearnLevel(pyramid_[level], masks[level], level, /*keepsSamples=*/true));
    shift.sampleSet = SampleSet(/*withRotation=*/false);
    return shift;
  }

  RotationLevels LearnRotationLevels() const {
    RotationLevels rotation;
    rotation.range = info_.angles;
    rotation.degrees = AngleRangeList(info_.angles);
    rotation.degrees.insert(rotation.degrees.begin(), 0);
    rotation.sampleSet = SampleSet(/*withRotation=*/true);
    const int top = pyramid_.top(), entries = int(rotation.degrees.size());
    // All entries exist before the threads start, and each thread writes only its own columns, so
    // no lock is needed.
    rotation.levels.assign(top + 1, std::vector<TemplateLevel>(entries));
    constexpr size_t kBytesOfEqualTime = 100;
    ParallelRows(
        entries, kBytesOfEqualTime * image_->width * image_->height, [&](int begin, int end) {
          for (int entry = begin; entry < end; ++entry) {
            const int degrees = rotation.degrees[entry];
            // Each entry is turned from the full image and then reduced, so its coarse levels do
            // not build on another angle.
            const auto images = TurnedPyramid::OfImage(image_, degrees, top, info_.filterMode);
            const auto masks = TurnedPyramid::OfMask(mask_, degrees, top, info_.filterMode);
            for (int level = 0; level <= top; ++level)
              rotation.levels[level][entry] =
                  LearnLevel(images[level], masks[level], level, level >= learnt_.initialLevel);
          }
        });
    // Reads the sizes and value ranges of all entries, so it has to wait for the loop above.
    rotation.Complete();
    return rotation;
  }

 private:
  bool ByGradients() const { return learnt_.kind == SampleKind::kGradient; }

  // Coarse pixels at the rim mix with what lies around the part. Where the template was cut along
  // the part's outline, they would outweigh details that are faint there, and hide the part. So a
  // template with faint details and a plain rim does without the rim, from its start level down to
  // level 1; but not where the outline itself makes up the rim.
  void LeaveOutRim() {
    constexpr int kLeastPixels = 40;   // within the rim; with 36 some parts are found turned
    constexpr double kMost = 2 / 3.0;  // of a contrast; at 0.6 a third more parts stay hidden
    const auto isTooSmall = [&](int level) {
      const int width = pyramid_[level]->width - 2, height = pyramid_[level]->height - 2;
      // The sizes are those without the rim: 8 x 8 leaves 36 pixels and is too small, 9 x 8 leaves
      // 42 and will do.
      return std::min(width, height) < 3 || width * height < kLeastPixels;
    };
    // Goes down to finer levels until enough is left inside the rim, but not below the initial
    // level or level 1.
    int start = learnt_.startLevel;
    while (start > std::max(learnt_.initialLevel, 1) && isTooSmall(start)) --start;
    if (isTooSmall(start)) return;

    ForIntegerType(image_->type, [&]<class P>(P) {
      const auto coarse = PixelsOf<P>(pyramid_[start]);
      const Moments fine = MomentsOf(PixelsOf<P>(pyramid_[0])), all = MomentsOf(coarse),
                    inner = MomentsOf(coarse.part(1, 1, coarse.width - 2, coarse.height - 2));
      // Counts, sums and squares add up, so the rim is the whole minus the inside and needs no
      // pass of its own.
      const Moments rim{all.count - inner.count, all.sum - inner.sum, all.squares - inner.squares};
      const bool isFaint = all.Deviation() < kMost * fine.Deviation();
      const bool hasPlainRim = rim.Deviation() < kMost * inner.Deviation();
      const bool rimShowsOutline = inner.Deviation() < kMost * all.Deviation();
      // With deviations of 30 for the fine level, 15 for the coarse one, 16 inside and 5 at the
      // rim, the limits are 20, 10.7 and 10: the details are faint, the rim is plain and the
      // inside keeps its contrast, so the rim is left out.
      isRimless_ = isFaint && hasPlainRim && !rimShowsOutline;
    });
    // The lower start level is taken over only together with the missing rim; otherwise the
    // earlier choice stands.
    if (isRimless_) learnt_.startLevel = start;
  }

  TemplateLevel SelectPoints(const GRImage_struct* image, const GRImage_struct* mask, int level,
                             int percentage) const {
    if (ByGradients()) return SelectLevelFeatures(image, mask, percentage, level);
    // StartLevel calls this before the rim is judged, and for level 0, so the rim never affects
    // that choice.
    const bool leavesOutRim = isRimless_ && level > 0 && level <= learnt_.startLevel;
    return leavesOutRim ? SelectInnerPixels(mask) : SelectFreePixels(mask);
  }

  void Sample(const GRImage_struct* image, TemplateLevel& level) const {
    // Must be the centre that the runs were stored against, or the samples come from shifted
    // pixels.
    const Point_struct origin{level.width / 2, level.height / 2};
    if (ByGradients()) return GatherGradientPairs(image, origin, level, level.samples);
    std::optional<AutoGRImage> halved;
    level.normFactor =
        float(GatherCentredGreyValues(Convert16BitDepthImage(bitDepth_, image, halved), origin,
                                      level, level.samples, &level.valueRange));
  }

  TemplateLevel LearnLevel(const GRImage_struct* image, const GRImage_struct* mask, int level,
                           bool keepsSamples) const {
    TemplateLevel learnt = SelectPoints(image, mask, level, info_.EdgePercentageAt(level));
    // Gradient levels that drop their samples skip the gathering altogether, as SamplesOf can
    // repeat it later. Grey values are gathered even then, for `normFactor` and `valueRange`.
    if (keepsSamples || !ByGradients()) Sample(image, learnt);  // grey values keep their norm
    // Assigning a new vector releases the memory, which clear() would keep.
    if (!keepsSamples) learnt.samples = std::vector<int16_t>();
    learnt.samplesDropped = !keepsSamples;
    return learnt;
  }

  // The highest level that, enlarged again, still looks like the template; but one of the top
  // three.
  int StartLevel() const {
    constexpr int kAlwaysUsed = 3;
    constexpr double kLeastLikeness = 0.5;
    const int top = learnt_.maximumLevel;
    if (top <= kAlwaysUsed) return top;
    // The default percentage is used here, so the caller's edge percentage does not change the
    // start level.
    TemplateLevel full = SelectPoints(image_, mask_, 0, DefaultEdgePercentage(0));
    ThrowUnless(full.sampleCount > 0 || !ByGradients(), kTemplateContrastTooLow);
    Sample(image_, full);
    const ImagePyramid unfiltered(image_, image_, top);
    const AutoGRImage enlarged(image_->type);
    // The copy keeps the points of the full level and only has its values replaced below, so both
    // sides of the score belong to the same pixels.
    TemplateLevel blurred = full;
    int level = 0;
    for (; level < top; ++level) {
      // Compares without the filter of `info_`, so the likeness shows what the reduction alone
      // loses.
      ExpandPyramidLevel(unfiltered[level + 1], enlarged, level + 1);
      Sample(enlarged, blurred);
      const double score = ByGradients() ? GradientScore(full.samples, blurred.samples)
                                         : GrayvalueScore(full.samples, full.normFactor,
                                                          blurred.samples, blurred.normFactor);
      if (score < kLeastLikeness) break;
    }
    // With a top of 7 and the likeness lost after level 4, the result is 5. With a top of 5 and a
    // loss after level 2 it is 3.
    return std::max({level, top - 2, kAlwaysUsed});
  }

  TemplateSampleSet SampleSet(bool withRotation) const {
    const int count = SampleCountFor(info_, int64_t{image_->width} * image_->height, withRotation);
    // Both kinds of sample set come from the unturned template at full size.
    return LearnStageSelectFeatures(gradientData_, pyramid_[0], mask_, count, withRotation);
  }

  LearntTemplate& learnt_;
  const LearnInfo4& info_;
  const GRImage_struct *image_, *mask_;
  int bitDepth_;
  ImagePyramid pyramid_;
  TemplateGradientData gradientData_;
  bool isRimless_ = false;
};

}  // namespace

std::shared_ptr<const LearntTemplate> LearnTemplate(SampleKind kind, const GRImage_struct* image,
                                                    const GRImage_struct* mask,
                                                    const LearnInfo4& info, bool hardensMask) {
  const bool turns = info.angles.lower != 0 || info.angles.upper != 0;
  ThrowUnless(HasPixels(image), kPatternNoSamplePoints);
  RequireAddressable(image, turns);
  const AutoGRImage workMask(OVRA_IMAGE_U8);
  CopyMask(image, mask, hardensMask, workMask);
  RequireValuesWithinDepth(image);

  const auto learnt = std::make_shared<LearntTemplate>();
  learnt->kind = kind;
  learnt->width = image->width;
  learnt->height = image->height;
  learnt->pixelType = image->type;
  learnt->info = info;
  // Keeps the mask as given, not the working copy, so that a missing one stays null and
  // ChooseLevels can tell.
  learnt->mask = SharedCopyOf(mask);
  learnt->maximumLevel = MaximumLevelOf(image->width, image->height);
  CheckPyramidLevel(learnt->maximumLevel);
  // Taken at full size and without widening, so pixels next to the mask still count.
  if (kind == SampleKind::kGreyValue) learnt->freeRuns = SelectFreePixels(workMask).runs;

  Learner learner(*learnt, image, workMask);
  learner.ChooseLevels();
  // The range 0 to 0 gives shift levels alone, 0 to 30 gives both, and 10 to 30 gives turned
  // levels alone.
  if (info.angles.lower == 0) learnt->shift = learner.LearnShiftLevels();
  if (turns) learnt->rotation = learner.LearnRotationLevels();
  return learnt;
}

void GetGradientPyramidInformationImpl(const GRImage_struct* image, const GRImage_struct* mask,
                                       int degrees, int percentage,
                                       std::span<GRImage_struct* const> outputs) {
  ThrowUnless(outputs.size() <= kHighestPyramidLevel, kBadPyramidLevel);
  // The limit for turned images applies even at 0 degrees, as the levels always come from a
  // TurnedPyramid.
  RequireAddressable(image, /*turns=*/true);
  const AutoGRImage workMask(OVRA_IMAGE_U8);
  CopyMask(image, mask, /*hardens=*/false, workMask);
  const int top = int(outputs.size()) - 1;
  const auto images = TurnedPyramid::OfImage(image, degrees, top, kNoFilter);
  const auto masks = TurnedPyramid::OfMask(workMask, degrees, top, kNoFilter);
  for (int level = 0; level <= top; ++level) {
    // A percentage of 0 or less takes the default of each level and permits the automatic share. A
    // positive one is used as it is, even below 5, where learning would fall back to the default.
    const bool automatic = percentage <= 0;
    const TemplateLevel points = SelectLevelFeatures(
        images[level], masks[level], automatic ? DefaultEdgePercentage(level) : percentage, level,
        automatic);
    const AutoGRImage all(OVRA_IMAGE_FLOAT, points.width, points.height), selected(all.get());
    const Plane<float> from = WritablePixelsOf<PixelFloat32>(all),
                       to = WritablePixelsOf<PixelFloat32>(selected);
    ComputeGradientMagnitudes(images[level], from);
    for (const LevelRun& run : points.runs) {
      // Runs count from the centre, so half the size is added to get back to image coordinates.
      const int x = run.x + points.width / 2, y = run.y + points.height / 2;
      std::copy_n(&from(x, y), run.length, &to(x, y));
    }
    ThrowIfError(DuplicateImage(selected, outputs[level]));
  }
}

}  // namespace PatternMatching
