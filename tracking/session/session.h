// An object-tracking session; ovra/object_tracking.h has the rules. Failures are thrown, and the
// caller holds the session's lock.
//
// One of two trackers runs. Other bins, or the other tracker, need a frame from which every object
// is learnt anew, so while there are objects a change waits for the end of the next step:
//
//   SetOptions     notes the change in `pendingChange` and `pendingBins`
//   TrackObjects   follows the objects as before, then converts them all, and the change is done;
//                  if one that was lost cannot be converted, it waits for the step after
#pragma once

#include <optional>
#include <string_view>

#include "ovra/object_tracking.h"
#include "tracking/session/reports.h"

namespace Tracking {

// What the next step does to all objects. Stored in files: the values are fixed. They name the
// tracker, too, so only two changes are possible at a time.
enum class PendingChange : int32_t {
  kNone,
  kMeanShiftBins,
  kSwitchToExtendedMeanShift,
  kSwitchToMeanShift,
  kExtendedMeanShiftBins,
};

// The running tracker is always there and has the objects. The other one is there, without
// objects, while a switch to it is pending.
struct TrackingSessionData {
  bool IsExtended() const { return algorithm == OVRA_TRACK_EXTENDED_MEAN_SHIFT; }
  // The codes of the two changes that the running tracker can be waiting for.
  PendingChange SwitchCode() const {
    using enum PendingChange;
    return IsExtended() ? kSwitchToMeanShift : kSwitchToExtendedMeanShift;
  }
  PendingChange BinsCode() const {
    using enum PendingChange;
    return IsExtended() ? kExtendedMeanShiftBins : kMeanShiftBins;
  }
  bool IsSwitchPending() const { return pendingChange == SwitchCode(); }
  bool AreBinsPending() const { return pendingChange == BinsCode(); }

  // Returns what `body` makes of the running tracker.
  decltype(auto) WithRunning(auto body) {
    return IsExtended() ? body(*extended) : body(*meanShift);
  }
  size_t ObjectCount() const {
    return IsExtended() ? extended->objects.size() : meanShift->objects.size();
  }
  TrackedObjectRecord& Object(int32_t index);

  uint32_t algorithm = OVRA_TRACK_MEAN_SHIFT, reserved = 0;
  std::optional<MeanShiftData> meanShift = MeanShiftData{};
  std::optional<ExtendedMeanShiftData> extended;
  PendingChange pendingChange = PendingChange::kNone;
  int32_t pendingBins = 8;            // of the tracker that runs after the change
  int32_t width = 640, height = 480;  // of the frames
};

// Options as callers give them, with percentages for the fractions.
struct CallerOptions {
  MeanShiftOptions search;
  RectangleLimits limits = {};
};

}  // namespace Tracking

struct ObjectTrackingRefnum {
  Tracking::TrackingSessionData& Data();

  void AddObject(const GRImage_struct* frame, const ROI_struct* roi, std::string_view label);
  void DeleteObject(int32_t index);
  void SetInitialPosition(int32_t index, PointDouble position, double angle);
  // Returns the label.
  const std::string& GetObjectInfo(int32_t index, GRImage_struct* image, PointDouble* position,
                                   double* angle);
  void GetInfo(uint32_t* algorithm, uint32_t* objectCount);

  Tracking::CallerOptions GetOptions(TrackingAlgorithm_enum algorithm);
  void SetOptions(TrackingAlgorithm_enum algorithm, Tracking::CallerOptions options);

  Tracking::TrackReports TrackObjects(const GRImage_struct* frame, int minimumScore);
  void GetBackprojectedImage(const GRImage_struct* source, GRImage_struct* destination,
                             const ROI_struct* roi);

  // None in a session that was made for a file, until it is read or gets options or an object.
  std::optional<Tracking::TrackingSessionData> data;
  uint32_t reserved = 0;
};

namespace Tracking {

// Throws the code of the first value that is out of range; `whole` is 1, or 100 for percentages.
void CheckOptions(const MeanShiftOptions& search, const RectangleLimits& limits, double whole);

}  // namespace Tracking
