/*
 * Learns a mapping made of many small planes, one around each known point, for lenses that no
 * single projection fits. For each pair the neighbours are chosen, a plane is fitted by least
 * squares from pixels to the real world and another one back, and a shape is drawn that marks the
 * pixels covered. The forward planes and their statistics and the inverse planes are stored side
 * by side under the same index. At the end the searches for the nearest plane are built, and the
 * shapes are merged into the calibration region.
 */
#include "calibration/learning/microplanes.h"

#include "calibration/numeric/regression.h"
#include "calibration/numeric/scatter.h"
#include "filters/morphology/morphology.h"
#include "frame/regions/roi_masks.h"
#include "particles/encoding/encoding.h"

namespace Calibration {
namespace {

using Indices = std::vector<uint32_t>;

// The point itself counts this often in its plane.
constexpr int kOwnWeight = 4;

// Fits in both directions give one of these, but only the forward `fit` is kept, while both planes
// are.
struct FittedPlane {
  LocalPlane plane;
  LocalPlaneFit fit;
};

// The weight is given by repeating the point, so eight neighbours make 12 rows. Both sides of a
// fit must be built with the same `own` and `neighbours`, since row i of one is matched with row i
// of the other.
Points RowsOf(const Points& points, uint32_t own, const Indices& neighbours) {
  Points rows(kOwnWeight, points[own]);
  for (const uint32_t index : neighbours) rows.push_back(points[index]);
  return rows;
}

// Fits x and y of `to` separately as linear functions of `from`, working from the means so that
// only a 2 by 2 system has to be solved. Points on one line, on either side, give no plane.
std::optional<FittedPlane> FitLocalPlane(const Points& from, const Points& to) {
  const CentredScatter in(from), out(to);
  if (!in.SpansPlane() || !out.SpansPlane()) return {};
  PointDouble withX = {0, 0}, withY = {0, 0}, misses = {0, 0};
  for (size_t i = 0; i < from.size(); ++i) {
    withX = withX + (to[i].x - out.mean.x) * (from[i] - in.mean);
    withY = withY + (to[i].y - out.mean.y) * (from[i] - in.mean);
  }
  const PointDouble x = in.Solve(withX), y = in.Solve(withY);
  for (size_t i = 0; i < from.size(); ++i) {
    const PointDouble d = from[i] - in.mean;
    const PointDouble miss = PointDouble{Dot(x, d), Dot(y, d)} - (to[i] - out.mean);
    misses = misses + PointDouble{miss.x * miss.x, miss.y * miss.y};
  }

  constexpr int kFitted = 4;  // the three coefficients, and a mean, which the half widths add
  const double n = double(from.size());
  // Spanning a plane takes two neighbours besides the four rows of the point itself, so n is at
  // least 6 here and neither n - 3 nor n - 4 can reach nought. With eight neighbours they are 9
  // and 8.
  const PointDouble variance = misses / (n - 3);
  // Together with the last entry, 1 / n - Dot(c2, in.mean), these make up the inverse of the 3 by
  // 3 normal matrix for slopes and offset, put together from the centred 2 by 2 one.
  const PointDouble c0 = in.Solve({1, 0}), c1 = in.Solve({0, 1}), c2 = -1 * in.Solve(in.mean);
  return FittedPlane{
      {x.x, x.y, out.mean.x - Dot(x, in.mean), y.x, y.y, out.mean.y - Dot(y, in.mean)},
      {variance,
       {c0.x, c0.y, c2.x, c1.x, c1.y, c2.y, c2.x, c2.y, 1 / n - Dot(c2, in.mean)},
       {1 - (n - kFitted) * variance.x / out.xx, 1 - (n - kFitted) * variance.y / out.yy},
       PredictionFactor(from.size() - kFitted),
       uint32_t(from.size())}};
}

// In turn around the point.
Indices GridNeighbours(const PointIndex& index, PointDouble point, PointDouble step) {
  // The order runs once around the point because `AddOutline` joins the neighbours as they come.
  // Any other order could make the outline cross itself.
  constexpr PointDouble kDirections[] = {{1, 0},  {1, -1}, {0, -1}, {-1, -1},
                                         {-1, 0}, {-1, 1}, {0, 1},  {1, 1}};
  Indices found;
  for (const auto [dx, dy] : kDirections) {
    const Neighbour nearest = index.Nearest(point + PointDouble{step.x * dx, step.y * dy});
    // The nearest point may be a different dot when the wanted one is missing, so it counts only
    // if it lies there but for rounding: within 1e-7 for a step of 10. A dot inside a full grid
    // finds eight, one at a corner three.
    if (std::sqrt(nearest.squaredDistance) < step.x * 1e-8) found.push_back(nearest.index);
  }
  return found;
}

// The nearest eight. Where rows are far apart these lie on one line, but for noise, which would
// then set the slope across it: so twice as many are taken, up to 128, until they spread to both
// sides.
Indices NearestAround(const PointIndex& index, const Points& points, uint32_t own) {
  // Must be 8 doubled some number of times. The loop ends at exactly this count, and points that
  // all lie on one line would otherwise never end it.
  constexpr int kMost = 128;
  constexpr double kLeastSpread = 0.01;  // about that of a strip ten times as long as wide
  for (int count = 8;; count *= 2) {
    Indices found;
    Points places;
    for (const Neighbour& neighbour : index.Around(points[own], count)) {
      found.push_back(neighbour.index);
      places.push_back(points[neighbour.index]);
    }
    const CentredScatter scatter(places);
    const double sum = scatter.xx + scatter.yy;
    // The ratio is 0.25 for an even spread and 0 for a line. A strip ten times as long as wide has
    // variances of 100 to 1, so 100 / 101² or about 0.0098, and just fails.
    if (scatter.Determinant() > kLeastSpread * sum * sum || count == kMost) return found;
  }
}

void AddOutline(ROI_struct* region, const Points& pixels, const Indices& corners) {
  std::vector<Point_struct> outline;
  for (const uint32_t index : corners)
    outline.push_back({Saturate<int32_t>(pixels[index].x), Saturate<int32_t>(pixels[index].y)});
  ThrowIfError(AddClosedContour(region, outline));
}

// One that reaches the image's right or lower edge is left out.
void AddSquare(ROI_struct* region, PointDouble centre, double reach,
               const CalibrationGridRecord& grid) {
  const auto span = [&](double middle, double size) {
    // A centre at 5 with a reach of 12 would begin at -7, so it begins at 0 and is 17 long. At
    // least one pixel is kept.
    const double first = Limited(std::trunc(middle - reach), 0.0, size);
    return std::pair(int(first), int(Limited(std::trunc(middle + reach) - first, 1.0, size)));
  };
  const auto [left, width] = span(centre.x, grid.width);
  const auto [top, height] = span(centre.y, grid.height);
  if (width < grid.width - left && height < grid.height - top)
    ThrowIfError(AddRectContour(region, {top, left, height, width}));
}

// Fills the gaps of up to 100 pixels in the box around the shapes, and closes the seams.
Region WithoutSmallGaps(const ROI_struct* shapes) {
  constexpr int kLargestGap = 100;
  if (GetROIContourCount(shapes) == 0) return nullptr;
  const AutoGRImage mask(OVRA_IMAGE_U8, 0, 0, /*border=*/1);
  // Drawn inside out first, so that the gaps become the particles. The second drawing uses the
  // same box, which keeps the coordinates of the runs valid for it.
  ThrowIfError(
      ROIToMaskImpl2(mask, kSizeOfRegion, kSizeOfRegion, shapes, /*inside=*/0, /*outside=*/1));
  const ParticleEncoding gaps(mask, {});
  ThrowIfError(
      ROIToMaskImpl2(mask, kSizeOfRegion, kSizeOfRegion, shapes, /*inside=*/1, /*outside=*/0));
  const auto pixels = WritablePixelsOf<PixelU8>(mask);
  for (int32_t gap = 0; gap < gaps.count(); ++gap) {
    // A gap of 100 pixels is filled and one of 101 stays. Bits of background at the rim of the box
    // count as gaps too.
    if (PixelCountOf(gaps.particles()[gap]) > kLargestGap) continue;
    for (const PixelRun& run : gaps.particles()[gap])
      std::fill_n(&pixels(run.begin, run.y), run.length(), 1);
  }
  ThrowIfError(MorphologyImpl(mask, mask, StructuringElement(), MorphClosing));
  const AutoROI outline;
  ThrowIfError(MaskToROIImpl(mask, {}, outline));
  return MakeRegion(outline);
}

}  // namespace

void LearnMicroplanes(CalibrationData& data, const PointPairList& pairs, PlaneNeighbours method) {
  const bool onGrid = method == PlaneNeighbours::kOnGrid;
  const auto& [pixels, real] = pairs;
  const PointIndex pixelIndex(pixels), realIndex(real);
  const auto mapping = std::make_shared<MicroplaneMapping>();
  const AutoROI shapes;
  for (uint32_t i = 0; i < pairs.size(); ++i) {
    // Each direction takes the points that are near in the space it maps from, since a perspective
    // or a lens can change which ones are nearest. On a grid the same neighbours serve both.
    const Indices onPlane = onGrid ? GridNeighbours(realIndex, real[i], data.grid.step)
                                   : NearestAround(realIndex, real, i);
    const Indices inImage = onGrid ? onPlane : NearestAround(pixelIndex, pixels, i);
    if (!onGrid)
      AddSquare(shapes, pixels[i], PointLength(pixels[inImage[0]] - pixels[i]), data.grid);
    const auto forward = FitLocalPlane(RowsOf(pixels, i, inImage), RowsOf(real, i, inImage));
    const auto inverse = FitLocalPlane(RowsOf(real, i, onPlane), RowsOf(pixels, i, onPlane));
    // A point needs both planes. Leaving it out of all the lists at once keeps entry k the same
    // point in each of them.
    if (!forward || !inverse) continue;
    if (onGrid) AddOutline(shapes, pixels, onPlane);
    mapping->forward.points.push_back(pixels[i]);
    mapping->forward.planes.push_back(forward->plane);
    mapping->inverse.points.push_back(real[i]);
    mapping->inverse.planes.push_back(inverse->plane);
    mapping->fits.push_back(forward->fit);
  }
  // Has to come before the resize below, after which the number of fits no longer tells the number
  // of planes.
  ThrowUnless(mapping->fits.size() >= 2, kCalibrationTooFewPoints);
  mapping->fits.resize(pairs.size());  // as files hold them: one for each pair, the last ones empty

  const PointDouble size = PixelCentre({data.grid.width, data.grid.height});
  mapping->forward.BuildSearch({{0, 0}, size});
  // The inverse search needs a box in the real world, so the corners of the image are taken there
  // by the forward planes, which therefore come first.
  std::array corners = Box{{0, 0}, size - PointDouble{1, 1}}.corners();
  for (PointDouble& corner : corners) corner = mapping->forward.MapByNearestPlane(corner);
  mapping->inverse.BuildSearch(Box::Around(corners));
  data.mapping.microplane = mapping;
  data.calibrationRegion = WithoutSmallGaps(shapes);
}

}  // namespace Calibration
