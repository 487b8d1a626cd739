// Segments in single precision, and their points in the planes of a calibration.
#pragma once

#include <cmath>

#include "geometry/sampling/calibrated_sampler.h"
#include "ovra/lines.h"

inline float SegmentLength(PointFloat from, PointFloat to) {
  const float dx = to.x - from.x, dy = to.y - from.y;
  return std::sqrt(dx * dx + dy * dy);
}
inline float SegmentLength(const LineFloat& line) { return SegmentLength(line.start, line.end); }

// Zero for equal points.
inline PointFloat UnitDirection(PointFloat from, PointFloat to) {
  const float length = SegmentLength(from, to);
  return length == 0 ? PointFloat{}
                     : PointFloat{(to.x - from.x) / length, (to.y - from.y) / length};
}

inline PointFloat MovedAlong(PointFloat point, PointFloat direction, float distance) {
  return {point.x + distance * direction.x, point.y + distance * direction.y};
}

// Towards zero; beyond 32 bits the end of the range.
inline Point_struct TruncatedPixel(PointDouble p) {
  return {Saturate<int32_t>(p.x), Saturate<int32_t>(p.y)};
}
inline Point_struct TruncatedPixel(PointFloat p) { return TruncatedPixel(ToDouble(p)); }

// Converts between pixels, the real world and the corrected image, in which a calibration that is
// not linear makes straight lines straight again.
struct PointConverter {
  const ImageCalibrationView& view;
  bool allValid = true;  // cleared by a point that the calibration does not hold for

  PointFloat ToRealWorld(PointFloat pixel) {
    return Convert(pixel, Towards::kRealWorld, WorldUnits::kReal);
  }
  PointFloat FromRealWorld(PointFloat point) {
    return Convert(point, Towards::kPixels, WorldUnits::kReal);
  }
  PointFloat ToCorrected(PointFloat pixel) {
    return Convert(pixel, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
  }
  PointFloat FromCorrected(PointFloat point) {
    return Convert(point, Towards::kPixels, WorldUnits::kCorrectedPixels);
  }
  LineFloat ToCorrected(const LineFloat& line) {
    return {ToCorrected(line.start), ToCorrected(line.end)};
  }
  LineFloat FromCorrected(const LineFloat& line) {
    return {FromCorrected(line.start), FromCorrected(line.end)};
  }

 private:
  PointFloat Convert(PointFloat point, Towards direction, WorldUnits units) {
    PointDouble converted = ToDouble(point);
    allValid &= TransformPointByCalibration(converted, view, direction, units);
    return ToFloat(converted);
  }
};
