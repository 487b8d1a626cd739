/*
 * Turns a caller's request into the state that one read works on, and refuses invalid options by
 * throwing their status. The constructor first copies each record or its defaults, then checks the
 * symbol options, derives the size limits in pixels from the image and the region, and checks the
 * search settings. The limits depend on whether the symbol is square, so that has to be settled
 * before them. A DataMatrixAttempt starts from the same options and has its fields replaced by
 * what a try finds out.
 */
#include "codes/matrix/datamatrix/second/read_state.h"

namespace {

constexpr DataMatrixSymbolOptions_struct kDefaultSymbolOptions{.aspectRatio = 0,
                                                               .rows = 0,
                                                               .columns = 0,
                                                               .rectangle = false,
                                                               .ecc = OVRA_CODE_AUTO,
                                                               .polarity = OVRA_CODE_AUTO,
                                                               .cellFill = OVRA_CODE_AUTO,
                                                               .minBorderIntegrity = 80,
                                                               .mirror = OVRA_CODE_AUTO};
// A size of 0 means not given; SetDataMatrixSizeLimits puts a value in its place.
constexpr DataMatrixSizeLimits_struct kDefaultSizeLimits{
    .minSize = 0, .maxSize = 0, .quietZoneWidth = 10};
constexpr DataMatrixSearchSettings_struct kDefaultSearchSettings{.rotationMode = 0,
                                                                 .skipLocation = false,
                                                                 .edgeThreshold = 30,
                                                                 .demodulationMode = OVRA_CODE_AUTO,
                                                                 .cellSampleSize = OVRA_CODE_AUTO,
                                                                 .cellFilterMode = OVRA_CODE_AUTO,
                                                                 .skewDegrees = 5,
                                                                 .maxIterations = 500,
                                                                 .searchVectorWidth = 5};

void CheckSymbolOptions(const DataMatrixSymbolOptions_struct& options) {
  // Accepts OVRA_CODE_AUTO or a value from 0 to `last`, both included.
  const auto checkUpTo = [](int32_t value, int32_t last, Status failure) {
    ThrowUnless(value == OVRA_CODE_AUTO || (value >= 0 && value <= last), failure);
  };
  // Written as what must hold, so that NaN, which fails the comparison, is refused too.
  ThrowUnless(options.aspectRatio >= 0, kDataMatrixBadAspectRatio);
  ThrowUnless(options.minBorderIntegrity >= 0 && options.minBorderIntegrity <= 100,
              kDataMatrixBadBorderIntegrity);
  checkUpTo(options.ecc, 200, kDataMatrixBadEccLevel);
  checkUpTo(options.polarity, 1, kCode2dBadPolarity);
  checkUpTo(options.cellFill, 1, kCode2dBadCellFillMode);
  checkUpTo(options.mirror, 1, kCode2dBadMirrorMode);
}

// Fits the limits to the room there is. In an image of 640 by 480 without a region or given
// limits, a square symbol gets 54 to 480 pixels; in one of 40 by 40 both limits become 40.
void SetDataMatrixSizeLimits(DataMatrixReadState& state,
                             const DataMatrixSizeLimits_struct& limits) {
  constexpr int64_t kDefaultMinimum = 54, kSmallest = 8;
  ThrowUnless(limits.maxSize == 0 || limits.maxSize >= limits.minSize, kSizeRangeReversed);
  // A square has to fit the shorter side, while the long side of a rectangle may use the longer
  // one.
  const auto roomIn = [&](int64_t width, int64_t height) {
    return state.square ? std::min(width, height) : std::max(width, height);
  };
  int64_t largest = roomIn(state.image->width, state.image->height);
  if (GetROIContourCount(state.roi) > 0) {
    // A region may reach far outside the image. The differences are taken in 64 bits, since from
    // -2000000000 to 2000000000 is more than 32 signed bits hold.
    const RectBounds& box = state.roi->bounds;
    largest =
        std::min(largest, roomIn(int64_t{box.right} - box.left, int64_t{box.bottom} - box.top));
  }
  if (limits.maxSize != 0) largest = std::min<int64_t>(largest, limits.maxSize);
  // The greatest size has to be set first, because it bounds the least one. It never falls below
  // 8, even in a smaller image.
  state.maxSize = int(std::max(largest, kSmallest));
  state.minSize = int(Limited<int64_t>(limits.minSize != 0 ? limits.minSize : kDefaultMinimum,
                                       kSmallest, state.maxSize));
  state.quietZoneWidth = limits.quietZoneWidth;
}

}  // namespace

DataMatrixAttempt::DataMatrixAttempt(const DataMatrixSymbolOptions_struct& options,
                                     const DataMatrixSearchSettings_struct& search)
    : sampling{search.cellSampleSize, search.demodulationMode, search.cellFilterMode},
      mirror(options.mirror),
      cellFill(options.cellFill),
      aspectRatio(options.aspectRatio) {
  // A count too large for int is held at its greatest value instead of turning negative.
  symbol.rows = Saturate<int>(options.rows);
  symbol.columns = Saturate<int>(options.columns);
  symbol.ecc = options.ecc;
  symbol.polarity = options.polarity;
}

// The ratio is the width of a module over its height. For 12 rows and 26 columns on 130 by 75
// pixels it is 130 * 12 / (75 * 26) = 0.8.
void DataMatrixAttempt::ComputeSymbolAxes() {
  // Without both counts the ratio from the options stays.
  if (symbol.rows == 0 || symbol.columns == 0) return;
  const auto [width, height] = symbol.Extents();
  const float across = width * float(symbol.rows), down = height * float(symbol.columns);
  aspectRatio = down == 0 ? 1 : across / down;
}

// A given size decides whether the symbol is square, and the `rectangle` flag does so otherwise.
// The skew is raised to at least 3 degrees. With several invalid options, the order of the checks
// in the body decides which status the caller gets.
DataMatrixReadState::DataMatrixReadState(const GRImage_struct* source, const ROI_struct* region,
                                         const DataMatrixRequest& request)
    : image(source),
      roi(region),
      given(request.symbolOptions ? *request.symbolOptions : kDefaultSymbolOptions),
      search(request.searchSettings ? *request.searchSettings : kDefaultSearchSettings),
      square(IsSizeGiven() ? given.rows == given.columns : !given.rectangle),
      skewDegrees(std::max(float(search.skewDegrees), 3.f)),
      images(source),
      result(given, search) {
  CheckSymbolOptions(given);
  SetDataMatrixSizeLimits(*this, request.sizeLimits ? *request.sizeLimits : kDefaultSizeLimits);
  ThrowUnless(search.rotationMode <= 4, kCode2dBadRotationMode);
  ThrowUnless(search.maxIterations > 0, kDataMatrixBadIterations);
  result.sampling.Check();
  ThrowUnless(request.gradingMode <= OVRA_DATA_MATRIX_PREPARE_GRADING, kDataMatrixBadGradingMode);

  for (const auto& [id, value] : request.advancedOptions) {
    // An id beyond the bitset is ignored. If an id is listed twice, the later value holds.
    if (id < advanced.size()) advanced[id] = value > 0;
  }
}
