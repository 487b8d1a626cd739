// The stored form of a colour template, and the check of what is loaded.
#include "frame/objects/stored_fields.h"
#include "patternmatching/colour/colour_template.h"
#include "patternmatching/store/extra_info.h"

using namespace PatternMatching;
using namespace PatternMatching::Colour;

namespace {

constexpr uint32_t kWithHueFlag = 0x71000;  // a content version

// Written so that a NaN, which fails both comparisons, is refused too.
bool AreShares(std::span<const double> values) {
  return std::ranges::all_of(values, [](double share) { return share >= 0 && share <= 1; });
}

bool IsSound(const ColorSearchRow& row) {
  return row.farthestX >= 1 && row.farthestY >= 1 && row.low <= row.mid && row.mid <= row.high &&
         row.high <= 1000;
}

// The span is cut by the caller's `binCount`, not by the loaded one. A step must fit both the
// pixel count and the shorter side, so a spectrum of no pixels fails as well.
bool IsSound(const ColorSpectrum& spectrum, int binCount, int side) {
  return spectrum.binCount == binCount && spectrum.step >= 1 &&
         spectrum.step <= std::min(spectrum.pixelCount, side) && spectrum.hueBinWidth >= 0 &&
         spectrum.hueBinWidth <= 255 && IsSmoothingFlag(spectrum.smoothing) &&
         AreShares(std::span(spectrum.shares).first(binCount));
}

bool IsSound(const DominantColorBins& dominant, int binCount) {
  const auto isBin = [&](int32_t bin) { return bin >= 0 && bin < binCount; };
  // The count is checked before it is used as a length, or a damaged one would lead past the end
  // of the arrays. A bin that is listed twice is accepted.
  return dominant.count >= 0 && dominant.count <= binCount &&
         std::all_of(dominant.bins.begin(), dominant.bins.begin() + dominant.count, isBin) &&
         AreShares(std::span(dominant.shares).first(dominant.count));
}

// Reports the first failure, with the steps of an entry tested before its spectra. The three
// sensitivities must have 16, 30 and 58 bins.
Status CheckBlock(const ColorFeatureBlock& block) {
  const int side = std::min(block.width, block.height);
  for (int sensitivity = 0; sensitivity < kSensitivities; ++sensitivity) {
    const int binCount = BinCountOf(sensitivity);
    for (int strategy = 0; strategy < kStrategies; ++strategy) {
      const ColorFeatureEntry& entry = block.entries[sensitivity][strategy];
      const auto [x, y] = entry.scanStep;
      if (!IsSound(block.rows[strategy]) || x < 1 || y < 1 || x > block.width || y > block.height)
        return kColorTemplateBadSteps;
      if (!IsSound(entry.sought, binCount, side) || !IsSound(entry.scored, binCount, side) ||
          !IsSound(entry.dominant, binCount) || entry.flagBinCount != binCount ||
          uint32_t(entry.flaggedCount) > kMostBins)
        return kColorTemplateBadSpectrum;
    }
  }
  return kSuccess;
}

bool LiesIn(const ColorFeatureBlock& part, const ColorFeatureBlock& whole) {
  const auto [x, y] = part.corner;
  // Subtracting `x` from the whole, instead of adding it to the loaded width of the part, cannot
  // overflow once `x` is known not to be negative. In a whole 100 wide, a part at x 30 may be at
  // most 70 wide.
  return x >= 0 && y >= 0 && part.width <= whole.width - x && part.height <= whole.height - y;
}

// As in the other exchange functions here, the same calls serve loading and saving. Their order
// and the runs of zeros are the stored layout, so a change to either makes earlier data
// unreadable.
void ExchangeDescriptor(PropertyExchange& exchange, ColorFeatureBlock& block) {
  ExchangeZeros(exchange, 4);
  exchange(block.imageType, block.width, block.height, block.lineWidth, block.corner);
  ExchangeZeros(exchange, 8);
}

// `hasDominant` is a copy: saving writes it, while loading reads it and drops it, because the
// count of dominant bins that is stored later says the same.
void ExchangeSpectrum(PropertyExchange& exchange, ColorSpectrum& spectrum, uint32_t hasDominant) {
  exchange(spectrum.binCount);
  ExchangeZeros(exchange, 4);
  exchange(spectrum.shares, spectrum.pixelCount);
  ExchangeZeros(exchange, 4);
  exchange(spectrum.hueBinWidth, spectrum.step, spectrum.smoothing, hasDominant);
  ExchangeZeros(exchange, 4);
}

void ExchangeFeatures(PropertyExchange& exchange, ColorFeatureBlock& block) {
  ExchangeAsTheyLie(exchange, block.rows);
  ExchangeZeros(exchange, 4);
  for (auto& ofSensitivity : block.entries) {
    for (ColorFeatureEntry& entry : ofSensitivity) {
      ExchangeZeros(exchange, 8);
      exchange(entry.scanStep, entry.flagBinCount, entry.flaggedCount, entry.flags);
      ExchangeSpectrum(exchange, entry.scored, false);
      ExchangeSpectrum(exchange, entry.sought, entry.dominant.count > 0);
      exchange(entry.dominant.count, entry.dominant.bins);
      ExchangeZeros(exchange, 4);
      exchange(entry.dominant.shares);
    }
  }
  // These are 58 * 8 = 464 bytes.
  ExchangeZeros(exchange, kMostBins * sizeof(double));
}

// Two groups of three tables, which are empty but for the index at which they start.
void ExchangeReservedTables(PropertyExchange& exchange, std::vector<uint8_t>& bytes) {
  // The first group takes 4 + 3 * (4 + 12 + 544 * 2) + 61 * 8 = 3,804 bytes, and the second, with
  // 2,944 and 360, takes 20,604. The loop below must write exactly this many, since loading takes
  // the two groups as one block.
  constexpr size_t kBytes = 3'804 + 20'604;  // of the two groups
  // Loaded bytes are kept and saved again as they were; a template that has none gets the empty
  // tables.
  if (exchange.IsLoading() || !bytes.empty()) return ExchangeElements(exchange, bytes, kBytes);
  for (const auto& [elements, points] : {std::pair(544, 60), std::pair(2'944, 360)}) {
    ExchangeZeros(exchange, 4);
    for (int table = 0; table < 3; ++table) {
      uint32_t start = 32;
      exchange(start);
      ExchangeZeros(exchange, 12 + elements * sizeof(int16_t));
    }
    ExchangeZeros(exchange, (1 + points) * sizeof(Point_struct));
  }
}

void ExchangeShape(PropertyExchange& exchange, First::SharedTemplate& shape,
                   const ColorFeatureBlock& whole, Status damaged) {
  const Status status =
      StatusOf([&] { First::ExchangeSampledTemplate(exchange, shape, whole.width, whole.height); });
  // An early end of the data and a lack of memory keep their own status; other failures become the
  // one that names the damaged shape.
  if (status) throw status == kDataEndEarly || status == kOutOfMemory ? status : damaged;
}

void Exchange(PropertyExchange& exchange, ColorPatternTemplate& learnt, uint32_t version) {
  // Loading overwrites both flags with the stored ones, which tell which shapes follow at the end.
  // The shapes come after `whole` because they are exchanged with its size.
  uint32_t hasHue = learnt.hue != nullptr, hasLuminance = learnt.luminance != nullptr;
  exchange(learnt.featureMode, learnt.learnMode, learnt.saturationThreshold);
  ExchangeDescriptor(exchange, learnt.whole);
  exchange(hasHue, hasLuminance);
  ExchangeFeatures(exchange, learnt.whole);
  ExchangeZeros(exchange, 4);
  ExchangeDescriptor(exchange, learnt.square);
  ExchangeFeatures(exchange, learnt.square);
  ExchangeReservedTables(exchange, learnt.reservedTables);
  if (version >= kWithHueFlag) {
    exchange(learnt.usesHue);
    ExchangeZeros(exchange, 12);
  } else if (exchange.IsLoading()) {
    // Earlier content lacks the flag, so it is derived: 0 if there is only a luminance shape,
    // otherwise 1. Saving in such a version leaves the template's own flag alone.
    learnt.usesHue = hasHue || !hasLuminance;
  }
  if (hasHue) ExchangeShape(exchange, learnt.hue, learnt.whole, kColorTemplateBadHueData);
  if (hasLuminance)
    ExchangeShape(exchange, learnt.luminance, learnt.whole, kColorTemplateBadLuminanceData);
}

}  // namespace

void ColorPatternTemplate::Validate() const {
  ThrowUnless(featureMode <= kLastFeatureMode, kColorTemplateBadFeatureMode);
  ThrowUnless(learnMode <= kLastLearnMode, kColorTemplateBadLearnMode);
  ThrowUnless(saturationThreshold <= 255, kColorTemplateBadSaturation);
  ThrowUnless(whole.width <= whole.lineWidth && whole.corner.x == 0 && whole.corner.y == 0,
              kColorTemplateBadGeometry);
  ThrowUnless(std::min(whole.width, whole.height) >= 8, kColorTemplateTooSmall);
  const bool turns = Learns(learnMode, kRotationBit);
  if (HasFeature(featureMode, kShapeBit)) {
    // A hue shape must have learnt shifts, and also rotation if the template as a whole turns.
    // With `usesHue` at 0 a missing hue shape is no error.
    ThrowUnless(usesHue == 0 || (usesHue == 1 && hue && Learns(hue->learnMode, kShiftBit) &&
                                 (hue->rotation || !turns)),
                kColorTemplateBadHueData);
    ThrowUnless(luminance != nullptr, kColorTemplateBadLuminanceData);
  }
  if (!HasFeature(featureMode, kColourBit)) return;
  ThrowIfError(CheckBlock(whole));
  // The square is checked only for templates that turn; without rotation its stored content may be
  // anything.
  if (!turns) return;
  ThrowUnless(LiesIn(square, whole) && CheckBlock(square) == kSuccess, kColorTemplateBadSquare);
  ThrowUnless(square.width <= square.lineWidth, kColorTemplateSquareTooWide);
}

Status PatternMatching::ExchangeColourPatternTemplate(PropertyExchange& exchange,
                                                      Descriptors& parts,
                                                      const GRImage_struct* image,
                                                      uint32_t version) {
  return StatusOf([&] {
    // The functions above take references that can be written, since they also load. Saving needs
    // the cast for that alone: the one field that Exchange assigns itself is assigned only when
    // loading.
    if (!exchange.IsLoading())
      return Exchange(exchange, const_cast<ColorPatternTemplate&>(*parts.colourTemplate), version);
    const auto loaded = std::make_shared<ColorPatternTemplate>();
    Exchange(exchange, *loaded, version);
    loaded->Validate();
    ThrowUnless(
        image && loaded->whole.width == image->width && loaded->whole.height == image->height,
        kColorTemplateBadGeometry);
    // Reached only after every check has passed, so a failed load leaves the earlier template in
    // `parts`.
    parts.colourTemplate = loaded;
  });
}
