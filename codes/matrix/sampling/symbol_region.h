// Where the readers of matrix codes look for a symbol, and the quadrilateral that it fills.
// Failures are thrown.
#pragma once

#include <array>
#include <vector>

#include "gauging/edgesearch/segments.h"
#include "platform/services/regions/roi.h"

// Top left, top right, bottom right and bottom left of the upright symbol.
using SymbolCorners = std::array<PointFloat, 4>;

constexpr PointFloat operator+(PointFloat a, PointFloat b) { return {a.x + b.x, a.y + b.y}; }
constexpr PointFloat operator-(PointFloat a, PointFloat b) { return {a.x - b.x, a.y - b.y}; }
constexpr PointFloat operator-(PointFloat p) { return {-p.x, -p.y}; }
constexpr PointFloat operator*(float factor, PointFloat p) { return {factor * p.x, factor * p.y}; }
constexpr PointFloat operator/(PointFloat p, float divisor) {
  return {p.x / divisor, p.y / divisor};
}
constexpr PointFloat MidpointF32(PointFloat a, PointFloat b) { return 0.5f * (a + b); }

// Corner i becomes the old corner i - quarterTurns, which is 0 to 3.
void RotateSymbolCorners(SymbolCorners& corners, int quarterTurns);

// kBadRegion unless the first contour, if there is one, is a plain or rotated rectangle or a convex
// polygon.
void CheckSymbolRegion(const ROI_struct* roi);
// The first contour of a checked region as the symbol itself. kBadRegion for a polygon of other
// than four corners.
SymbolCorners CornersOfSymbolRegion(const ROI_struct* roi);

// The weakest edge along the four sides, but 1000 at most, as when none reaches `minThreshold`.
int32_t MeasureSymbolBorderContrast(const SymbolCorners& corners, const GRImage_struct* image,
                                    int32_t minThreshold);

// Lines that run to the right: through the middle of the region, if there is one, and from the
// middle of the image outwards by turns.
struct ScanLines {
  static constexpr PointFloat kDirection{1, 0};
  std::vector<PointFloat> starts;
  float length;  // may be 0 or less
};
// They lie at most some 0.8 of `featureSize` apart, which is at least 1. `roi` may be null.
ScanLines PlanScanLines(const GRImage_struct* image, const ROI_struct* roi, uint32_t featureSize);
