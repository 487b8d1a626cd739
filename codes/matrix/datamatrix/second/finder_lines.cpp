// Finds the long straight edges of a reduced copy of the image, in which modules have run together.

#include "codes/matrix/datamatrix/second/stages.h"
#include "filters/morphology/morphology.h"
#include "geometricmatching/curves/curve_options.h"
#include "operators/geometric/scaling.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/resample.h"

namespace {

// A cross, a diamond or a disc.
StructuringElement RoundElement(int size) {
  // The size must be odd for the element to have a centre. Sizes 3, 5 and 7 keep 5, 13 and 29
  // pixels.
  const int reach = size / 2;
  StructuringElement element = StructuringElement::Box(size, size);
  for (int i = 0; i < size * size; ++i) {
    const int x = i % size - reach, y = i / size - reach;
    element.values[i] = x * x + y * y <= reach * reach;
  }
  return element;
}

// Makes the shorter side some 256 pixels long, or the smallest symbol 54; at most a half.
double ReductionOf(const GRImage_struct* image, int minSize) {
  constexpr int kImageSide = 256, kSymbolSide = 54;
  const int side = std::min(image->width, image->height);
  if (side <= kImageSide) return 0.5;
  // Whole-number divisors: a side of 1000 gives 1000 / 256 = 3, so a third.
  const double scale = 1.0 / std::max(side / kImageSide, 2);
  // With a smallest symbol of 240 a third would leave 80 pixels, so the divisor becomes 240 / 54 =
  // 4 and leaves 60. It is never below the first divisor.
  return minSize * scale > kSymbolSide ? 1.0 / (minSize / kSymbolSide) : scale;
}

// The constructor prepares the small grey copy once, and DetectLines can then run on it for either
// polarity, since it leaves `reduced_` unchanged. The state is held by reference and must outlive
// the object.
class ReducedImage {
 public:
  explicit ReducedImage(const DataMatrixReadState& state)
      : state_(state),
        elementSize_(Limited((state.minSize | 4) / 4, 3, 7)),  // odd: 4 / 4 is its lowest bit
        reduced_(OVRA_IMAGE_U8, 0, 0, elementSize_ / 2) {
    const AutoGRImage grey(OVRA_IMAGE_U8);
    ThrowIfError(ConvertPixels(state.image, grey));
    if (GetROIContourCount(state.roi) > 0) {
      // Only the bounding box of the region is searched. `origin_` remembers where it begins, so
      // that lines can be moved back into the whole image.
      const RectBounds& box = state.roi->bounds;
      ThrowIfError(ExtractImageWithOverlays(grey, grey, box));
      origin_ = {float(std::max(box.left, 0)), float(std::max(box.top, 0))};
    }
    // Has to follow the cropping, as the scale depends on the size of what is left.
    scale_ = ReductionOf(grey, state.minSize);
    ThrowIfError(ResampleImageWithOverlays(grey, reduced_, {0, 0, grey->width, grey->height},
                                           int(grey->width * scale_), int(grey->height * scale_),
                                           kResampleZeroOrder, /*keepOverlays=*/false));
  }

  // Appends the lines of symbols of one polarity, in the source's pixels.
  void DetectLines(int32_t polarity, bool boxFirst, std::vector<DetectedLine>& lines) const {
    constexpr double kMinimumScore = 900;
    // Opening removes light gaps between dark modules, closing removes dark gaps between light
    // ones. Either way the modules merge into solid areas with long edges.
    const int operation = polarity == OVRA_CODE_LIGHT_ON_DARK ? MorphClosing : MorphOpening;
    const StructuringElement round = RoundElement(elementSize_);
    const AutoGRImage filled(OVRA_IMAGE_U8, 0, 0, elementSize_ / 2);
    ThrowIfError(GrayMorphologyImpl(
        reduced_, filled, boxFirst ? StructuringElement::Box(elementSize_, elementSize_) : round,
        operation));
    ThrowIfError(GrayMorphologyImpl(filled, filled, round, operation));

    std::vector<DetectedLine> found;
    ThrowIfError(
        DetectLinesCore({filled, {.rotationEnabled = true}, CurveOptionsOf(state_), kMinimumScore},
                        {state_.minSize * scale_ / 2, state_.maxSize * scale_}, found));
    for (DetectedLine line : found) {
      // At a scale of 0.5 and an origin of (100, 40), the point (30, 20) becomes (160, 80).
      // Lengths are scaled but not shifted.
      line.start = line.start / float(scale_) + origin_;
      line.end = line.end / float(scale_) + origin_;
      line.length /= scale_;
      lines.push_back(line);
    }
  }

 private:
  static CurveOptions CurveOptionsOf(const DataMatrixReadState& state) {
    const uint32_t threshold = state.search.edgeThreshold != 0 ? state.search.edgeThreshold : 5;
    // Thresholds for 16-bit pixels are brought down to the 8-bit copy, 2560 to 10. The default of
    // 5 becomes 0 there and is raised to 1.
    const bool deep = IsOneOf<PixelI16, PixelRGBU64>(state.image->type);
    CurveOptions options = kDefaultCurveOptions;
    options.edgeThreshold = int32_t(Limited(deep ? threshold >> 8 : threshold, 1u, 255u));
    options.filterSize = OVRA_CURVE_FILTER_FINE;
    return options;
  }

  const DataMatrixReadState& state_;
  // Declared ahead of `reduced_`, whose initializer reads it.
  int elementSize_;
  AutoGRImage reduced_;
  PointFloat origin_{};
  double scale_;
};

}  // namespace

void LocateByFinderLines(DataMatrixReadState& state) {
  const ReducedImage reduced(state);
  const bool either = state.given.polarity == OVRA_CODE_AUTO;
  std::vector<DetectedLine> lines;
  reduced.DetectLines(either ? OVRA_CODE_DARK_ON_LIGHT : state.given.polarity,
                      /*boxFirst=*/true, lines);
  // Lines before this index are of the first polarity, and pairs are formed only within a group.
  // With a given polarity it covers all lines.
  const size_t firstGroup = lines.size();
  if (either) reduced.DetectLines(OVRA_CODE_LIGHT_ON_DARK, /*boxFirst=*/false, lines);

  // The number of pairs grows with the square of the lines: 50 lines already make up to 1225.
  if (const size_t limit = either ? 75 : 50; lines.size() > limit) {
    // Of many lines the first group is then the longest ones, of either polarity.
    std::ranges::stable_sort(lines, std::greater{}, &DetectedLine::length);
    lines.resize(limit);
  }
  LocateAtLinePairs(state, lines, firstGroup);
}
