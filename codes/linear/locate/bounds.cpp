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
  barcode.barHeight = above + below;
  return true;
}

bool HasPixelAt(const GRImage_struct* image, PointDouble point) {
  return point.x >= 0 && point.y >= 0 && point.x <= image->width - 1 &&
         point.y <= image->height - 1;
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
  constexpr double kBeyond = 5;  // pixels; an edge that lies just beyond a line counts at its end
  EdgeSearch search = MakeBarSearch(image, request.Scaled(5));
  const double end = (barcode.length - kBoxMargins) / 2;
  const double near = end + kNextBar * barcode.moduleWidth,
               far = end + kMargin * barcode.moduleWidth, reach = far + kBeyond;
  // Bars go on at every height, but for those where the image ends. A spot does not.
  std::array<int, 2> heightsWith{}, heightsWithout{};
  for (const double height : {-0.25, 0.0, 0.25}) {
    const PointDouble middle =
        AtOffset(barcode.centre, {0, height * HeightOf(barcode.box)}, barcode.box.angle);
    const auto& edges =
        FindEdgesAlongTurnedLine(search, image, middle, {-reach, 0}, {reach, 0}, barcode.box.angle);
    const double least = edges.empty() ? 0 : MeanStrength(edges) / 2;
    for (const int side : {0, 1}) {
      const int outwards = 2 * side - 1;
      const PointDouble margin = AtOffset(middle, {outwards * far, 0}, barcode.box.angle);
      if (!HasPixelAt(image, margin)) continue;
      const bool goesOn = std::ranges::any_of(edges, [&](const EdgeRecord& edge) {
        const double place = outwards * (edge.position - reach);
        return edge.strength >= least && place > near && place < far;
      });
      ++(goesOn ? heightsWith : heightsWithout)[side];
    }
  }
  return (heightsWith[0] > 0 && heightsWithout[0] == 0) ||
         (heightsWith[1] > 0 && heightsWithout[1] == 0);
}

double ShareWithin(const TurnedBox& box, const TurnedBox& other) {
  const ClosedPolygon common = ClipPolygonToConvexPolygonD(PolygonOf(other), PolygonOf(box));
  return std::abs(SignedPolygonArea(common)) / (WidthOf(box) * HeightOf(box));
}

}  // namespace barcode
