/*
 * Finds edges along one segment by reducing a band of parallel lines to a single profile.
 * FindEdges clips the segment, samples the band, filters the profile into a derivative, has the
 * extrema detected and finally turns their positions into points. The steps hand over through the
 * result fields: LayBand leaves `covered`, `startOffset` and `lineCount`, on which sampling,
 * scaling and placing depend, so their order matters. MeasureLineScore uses the same band and
 * sampling, but lays the lines along an edge and applies the kernel across them.
 */
#include "gauging/edgesearch/edge_search.h"

#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/quadrilateral.h"
#include "ovra/rakes.h"

namespace {

constexpr uint32_t kLargestKernel = 0x3FFFFFFF;
// No calibration that holds stretches a segment of the image further.
constexpr float kLongestInImageSizes = 16;

}  // namespace

SearchSegment SearchSegment::Between(PointFloat start, PointFloat end) {
  return {start, end, UnitDirection(start, end), SegmentLength(start, end)};
}

// The direction must be a unit vector, or the end will not lie at the given length.
SearchSegment SearchSegment::From(PointFloat start, PointFloat direction, float length) {
  return {start, MovedAlong(start, direction, length), direction, length};
}

void EdgeSearchSettings::SetKernelSize(uint32_t size) {
  // An odd size has a centre sample, and at least 3 keeps kernelNormaliser, an unsigned size - 2,
  // from being 0 or wrapping around.
  ThrowUnless(size % 2 == 1 && size >= 3 && size <= kLargestKernel, kBadEdgeKernelSize);
  kernelSize = size;
}

void EdgeSearchSettings::SetWidth(uint64_t lines) {
  // Rejects 0 as well, since it is even.
  ThrowUnless(lines % 2 == 1, kBadEdgeSearchWidth);
  width = lines;
}

void EdgeSearchSettings::SetPolarity(uint32_t value) {
  ThrowUnless(value <= OVRA_POLARITY_FALLING, kBadEdgePolarity);
  polarity = value;
}

void EdgeSearchSettings::Apply(const EdgeOptions& options) {
  SetWidth(options.width);
  SetKernelSize(options.kernelSize);
  SetPolarity(options.polarity);
  minThreshold = options.minThreshold;
  // A threshold of 10 gives a hysteresis of 5, and one of 4 gives the least, 3. It is thus above 0
  // after Apply, so extrema merge unless the search stops at the first edge.
  hysteresis = std::max(3.f, minThreshold / 2);
  interpolation = options.interpolationType;
  lineCombination = options.columnProcessingMode;
}

EdgeSearch::EdgeSearch(const GRImage_struct* image, const EdgeOptions& options)
    : EdgeSearch(image->type) {
  calibration = ImageCalibrationView(image);
  Apply(options);
}

void EdgeSearchResult::ClearResults() {
  edges.clear();
  calibratedEdges.clear();
  derivative.clear();
  covered = {};
  startOffset = 0;
  step = 1;
  lineCount = 0;
  noise = 0;
  // Later steps combine their outcome with this by &=, so it has to start as true.
  conversionOk = true;
}

void EdgeSearch::CheckType(const GRImage_struct* image) const {
  ThrowUnless(image->type == imageType && (IsGrey(imageType) || IsColour(imageType)),
              kTypeNotSupported);
}

