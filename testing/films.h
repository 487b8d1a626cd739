// Films with known truth, and a tracking session to show them to.
#pragma once

#include <cmath>

#include "frame/calls/results.h"
#include "geometry/points.h"
#include "ovra/errors.h"
#include "ovra/object_tracking.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/images.h"

struct FilmEllipse {
  PointDouble centre;
  double length = 40, breadth = 30, angle = 0;  // degrees, counter-clockwise

  RotatedRect Box() const {
    return {int(std::lround(centre.y - breadth / 2)), int(std::lround(centre.x - length / 2)),
            int(breadth) + 1, int(length) + 1, angle};
  }
  template <class P>
  void Paint(GRImage_struct* frame, ValueOf<P> value) const {
    const PointDouble axis = ScreenDirection(angle);
    const auto pixels = WritablePixelsOf<P>(frame);
    for (int y = 0; y < pixels.height; ++y) {
      for (int x = 0; x < pixels.width; ++x) {
        const PointDouble p = PixelCentre({x, y}) - centre;
        if (SquaredLength({Dot(p, axis) / length, Cross(p, axis) / breadth}) <= 0.25)
          pixels(x, y) = value;
      }
    }
  }
};

// A smooth path within `reach` of `middle` along each axis, of up to `speed` pixels a frame.
inline PointDouble Wandering(int frame, PointDouble middle, double reach, double speed) {
  const double phase = frame * speed / reach;
  return middle + reach * PointDouble{std::sin(0.8 * phase), std::sin(0.6 * phase)};
}

// Between two directions that have no sign, in degrees.
inline double AxisError(double a, double b) { return std::abs(std::remainder(a - b, 180)); }

class TestTracker {
 public:
  explicit TestTracker(uint32_t algorithm = OVRA_TRACK_MEAN_SHIFT) {
    ThrowIfError(Choose(algorithm));
  }
  operator ObjectTrackingRefnum*() const { return session_.get(); }

  Status Choose(uint32_t algorithm, int32_t bins = 8, int32_t iterations = 15) const {
    double rate = 10, scale = 10, angle = 10, aspectRatio = 20;
    return StatusAfter(algorithm == OVRA_TRACK_MEAN_SHIFT
                           ? ovraObjectTrackingMeanShiftOptions(*this, 1, &bins, &rate, &iterations)
                           : ovraObjectTrackingEMeanShiftOptions(*this, 1, &bins, &rate,
                                                                 &iterations, &scale, &angle,
                                                                 &aspectRatio));
  }
  Status Add(const GRImage_struct* frame, const RotatedRect& box, const char* label = "") const {
    const AutoROI roi;
    ThrowIfError(AddRotatedRectContour(roi, box));
    return StatusAfter(ovraObjectTrackingAddObject(*this, frame, roi, label));
  }
  // The pixel reports, valid until the next step. A failure is thrown.
  std::span<const ObjectTrackReport_struct> Step(const GRImage_struct* frame,
                                                 uint32_t score = 500) {
    result.reset(ovraObjectTrackingTrackObjects(*this, frame, score));
    ThrowIfError(StatusAfter(result != nullptr));
    return {result->pixelReports, result->objectCount};
  }

  CallerResult<ObjectTrackingResult_struct> result;

 private:
  static Status StatusAfter(bool succeeded) {
    return succeeded ? kSuccess : Status(ovraGetLastError());
  }

  CallerResult<ObjectTrackingRefnum> session_{ovraObjectTrackingCreateSession()};
};

// Infinite for an object that was not found.
inline double Miss(const ObjectTrackReport_struct& report, PointDouble truth) {
  return report.found ? PointLength(PointDouble{report.x, report.y} - truth) : HUGE_VAL;
}
inline double BreadthOf(const ObjectTrackReport_struct& report) {
  return report.found ? PointLength(report.corners[2] - report.corners[1]) : 0;
}
