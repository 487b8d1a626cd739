#include "tracking/session/session.h"

#include "tracking/objects/modelling.h"
#include "tracking/objects/shape.h"
#include "tracking/objects/steps.h"

using namespace Tracking;

namespace {

constexpr double kPercent = 100;
// Of a session that was made for a file, but gets an object before it has read one.
constexpr double kUpdateRateWithoutOptions = 0.01;

void ConvertFractions(CallerOptions& options, double (*convert)(double)) {
  for (double* value : {&options.search.updateRate, &options.limits.scaleTolerance,
                        &options.limits.aspectRatioTolerance})
    *value = convert(*value);
}

void DropIdleTracker(TrackingSessionData& data) {
  if (data.IsExtended()) {
    data.meanShift.reset();
  } else {
    data.extended.reset();
  }
}

template <class Record>
void Append(std::vector<Record>& objects, Record object, const GRImage_struct* frame,
            const ROI_struct* roi, std::string_view label) {
  object.objectImage = ObjectImage(frame, roi);
  object.label = label;
  objects.push_back(std::move(object));
}

// Replaces `to`, which may be `from`, by all the objects converted. Returns false and leaves it if
// one that this step has not found cannot be converted: it may be hidden, and the next step may
// find it. For one that was found, that is a failure.
template <class From, class To, class Convert>
bool ConvertAll(const std::vector<From>& from, std::vector<To>& to, const TrackReports& reports,
                Convert convert) {
  std::vector<To> converted;
  converted.reserve(from.size());
  for (size_t i = 0; i < from.size(); ++i) {
    const Status status = StatusOf([&] { converted.push_back(convert(from[i])); });
    const bool isUnfit = status != kSuccess && status != kOutOfMemory;
    if (isUnfit && !reports.pixels[i].found) return false;
    ThrowIfError(status);
  }
  to = std::move(converted);
  return true;
}

uint32_t OtherThan(uint32_t algorithm) {
  return algorithm == OVRA_TRACK_MEAN_SHIFT ? OVRA_TRACK_EXTENDED_MEAN_SHIFT
                                            : OVRA_TRACK_MEAN_SHIFT;
}

// Both return whether the change was made.
bool ChangeBins(TrackingSessionData& data, const GRImage_struct* frame,
                const TrackReports& reports) {
  return data.WithRunning([&](auto& tracker) {
    return ConvertAll(tracker.objects, tracker.objects, reports, [&](const auto& object) {
      return WithNewBins(frame, object, data.pendingBins);
    });
  });
}

bool SwitchTracker(TrackingSessionData& data, const GRImage_struct* frame,
                   const TrackReports& reports) {
  const auto toPlain = [&](const ExtendedTrackedObjectRecord& object) {
    return ConvertObjectToMeanShift(frame, object, data.pendingBins);
  };
  const auto toExtended = [&](const TrackedObjectRecord& object) {
    return HandOverToExtendedMeanShift(frame, object, data.pendingBins, data.extended->limits);
  };
  auto& plain = data.meanShift->objects;
  auto& extended = data.extended->objects;
  const bool converted = data.IsExtended() ? ConvertAll(extended, plain, reports, toPlain)
                                           : ConvertAll(plain, extended, reports, toExtended);
  if (!converted) return false;
  data.algorithm = OtherThan(data.algorithm);
  DropIdleTracker(data);
  return true;
}

void ApplyPendingChange(TrackingSessionData& data, const GRImage_struct* frame,
                        const TrackReports& reports) {
  if (!data.IsSwitchPending() && !data.AreBinsPending()) return;
  CheckBins(frame->type, data.pendingBins);
  const bool changed = data.IsSwitchPending() ? SwitchTracker(data, frame, reports)
                                              : ChangeBins(data, frame, reports);
  if (!changed) return;
  data.WithRunning([&](auto& tracker) { tracker.options.bins = data.pendingBins; });
  data.pendingChange = PendingChange::kNone;
}

bool FitsFrame(const TrackingSessionData& data, const GRImage_struct* frame) {
  return frame->width == data.width && frame->height == data.height;
}

}  // namespace

void Tracking::CheckOptions(const MeanShiftOptions& search, const RectangleLimits& limits,
                            double whole) {
  const auto isUpTo = [](double value, double most) { return value >= 0 && value <= most; };
  ThrowUnless(isUpTo(search.updateRate, whole), kTrackingBadUpdateRate);
  ThrowUnless(isUpTo(limits.scaleTolerance, whole), kTrackingBadScaleTolerance);
  ThrowUnless(isUpTo(limits.maxAngleChange, 180), kTrackingBadAngleChange);
  ThrowUnless(isUpTo(limits.aspectRatioTolerance, whole), kTrackingBadAspectTolerance);
  ThrowUnless(search.bins >= kFewestBins && search.bins <= kMostBins && search.maxIterations >= 0,
              kTrackingBadBinsOrIterations);
}

TrackedObjectRecord& TrackingSessionData::Object(int32_t index) {
  ThrowUnless(size_t(index) < ObjectCount(), kTrackingBadObjectIndex);
  return IsExtended() ? extended->objects[index] : meanShift->objects[index];
}

TrackingSessionData& ObjectTrackingRefnum::Data() {
  ThrowUnless(data.has_value(), kTrackingNoData);
  return *data;
}