// Lays the band along what is left of the segment in the region and the bounds, and leaves that in
// `covered`. False when it cannot be searched.
bool EdgeSearch::LayBand(const GRImage_struct* image, const SearchSegment& segment,
                         const ROI_struct* clipRegion, const ClipRectangle& bounds, BandShape shape,
                         Band& band) {
  // Set before any test, so that a failure still leaves the part that remained.
  covered = segment;
  LineFloat cut{segment.start, segment.end};
  const auto cover = [&] {
    // A length that was given stays as it is, unless there is a cut.
    if (cut.start != covered.start || cut.end != covered.end) {
      covered.start = cut.start;
      covered.end = cut.end;
      covered.length = SegmentLength(cut);
      startOffset = SegmentLength(segment.start, cut.start);
    }
    return covered.length > 0;
  };
  // Each clip is followed by `cover`, which takes over the cut and stops once no length is left.
  // That also protects the division by the length below.
  if (!HasPixels(image) || !ClipSegmentToROI(cut, clipRegion) || !cover()) return false;
  if (!ClipSegmentToRectangle(cut, bounds) || !cover() || shape.lineCount == 0) return false;
  covered.direction = {(cut.end.x - cut.start.x) / covered.length,
                       (cut.end.y - cut.start.y) / covered.length};

  band = FitBandIntoImage(cut, covered.direction, covered.length, shape, *image);
  // May be less than was asked for; the scale of summed lines and the choice of integer sums go by
  // this number.
  lineCount = band.lineCount;
  if (!cover()) return false;
  // Converted before the margin is added, so that the margin is measured in pixels of the
  // corrected image, along its direction.
  if (ConvertsEachPoint(calibration) && !MoveToCorrectedImage(segment.start, bounds, band))
    return false;
  ExtendBand(band, covered.direction, shape.margin);
  // Bounds the number of samples: for an image of 640 by 480 the limit is 16 * 1120 = 17920
  // pixels.
  return covered.length + shape.margin <=
         kLongestInImageSizes * (float(image->width) + float(image->height));
}

bool EdgeSearch::MoveToCorrectedImage(PointFloat requestedStart, const ClipRectangle& bounds,
                                      Band& band) {
  // The calibration may hold for the search alone, so the corners of the image do not count.
  PointConverter convert{calibration}, convertBounds{calibration};
  const auto [low, high] = bounds;
  PointFloat outline[] = {low, {high.x, low.y}, high, {low.x, high.y}};
  for (PointFloat& corner : outline) corner = convertBounds.ToCorrected(corner);
  band.boundsTest = calibration.IsNonLinear() || TestPolygonConvexity<PointFloat>(outline) == 0;

  for (PointFloat& corner : band.corners) corner = convert.ToCorrected(corner);
  // Length and direction are derived anew, because the conversion can change both.
  covered =
      SearchSegment::Between(convert.ToCorrected(covered.start), convert.ToCorrected(covered.end));
  startOffset = SegmentLength(convert.ToCorrected(requestedStart), covered.start);
  // Read after the band's corners, both ends and the requested start were converted, so that a
  // failure of any of them counts.
  conversionOk &= convert.allValid;
  return covered.length > 0 && std::isfinite(startOffset);
}

// Leaves the levels line by line, `samples` to a line, without combining them.
void EdgeSearch::SampleLevels(const GRImage_struct* image, const Band& band, uint32_t samples) {
  ThrowIfError(ResampleQuadrilateralLevels(image, profileValues_, band.corners, interpolation,
                                           samples, band.lineCount, calibration, &conversionOk,
                                           band.boundsTest));
}

