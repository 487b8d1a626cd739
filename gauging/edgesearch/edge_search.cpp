#include "gauging/edgesearch/edge_search.h"

#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/quadrilateral.h"
#include "ovra/rakes.h"

namespace {

constexpr uint32_t kLargestKernel = 0x3FFFFFFF;
// No calibration that holds stretches a segment of the image further.
constexpr float kLongestInImageSizes = 16;

}  // namespace

void EdgeSearchSettings::SetKernelSize(uint32_t size) {
  ThrowUnless(size % 2 == 1 && size >= 3 && size <= kLargestKernel, kBadEdgeKernelSize);
  kernelSize = size;
}

void EdgeSearchSettings::SetWidth(uint64_t lines) {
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
  hysteresis = minThreshold > 6 ? minThreshold / 2 : 3;
  interpolation = options.interpolationType;
  lineCombination = options.columnProcessingMode;
}

void EdgeSearchSettings::SetSegment(PointFloat start, PointFloat end) {
  startPoint = start;
  endPoint = end;
  length = SegmentLength(start, end);
  if (length > 0) direction = UnitDirection(start, end);
}

EdgeSearch::EdgeSearch(const GRImage_struct* image, const EdgeOptions& options)
    : EdgeSearch(image->type) {
  calibration = ImageCalibrationView(image);
  Apply(options);
}

void EdgeSearch::ClearResults() {
  edges.clear();
  calibratedEdges.clear();
  derivative.clear();
  startOffset = 0;
  noise = 0;
}

void EdgeSearch::CheckType(const GRImage_struct* image) const {
  ThrowUnless(image->type == imageType && (IsGrey(imageType) || IsColour(imageType)),
              kTypeNotSupported);
}

// Cuts the segment to the region and the bounds, and to what the band leaves of it. False when that
// is nothing.
bool EdgeSearch::LayBand(const GRImage_struct* image, const ROI_struct* clipRegion,
                         const ClipRectangle& bounds, BandShape shape, Band& band) {
  requestedStart_ = startPoint;
  LineFloat segment{startPoint, endPoint};
  const auto follow = [&] {
    if (segment.start == startPoint && segment.end == endPoint) return length > 0;
    startPoint = segment.start, endPoint = segment.end;
    length = SegmentLength(segment);
    startOffset = SegmentLength(requestedStart_, startPoint);
    return length > 0;
  };
  if (!HasPixels(image) || !ClipSegmentToROI(segment, clipRegion) || !follow()) return false;
  if (!ClipSegmentToRectangle(segment, bounds) || !follow() || shape.lineCount == 0) return false;
  direction = {(endPoint.x - startPoint.x) / length, (endPoint.y - startPoint.y) / length};

  band = FitBandIntoImage(segment, direction, length, shape, maxTrimFactor, *image);
  lineCount = band.lineCount;
  if (!follow()) return false;
  if (ConvertsEachPoint(calibration) && !MoveToCorrectedImage(bounds, band)) return false;
  ExtendBand(band, direction, shape.margin);
  return length + shape.margin <=
         kLongestInImageSizes * (float(image->width) + float(image->height));
}

bool EdgeSearch::MoveToCorrectedImage(const ClipRectangle& bounds, Band& band) {
  PointConverter convert{calibration};
  const auto [low, high] = bounds;
  PointFloat outline[] = {low, {high.x, low.y}, high, {low.x, high.y}};
  for (PointFloat& corner : outline) corner = convert.ToCorrected(corner);
  band.boundsTest = calibration.IsNonLinear() || TestPolygonConvexity<PointFloat>(outline) == 0;

  for (PointFloat& corner : band.corners) corner = convert.ToCorrected(corner);
  SetSegment(convert.ToCorrected(startPoint), convert.ToCorrected(endPoint));
  startOffset = SegmentLength(convert.ToCorrected(requestedStart_), startPoint);
  conversionOk &= convert.allValid;
  return length > 0 && std::isfinite(startOffset);
}

void EdgeSearch::SampleLevels(const GRImage_struct* image, const Band& band, uint32_t samples) {
  ThrowIfError(ResampleQuadrilateralLevels(image, profileValues_, band.corners, interpolation,
                                           samples, band.lineCount, calibration, &conversionOk,
                                           band.boundsTest));
}

// True when the profile is in `profileSums_`, false when in `profileValues_`.
bool EdgeSearch::SampleProfile(const GRImage_struct* image, const Band& band, uint32_t samples) {
  if (lineCombination == OVRA_COLUMNS_MEDIAN) {
    SampleLevels(image, band, samples);
    MedianOfProfileColumns(profileValues_, lineCount);
    return false;
  }
  if (allowDirectSampling && interpolation == kZeroOrder && !ConvertsEachPoint(calibration)) {
    const float spacing = float(lineGap) + 1;
    const PointFloat across{-direction.y * spacing, direction.x * spacing};
    const bool ofIntegers = imageType != OVRA_IMAGE_FLOAT;
    ofIntegers ? SampleBandDirect(image, band, across, profileSums_, samples)
               : SampleBandDirect(image, band, across, profileValues_, samples);
    return ofIntegers;
  }
  if (SumsInIntegers()) {
    ThrowIfError(ResampleQuadrilateralProfile(image, profileSums_, band.corners, interpolation,
                                              samples, lineCount, calibration, &conversionOk,
                                              band.boundsTest));
    return true;
  }
  SampleLevels(image, band, samples);
  SumProfileColumns(profileValues_, lineCount);
  return false;
}

