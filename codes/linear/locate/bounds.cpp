#include "codes/linear/locate/bounds.h"

#include "geometry/points.h"
#include "geometry/sampling/projective_warp.h"
#include "platform/kernels/numbers.h"

namespace barcode {
namespace {

ClosedPolygon PolygonOf(const TurnedBox& box) {
  const Outline outline = OutlineOf(box);
  return MakeClosedQuadrilateral(outline[0], outline[1], outline[2], outline[3]);
}

}  // namespace

void RefineBarcodeBounds(const GRImage_struct* image, DecodedBarcode& barcode, double reach,
                         double leastHeight) {
  constexpr double kLeastStrength = 5;
  EdgeSearch search = MakeBarSearch(image, kLeastStrength);
  const auto finds = [&](PointDouble from, PointDouble to) {
    return !FindEdgesAlongTurnedLine(search, image, barcode.centre, from, to, barcode.box.angle)
                .empty();
  };
  if (!finds({-barcode.length / 4, 0}, {barcode.length / 4, 0})) return;

  const double strength = MeanStrength(search.edges) / 5;
  search.SetWidth(Saturate<uint32_t>(8 * barcode.moduleWidth) | 1);
  search.polarity = OVRA_POLARITY_RISING;
  const auto findsEnd = [&](double down) {
    return std::ranges::any_of(std::array{strength, strength / 2}, [&](double threshold) {
      search.minThreshold = float(std::max(kLeastStrength, threshold));
      return finds({0, 0}, {0, down});
    });
  };
  if (!findsEnd(-reach)) return;
  const double above = search.edges[0].position;
  if (!findsEnd(reach)) return;
  const double below = search.edges[0].position;
  barcode.Place(AtOffset(barcode.centre, {0, (below - above) / 2}, barcode.box.angle),
                std::max(leastHeight, above + below));
}

double ShareWithin(const TurnedBox& box, const TurnedBox& other) {
  const ClosedPolygon common = ClipPolygonToConvexPolygonD(PolygonOf(other), PolygonOf(box));
  return std::abs(SignedPolygonArea(common)) / (WidthOf(box) * HeightOf(box));
}

}  // namespace barcode
