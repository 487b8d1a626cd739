// The shapes that are fitted to a contour.
#pragma once

#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "frame/objects/property_exchange.h"
#include "ovra/contour_analysis.h"

namespace GeometricMatching {

// Of the stored records of a contour, but for its region.
inline constexpr int32_t kContourVersion = 0x100000;

// Both have a fitted point for each point of the contour.
struct SplineEquation {
  std::vector<PointDouble> points;
};
struct PolynomialEquation {
  std::vector<double> coefficients;
  std::vector<PointDouble> points;
};

struct ContourEquation {
  // In the order of the stored kinds.
  std::variant<ContourLineFitReport, ContourCircleFitReport, ContourEllipseFitReport,
               SplineEquation, PolynomialEquation>
      shape;

  // Those of a spline or polynomial; null for the others.
  const std::vector<PointDouble>* GetPoints() const;
  // For those others. On a circle or ellipse it lies on the ray from the centre, or east of the
  // centre for the centre itself.
  PointDouble ClosestPoint(PointDouble point) const;

  void DrawOverlay(GRImage_struct* image, PointDouble shift,
                   const ContourOverlaySettings_struct& settings, std::string_view group) const;
  void Exchange(PropertyExchange& exchange);
};

void DrawPolyline(GRImage_struct* image, std::vector<PointDouble> points, PointDouble shift,
                  const ContourOverlaySettings_struct& settings, std::string_view group);

}  // namespace GeometricMatching