void EdgeSearch::FindEdges(const GRImage_struct* image, const EdgeSearchFlags& flags) {
  CheckType(image);
  ClearResults();
  const auto margin = float(kernelSize / 2);
  const PointFloat reach{std::abs(margin * direction.x), std::abs(margin * direction.y)};
  const ClipRectangle bounds{{direction.x + reach.x, direction.y + reach.y},
                             {float(image->width - 1) - direction.x - reach.x,
                              float(image->height - 1) - direction.y - reach.y}};
  Band band;
  if (!LayBand(image, flags.clipRegion, bounds, {width, lineGap + 1.0, margin}, band)) return;

  step = length > 1 ? length / std::floor(length) : length;
  const bool inSums = SampleProfile(image, band, uint32_t(length + 1) + kernelSize - 1);
  const bool onlyConfirmed = inSums && searchMode == kStopAtFirstEdge && noProfile;
  const bool mask = flags.maskInvalidSamples && !onlyConfirmed;
  inSums ? FilterProfile<int32_t>(profileSums_, kernelSize, mask, derivative)
         : FilterProfile<float>(profileValues_, kernelSize, mask, derivative);
  if (flags.detect || onlyConfirmed) DetectEdges(flags.measureNoise, onlyConfirmed);
  if (!edges.empty()) PlaceEdgesOnSegment();
}

void EdgeSearch::PlaceEdgesOnSegment() {
  // In the corrected image the start that was asked for need not lie on the line searched.
  const bool corrected = ConvertsEachPoint(calibration);
  const PointFloat origin =
      corrected ? MovedAlong(startPoint, direction, -startOffset) : requestedStart_;
  for (EdgeRecord& edge : edges)
    edge.point = ToFloat(ToDouble(origin) + edge.position * ToDouble(direction));

  if (!calibration.IsCalibrated()) {
    for (size_t i = 1; i < edges.size(); ++i)
      edges[i - 1].distanceToNext = float(edges[i].position - edges[i - 1].position);
    edges.back().distanceToNext = length;
    return;
  }
  PointConverter convert{calibration};
  const PointFloat realStart = convert.ToRealWorld(requestedStart_);
  for (EdgeRecord& edge : edges) {
    if (corrected) {
      edge.point = convert.FromCorrected(edge.point);
      edge.position = SegmentLength(requestedStart_, edge.point);
    }
    EdgeRecord& real = calibratedEdges.emplace_back(edge);
    real.point = convert.ToRealWorld(edge.point);
    real.position = SegmentLength(realStart, real.point);
  }
  conversionOk &= convert.allValid;
}

float EdgeSearch::MeasureLineScore(const GRImage_struct* image, PointFloat start, PointFloat end,
                                   const ROI_struct* clipRegion, uint32_t edgePolarity,
                                   uint32_t rakeDirection) {
  CheckType(image);
  risingMean = fallingMean = lineScore = 0;
  SetSegment(start, end);
  const ClipRectangle bounds{{1, 1}, {float(image->width - 2), float(image->height - 2)}};
  Band band;
  if (!LayBand(image, clipRegion, bounds, {kernelSize, 1, 0}, band) || lineCount != kernelSize)
    return 0;

  const auto columns = uint32_t(length + 1);
  SampleLevels(image, band, columns);
  int64_t rising = 0, falling = 0;
  for (size_t x = 0; x < columns; ++x) {
    int64_t sum = 0;
    for (uint32_t y = 0; y < kernelSize; ++y) {
      const float level = profileValues_[size_t{y} * columns + x];
      sum += Saturate<int32_t>(float(KernelWeight(y, kernelSize)) * level);
    }
    rising += std::max<int64_t>(sum, 0);
    falling -= std::min<int64_t>(sum, 0);
  }
  risingMean = double(rising / columns) / kernelNormaliser();
  fallingMean = double(falling / columns) / kernelNormaliser();

  if (edgePolarity == OVRA_POLARITY_ALL)
    return lineScore = float(std::max(risingMean, fallingMean));
  const bool towardsRight =
      rakeDirection == OVRA_RIGHT_TO_LEFT || rakeDirection == OVRA_TOP_TO_BOTTOM;
  return lineScore = float((edgePolarity == OVRA_POLARITY_RISING) == towardsRight ? risingMean
                                                                                  : fallingMean);
}

void EdgeSearch::SortEdgesByStrengthFrom(const std::vector<EdgeRecord>& source,
                                         std::vector<EdgeRecord>& sorted, size_t first) {
  sorted = source;
  // The order of equal strengths is that of a selection sort.
  const auto strengthOf = [](const EdgeRecord& edge) { return float(edge.strength); };
  for (size_t i = first; i + 1 < sorted.size(); ++i) {
    const auto rest = std::span(sorted).subspan(i);
    std::swap(rest[0], *std::ranges::max_element(rest, {}, strengthOf));
  }
}
