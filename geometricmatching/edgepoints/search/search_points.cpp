/*
 * Traces the curves of the searched region at one level and turns them into edge points with
 * directions, which vote in the search and score its matches. The constructor traces,
 * DropPointsFarFrom may thin the curves, and EdgePoints and Index read what is left, so thinning
 * has to come first. Edge points are in pixels of the level, while candidates and reaches are in
 * pixels of the full image. Directions are measured in the level's own image before any move to
 * the corrected one.
 */
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/match_lists.h"
#include "platform/services/regions/roi_scaling.h"

namespace GeometricMatching::GHT {
namespace {

void MoveToCorrectedImage(std::span<DirectedPoint> edges, const ImageCalibrationView& view,
                          uint32_t factor) {
  std::vector<PointDouble> points;
  // The calibration works on the full image, so points are scaled up for it and divided by the
  // factor again afterwards.
  for (const DirectedPoint& edge : edges) points.push_back(factor * edge.at);
  view.Convert(points, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
  const bool mirrored = view.IsMirrored();
  const int turn = int(std::round(view.AxisTurn()));
  for (size_t i = 0; DirectedPoint & edge : edges) {
    const auto [x, y] = points[i++];
    // A mirrored view counts y from the other side: in a height of 480, y = 100 becomes 380.
    edge.at = PointDouble{x, mirrored ? view.GetImageHeight() - y : y} / factor;
    // Brings the difference back into one turn: direction 10 less a turn of 30 is -20, which
    // becomes 340.
    edge.direction = int(PositiveRemainder(edge.direction - turn, 360));
  }
}

}  // namespace

SearchLevel::SearchLevel(const Search& search, uint32_t factor)
    : search_(search), factor_(factor), image_(search.image, factor) {
  const CurveOptions& options = search.setup.options.curveOptions;
  if (factor == 1) {
    curves_ = ExtractEdgeCurves(search.image, options, {.roi = search.roi, .onOneCore = true});
    return;
  }
  const AutoROI roi;
  if (GetROIContourCount(search.roi)) ThrowIfError(ScaleROI(search.roi, 1.0 / factor, roi));
  curves_ = ExtractEdgeCurves(image_.get(), OptionsAtFactor(options, factor),
                              {.roi = roi, .onOneCore = true});
}

void SearchLevel::DropPointsFarFrom(const Matches& candidates,
                                    FunctionRef<double(float scale)> reachAt) {
  constexpr int kTile = 16;
  // Candidates lie in the corrected image here but the curves do not, so their distances mean
  // nothing and all points stay.
  if (SearchesCorrectedImage(search_.view)) return;
  // The extra tile takes the rest of the division: a width of 100 needs 7 tiles, as column 99 lies
  // in tile 6.
  const int columns = image_.get()->width / kTile + 1, rows = image_.get()->height / kTile + 1;
  const auto tile = [&](double at, int count) {
    return IndexAt(float(at / factor_ / kTile), count - 1);
  };
  std::vector<uint8_t> isNear(size_t(columns) * rows);
  for (const GeometricMatch& candidate : candidates) {
    const double reach = reachAt(candidate.scale);
    const auto [x, y] = candidate.position;
    // Marks the square of tiles round the candidate. At factor 2, x = 192 with a reach of 32 spans
    // 160 to 224, in the level 80 to 112, and so tiles 5 to 7.
    for (int row = tile(y - reach, rows); row <= tile(y + reach, rows); ++row) {
      uint8_t* tiles = &isNear[size_t(row) * columns];
      std::fill(tiles + tile(x - reach, columns), tiles + tile(x + reach, columns) + 1, true);
    }
  }
  for (ModelCurve& curve : curves_)
    std::erase_if(curve.points, [&](PointDouble p) {
      return !isNear[size_t(int(p.y) / kTile) * columns + int(p.x) / kTile];
    });
}

std::vector<DirectedPoint> SearchLevel::EdgePoints(bool subpixel) const {
  constexpr size_t kWorkOfAPoint = 1000;
  constexpr int kNoDirection = -1;
  const GreyPlane pixels = image_.pixels();
  size_t count = 0;
  for (const ModelCurve& curve : curves_) count += curve.points.size();
  std::vector<PointDouble> points;
  points.reserve(count);
  for (const ModelCurve& curve : curves_) {
    for (const auto [x, y] : curve.points) points.push_back(PixelCentre({int(x), int(y)}));
  }
  // Every point has its own slot, so the parts write without locks and the order does not depend
  // on them. Points without a direction are marked and erased after the loop, since erasing
  // earlier would shift the slots.
  std::vector<DirectedPoint> edges(count);
  ParallelRows(int(count), kWorkOfAPoint, [&](int begin, int end) {
    const auto part = std::span(points).subspan(begin, end - begin);
    if (subpixel) MoveOntoEdge(pixels, part, /*checkBorder=*/true);
    for (int i = begin; i < end; ++i) {
      const auto direction = SobelGradientAtPoint(pixels, points[i] + PointDouble{0.5, 0.5});
      edges[i] = {points[i], direction.value_or(kNoDirection)};
    }
  });
  std::erase_if(edges, [](const DirectedPoint& edge) { return edge.direction == kNoDirection; });
  if (!SearchesCorrectedImage(search_.view)) return edges;
  MoveToCorrectedImage(edges, search_.view, factor_);
  std::erase_if(edges, [extent = search_.Extent()](const DirectedPoint& edge) {
    const auto [x, y] = edge.at;
    return !(x > 0 && y > 0 && RoundedIndex(x) < extent.x && RoundedIndex(y) < extent.y);
  });
  return edges;
}

EdgePointIndex SearchLevel::Index() const {
  // Rounded up so that a last, partial row is counted: a height of 485 at factor 4 gives 122 rows.
  return {EdgePoints(/*subpixel=*/false), DivideRoundingUp(search_.Extent().y, int(factor_))};
}

}  // namespace GeometricMatching::GHT
