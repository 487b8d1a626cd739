/*
 * Learns a colour template from an image and attaches it to that image. A setup byte array is made
 * from checked arguments, then unpacked and checked again when learning starts. The colour part
 * counts the template's pixels into spectra, one entry per sensitivity and strategy, for the whole
 * template and, if turning is learnt, for its central square. The shape part learns sampled
 * templates of the lightness and hue planes. The size and place of a block must be described
 * before its colours are learnt, and the finished template is attached last.
 */
#include <numeric>

#include "patternmatching/colour/colour_template.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/colour_planes.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching::Colour {
namespace {

using FinestSpectrum = std::array<double, kMostBins>;
enum IgnoreBit : uint32_t { kBlackBit = 1, kWhiteBit = 2, kLastIgnoreMode = 3 };

// The fixed head of the byte array, with the spectra that follow it already unpacked and checked.
struct LearnSettings : LearnSetup {
  std::vector<FinestSpectrum> ignored;
};

// The shares must add up to 1, give or take 0.001 for rounding. The size is tested before the
// minimum is taken, because `std::ranges::min` must not get an empty range. A NaN share makes the
// sum NaN, which fails both comparisons.
bool IsSpectrum(std::span<const double> shares) {
  const double sum = std::accumulate(shares.begin(), shares.end(), 0.0);
  return shares.size() == kMostBins && sum >= 0.999 && sum <= 1.001 &&
         std::ranges::min(shares) >= 0;
}

LearnSettings SettingsOf(std::span<const uint8_t> bytes) {
  LearnSetup head;
  if (bytes.empty()) return {head, {}};
  ThrowUnless(bytes.size() >= sizeof head, kColorLearnBadSetup);
  // Copied rather than cast, since the bytes need not be aligned for the struct.
  std::memcpy(&head, bytes.data(), sizeof head);
  const bool hasColours = head.hasColours[0] || head.hasColours[1];
  // Without either flag no bytes are left for colours, so the check below then refuses a colour
  // count other than 0.
  std::span<const uint8_t> colours = hasColours ? bytes.subspan(sizeof head) : bytes.first(0);
  // This must come before the vector is sized by `colourCount`. A negative count becomes a huge
  // unsigned number and so fails the last comparison.
  ThrowUnless(head.learnMode <= kLastLearnMode && head.featureMode <= kLastFeatureMode &&
                  head.saturationThreshold <= 255 && head.ignoreMode <= kLastIgnoreMode &&
                  IsSmoothingFlag(head.smoothing) &&
                  head.valuesPerColour == (head.colourCount ? kMostBins : 0) &&
                  uint32_t(head.colourCount) <= colours.size() / sizeof(FinestSpectrum),
              kColorLearnBadSetup);
  LearnSettings settings{head, std::vector<FinestSpectrum>(head.colourCount)};
  for (FinestSpectrum& colour : settings.ignored) {
    // Each load hands back the bytes after the spectrum it has read, so the loop walks through the
    // rows.
    colours = Lumeno::LoadFromBytes(colours, colour);
    ThrowUnless(IsSpectrum(colour), kColorLearnBadSetup);
  }
  ThrowUnless(IsLearnMode(head.shapeLearnMode), kColorLearnBadShapeSetup);
  return settings;
}

// In a spectrum of `binCount` bins, for which neighbouring hues of one saturation are joined. Each
// hue has a bin for either saturation, and black and white come last.
int LargestBinOf(const FinestSpectrum& colour, int binCount) {
  constexpr int kHueBins = kMostBins - 2;
  // How many neighbouring hues of the finest spectrum share one hue here. With 2 joined, bin 7 is
  // hue 3 with saturation 1; it goes to hue 3 / 2 = 1, thus to the reduced bin 2 * 1 + 1 = 3.
  const int joined = kHueBins / (binCount - 2);
  FinestSpectrum reduced{};
  for (int bin = 0; bin < kHueBins; ++bin) {
    const int hue = bin / 2 / joined, saturation = bin % 2;
    reduced[2 * hue + saturation] += colour[bin];
  }
  reduced[binCount - 2] = colour[kMostBins - 2];
  reduced[binCount - 1] = colour[kMostBins - 1];
  // Of equally large bins, the first is taken.
  return int(std::ranges::max_element(reduced) - reduced.begin());
}

// Black is the last bin but one and white the last, as in `LargestBinOf`. An ignored colour flags
// just its largest bin, and two colours with the same one flag it once.
BinFlags FlagsOf(const LearnSettings& settings, int binCount) {
  BinFlags flags{};
  flags[binCount - 2] = (settings.ignoreMode & kBlackBit) != 0;
  flags[binCount - 1] = (settings.ignoreMode & kWhiteBit) != 0;
  for (const FinestSpectrum& colour : settings.ignored) flags[LargestBinOf(colour, binCount)] = 1;
  return flags;
}

// Takes bins from the largest down until their sum exceeds 0.75: shares of 0.5, 0.2, 0.1, 0.1 and
// 0.1 give three bins, with the sums 0.5, 0.7 and 0.8. If the sum never gets that far, all bins
// are taken and the empty order ends the loop.
DominantColorBins DominantBinsOf(const ColorSpectrum& spectrum) {
  const std::vector<float> keys(spectrum.shares.begin(),
                                spectrum.shares.begin() + spectrum.binCount);
  std::vector<int> order = IndexSortAscending(keys);
  DominantColorBins dominant;
  for (double sum = 0; sum <= 0.75 && !order.empty(); order.pop_back()) {
    const int largest = order.back();
    dominant.bins[dominant.count] = largest;
    dominant.shares[dominant.count] = spectrum.shares[largest];
    ++dominant.count;
    sum += spectrum.shares[largest];
  }
  return dominant;
}

// How many rows and columns apart the pixels of a window lie that count.
int StepBetweenPixels(int strategy, int shorterSide) {
  // A shorter side of 64 gives the steps 1, 4, 4, 6 and 8 by strategy. Strategy 0 keeps step 1 at
  // all sizes, and the matcher's scores rely on that.
  int step = 2;
  if (shorterSide >= 17) step = 4;
  if (shorterSide >= 128) step = 6;
  const int steps[kStrategies] = {1, step, step, step * 3 / 2, step * 2};
  return steps[strategy];
}

void LearnEntry(BinnedRegion& region, int binCount, int strategy, const ColorFeatureBlock& block,
                const LearnSettings& settings, ColorFeatureEntry& entry) {
  // By strategy: how many windows the scan tries along the length of one.
  constexpr double kScansPerSide[kStrategies] = {3, 3, 2, 1.5, 1};
  ColorSpectrum layout;
  layout.binCount = entry.flagBinCount = binCount;
  // Two bins per hue, besides black and white, leave binCount / 2 - 1 hues. With 16 bins, that
  // would be 7 hues of about 36.4 each.
  layout.hueBinWidth = 255.0 / (binCount / 2 - 1);
  layout.step = StepBetweenPixels(strategy, std::min(block.width, block.height));
  layout.smoothing = settings.smoothing;

  // Rounded to the nearest pixel: a width of 100 gives 33, 33, 50, 67 and 100 by strategy. As
  // sides are at least 8, no step becomes 0.
  entry.scanStep = {int(block.width / kScansPerSide[strategy] + 0.5),
                    int(block.height / kScansPerSide[strategy] + 0.5)};
  entry.flags = FlagsOf(settings, binCount);
  // Above 0, this makes the matcher score found windows again without the ignored colours.
  entry.flaggedCount = int32_t(std::ranges::count(entry.flags, 1));
  entry.scored = entry.sought =
      layout.Of(region.CountsOf({0, 0, block.width, block.height}, layout.step));
  // Flagged bins go before smoothing, the same order in which the matcher treats the spectrum it
  // compares with `scored`. The dominant bins come last, as they are read from the finished
  // `sought`.
  entry.scored.RemoveFlagged(entry.flags);
  entry.sought.RemoveFlagged(entry.flags, 0.6);
  entry.scored.Smooth();
  entry.sought.Smooth();
  entry.dominant = DominantBinsOf(entry.sought);
}

void Describe(const GRImage_struct* image, Point_struct corner, int width, int height,
              ColorFeatureBlock& block) {
  block.imageType = image->type;
  block.lineWidth = image->pixelsPerLine;
  block.corner = corner;
  block.width = width;
  block.height = height;
}

// Needs the block's corner and size from `Describe`. The pixels are binned once per sensitivity,
// and all strategies count from that same region, whose own corner is (0, 0).
void LearnColorFeatureBlock(const GRImage_struct* image, const LearnSettings& settings,
                            ColorFeatureBlock& block) {
  const int width = block.width, height = block.height;
  const RectBounds bounds = BoundsOf(Rect_struct{block.corner.y, block.corner.x, height, width});
  for (int sensitivity = 0; sensitivity < kSensitivities; ++sensitivity) {
    const int binCount = BinCountOf(sensitivity);
    BinnedRegion region(image, bounds, binCount, int(settings.saturationThreshold));
    for (int strategy = 0; strategy < kStrategies; ++strategy)
      LearnEntry(region, binCount, strategy, block, settings, block.entries[sensitivity][strategy]);
  }
  // Strategies 0 to 2 may climb one template length, 3 and 4 one and a half: 40 or 60 pixels for a
  // width of 40. The bold ones also need higher scores before their steps shrink.
  const ColorSearchRow careful{width, height, 400, 550, 750};
  const ColorSearchRow bold{int(1.5 * width), int(1.5 * height), 500, 650, 850};
  block.rows = {careful, careful, careful, bold, bold};
}

void LearnColorFeatures(const GRImage_struct* image, const LearnSettings& settings,
                        ColorPatternTemplate& learnt) {
  LearnColorFeatureBlock(image, settings, learnt.whole);
  if (!Learns(settings.learnMode, kRotationBit)) return;
  // The shorter side, so at least one coordinate of the corner is 0. An image of 10 x 7 gives a
  // square of 7 at (1, 0), where the exact middle would be at 1.5.
  const int side = std::min(image->width, image->height);
  // If it cannot lie in the exact middle, it lies half a pixel to the left, or down.
  Describe(image, {(image->width - side) / 2, (image->height - side + 1) / 2}, side, side,
           learnt.square);
  LearnColorFeatureBlock(image, settings, learnt.square);
}

// Null if the plane has too little contrast.
First::SharedTemplate LearnPlane(const GRImage_struct* plane, uint32_t learnMode) {
  First::SharedTemplate learnt;
  // The exception becomes a status, so that low contrast can be told from other failures, which
  // are thrown again.
  const Status status = StatusOf([&] { learnt = First::LearnSampledTemplate(plane, learnMode); });
  if (status != kTemplateContrastTooLow) ThrowIfError(status);
  return learnt;
}

// Lightness is required, and too little contrast in it is an error. A hue plane without contrast
// is accepted: `usesHue` becomes 0, and the matcher leaves the hue score out.
void LearnShapeTemplates(const GRImage_struct* image, ColorPatternTemplate& learnt) {
  const AutoGRImage hue(OVRA_IMAGE_U8), luminance(OVRA_IMAGE_U8);
  ThrowIfError(ExtractColorPlanes(image, hue, nullptr, luminance, kColourHSL));
  // The hue score takes its grey values from the shift samples.
  const uint32_t mode = learnt.learnMode == 0 ? 0 : learnt.learnMode | kShiftBit;
  learnt.luminance = LearnPlane(luminance, mode);
  ThrowUnless(learnt.luminance != nullptr, kColorTemplateContrastTooLow);
  learnt.hue = LearnPlane(hue, mode);
  learnt.usesHue = learnt.hue != nullptr;
}

}  // namespace

