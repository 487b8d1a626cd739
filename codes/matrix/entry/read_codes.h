// What reading PDF417 and first-generation Data Matrix have in common: the options, the region and
// the search through a quarter, a half and the whole of the resolution.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "ovra/codes_2d.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

using Quadrilateral = std::array<Point_struct, 4>;

// The fields of Code2DReport_struct.
struct Code2DReadResult {
  Code2DCodeType_enum codeType;
  bool binaryData;
  std::string data;
  Quadrilateral corners;  // in order around the symbol
  int correctedErrors, erasures, rows, columns;
  // The whole symbol, clockwise, from a reader whose `corners` may hold only the part that it read.
  Quadrilateral extent{};
};
using Code2DReadResults = std::vector<Code2DReadResult>;

// PDF417 takes the search mode from its caller and is dark on light.
using Code2DReadOptions = DataMatrixReadOptions_struct;
inline bool ReadsAll(const Code2DReadOptions& options) {
  return options.searchMode == OVRA_CODE2D_SEARCH_ALL;
}

// The reader of one symbology, for one image.
class Code2DReader {
 public:
  virtual ~Code2DReader() = default;

  virtual bool HasWholeImagePasses() const { return false; }
  // Whether one symbol, or another code, may hide a symbol from a first look.
  virtual bool LooksForHidden() const { return false; }
  // The symbols of an image of at least 4 x 4 that was reduced by 2^level, with corners in its own
  // pixels: at most one unless ReadsAll(options). Whatever the image shows is no failure.
  virtual Code2DReadResults ReadAtLevel(GreyView image, int level,
                                        const Code2DReadOptions& options) = 0;
  // The same with more effort, once no level of the image has shown a symbol, if LooksForHidden().
  virtual Code2DReadResults ReadHiddenAtLevel(GreyView /*image*/, int /*level*/,
                                              const Code2DReadOptions& /*options*/) {
    return {};
  }
};
inline constexpr int kCoarsestCode2DLevel = 2;

// Throws for an image that is empty or not U8, and for bad options or a bad region. `roi` may be
// null.
Code2DReadResults Read2DCodesImpl(const GRImage_struct* image, const ROI_struct* roi,
                                  const Code2DReadOptions& options, Code2DReader& reader);