// True when the profile is in `profileSums_`, false when in `profileValues_`.
bool EdgeSearch::SampleProfile(const GRImage_struct* image, const Band& band, uint32_t samples) {
  // A median needs the levels of the separate lines, so sums cannot be used.
  if (lineCombination == OVRA_COLUMNS_MEDIAN) {
    SampleLevels(image, band, samples);
    MedianOfProfileColumns(profileValues_, lineCount);
    return false;
  }
  if (allowDirectSampling && interpolation == kZeroOrder && !ConvertsEachPoint(calibration)) {
    const float spacing = float(lineGap) + 1;
    // The direction turned by a quarter: for (1, 0) and a gap of 1 it is (0, 2), two pixels down.
    const PointFloat across{-covered.direction.y * spacing, covered.direction.x * spacing};
    if (imageType == OVRA_IMAGE_FLOAT) {
      SampleBandDirect(image, band, across, profileValues_, samples);
      return false;
    }
    SampleBandDirect(image, band, across, profileSums_, samples);
    return true;
  }
  if (SumsInIntegers()) {
    if (pairs && interpolation != kZeroOrder && !ConvertsEachPoint(calibration)) {
      profileSums_.resize(samples);
      pairs->SumQuadrilateral(band.corners, int(lineCount), profileSums_);
      return true;
    }
    ThrowIfError(ResampleQuadrilateralProfile(image, profileSums_, band.corners, interpolation,
                                              samples, lineCount, calibration, &conversionOk,
                                              band.boundsTest));
    return true;
  }
  // Float images, and bands of more lines than SumsInIntegers admits, are summed in floats.
  SampleLevels(image, band, samples);
  SumProfileColumns(profileValues_, lineCount);
  return false;
}

void EdgeSearch::FindEdges(const GRImage_struct* image, const SearchSegment& segment,
                           const EdgeSearchFlags& flags) {
  // Comes before the clearing, so a wrong type throws with the former results intact.
  CheckType(image);
  ClearResults();
  const auto margin = float(kernelSize / 2);
  const PointFloat direction = segment.direction;
  // For a kernel of 5 along (1, 0), x may run from 3 to width - 4; along (-1, 0) it may run from 1
  // to width - 2.
  const PointFloat reach{std::abs(margin * direction.x), std::abs(margin * direction.y)};
  // The direction counts with its sign: the kernel stays a pixel inside the image on the way to the
  // right or down, and may reach a pixel beyond it on the way to the left or up.
  const ClipRectangle bounds{{direction.x + reach.x, direction.y + reach.y},
                             {float(image->width - 1) - direction.x - reach.x,
                              float(image->height - 1) - direction.y - reach.y}};
  Band band;
  if (!LayBand(image, segment, flags.clipRegion, bounds, {width, lineGap + 1.0, margin}, band))
    return;

  // From the start of the kernel's margin to its end.
  const uint32_t samples = uint32_t(covered.length + 1) + kernelSize - 1;
  // Stretches the spacing so that the last sample falls on the end of the margin. A length of 10.5
  // with a kernel of 5 gives 11 + 4 = 15 samples and a step of 14.5 / 14, about 1.036. The divisor
  // is at least 2, as the kernel has 3 samples or more.
  step = (covered.length + 2 * margin) / float(samples - 1);
  const bool inSums = SampleProfile(image, band, samples);
  const bool onlyConfirmed = inSums && searchMode == kStopAtFirstEdge && noProfile;
  if (inSums) {
    FilterProfile<int32_t>(profileSums_, kernelSize, /*maskInvalidSamples=*/false, derivative);
  } else {
    FilterProfile<float>(profileValues_, kernelSize, /*maskInvalidSamples=*/false, derivative);
  }
  DetectEdges(flags.measureNoise, onlyConfirmed);
  if (!edges.empty()) PlaceEdgesOnSegment(segment.start);
}

void EdgeSearch::PlaceEdgesOnSegment(PointFloat requestedStart) {
  // In the corrected image the start that was asked for need not lie on the line searched.
  const bool corrected = ConvertsEachPoint(calibration);
  // Positions already include the start offset, so the origin must lie that far before the first
  // sample searched.
  const PointFloat origin =
      corrected ? MovedAlong(covered.start, covered.direction, -startOffset) : requestedStart;
  for (EdgeRecord& edge : edges)
    edge.point = ToFloat(ToDouble(origin) + edge.position * ToDouble(covered.direction));

  if (!calibration.IsCalibrated()) return;
  PointConverter convert{calibration};
  const PointFloat realStart = convert.ToRealWorld(requestedStart);
  for (EdgeRecord& edge : edges) {
    if (corrected) {
      edge.point = convert.FromCorrected(edge.point);
      edge.position = SegmentLength(requestedStart, edge.point);
    }
    // Copied once the image point is final, one for one, so that an index means the same edge in
    // both lists.
    EdgeRecord& real = calibratedEdges.emplace_back(edge);
    real.point = convert.ToRealWorld(edge.point);
    real.position = SegmentLength(realStart, real.point);
  }
  conversionOk &= convert.allValid;
}

