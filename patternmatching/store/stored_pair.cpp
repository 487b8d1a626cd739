// The stored form of a pair. Its parts follow each other without gaps; a flag is a byte that tells
// whether the next part is there, and an int32_t of 1 stands before each sample set:
//
//   flag, grey-value template
//   flag, gradient template
//   match offset, angle offset, value range
//   companion image                 since the content version of ovraLearnPattern5
//
// and of one template:
//
//   format, size and kinds          48 bytes
//   mask image, its flag            here the flag comes last; an empty image stands for none
//   points that count               grey values alone
//   flag, levels for shifts         their number, the levels, the sample set
//   flag, levels for rotations      their number, the entries of each, the range, what follows from
//                                   these, the sample set, a byte of 1
//   flag, learn options
//   maximum and start level
//   initial level, sample counts    since the format 13.1
//   filter mode, edge percentage    since ovraLearnPattern6; the second for gradients alone
#include "patternmatching/store/stored_pair.h"

#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/template/level_points.h"
#include "patternmatching/store/stored_level.h"
#include "patternmatching/store/stored_sample_set.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

using Lumeno::ExchangeCount;

// A presence byte; a loaded object is made.
template <class T>
bool ExchangePresence(PropertyExchange& exchange, std::optional<T>& object) {
  bool present = object.has_value();
  exchange(present);
  if (present && exchange.IsLoading()) object.emplace();
  return present;
}

// Not so for (-180, 180), which is learnt without its lower end.
bool IsLearntFrom0To360(DegreeRange range) { return AngleRangeList(range).size() > 360; }

// One pass over a template. What follows from other fields is saved, but made anew after a load.
class TemplatePass {
 public:
  TemplatePass(PropertyExchange& exchange, LearntTemplate& learnt, const GRImage_struct* image)
      : exchange_(exchange), learnt_(learnt), image_(image) {}

  void Run(uint32_t contentVersion) {
    const bool hasInitialLevel = Header();
    Mask();
    if (IsGrey()) PointList();
    if (ExchangePresence(exchange_, learnt_.shift)) Shift(*learnt_.shift);
    const Status rotation = StatusOf([&] {
      if (ExchangePresence(exchange_, learnt_.rotation)) Rotation(*learnt_.rotation);
    });
    ThrowUnless(rotation == kSuccess, kOutOfMemory);
    Info();
    if (exchange_.IsLoading() && learnt_.rotation) RestoreRange(*learnt_.rotation);
    exchange_(learnt_.maximumLevel, learnt_.startLevel);
    if (hasInitialLevel) {
      std::vector<int32_t> counts = LargestSampleCounts();
      exchange_(learnt_.initialLevel, counts);
    }
    if (contentVersion >= kLearnPattern6Version) {
      exchange_(learnt_.info.filterMode);
      if (!IsGrey()) exchange_(learnt_.info.edgePercentage);
    }
    if (!exchange_.IsLoading()) return;
    CheckLevels();
    Rebuild();
  }

 private:
  bool IsGrey() const { return learnt_.kind == SampleKind::kGreyValue; }

  // Returns whether the format has the initial level.
  bool Header() {
    std::array<uint16_t, 4> format{0, 1, 0, 13};
    int32_t word = 0, sharing = 0,
            levelKinds = (learnt_.shift ? 1 : 0) + (learnt_.rotation ? 2 : 0);
    int32_t hasPixels = 1, stride = learnt_.width, left = 0, top = 0, spare = 0;
    exchange_(format, word, sharing, levelKinds, hasPixels, learnt_.width, learnt_.height, stride,
              left, top, spare);
    if (image_) {
      RequireSound(HasPixels(image_) && learnt_.width == image_->width &&
                   learnt_.height == image_->height &&
                   std::max(learnt_.width, learnt_.height) <= INT16_MAX);
      learnt_.pixelType = image_->type;
    }
    constexpr std::pair kWithInitialLevel{13, 1};
    return std::pair<int, int>(format[3], format[1]) >= kWithInitialLevel;
  }

  void Mask() {
    bool hasMask = learnt_.mask != nullptr;
    ExchangeImage(exchange_, learnt_.mask);
    exchange_(hasMask);
    if (!exchange_.IsLoading()) return;
    if (!hasMask) learnt_.mask = nullptr;
    const GRImage_struct* mask = ImageOrNull(learnt_.mask);
    RequireSound(!hasMask || (mask && mask->type == OVRA_IMAGE_U8 && SameSize(mask, image_)));
    if (!IsGrey()) return;
    const AutoGRImage blank(OVRA_IMAGE_U8, learnt_.width, learnt_.height);
    learnt_.freeRuns = SelectFreePixels(mask ? mask : blank.get()).runs;
  }

