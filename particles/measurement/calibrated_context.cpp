#include <cmath>
#include <utility>

#include "geometry/convex_hull.h"
#include "geometry/points.h"
#include "particles/measurement/context_kinds.h"

namespace {

using Polygon = std::span<const PointDouble>;  // its first point comes again at the end

// Adds the moments about `origin` of the polygon's inside: with a `sign` of 1, as they are for one
// that runs counter-clockwise on the screen, and negated for one that runs clockwise.
void AddPolygonMoments(Polygon polygon, PointDouble origin, double sign, SpatialMoments& total) {
  SpatialMoments sums;
  for (size_t i = 1; i < polygon.size(); ++i) {
    const auto [px, py] = polygon[i - 1] - origin;
    const auto [cx, cy] = polygon[i] - origin;
    const double weight = cx * py - cy * px, sx = px + cx, sy = py + cy;
    const double squaresX = px * px + cx * cx, squaresY = py * py + cy * cy;
    sums.area += weight;
    sums.x += weight * sx;
    sums.y += weight * sy;
    sums.xx += weight * (sx * sx + squaresX);
    sums.xy += weight * (sx * sy + px * py + cx * cy);
    sums.yy += weight * (sy * sy + squaresY);
    sums.xxx += weight * sx * squaresX;
    sums.xxy += weight * (sx * sx * sy + 2 * (px * px * py + cx * cx * cy));
    sums.xyy += weight * (sy * sy * sx + 2 * (py * py * px + cy * cy * cx));
    sums.yyy += weight * sy * squaresY;
  }
  const auto add = [&](double divisor, auto... members) {
    ((total.*members += sign * sums.*members / divisor), ...);
  };
  using M = SpatialMoments;
  add(2, &M::area);
  add(6, &M::x, &M::y);
  add(24, &M::xx, &M::xy, &M::yy);
  add(20, &M::xxx, &M::yyy);
  add(60, &M::xxy, &M::xyy);
}

// -1 for an outline that the calibration has mirrored, else 1. Each tells that for itself: a probe
// elsewhere could lie outside the calibrated region, or beyond the horizon.
double SignOf(Polygon outline) { return SignedPolygonArea(outline) > 0 ? -1 : 1; }

// From the top right, counter-clockwise on the screen. A calibration may give points that are not
// finite; the hull is then a triangle of NaN.
std::vector<PointDouble> HullOf(Polygon outline) {
  if (!std::ranges::all_of(outline, IsFinitePoint)) return std::vector(3, PointDouble{NAN, NAN});
  std::vector<PointDouble> hull = ConvexHull({outline.begin(), outline.end()});
  std::ranges::reverse(hull);
  const auto rank = [](PointDouble p) { return std::pair(p.y, -p.x); };
  std::ranges::rotate(hull, std::ranges::min_element(hull, {}, rank));
  return hull;
}

class CalibratedContext final : public ParticleMeasurementContext {
 public:
  CalibratedContext(const ParticleEncoding& encoding, const ImageCalibrationView& view)
      : ParticleMeasurementContext(encoding), view_(view) {
    if (view.IsNonLinear()) view.GetFirstLearntPixel();  // refuses one with too few points
  }

  PointDouble FirstPixel() const override {
    PointDouble first = ParticleMeasurementContext::FirstPixel();
    view_.PixelToRealWorld({&first, 1});
    return first;
  }

  // Down the columns, all pixels of a run along a row count as high as in its middle.
  PointDouble SummedRunLengths() override {
    std::vector<PointDouble> ends;
    for (const PixelRun& run : runs()) {
      const double left = run.begin - 0.5, right = run.end - 0.5, middle = (left + right) / 2;
      const double y = run.y;
      ends.insert(ends.end(), {{left, y}, {right, y}, {middle, y - 0.5}, {middle, y + 0.5}});
    }
    view_.PixelToRealWorld(ends);
    PointDouble sum{};
    for (const PointDouble* end = ends.data(); const PixelRun& run : runs()) {
      sum.x += PointLength(end[1] - end[0]);
      sum.y += run.length() * PointLength(end[3] - end[2]);
      end += 4;
    }
    return sum;
  }

