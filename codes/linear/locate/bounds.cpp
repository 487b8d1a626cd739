#include "codes/linear/locate/bounds.h"

#include "geometry/points.h"
#include "geometry/sampling/projective_warp.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/roi_shapes.h"

namespace barcode {
namespace {

ClosedPolygon PolygonOf(const TurnedBox& box) {
  const Outline outline = OutlineOf(box);
  return MakeClosedQuadrilateral(outline[0], outline[1], outline[2], outline[3]);
}

// Lays the box over the bars that cross the label's axis at `centre`. False if their ends are not
// found up to `reach` from there.
bool LayOverBars(const GRImage_struct* image, const ReadRequest& request, PointDouble centre,
                 double reach, double leastHeight, DecodedBarcode& barcode) {
  const double leastStrength = request.Scaled(5);
  EdgeSearch search = MakeBarSearch(image, leastStrength);
  const auto finds = [&](PointDouble from, PointDouble to) {
    return !FindEdgesAlongTurnedLine(search, image, centre, from, to, barcode.box.angle).empty();
  };
  if (!finds({-barcode.length / 4, 0}, {barcode.length / 4, 0})) return false;

  const double strength = MeanStrength(search.edges) / 5;
  search.SetWidth(Saturate<uint32_t>(8 * barcode.moduleWidth) | 1);
  search.polarity = OVRA_POLARITY_RISING;
  const auto findsEnd = [&](double down) {
    return std::ranges::any_of(std::array{strength, strength / 2}, [&](double threshold) {
      search.minThreshold = float(std::max(leastStrength, threshold));
      return finds({0, 0}, {0, down});
    });
  };
  if (!findsEnd(-reach)) return false;
  const double above = search.edges[0].position;
  if (!findsEnd(reach)) return false;
  const double below = search.edges[0].position;
  barcode.Place(AtOffset(centre, {0, (below - above) / 2}, barcode.box.angle),
                std::max(leastHeight, above + below));
  return true;
}

}  // namespace

void RefineBarcodeBounds(const GRImage_struct* image, const ReadRequest& request,
                         const TurnedBox& place, double leastHeight, DecodedBarcode& barcode) {
  // The bars may be far higher than the place, or so low that they were read at their very end.
  const double reach = std::max(2 * ShortSide(place), barcode.length);
  const PointDouble down = QuarterTurnClockwise(ScreenDirection(barcode.box.angle));
  const double toMiddle = Dot(WholeCentre(place) - barcode.centre, down);
  for (const PointDouble centre : {barcode.centre, barcode.centre + toMiddle * down}) {
    if (LayOverBars(image, request, centre, reach, leastHeight, barcode)) return;
  }
}

bool HasBarsBeside(const GRImage_struct* image, const ReadRequest& request,
                   const DecodedBarcode& barcode) {
  // Modules from the last bar: within the margin, where a next bar would have an edge.
  constexpr double kMargin = 4, kNextBar = 1.5;
  EdgeSearch search = MakeBarSearch(image, request.Scaled(5));
  const double end = (barcode.length - kBoxMargins) / 2;
  const double far = end + kMargin * barcode.moduleWidth;
  const auto& edges = FindEdgesAlongTurnedLine(search, image, barcode.centre, {-far, 0}, {far, 0},
                                               barcode.box.angle);
  if (edges.empty()) return false;
  const double least = MeanStrength(edges) / 2, near = end + kNextBar * barcode.moduleWidth;
  return std::ranges::any_of(edges, [&](const EdgeRecord& edge) {
    return edge.strength >= least && std::abs(edge.position - far) > near;
  });
}

double ShareWithin(const TurnedBox& box, const TurnedBox& other) {
  const ClosedPolygon common = ClipPolygonToConvexPolygonD(PolygonOf(other), PolygonOf(box));
  return std::abs(SignedPolygonArea(common)) / (WidthOf(box) * HeightOf(box));
}

}  // namespace barcode