std::vector<uint8_t> SetupLearnColorPatternImpl(uint32_t learnMode, uint32_t featureMode,
                                                uint32_t ignoreMode, Plane<const double> colours,
                                                uint32_t saturationThreshold) {
  LearnSetup head;
  if (learnMode <= kLastLearnMode) head.shapeLearnMode = head.learnMode = learnMode;
  if (featureMode <= kLastFeatureMode) head.featureMode = featureMode;
  if (saturationThreshold <= 255) head.saturationThreshold = saturationThreshold;
  if (ignoreMode <= kLastIgnoreMode) head.ignoreMode = ignoreMode;
  ThrowUnless(!Learns(head.learnMode, kRotationBit) || HasFeature(head.featureMode, kShapeBit),
              kColorMatchRotationWithoutShape);
  // The flag tells `SettingsOf` that spectra follow the head.
  if (!colours.empty())
    head.colourCount = colours.height, head.valuesPerColour = colours.width, head.hasColours[0] = 1;

  std::vector<uint8_t> bytes(sizeof head + head.colourCount * sizeof(FinestSpectrum));
  Lumeno::StrPropertyExchangeSave exchange(bytes);
  exchange.ExchangeBlock(&head, sizeof head);
  for (int row = 0; row < head.colourCount; ++row) {
    // Also refuses rows of another length than `kMostBins`, for which the array was not sized.
    ThrowUnless(IsSpectrum(colours.line(row)), kColorLearnBadIgnoredColors);
    for (double share : colours.line(row)) exchange(share);
  }
  return bytes;
}

void LearnColorPatternImpl(GRImage_struct* image, std::span<const uint8_t> setup) {
  const LearnSettings settings = SettingsOf(setup);
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(image->type), kNotAColorImage);
  ThrowUnless(std::min(image->width, image->height) >= 8, kColorTemplateTooSmall);
  const auto learnt = std::make_shared<ColorPatternTemplate>();
  learnt->featureMode = settings.featureMode;
  learnt->learnMode = settings.learnMode;
  learnt->saturationThreshold = settings.saturationThreshold;
  // Done even when only the shape is learnt, because the matcher takes the template's width and
  // height from here.
  Describe(image, {0, 0}, image->width, image->height, learnt->whole);
  if (HasFeature(settings.featureMode, kColourBit)) LearnColorFeatures(image, settings, *learnt);
  if (HasFeature(settings.featureMode, kShapeBit)) LearnShapeTemplates(image, *learnt);
  // Validated before it is attached, so a template that fails never reaches the image.
  learnt->Validate();
  Descriptors parts;
  parts.colourTemplate = learnt;
  AttachPatternTemplateDescriptors(image, std::move(parts));
}

}  // namespace PatternMatching::Colour
