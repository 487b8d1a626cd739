/*
 * Moves option records into a session's Settings and back out again. Each Apply overload takes one
 * record and either resets that record's group of settings or hands its fields over in turn, so a
 * refused field leaves the ones before it already changed. The Fill overloads run the other way.
 * Thresholding and spacing records come in two generations, which share one template for their
 * common fields; the second-generation overloads add only what is extra.
 */
#include "ocr/interface/options.h"

#include <algorithm>

namespace Ocr {
namespace {

using S = Settings;

// The mode goes first because it decides below which of the two grey ranges receives the record's
// lower and upper limits.
void ApplyThreshold(const auto& options, Settings& settings) {
  settings.Set(&S::thresholdMode, options.mode);
  // Both ranges are opened fully before one is set, so the range the mode does not use cannot keep
  // limits from an earlier call.
  settings.fixedRange = settings.autoLimits = kAllGreys;
  const GreyRange range{options.lower, options.upper};
  if (options.mode == OVRA_OCR_FIXED) {
    settings.SetFixedRange(range);
  } else {
    settings.SetAutoLimits(range);
  }
  settings.Set(&S::darkCharacters, options.darkCharacters);
  settings.Set(&S::blockCount, options.blockCount);
  settings.Set(&S::thresholdMethod, options.histogramTails);
  // Any nonzero number counts as true: a record with 2 here is read back as 1 by FillThreshold.
  settings.Set(&S::dualThreshold, options.dualThreshold != 0);
  settings.Set(&S::erosions, options.erosions);
  settings.Set(&S::rejectBorder, options.rejectBorder);
}

void FillThreshold(auto& options, const Settings& settings) {
  // Picks the range by the same test as ApplyThreshold. The record has room for only one range, so
  // the unused one is not reported.
  const GreyRange range =
      settings.thresholdMode == OVRA_OCR_FIXED ? settings.fixedRange : settings.autoLimits;
  options.mode = settings.thresholdMode;
  options.lower = range.lower;
  options.upper = range.upper;
  options.blockCount = settings.blockCount;
  options.histogramTails = settings.thresholdMethod;
  options.dualThreshold = settings.dualThreshold;
  options.darkCharacters = settings.darkCharacters;
  options.rejectBorder = settings.rejectBorder;
  options.erosions = settings.erosions;
}

void ApplySpacing(const auto& options, Settings& settings) {
  settings.SetLimits(options);
  settings.Set(&S::cutAtWeakestColumn, options.cutAtWeakestColumn != 0);
}

void FillSpacing(auto& options, const Settings& settings) {
  options.minSpacing = settings.minSpacing;
  options.minSize = settings.minSize;
  options.maxSize = settings.maxSize;
  options.maxHorizontalGap = settings.maxHorizontalGap;
  options.maxVerticalGap = settings.maxVerticalGap;
  options.minWidth = settings.minWidth;
  options.maxWidth = settings.maxWidth;
  options.minHeight = settings.minHeight;
  options.maxHeight = settings.maxHeight;
  options.cutAtWeakestColumn = settings.cutAtWeakestColumn;
}

}  // namespace

void Apply(const TextReadOptions* options, Settings& settings) {
  // Only the read group is reset; threshold and spacing settings keep their values.
  if (!options) return settings.Reset<ReadSettings>();
  settings.Set(&S::acceptanceLevel, options->acceptanceLevel);
  settings.Set(&S::sizeTolerance, options->sizeTolerance);
  settings.Set(&S::compareVariant, options->compareVariant);
  settings.Set(&S::substitution, options->substitution);
  settings.Set(&S::featureMode, options->featureMode);
}

// The caller must keep count within the record's array; ReadReport clamps it beforehand. The count
// is set before the loop so that the positions exist when they are filled.
void ApplyValidCharacters(const TextReadOptions& options, uint32_t count, ValidCharacters& valid) {
  valid.SetCount(count);
  for (size_t i = 0; i < count; ++i)
    valid.Set(i, OVRA_OCR_CUSTOM, FieldText(options.validCharacters[i]));
}

void Apply(const CharThresholdOptions* options, Settings& settings) {
  if (!options) return settings.Reset<ThresholdSettings>();
  ApplyThreshold(*options, settings);
}

void Apply(const CharThresholdOptions2* options, Settings& settings) {
  if (!options) return settings.Reset<ThresholdSettings>();
  // A refused strategy throws here, before any of the shared threshold fields is touched.
  settings.Set(&S::strategy, options->strategy);
  ApplyThreshold(*options, settings);
  // The window and the colour ranges are replaced whole. The record has no object type of its own,
  // so it is derived from darkCharacters, and Fill has no need to return it.
  settings.local = {.windowWidth = int32_t(options->localWidth),
                    .windowHeight = int32_t(options->localHeight),
                    .objectType = options->darkCharacters != 0};
  settings.colour = {options->colorMode, std::to_array(options->colorRanges)};
}

void Apply(const CharSpacingOptions* options, Settings& settings) {
  if (!options) return settings.Reset<SpacingSettings>();
  ApplySpacing(*options, settings);
}

void Apply(const CharSpacingOptions2* options, Settings& settings) {
  if (!options) return settings.Reset<SpacingSettings>();
  ApplySpacing(*options, settings);
  settings.Set(&S::readLines, options->readLines);
  settings.Set(&S::lineSeparator, options->lineSeparator);
  settings.Set(&S::shortestCut, options->shortestCut);
  settings.Set(&S::spaceGap, options->spaceGap);
}

// Unlike Apply, this also returns the session's own valid characters. The count is written first
// and then bounds the loop over the record's entries.
void Fill(TextReadOptions* options, const Settings& settings) {
  if (!options) return;
  options->acceptanceLevel = settings.acceptanceLevel;
  options->sizeTolerance = settings.sizeTolerance;
  options->compareVariant = settings.compareVariant;
  options->featureMode = settings.featureMode;
  options->substitution = char(settings.substitution);
  options->validCount = settings.valid.count();
  for (int i = 0; i < options->validCount; ++i)
    CopyToField(settings.valid.CustomAt(i), options->validCharacters[i]);
}

void Fill(CharThresholdOptions* options, const Settings& settings) {
  if (options) FillThreshold(*options, settings);
}

void Fill(CharThresholdOptions2* options, const Settings& settings) {
  if (!options) return;
  FillThreshold(*options, settings);
  options->strategy = settings.strategy;
  options->localWidth = settings.local.windowWidth;
  options->localHeight = settings.local.windowHeight;
  options->colorMode = settings.colour.mode;
  std::ranges::copy(settings.colour.ranges, options->colorRanges);
}

void Fill(CharSpacingOptions* options, const Settings& settings) {
  if (options) FillSpacing(*options, settings);
}

void Fill(CharSpacingOptions2* options, const Settings& settings) {
  if (!options) return;
  FillSpacing(*options, settings);
  options->readLines = settings.readLines;
  options->lineSeparator = settings.lineSeparator;
  options->shortestCut = settings.shortestCut;
  options->spaceGap = settings.spaceGap;
}

}  // namespace Ocr
