// The contour that was extracted from an image, and how it hangs on that or another image.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "geometricmatching/contours/equations.h"
#include "platform/services/regions/roi.h"

namespace GeometricMatching {

// A contour in pixels, or in real-world units.
struct ContourTrack {
  std::vector<PointDouble> points;
  std::vector<double> curvature;         // empty, or one for each point
  std::shared_ptr<ContourEquation> fit;  // may be null; replaced, never changed
};

struct ContourRegion {
  AutoROI roi;

  void Exchange(PropertyExchange& exchange);
};

struct Contour {
  ContourTrack pixel;
  ContourTrack realWorld;                 // without points unless the source was calibrated
  std::shared_ptr<ContourRegion> region;  // that was searched, in the contour's pixels; may be null
  // Each search sets them.
  CurveParameters curveParameters{.mode = 0,
                                  .edgeThreshold = 75,
                                  .filterSize = 2,
                                  .minimumLength = 25,
                                  .searchStep = 15,
                                  .maximumEndGap = 15,
                                  .subpixel = 0};
  PointDouble offset{};  // of the holding image in the searched one
  bool closed = false;   // not stored

  bool HasRealWorld() const { return !realWorld.points.empty(); }
  // In which fits are reported and values classified.
  const ContourTrack& MeasuringTrack() const { return HasRealWorld() ? realWorld : pixel; }

  void Exchange(PropertyExchange& exchange);
};

// Copies of an image share a contour, so a changed one is attached anew. Throws
// kContourNotExtracted.
std::shared_ptr<const Contour> GetContour(const GRImage_struct* image);
// Also keeps the end of the write lock from dropping it.
std::shared_ptr<const Contour> AttachContourToImage(GRImage_struct* image, Contour contour);

struct ContourPayload {
  std::shared_ptr<Contour> contour;

  explicit operator bool() const { return contour != nullptr; }
  void Exchange(PropertyExchange& exchange);
};

inline constexpr ExtraInfoClass kContourClass{
    .id = MakeGuid("D5D7B992-225A-11DF-8A39-0800200C9A66"),
    .version = kContourVersion,
    .tooNew = kContourDataTooNew,
    .learntFromPixels = true,
    .kind = kInfoContourTemplate};
using ContourExtraInfo = PXExtraInfo<kContourClass, ContourPayload>;

}  // namespace GeometricMatching
