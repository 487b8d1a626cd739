/*
 * Labels a colour image by class and proposes how far apart two windows may be and still share a
 * class. For labelling, the wanted list and the settings are checked first, then WindowClasses
 * gives each pixel a number, ApplyLabels turns numbers into labels and builds the report, and last
 * the result is written to the label image. Numbers are 0 for unknown and class index plus one
 * otherwise, and the label table is indexed by them. The proposal uses only the session's samples
 * and the window options, not an image.
 */
#include "classification/segmentation/segmentation.h"

#include <map>
#include <numeric>
#include <set>

#include "classification/segmentation/region_filter.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

constexpr uint32_t kSmallestWindow = 2;

// The caller's list or, without one, all classes with their numbers.
std::vector<ClassLabel> WantedLabels(const Session& session, std::span<const ClassLabel> labels) {
  std::set<std::string_view> names;
  for (const auto& [name, label] : labels) {
    ThrowUnless(name.empty() || session.FindClass(name), kSegmentationUnknownLabel);
    names.insert(name);
  }
  // The set drops repeated names, so a smaller set than list means that a name came twice. The
  // empty name takes part in this too.
  ThrowUnless(names.size() == labels.size(), kDuplicateName);
  if (!labels.empty()) return {labels.begin(), labels.end()};
  std::vector<ClassLabel> all;
  // The label is the size of the list before the push plus one, so the third record gets 3. A
  // record without a name gets 0 but still takes a place in the count.
  for (const ClassRecord& record : session.classes())
    all.push_back({record.name, record.name.empty() ? 0 : uint32_t(all.size() + 1)});
  return all;
}

// A label image of a colour type gets a new type by the number of labels: U8 for 255 of them, U16
// for 256. Another integer type stays as it is, but its largest value must reach that number. The
// values of the labels are not looked at here.
uint32_t LabelType(uint32_t type, size_t labelCount) {
  if (IsOneOf<PixelRGB32, PixelHSL32>(type))
    type = labelCount <= UINT8_MAX ? OVRA_IMAGE_U8 : OVRA_IMAGE_U16;
  ThrowUnless(IsInteger(type), kTypesDiffer);
  ForIntegerType(type, [&]<class P>(P) {
    ThrowUnless(labelCount <= std::numeric_limits<ValueOf<P>>::max(), kSegmentationTooManyLabels);
  });
  return type;
}

void CheckSettings(const Session& session, const GRImage_struct* source,
                   const SegmentationSettings& settings) {
  const auto [width, height, step, minArea, maxArea, refineEdges] = settings.options;
  // Signed 64-bit values let a step larger than the image give a negative room instead of wrapping
  // round. An image 100 wide with a step of 4 leaves room for windows up to 96 wide.
  const int64_t roomAcross = int64_t{source->width} - step,
                roomDown = int64_t{source->height} - step;
  ThrowUnless(session.IsTrained(), kClassifierNotTrained);
  ThrowUnless(step > 0 && roomAcross > 0 && roomDown > 0, kBadStepSize);
  ThrowUnless(
      width <= roomAcross && height <= roomDown && std::min(width, height) >= kSmallestWindow,
      kBadWindowSize);
  ThrowUnless(settings.maxDistance <= kFullScore, kSegmentationBadMaxDistance);
  ThrowUnless(settings.minimumScore <= kFullScore, kBadIdentificationScore);
  ThrowUnless(minArea <= maxArea, kSegmentationBadAreaRange);
  ThrowUnless(!session.classes().empty(), kSegmentationNoClasses);
  // Numbers are class index plus one in 16 bits, so 65535 classes use up the range exactly, with 0
  // kept for unknown.
  ThrowUnless(session.classes().size() <= UINT16_MAX, kSegmentationTooManyLabels);
}

// Replaces the numbers by labels, and reports those that are left. Unless the caller `filters`,
// a class also counts whose pixels the refinement or the region has taken again.
std::vector<ClassLabel> ApplyLabels(const Session& session, const WindowClasses& classes,
                                    std::span<const ClassLabel> wanted,
                                    const ColorSegmentationOptions_struct& options, bool filters) {
  const auto numberOf = [&](const ClassLabel& entry) {
    // FindClass is dereferenced without a test, which relies on WantedLabels having refused names
    // that the session lacks.
    return entry.className.empty() ? kUnknownNumber : *session.FindClass(entry.className) + 1;
  };
  std::vector<std::optional<uint32_t>> labels(session.classes().size() + 1);
  for (const ClassLabel& entry : wanted) labels[numberOf(entry)] = entry.label;
  // This must be read before the entry for unknown pixels may be set to 0 below. Rejected regions
  // thus keep the caller's label for unknown even then.
  const uint32_t rejectedLabel = labels[kUnknownNumber].value_or(0);
  // What a one-class machine rejects goes by a name of its own, which no list can give a label.
  const bool hasOutliers = classes.Found(kUnknownNumber) && session.classes().size() == 1 &&
                           session.engineType() == EngineType::kSupportVectorMachine;
  // Even when no unknown pixel was found, number 0 can stand for pixels masked out of a shaped
  // region. They get 0 here, not the caller's label for unknown.
  if (hasOutliers || !classes.Found(kUnknownNumber)) labels[kUnknownNumber] = 0;

  const FilteredRegions regions =
      FilterRegions(PartOf(WritablePixelsOf<PixelU16>(classes.numbers()), classes.area()),
                    {labels, options.minRegionArea, options.maxRegionArea, rejectedLabel});
  std::vector<ClassLabel> report;
  for (const ClassLabel& entry : wanted) {
    const uint32_t number = numberOf(entry);
    // The entry is reported with the caller's own label, because the one in the table may have
    // been set to 0 above while rejected regions still carry the caller's.
    if (number == kUnknownNumber && regions.anyRejected) {
      report.push_back(entry);
    } else if (classes.Found(number) && (!filters || regions.kept[number])) {
      report.push_back({entry.className, *labels[number]});
    }
  }
  if (hasOutliers) report.emplace_back();
  return report;
}