float EdgeSearch::MeasureLineScore(const GRImage_struct* image, const LineFloat& line,
                                   uint32_t edgePolarity, uint32_t rakeDirection) {
  CheckType(image);
  ClearResults();
  const auto segment = SearchSegment::Between(line.start, line.end);
  Band band;
  const auto fitsWithin = [&](PointFloat rim) {
    const ClipRectangle bounds{rim,
                               {float(image->width - 1) - rim.x, float(image->height - 1) - rim.y}};
    // The band may come back with fewer lines than the kernel has weights, which would leave the
    // sum across it incomplete.
    return LayBand(image, segment, nullptr, bounds, {kernelSize, 1, 0}, band) &&
           lineCount == kernelSize;
  };
  if (!fitsWithin({1, 1})) {
    // Where a slanted line leaves the image, the kernel lacks room at its end.
    const float length = covered.length, reach = float(kernelSize / 2);
    const PointFloat along = segment.direction;
    // The kernel reaches across the line, hence the swapped components: a horizontal line with a
    // kernel of 5 needs a rim of 1 in x and 3 in y.
    if (!fitsWithin({1 + reach * std::abs(along.y), 1 + reach * std::abs(along.x)}) ||
        covered.length < length / 2) {
      return 0;
    }
  }

  const auto columns = uint32_t(covered.length + 1);
  SampleLevels(image, band, columns);
  int64_t rising = 0, falling = 0;
  for (size_t x = 0; x < columns; ++x) {
    int64_t sum = 0;
    for (uint32_t y = 0; y < kernelSize; ++y) {
      const float level = profileValues_[size_t{y} * columns + x];
      sum += Saturate<int32_t>(float(KernelWeight(y, kernelSize)) * level);
    }
    // The two signs are summed apart, so that stretches of opposite polarity do not cancel.
    // Columns of 30, -10 and 20 give 50 and 10, and the whole-number means over three columns are
    // 16 and 3.
    rising += std::max<int64_t>(sum, 0);
    falling -= std::min<int64_t>(sum, 0);
  }
  // From the left of the line to its right, as seen on the screen.
  const double risingMean = double(rising / columns) / kernelNormaliser();
  const double fallingMean = double(falling / columns) / kernelNormaliser();

  if (edgePolarity == OVRA_POLARITY_ALL) return float(std::max(risingMean, fallingMean));
  // A rake from left to right has its lines one below the other, so the line runs down and its
  // right side is the left of the screen. What rises for that rake therefore falls here.
  const bool towardsRight =
      rakeDirection == OVRA_RIGHT_TO_LEFT || rakeDirection == OVRA_TOP_TO_BOTTOM;
  return float((edgePolarity == OVRA_POLARITY_RISING) == towardsRight ? risingMean : fallingMean);
}

void EdgeSearch::SortEdgesByStrengthFrom(std::vector<EdgeRecord>& edges, size_t first) {
  // The order of equal strengths is that of a selection sort.
  const auto strengthOf = [](const EdgeRecord& edge) { return float(edge.strength); };
  for (size_t i = first; i + 1 < edges.size(); ++i) {
    const auto rest = std::span(edges).subspan(i);
    // The first of equals is taken, but the swap can reorder others: 5a, 5b, 9 becomes 9, 5b, 5a.
    // A stable sort would differ. Image and calibrated edges have the same strengths, so sorting
    // both lists keeps them paired.
    std::swap(rest[0], *std::ranges::max_element(rest, {}, strengthOf));
  }
}
