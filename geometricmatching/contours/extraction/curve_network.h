// Curves with the connections that are possible between their ends.
#pragma once

#include <array>
#include <optional>

#include "frame/regions/roi_regions.h"
#include "geometricmatching/contours/extraction/end_grid.h"
#include "geometricmatching/curves/edge_points.h"
#include "ovra/contours.h"

namespace GeometricMatching {

// The cost or measure of what cannot be joined or measured.
inline constexpr double kNotAdmissible = INT32_MAX;
// The points that give the direction at an end.
inline constexpr size_t kDirectionWindow = 20;
inline constexpr int kConnectionMeasures = 4;

struct ConnectionRules {
  // Throws kContourBadConstraint and kContourDuplicateConstraint. With `connect`, measures that
  // have a default range get it unless they are listed.
  ConnectionRules(std::span<const ConnectionConstraint> constraints, bool connect);

  bool Connects() const { return ranges[OVRA_CONNECTION_DISTANCE].has_value(); }
  double Reach() const { return Connects() ? ranges[OVRA_CONNECTION_DISTANCE]->maximum : 0; }

  std::array<std::optional<ConnectionConstraint>, kConnectionMeasures> ranges;
};

struct EndGeometry {
  PointDouble point, direction;  // outwards; NaN for a single point
  double leavingAngle, enteringAngle;
  std::optional<int32_t> gradient;
  bool nearRim;  // of the region
};

struct Connection {
  EndId from, to;
  double cost;
};

// A joined curve is appended, and those that it replaces stay in their places without points, so
// that an index keeps its meaning and indices give the order of the list.
class CurveNetwork {
 public:
  // No curve is empty. `rules` and `region` must outlive the network.
  CurveNetwork(std::vector<ModelCurve> curves, const ConnectionRules& rules,
               const ROIContourRegion& region, GreyPlane pixels);

  uint32_t size() const { return uint32_t(curves_.size()); }
  const ModelCurve& operator[](uint32_t curve) const { return curves_[curve]; }
  bool Exists(uint32_t curve) const { return !curves_[curve].points.empty(); }
  const EndGeometry& Geometry(EndId id) const { return ends_[id.curve][int(id.end)]; }
  const ConnectionRules& rules() const { return rules_; }
  std::vector<ModelCurve> TakeCurves() { return std::move(curves_); }

  double Distance(EndId from, EndId to) const {
    return PointLength(Geometry(from).point - Geometry(to).point);
  }
  // The sum of the measures, each as a share of its range. `measures`, if given, gets those up to
  // the first that is out of range.
  double ConnectionCost(EndId from, EndId to, double* measures = nullptr) const;

  // Calls visit(other) for the open ends that `end` might join, and a few more, in no order.
  void ForEachPartner(EndId end, auto visit) {
    if (!MayConnect(end)) return;
    grid_.ForEachNear(Geometry(end).point, rules_.Reach(), [&](EndId other) {
      if (Exists(other.curve) && other != end) visit(other);
      return Exists(other.curve);
    });
  }

  // The index of the new curve, in which that of `from` keeps its direction. A curve joined to
  // itself is closed.
  uint32_t Join(EndId from, EndId to);

 private:
  bool MayConnect(EndId id) const {
    return rules_.Connects() && !curves_[id.curve].closed && !Geometry(id).nearRim;
  }
  void IndexNextCurve();
  double Measure(int type, const EndGeometry& from, const EndGeometry& to) const;

  std::vector<ModelCurve> curves_;
  const ConnectionRules& rules_;
  const ROIContourRegion& region_;
  GreyPlane pixels_;
  std::vector<std::array<EndGeometry, 2>> ends_;
  EndGrid grid_;
};

}  // namespace GeometricMatching
