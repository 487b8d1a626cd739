// The options and the results of one read of a Data Matrix symbol.
#pragma once

#include <bitset>
#include <string>

#include "codes/matrix/grading/graded_symbol.h"
#include "codes/matrix/sampling/trials.h"
#include "geometry/sampling/pixel_pairs.h"
#include "ovra/data_matrix.h"

// What a caller asks for. A null record stands for its defaults.
struct DataMatrixRequest {
  uint32_t gradingMode;
  const DataMatrixSymbolOptions_struct* symbolOptions;
  const DataMatrixSizeLimits_struct* sizeLimits;
  const DataMatrixSearchSettings_struct* searchSettings;
  std::span<const DataMatrixAdvancedOption_struct> advancedOptions{};
  bool gradesLater = false;  // grading leaves the symbol's description, not its AIM grade
};

// What one try at reading a symbol settles, beginning with the options.
struct DataMatrixAttempt {
  DataMatrixAttempt(const DataMatrixSymbolOptions_struct& options,
                    const DataMatrixSearchSettings_struct& search);
  // Measures the aspect ratio, if the size is known.
  void ComputeSymbolAxes();

  GradedSymbol symbol;
  SamplingOptions sampling;
  int32_t mirror, cellFill;
  float aspectRatio;

  uint32_t minEdgeStrength = 0;  // of the outline
  float borderScore = 0;
  uint32_t correctedBits = 0;  // or erasures, if they are more
  bool binaryData = false;
  std::string data;
};

struct DataMatrixReadState {
  // `roi` may be null. Throws the code of the first option that is invalid.
  DataMatrixReadState(const GRImage_struct* image, const ROI_struct* roi,
                      const DataMatrixRequest& request);

  bool IsSizeGiven() const { return given.rows > 0 && given.columns > 0; }
  bool IsOn(DataMatrixAdvancedOptionId_enum option) const { return advanced[option]; }
  bool MayGoOn() const { return !found && attempts < search.maxIterations; }
  // Whether two lines that meet at this angle, in degrees, can be neighbouring sides.
  bool IsRightAngle(double angle) const { return std::abs(90 - std::abs(angle)) <= skewDegrees; }

  const GRImage_struct* const image;
  const ROI_struct* const roi;
  const DataMatrixSymbolOptions_struct given;
  const DataMatrixSearchSettings_struct search;
  std::bitset<5> advanced;
  bool square;
  int minSize, maxSize;  // pixels, from 8 on
  uint32_t quietZoneWidth;
  float skewDegrees;

  const PixelPairs* pairs = nullptr;  // of the image, once a search takes long
  SymbolSamplingImages images;        // each attempt fills them anew
  uint32_t attempts = 0;
  bool found = false;
  DataMatrixAttempt result;  // of the attempt that read the symbol; until then mostly the options
  float meanLight = 0;
};