  void PointList() {
    size_t count = 0;
    for (const LevelRun& run : learnt_.freeRuns) count += run.length;
    RequireSound(ExchangeCount(exchange_, count) == count);
    for (const LevelRun& run : learnt_.freeRuns) {
      for (int i = 0; i < run.length; ++i) {
        int16_t x = int16_t(run.x + i), y = run.y;
        exchange_(x, y);
      }
    }
  }

  template <class T>
  int LevelCount(std::vector<T>& levels) {
    const uint32_t count = ExchangeCount(exchange_, levels.size());
    RequireSound(count > 0 && count <= kHighestPyramidLevel + 1);
    if (exchange_.IsLoading()) levels.resize(count);
    return int(count);
  }

  void SampleSet(TemplateSampleSet& set, bool withRotation) {
    int32_t present = 1;
    exchange_(present);
    RequireSound(present && ExchangeTemplateSampleSet(exchange_, set, learnt_.width,
                                                      learnt_.height) == withRotation);
  }

  void Shift(ShiftLevels& shift) {
    for (int level = 0, count = LevelCount(shift.levels); level < count; ++level) {
      ExchangeTemplateLevel(exchange_, shift.levels[level], learnt_.kind, level);
      RequireFit(shift.levels[level], level, 0);
      RequireSound(!shift.levels[level].samplesDropped);
    }
    SampleSet(shift.sampleSet, /*withRotation=*/false);
  }

  // A whole turn but (-180, 180) is stored as (0, 360): other readers count the entries by the
  // range, and take (-90, 270) for a single degree.
  void Range(RotationLevels& rotation) {
    DegreeRange range = IsLearntFrom0To360(rotation.range) ? DegreeRange{0, 360} : rotation.range;
    exchange_(range.lower, range.upper);
    if (exchange_.IsLoading()) rotation.range = range;
  }

  // The range that was asked for stands with the other learn options.
  void RestoreRange(RotationLevels& rotation) const {
    if (IsLearntFrom0To360(rotation.range) && IsLearntFrom0To360(learnt_.info.angles))
      rotation.range = learnt_.info.angles;
  }

  void Rotation(RotationLevels& rotation) {
    constexpr size_t kMostEntries = 362;
    for (int level = 0, count = LevelCount(rotation.levels); level < count; ++level) {
      std::vector<TemplateLevel>& entries = rotation.levels[level];
      const uint32_t entryCount = ExchangeCount(exchange_, entries.size());
      RequireSound(entryCount <= kMostEntries);
      if (exchange_.IsLoading()) entries.resize(entryCount);
      for (TemplateLevel& entry : entries)
        ExchangeTemplateLevel(exchange_, entry, learnt_.kind, level);
    }
    Range(rotation);
    std::vector<StoredBox> boxes;
    for (const LevelBox& box : rotation.boxes) boxes.push_back(ToStoredBox(box));
    std::vector<uint32_t> minimumRanges = rotation.minimumRanges;
    exchange_(boxes);
    if (IsGrey()) exchange_(minimumRanges);
    SampleSet(rotation.sampleSet, /*withRotation=*/true);
    bool flag = true;
    exchange_(flag);
    if (exchange_.IsLoading()) CompleteLoaded(rotation);
  }

  void CompleteLoaded(RotationLevels& rotation) const {
    rotation.degrees = AngleRangeList(rotation.range);
    rotation.degrees.insert(rotation.degrees.begin(), 0);
    for (size_t level = 0; level < rotation.levels.size(); ++level) {
      RequireSound(rotation.levels[level].size() == rotation.degrees.size());
      for (size_t entry = 0; entry < rotation.degrees.size(); ++entry)
        RequireFit(rotation.levels[level][entry], int(level), rotation.degrees[entry]);
    }
    rotation.Complete();
  }

