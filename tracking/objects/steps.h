// Following one object into a frame. Failures are thrown.
#pragma once

#include <optional>

#include "platform/services/images/images.h"
#include "tracking/objects/records.h"

namespace Tracking {

// The frame has the size and the effective type of the one that the object was learnt in. The
// record follows the object if it is found with at least `minimumScore`.
std::optional<Sighting> TrackObject(const GRImage_struct* frame, const MeanShiftData& tracker,
                                    int minimumScore, TrackedObjectRecord& object);
std::optional<Sighting> TrackObject(const GRImage_struct* frame,
                                    const ExtendedMeanShiftData& tracker, int minimumScore,
                                    ExtendedTrackedObjectRecord& object);

}  // namespace Tracking
