#include <numeric>

#include "codes/linear/grading/grading.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/points.h"
#include "geometry/sampling/interpolators.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace barcode {
namespace {

double ModuleWidthOf(const DecodedBarcode& barcode) {
  // Of two widths, the scan takes the wide one for two modules, but it may be three.
  if (barcode.symbology->HasTwoWidths()) return MeanWidthOf(barcode, kNarrow);
  if (barcode.symbology->IsMadeOfAnyBars()) return barcode.moduleWidth;
  // The scan measured bars alone, which spread at the cost of the spaces.
  return std::accumulate(barcode.widths.begin(), barcode.widths.end(), 0.0) /
         std::accumulate(barcode.units.begin(), barcode.units.end(), 0);
}

// Across the bars. The box lies several degrees askew, so that a line along it may pass by a mark
// that is as high as the label.
double TrueAngle(const GRImage_struct* image, const DecodedBarcode& barcode, int edgeThreshold) {
  constexpr double kMostSlope = 0.2;
  // So near to each other, two lines along the box cross a bar less than a module apart.
  const double down = std::min(2 * barcode.moduleWidth, barcode.barHeight / 3);
  EdgeSearch search = MakeBarSearch(image, edgeThreshold);
  search.interpolation = kBilinear;
  const auto edgesAt = [&](double offset) {
    return FindEdgesAlongTurnedLine(search, image, barcode.centre, {-barcode.length / 4, offset},
                                    {barcode.length / 4, offset}, barcode.box.angle);
  };
  const std::vector<EdgeRecord> upper = edgesAt(-down), lower = edgesAt(down);
  std::vector<double> slopes;
  for (const EdgeRecord& edge : upper) {
    for (const EdgeRecord& other : lower) {
      const double slope = (other.position - edge.position) / (2 * down);
      if (other.rising == edge.rising && std::abs(slope) < kMostSlope) slopes.push_back(slope);
    }
  }
  if (slopes.empty()) return barcode.box.angle;
  const auto median = slopes.begin() + std::ssize(slopes) / 2;
  std::ranges::nth_element(slopes, median);
  return barcode.box.angle + std::atan(*median) * kDecimalDegreesPerRadian;
}

class QuietZoneGauge {
 public:
  QuietZoneGauge(const GRImage_struct* image, const DecodedBarcode& barcode, int edgeThreshold)
      : image_(image),
        barcode_(barcode),
        edgeThreshold_(float(edgeThreshold)),
        moduleWidth_(ModuleWidthOf(barcode)),
        search_(MakeBarSearch(image, edgeThreshold)),
        angle_(TrueAngle(image, barcode, edgeThreshold)) {}

  // `down` is measured from the label's axis.
  bool PassesOnLine(double down) {
    const PointDouble centre = AtOffset(barcode_.centre, {0, down}, angle_);
    const PointDouble along = ScreenDirection(angle_), half = barcode_.length / 2 * along;
    search_.minThreshold = edgeThreshold_;
    search_.FindEdges(image_,
                      SearchSegment::Between(InImage(centre - half), InImage(centre + half)));
    if (search_.edges.empty()) return false;

    const PointFloat first = search_.edges.front().point, last = search_.edges.back().point;
    // Marks that are much fainter than the bars do not spoil a quiet zone.
    search_.minThreshold = float(std::trunc(0.7 * MeanStrength(search_.edges)));
    auto [left, right] = barcode_.symbology->quietZones;
    if (barcode_.backwards) std::swap(left, right);
    return FreeModules(first, -1 * along) >= left && FreeModules(last, along) >= right;
  }

 private:
  PointFloat InImage(PointDouble point) const {
    return ToFloat(
        {Limited(point.x, 0.0, image_->width - 1.0), Limited(point.y, 0.0, image_->height - 1.0)});
  }

  // Up to `kMost`, and less where the image ends.
  double FreeModules(PointFloat from, PointDouble outwards) {
    constexpr double kMost = 20;
    const PointDouble reach = kMost * moduleWidth_ * outwards;
    PointFloat end =
        InImage(ToDouble(from) + PointDouble{std::trunc(reach.x), std::trunc(reach.y)});
    search_.FindEdges(image_, SearchSegment::Between(from, end));
    // The search begins on the label's own edge, which it may or may not find.
    const bool foundOwn = !search_.edges.empty() && search_.edges[0].rising;
    const auto foreign = std::span(search_.edges).subspan(foundOwn);
    if (!foreign.empty()) end = foreign[0].point;
    return SegmentLength(from, end) / moduleWidth_;
  }

  const GRImage_struct* image_;
  const DecodedBarcode& barcode_;
  float edgeThreshold_;
  double moduleWidth_;
  EdgeSearch search_;
  double angle_;
};

}  // namespace

bool CheckQuietZones(const GRImage_struct* image, const DecodedBarcode& barcode,
                     int edgeThreshold) {
  if (barcode.symbology->quietZones.before == 0) return true;
  QuietZoneGauge gauge(image, barcode, edgeThreshold);
  const double third = barcode.barHeight / 3;
  return gauge.PassesOnLine(0) || gauge.PassesOnLine(-third) || gauge.PassesOnLine(third);
}

}  // namespace barcode