// For each two classes the distance of their nearest samples, where it is below `limit`.
std::vector<double> ClassGaps(const Session& session, DistanceMetric metric, double limit) {
  std::map<std::pair<uint32_t, uint32_t>, double> nearest;
  for (const SampleRecord& a : session.samples()) {
    for (const SampleRecord& b : session.samples()) {
      // Each pair of classes is handled in one order only, and samples of the same class are
      // passed over.
      if (a.classIndex >= b.classIndex) continue;
      // A new pair starts at the limit and can only fall from there. Pairs that never fall below
      // it are left out of the result.
      double& gap = nearest.try_emplace({a.classIndex, b.classIndex}, limit).first->second;
      gap = std::min(gap, DistanceOverRanges(metric, session.ranges, a.features, b.features));
    }
  }
  std::vector<double> gaps;
  for (const auto& [classes, gap] : nearest) {
    if (gap < limit) gaps.push_back(gap);
  }
  return gaps;
}

}  // namespace

std::vector<ClassLabel> SegmentByColour(const Session& session, const GRImage_struct* source,
                                        GRImage_struct* labelImage, const ROI_struct* roi,
                                        std::span<const ClassLabel> labels,
                                        const SegmentationSettings& settings) {
  const ColorSegmentationOptions_struct& options = settings.options;
  ThrowUnless(HasPixels(source), kNoPixels);
  ThrowUnless(session.type() == SessionType::kColor, kNotAClassifierSession);
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(source->type), kNotAColorImage);
  const std::vector<ClassLabel> wanted = WantedLabels(session, labels);
  const uint32_t type = LabelType(labelImage->type, wanted.size());
  CheckSettings(session, source, settings);
  ThrowUnless(!options.refineEdges || options.windowStep == 1 || labelImage->border > 0,
              kBorderTooSmall);

  const WindowClasses classes(session, source, roi, settings);
  // With a caller's list or an area limit, the report names only classes that kept a region,
  // besides the entry for unknown, which a rejected region is enough to bring in.
  const bool filters =
      !labels.empty() || options.minRegionArea > 0 || options.maxRegionArea < UINT32_MAX;
  std::vector<ClassLabel> report = ApplyLabels(session, classes, wanted, options, filters);
  KeepOriginal(labelImage);  // the report needs memory, and the classes took longer than a copy
  // The pixels of the source are no longer needed from here on, as the numbers lie in an image of
  // their own. That is what lets the label image be the source.
  ThrowIfError(ResizeAndCastImage(labelImage, source->width, source->height, type));
  ForIntegerType(type, [&]<class P>(P) {
    MapPixels(
        WritablePixelsOf<P>(labelImage), [](uint16_t label) { return ValueOf<P>(label); },
        PixelsOf<PixelU16>(classes.numbers()));
  });
  ThrowIfError(CopyAttributes(source, labelImage));
  return report;
}

int32_t ProposeMaxDistance(const Session& session, const ColorSegmentationOptions_struct& options,
                           uint32_t mode) {
  constexpr double kLargestShift = 0.5;  // as a share of the window
  const auto [shorterSide, longerSide] = std::minmax(options.windowWidth, options.windowHeight);
  ThrowUnless(session.type() == SessionType::kColor, kNotAClassifierSession);
  ThrowUnless(options.windowStep > 0, kBadStepSize);
  ThrowUnless(shorterSide >= kSmallestWindow, kBadWindowSize);
  ThrowUnless(!session.classes().empty(), kSegmentationNoClasses);
  ThrowUnless(!session.samples().empty(), kClassifierNoSamples);
  ThrowUnless(session.IsTrained(), kClassifierNotTrained);
  // With fewer than two classes that have samples there is no gap to measure. As a maximum
  // distance, 0 turns off the sharing of classes between windows.
  if (session.OccupiedClasses().size() < 2) return 0;
  const DistanceMetric metric = WindowMetric(session);
  ThrowUnless(mode <= OVRA_SEGMENTATION_DISTANCE_MEAN, kSegmentationBadDistanceMode);

  const double largest = ColourNormaliser(metric);
  std::vector<double> gaps = ClassGaps(session, metric, largest);
  // It also keeps the list from being empty, which front() and the division by its size rely on.
  gaps.push_back(largest);  // it counts as one gap more, in the mean too
  std::ranges::sort(gaps);
  const double gap = mode == OVRA_SEGMENTATION_DISTANCE_MINIMUM
                         ? gaps.front()
                         : std::accumulate(gaps.begin(), gaps.end(), 0.0) / double(gaps.size());
  // A step of 4 with a window of 32 by 32 gives 0.125. Steps of half the longer side or more give
  // 0.5.
  const double shift = std::min(double(options.windowStep) / longerSide, kLargestShift);
  // Adding 0.5 before the cast rounds to the nearest integer. With a shift of 0.125 and a gap of
  // 0.4 of the largest, the result is 0.05 of the full score.
  return int32_t(shift * gap * kFullScore / largest + 0.5);
}

}  // namespace Classification