  void RequireFit(const TemplateLevel& record, int level, int degrees) const {
    const auto [width, height] = TurnedSize({learnt_.width, learnt_.height}, degrees);
    RequireSound(std::max(width, height) <= INT16_MAX &&
                 record.width == DivideRoundingUp(width, 1 << level) &&
                 record.height == DivideRoundingUp(height, 1 << level));
    if (IsGrey() && learnt_.pixelType == OVRA_IMAGE_U8)
      RequireSound(
          std::ranges::all_of(record.samples, [](int grey) { return std::abs(grey) <= 255; }));
  }

  void Info() {
    LearnInfo4& info = learnt_.info;
    bool present = true, hasPercentages = !IsGrey(), hasExtension = true;
    exchange_(present);
    if (!present) return;
    std::vector<uint16_t> percentages;
    for (int level = 0; level <= learnt_.maximumLevel; ++level)
      percentages.push_back(uint16_t(info.EdgePercentageAt(level)));
    exchange_(info.sampleCount, info.sampleFraction, info.matchOffset, info.angleOffset,
              info.initialLevel, info.angles.lower, info.angles.upper, info.kinds, info.filterMode,
              info.edgePercentage, hasPercentages);
    if (hasPercentages) exchange_(percentages);
    exchange_(hasExtension);
  }

  std::vector<int32_t> LargestSampleCounts() const {
    std::vector<int32_t> counts;
    if (!learnt_.rotation) return counts;
    for (const std::vector<TemplateLevel>& entries : learnt_.rotation->levels)
      counts.push_back(
          int32_t(std::ranges::max_element(entries, {}, &TemplateLevel::sampleCount)->sampleCount));
    return counts;
  }

  void CheckLevels() const {
    const auto& [shift, rotation] = std::tie(learnt_.shift, learnt_.rotation);
    const size_t count = size_t(learnt_.maximumLevel) + 1;
    RequireSound((shift || rotation) && (!shift || shift->levels.size() == count) &&
                 (!rotation || rotation->levels.size() == count));
    RequireSound(learnt_.initialLevel >= 0 && learnt_.initialLevel <= learnt_.startLevel &&
                 learnt_.startLevel <= learnt_.maximumLevel);
    for (size_t level = learnt_.initialLevel; rotation && level < count; ++level)
      RequireSound(std::ranges::none_of(rotation->levels[level], &TemplateLevel::samplesDropped));
    learnt_.info.Validate();
  }

  void Rebuild() {
    const AutoGRImage filtered(image_->type);
    PreprocessLearnImage(learnt_.info.filterMode, image_, filtered);
    const TemplateGradientData data(filtered);
    if (learnt_.shift)
      FillSampleSetDerivatives(learnt_.shift->sampleSet, data, filtered, /*withRotation=*/false);
    if (learnt_.rotation)
      FillSampleSetDerivatives(learnt_.rotation->sampleSet, data, filtered, /*withRotation=*/true);
  }

  PropertyExchange& exchange_;
  LearntTemplate& learnt_;
  const GRImage_struct* image_;
};

}  // namespace

void ExchangeLearntTemplatePair(PropertyExchange& exchange, LearntTemplatePair& pair,
                                const GRImage_struct* image, uint32_t contentVersion) {
  const auto exchangeTemplate = [&](std::shared_ptr<const LearntTemplate>& slot, SampleKind kind) {
    bool present = slot != nullptr;
    exchange(present);
    if (!present) return;
    if (exchange.IsLoading()) slot = std::make_shared<LearntTemplate>();
    auto& learnt = const_cast<LearntTemplate&>(*slot);
    if (exchange.IsLoading()) learnt.kind = kind;
    TemplatePass(exchange, learnt, image).Run(contentVersion);
  };
  exchangeTemplate(pair.greyValues, SampleKind::kGreyValue);
  exchangeTemplate(pair.gradients, SampleKind::kGradient);
  exchange(pair.matchOffset, pair.angleOffset, pair.valueRange);
  RequireSound(std::isfinite(pair.angleOffset + pair.matchOffset.x + pair.matchOffset.y));
  if (contentVersion >= kLearnPattern5Version) ExchangeImage(exchange, pair.companion);
}

void ExchangeImage(PropertyExchange& exchange, SharedImage& image) {
  const SharedImage stored =
      image && !exchange.IsLoading() ? image : std::make_shared<AutoGRImage>(OVRA_IMAGE_U8);
  ThrowIfError(DoImagePropertyExchange(*stored, exchange));
  if (exchange.IsLoading()) image = HasPixels(*stored) ? stored : nullptr;
}

}  // namespace PatternMatching
