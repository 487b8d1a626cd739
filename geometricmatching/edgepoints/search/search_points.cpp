#include "geometricmatching/edgepoints/level_image.h"
#include "geometricmatching/edgepoints/search/search.h"
#include "platform/services/regions/roi_scaling.h"

namespace GeometricMatching::GHT {
namespace {

void MoveToCorrectedImage(std::span<DirectedPoint> edges, const ImageCalibrationView& view,
                          uint32_t factor) {
  std::vector<PointDouble> points;
  for (const DirectedPoint& edge : edges) points.push_back(factor * edge.at);
  view.Convert(points, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
  const bool mirrored = view.GetAxisDirection() == 0;
  const int axis = Saturate<int>(std::round(view.GetAxisAngle())) % 360;
  for (size_t i = 0; DirectedPoint & edge : edges) {
    const auto [x, y] = points[i++];
    edge.at = PointDouble{x, mirrored ? view.GetImageHeight() - y : y} / factor;
    edge.direction = int(PositiveRemainder(edge.direction + (mirrored ? axis : -axis), 360));
  }
}

}  // namespace

std::vector<DirectedPoint> CollectSearchEdgePoints(const Search& search,
                                                   const GRImage_struct* levelImage,
                                                   std::span<const ModelCurve> curves,
                                                   uint32_t factor, bool subpixel) {
  constexpr size_t kWorkOfAPoint = 1000;
  constexpr int kNoDirection = -1;
  const GreyPlane pixels = PixelsOf<PixelU8>(levelImage);
  std::vector<DirectedPoint> edges;
  for (const ModelCurve& curve : curves) {
    for (const auto [x, y] : curve.points) edges.push_back({PixelCentre({int(x), int(y)}), 0});
  }
  ParallelRows(int(edges.size()), kWorkOfAPoint, [&](int begin, int end) {
    for (auto& [at, direction] : std::span(edges).subspan(begin, end - begin)) {
      const bool nearBorder =
          std::min({at.x, at.y, pixels.width - 1 - at.x, pixels.height - 1 - at.y}) < 3;
      if (subpixel) at = LocateEdgeAlongGradient(pixels, {int(at.x), int(at.y)}, nearBorder);
      direction = SobelGradientAtPoint(pixels, at + PointDouble{0.5, 0.5}).value_or(kNoDirection);
    }
  });
  std::erase_if(edges, [](const DirectedPoint& edge) { return edge.direction == kNoDirection; });
  if (!SearchesCorrectedImage(search.view)) return edges;
  MoveToCorrectedImage(edges, search.view, factor);
  std::erase_if(edges, [extent = search.Extent()](const DirectedPoint& edge) {
    const auto [x, y] = edge.at;
    return !(x > 0 && y > 0 && RoundedIndex(x) < extent.x && RoundedIndex(y) < extent.y);
  });
  return edges;
}

std::vector<DirectedPoint> LevelEdgePoints(const Search& search, uint32_t factor) {
  const LevelImage level(search.image, factor);
  const AutoROI roi;
  if (GetROIContourCount(search.roi)) ThrowIfError(ScaleROI(search.roi, 1.0 / factor, roi));
  const CurveOptions options = OptionsAtFactor(search.setup.options.curveOptions, factor);
  return CollectSearchEdgePoints(search, level.get(),
                                 ExtractEdgeCurves(level.get(), options, {roi}), factor,
                                 /*subpixel=*/false);
}

}  // namespace GeometricMatching::GHT
