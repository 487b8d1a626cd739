#include <numeric>

#include "codes/linear/grading/grading.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"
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

class QuietZoneGauge {
 public:
  QuietZoneGauge(const GRImage_struct* image, const DecodedBarcode& barcode, int edgeThreshold)
      : image_(image),
        barcode_(barcode),
        edgeThreshold_(float(edgeThreshold)),
        moduleWidth_(ModuleWidthOf(barcode)),
        search_(MakeBarSearch(image, edgeThreshold)) {}

  // `down` is measured from the label's axis.
  bool PassesOnLine(double down) {
    const PointDouble centre = AtOffset(barcode_.centre, {0, down}, barcode_.box.angle);
    const PointDouble along = ScreenDirection(barcode_.box.angle),
                      half = barcode_.length / 2 * along;
    search_.minThreshold = edgeThreshold_;
    search_.FindEdges(image_,
                      SearchSegment::Between(InImage(centre - half), InImage(centre + half)));
    if (search_.edges.empty()) return false;

    const PointFloat first = search_.edges.front().point, last = search_.edges.back().point;
    // Where the box lies askew, a line runs past outer bars, which may lie on either side.
    const double bars = barcode_.length - kBoxMargins;
    const double missed =
        std::max(0.0, std::trunc((bars - SegmentLength(first, last)) / moduleWidth_));
    // Marks that are much fainter than the bars do not spoil a quiet zone.
    search_.minThreshold = float(std::trunc(0.7 * MeanStrength(search_.edges)));
    auto [left, right] = barcode_.symbology->quietZones;
    if (barcode_.backwards) std::swap(left, right);
    return FreeModules(first, -1 * along, missed) >= left &&
           FreeModules(last, along, missed) >= right;
  }

 private:
  PointFloat InImage(PointDouble point) const {
    return ToFloat(
        {Limited(point.x, 0.0, image_->width - 1.0), Limited(point.y, 0.0, image_->height - 1.0)});
  }

  // Beyond the `missed` modules of the label. Up to `kMost`, and less where the image ends.
  double FreeModules(PointFloat from, PointDouble outwards, double missed) {
    constexpr double kMost = 20;
    const PointDouble reach = (kMost + missed) * moduleWidth_ * outwards;
    PointFloat end =
        InImage(ToDouble(from) + PointDouble{std::trunc(reach.x), std::trunc(reach.y)});
    search_.FindEdges(image_, SearchSegment::Between(from, end));
    // The search begins on the label's own edge, which it may or may not find.
    const bool foundOwn = !search_.edges.empty() && search_.edges[0].rising;
    const auto foreign = std::span(search_.edges).subspan(foundOwn);
    if (!foreign.empty()) end = foreign[0].point;
    return SegmentLength(from, end) / moduleWidth_ - missed;
  }

  const GRImage_struct* image_;
  const DecodedBarcode& barcode_;
  float edgeThreshold_;
  double moduleWidth_;
  EdgeSearch search_;
};

}  // namespace

bool CheckQuietZones(const GRImage_struct* image, const DecodedBarcode& barcode,
                     int edgeThreshold) {
  if (barcode.symbology->quietZones.before == 0) return true;
  QuietZoneGauge gauge(image, barcode, edgeThreshold);
  const double third = HeightOf(barcode.box) / 3;
  return gauge.PassesOnLine(0) || gauge.PassesOnLine(-third) || gauge.PassesOnLine(third);
}

}  // namespace barcode
