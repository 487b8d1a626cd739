// For tests of the second-generation Data Matrix reader and of grading.
#pragma once

#include "codes/matrix/datamatrix/decode/sizes.h"
#include "frame/calls/results.h"
#include "ovra/data_matrix.h"
#include "testing/symbols.h"

// Makes Data Matrix symbols that are close to full, and reads images of them through the public
// call. FillDataMatrix returns the text together with the modules that encode it, so that a test
// can compare what TextOf takes from a report with what went in. A test sets the fields of
// DataMatrixReader that matter to it before calling Read, and the others keep their defaults.
struct FilledDataMatrix {
  std::string text;
  SymbolModules modules;
};
// Nearly as much mixed text as the size holds.
inline FilledDataMatrix FillDataMatrix(int rows, int columns, uint32_t seed = 1) {
  const DataMatrixSymbolGeometry* const size = FindDataMatrixSize(rows, columns);
  // The encoder gets the size as its place in the table counted from 1, so the first entry gives 0
  // + 1 = 1.
  const int number = int(size - kDataMatrixSizes) + 1;
  // Takes off about a tenth until the encoder returns a symbol with rows: from 62 codewords it
  // tries 62, 55, then 49 characters.
  for (int length = size->totalDataCodewords;; length = length * 9 / 10) {
    const std::string text = MixedText(length, seed);
    const SymbolModules modules = EncodeSymbol({BARCODE_DATAMATRIX, text, -1, number});
    if (modules.rows > 0) return {text, modules};
  }
}

// The arguments of a read, at their defaults.
struct DataMatrixReader {
  DataMatrixSymbolOptions_struct symbol{.aspectRatio = 0,
                                        .rows = 0,
                                        .columns = 0,
                                        .rectangle = 0,
                                        .ecc = OVRA_CODE_AUTO,
                                        .polarity = OVRA_CODE_AUTO,
                                        .cellFill = OVRA_CODE_AUTO,
                                        .minBorderIntegrity = 80,
                                        .mirror = OVRA_CODE_AUTO};
  DataMatrixSizeLimits_struct limits{.minSize = 0, .maxSize = 0, .quietZoneWidth = 10};
  DataMatrixSearchSettings_struct search{.rotationMode = 0,
                                         .skipLocation = 0,
                                         .edgeThreshold = 30,
                                         .demodulationMode = OVRA_CODE_AUTO,
                                         .cellSampleSize = OVRA_CODE_AUTO,
                                         .cellFilterMode = OVRA_CODE_AUTO,
                                         .skewDegrees = 5,
                                         .maxIterations = 500,
                                         .searchVectorWidth = 5};
  std::vector<DataMatrixAdvancedOption_struct> advanced;
  const ROI_struct* roi = nullptr;
  uint32_t gradingMode = OVRA_DATA_MATRIX_READ_ONLY;
  float meanLight = -1;

  // With nothing in `advanced` the count is 0, and the pointer beside it may be null.
  CallerResult<DataMatrixReport_struct> Read(GRImage_struct* image) {
    return CallerResult<DataMatrixReport_struct>(
        ovraReadDataMatrixBarcode4(image, roi, gradingMode, &symbol, &limits, &search,
                                   advanced.data(), uint32_t(advanced.size()), &meanLight));
  }
};

// Tells a failed call from a read that found nothing. The text is built from dataLength, so it
// needs no terminator and keeps zero bytes.
inline std::string TextOf(const CallerResult<DataMatrixReport_struct>& report) {
  if (!report || !report->found) return report ? "(not found)" : "(failed)";
  return {report->data, report->data + report->dataLength};
}