void ObjectTrackingRefnum::AddObject(const GRImage_struct* frame, const ROI_struct* roi,
                                     std::string_view label) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  if (!data) data.emplace().meanShift->options.updateRate = kUpdateRateWithoutOptions;
  ThrowUnless(data->ObjectCount() == 0 || FitsFrame(*data, frame), kTrackingLearnFrameDiffers);
  if (data->IsExtended()) {
    auto& [objects, options, limits] = *data->extended;
    Append(objects, ModelObjectExtendedMeanShift(frame, roi->first, options.bins), frame, roi,
           label);
  } else {
    auto& [objects, options] = *data->meanShift;
    Append(objects, ModelTrackedObject(frame, roi->first, options.bins), frame, roi, label);
  }
  data->width = frame->width, data->height = frame->height;
}

void ObjectTrackingRefnum::DeleteObject(int32_t index) {
  ThrowUnless(size_t(index) < Data().ObjectCount(), kTrackingBadDeleteIndex);
  data->WithRunning([&](auto& tracker) { tracker.objects.erase(tracker.objects.begin() + index); });
  // Without objects a change of bins is forgotten, and the running tracker keeps the old ones.
  if (data->ObjectCount() == 0 && !data->IsSwitchPending())
    data->pendingChange = PendingChange::kNone;
}

void ObjectTrackingRefnum::SetInitialPosition(int32_t index, PointDouble position, double angle) {
  TrackedObjectRecord& object = Data().Object(index);
  ThrowUnless(position.x >= 0 && position.x <= data->width - 1 && position.y >= 0 &&
                  position.y <= data->height - 1,
              kTrackingOutsideFrame);
  if (data->IsExtended()) return RepositionObject(data->extended->objects[index], position, angle);
  object.position = position;
}

const std::string& ObjectTrackingRefnum::GetObjectInfo(int32_t index, GRImage_struct* image,
                                                       PointDouble* position, double* angle) {
  ThrowUnless(data && data->ObjectCount() > 0, kTrackingNoObjects);
  const TrackedObjectRecord& object = data->Object(index);
  object.objectImage.CopyTo(image);
  *position = object.position;
  *angle = data->IsExtended() ? data->extended->objects[index].rectangle.angle : 0;
  return object.label;
}

void ObjectTrackingRefnum::GetInfo(uint32_t* algorithm, uint32_t* objectCount) {
  const uint32_t running = Data().algorithm;
  *algorithm = data->IsSwitchPending() ? OtherThan(running) : running;
  *objectCount = uint32_t(data->ObjectCount());
}

CallerOptions ObjectTrackingRefnum::GetOptions(TrackingAlgorithm_enum algorithm) {
  CallerOptions options;
  if (algorithm == OVRA_TRACK_MEAN_SHIFT) {
    ThrowUnless(Data().meanShift.has_value(), kTrackingNoMeanShiftData);
    options.search = data->meanShift->options;
  } else {
    ThrowUnless(Data().extended.has_value(), kTrackingNoExtendedMeanShiftData);
    options = {data->extended->options, data->extended->limits};
  }
  if (algorithm == data->algorithm && data->AreBinsPending())
    options.search.bins = data->pendingBins;
  ConvertFractions(options, [](double fraction) { return fraction * kPercent; });
  return options;
}

void ObjectTrackingRefnum::SetOptions(TrackingAlgorithm_enum algorithm, CallerOptions options) {
  CheckOptions(options.search, options.limits, kPercent);
  ConvertFractions(options, [](double percentage) { return percentage / kPercent; });
  if (!data) data.emplace();
  const int32_t wantedBins = options.search.bins;
  data->pendingChange = PendingChange::kNone;
  if (data->ObjectCount() == 0) {
    data->algorithm = algorithm;  // at once
  } else if (algorithm != data->algorithm) {
    data->pendingChange = data->SwitchCode();
  } else {
    // The objects' histograms still have the old bins.
    options.search.bins = data->WithRunning([](auto& tracker) { return tracker.options.bins; });
    if (options.search.bins != wantedBins) data->pendingChange = data->BinsCode();
  }
  if (data->pendingChange != PendingChange::kNone) data->pendingBins = wantedBins;
  if (algorithm == data->algorithm) DropIdleTracker(*data);

  if (algorithm == OVRA_TRACK_MEAN_SHIFT) {
    if (!data->meanShift) data->meanShift.emplace();
    data->meanShift->options = options.search;
  } else {
    if (!data->extended) data->extended.emplace();
    data->extended->options = options.search;
    data->extended->limits = options.limits;
  }
}

TrackReports ObjectTrackingRefnum::TrackObjects(const GRImage_struct* frame, int minimumScore) {
  ThrowUnless(data && data->ObjectCount() > 0, kTrackingNoObjects);
  ThrowUnless(FitsFrame(*data, frame), kTrackingFrameSizeDiffers);
  const ImageCalibrationView calibration(frame);
  TrackReports reports;
  data->WithRunning([&](auto& tracker) {
    // A float frame fails below: no object was learnt from one.
    if (frame->type != OVRA_IMAGE_FLOAT) CheckBins(frame->type, tracker.options.bins);
    for (auto& object : tracker.objects) {
      ThrowUnless(object.model.pixelType == EffectiveType(frame), kTrackingTypeDiffers);
      if (const auto sighting = TrackObject(frame, tracker, minimumScore, object)) {
        reports.Add(object.label, *sighting, calibration);
      } else {
        reports.AddMissing(object.label);
      }
    }
  });
  ApplyPendingChange(*data, frame, reports);
  return reports;
}

void ObjectTrackingRefnum::GetBackprojectedImage(const GRImage_struct* source,
                                                 GRImage_struct* destination,
                                                 const ROI_struct* roi) {
  const int bins = Data().WithRunning([](auto& tracker) { return tracker.options.bins; });
  ComputeBackprojectedImage(source, destination, roi, bins);
}