 private:
  struct Boundaries {
    SpatialMoments moments;  // about the outline's first point
    double holesArea = 0, holesPerimeter = 0;
  };

  // Also fills `outline_`.
  const Boundaries& boundaries() {
    return Once(boundaries_, [&] {
      Boundaries found;
      calibrationValid_ = Convert(Corners(RunGraph::kStartOfOutline), outline_);
      const double sign = SignOf(outline_);
      AddPolygonMoments(outline_, outline_[0], sign, found.moments);
      const double filledArea = found.moments.area;
      for (const RunEnd start : holes()) {
        calibrationValid_ &= Convert(Corners(start), otherPolygon_);
        AddPolygonMoments(otherPolygon_, outline_[0], sign, found.moments);
        found.holesPerimeter += ComputeSampledPerimeter(Polygon(otherPolygon_));
      }
      found.holesArea = filledArea - found.moments.area;
      return found;
    });
  }
  Polygon outline() { return boundaries(), outline_; }
  const std::vector<PointDouble>& hullCorners() {
    return Once(hullCorners_, [&] { return HullOf(outline()); });
  }

  // Returns whether the calibration holds for all. The corners of the first row and column lie
  // outside the image, which alone does not count against them.
  bool Convert(std::span<const Point_struct> corners, std::vector<PointDouble>& points) {
    const auto position = [](Point_struct corner) {
      return PixelCentre(corner) - PointDouble{0.5, 0.5};
    };
    points.resize(corners.size());
    valid_.resize(corners.size());
    std::ranges::transform(corners, points.begin(), position);
    if (view_.PixelToRealWorld(points, valid_.data())) return true;
    for (size_t i = 0; i < corners.size(); ++i) {
      const bool outside = corners[i].x == 0 || corners[i].y == 0;
      if (!valid_[i] && !(outside && view_.IsPointInCalibratedRegion(position(corners[i]))))
        return false;
    }
    return true;
  }

  Extent ComputeExtent() override {
    const auto [left, right] = std::ranges::minmax(outline(), {}, &PointDouble::x);
    const auto [top, bottom] = std::ranges::minmax(outline(), {}, &PointDouble::y);
    const SpatialMoments raw = boundaries().moments.Moved(outline_[0]);
    return {raw.area, raw.x, raw.y, left.x, top.y, right.x, bottom.y};
  }

  Moments ComputeMoments() override { return AllMoments(boundaries().moments, outline()[0]); }

  Hull ComputeHull() override {
    const std::vector<PointDouble>& corners = hullCorners();
    double length = PointLength(corners.front() - corners.back());
    for (size_t i = 1; i < corners.size(); ++i) length += PointLength(corners[i] - corners[i - 1]);
    return {std::abs(SignedPolygonArea(corners)), length};
  }

  FeretDiameter ComputeFeret() override { return FindMaxFeretPair(hullCorners()); }
  double ComputePerimeter() override { return ComputeSampledPerimeter(outline()); }
  double ComputeHolesArea() override { return boundaries().holesArea; }
  double ComputeHolesPerimeter() override { return boundaries().holesPerimeter; }

  double ComputeImageArea() override {
    std::vector<PixelRun> image;
    for (int y = 0; y < encoding_.height(); ++y) image.push_back({0, encoding_.width(), y});
    Convert(OutlineOf(image), otherPolygon_);
    SpatialMoments moments;
    AddPolygonMoments(otherPolygon_, otherPolygon_[0], SignOf(otherPolygon_), moments);
    return moments.area;
  }

  void Forget() override {
    boundaries_.reset();
    hullCorners_.reset();
  }

  ImageCalibrationView view_;
  std::optional<Boundaries> boundaries_;
  std::optional<std::vector<PointDouble>> hullCorners_;
  std::vector<PointDouble> outline_, otherPolygon_;
  std::vector<int32_t> valid_;
};

}  // namespace

std::unique_ptr<ParticleMeasurementContext> NewCalibratedContext(const ParticleEncoding& encoding,
                                                                 const ImageCalibrationView& view) {
  return std::make_unique<CalibratedContext>(encoding, view);
}
