/*
 * Runs one read from the checks of the image and region to the grading. Either the region itself
 * is taken as the symbol, or the symbol is searched for, by finder lines if that option is on and
 * then by scan lines. The steps pass on what they find through the shared state.
 */
#include "codes/matrix/datamatrix/second/stages.h"
#include "codes/matrix/grading/grading.h"

namespace {

void ReadRegionAsSymbol(DataMatrixReadState& state) {
  const auto right = float(state.image->width - 1), bottom = float(state.image->height - 1);
  const SymbolCorners corners =
      GetROIContourCount(state.roi) > 0
          ? CornersOfSymbolRegion(state.roi)
          : SymbolCorners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
  for (const int32_t polarity : {OVRA_CODE_DARK_ON_LIGHT, OVRA_CODE_LIGHT_ON_DARK}) {
    const int32_t wanted = state.given.polarity;
    // Once the first polarity is read, MayGoOn skips the second.
    if (!state.MayGoOn() || (wanted != OVRA_CODE_AUTO && wanted != polarity)) continue;
    SampleAndDecodeDataMatrix(state, corners, polarity, /*edgeStrength=*/0);
  }
  if (!state.found) return;
  // No sides were searched for here, so the strength of the outline is measured afterwards at the
  // corners found.
  state.result.minEdgeStrength = MeasureSymbolBorderContrast(
      state.result.symbol.corners, state.image, Saturate<int32_t>(state.search.edgeThreshold));
}

}  // namespace

void ReadDataMatrix2Impl(DataMatrixReadState& state, const DataMatrixRequest& request) {
  ThrowUnless(IsOneOf<PixelU8, PixelI16, PixelRGB32, PixelHSL32, PixelRGBU64>(state.image->type),
              kTypeNotSupported);
  CheckSymbolRegion(state.roi);
  ThrowUnless(state.search.searchVectorWidth % 2 == 1, kBadEdgeSearchWidth);

  if (state.search.skipLocation) {
    ReadRegionAsSymbol(state);
  } else {
    if (state.IsOn(OVRA_DATA_MATRIX_LINE_SEARCH)) LocateByFinderLines(state);
    LocateByScanLines(state);
  }

  if (request.gradingMode != OVRA_DATA_MATRIX_PREPARE_GRADING) return;
  if (!request.gradesLater) {
    // Without a symbol the call still takes place, with null.
    AttachAIMGrade(state.image, state.found ? &state.result.symbol : nullptr);
  } else if (state.found) {
    state.meanLight = MeasureCellMeanLight(state.image, state.result.symbol);
    StoreDataMatrixGradingData(state.image, state.result.symbol);
  }
}
