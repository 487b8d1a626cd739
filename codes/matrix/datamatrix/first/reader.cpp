/*
 * Reads Data Matrix symbols from one level of an image. ReadAtLevel hands candidate regions one
 * after another to a RegionReader, which finds bands, turns them into an outline, rectifies and
 * orients the symbol, fits its size to the options, samples the modules and decodes them. A step
 * that fails ends that attempt, and the reader goes on to the other polarity, an enlarged crop or
 * a crop with closed gaps, as the options allow. The module size last seen is kept between
 * regions, so their order can affect the result.
 */
#include "codes/matrix/datamatrix/first/reader.h"

#include "codes/matrix/datamatrix/decode/decode.h"
#include "codes/matrix/datamatrix/first/candidate_regions.h"
#include "codes/matrix/datamatrix/first/closed_view.h"
#include "codes/matrix/datamatrix/first/module_grid.h"
#include "codes/matrix/datamatrix/first/orientation.h"
#include "codes/matrix/datamatrix/first/pixels.h"
#include "codes/matrix/datamatrix/first/rectify.h"
#include "codes/matrix/datamatrix/first/sides.h"
#include "platform/services/regions/rectangles.h"

namespace {

GreyPicture Negative(GreyView image) {
  GreyPicture negative(image);
  for (uint8_t& pixel : negative.pixels()) pixel = uint8_t(255 - pixel);
  return negative;
}

// Adds the position in the list to the first code: 80 stands third and gives
// OVRA_CODE2D_DATA_MATRIX_ECC_000 + 2. The codes must therefore follow each other in the order of
// the list.
Code2DCodeType_enum CodeTypeOf(int ecc) {
  constexpr int kLevels[] = {0, 50, 80, 100, 140, 200};
  return Code2DCodeType_enum(OVRA_CODE2D_DATA_MATRIX_ECC_000 +
                             (std::ranges::find(kLevels, ecc) - kLevels));
}

class RegionReader {
 public:
  // The older levels have square symbols, so asking for these alone switches rectangles off.
  RegionReader(const Code2DReadOptions& options, bool mayEnlarge)
      : options_(options),
        rectangular_(options.rectangular && options.eccKind != OVRA_CODE2D_ECC_000_140_ONLY),
        mayEnlarge_(mayEnlarge) {}

  bool rectangular() const { return rectangular_; }

  // Dark on light first. Corners are those in the crop.
  std::optional<Code2DReadResult> Read(GreyView crop, double aspect) {
    // Searched once, in the crop as it is, and used for both polarities.
    const auto bands = FindSymbolBands(crop, aspect, options_.wideLocate);
    std::optional<Code2DReadResult> result;
    if (options_.polarity != OVRA_CODE2D_LIGHT_ON_DARK) result = ReadDark(crop, bands, aspect);
    if (result || options_.polarity == OVRA_CODE2D_DARK_ON_LIGHT) return result;
    return ReadDark(Negative(crop), bands, aspect);
  }

 private:
  std::optional<Code2DReadResult> ReadDark(GreyView crop, const std::optional<SymbolBands>& bands,
                                           double aspect) {
    auto result = ReadAsItIs(crop, bands, aspect);
    if (result || !options_.wideLocate) return result;
    // The edges of dots point everywhere. Grown together, they show how the sides run.
    const GreyPicture closed = CloseGaps(GreyPicture(crop));
    // The closed picture gives the bands and the outline, while the modules are still taken from
    // the crop.
    return ReadInBands(crop, closed, FindSymbolBands(closed, aspect, /*wide=*/false));
  }

  // After small modules have been seen, a crop that fails is tried again at twice the size.
  std::optional<Code2DReadResult> ReadAsItIs(GreyView crop, const std::optional<SymbolBands>& bands,
                                             double aspect) {
    auto result = ReadInBands(crop, crop, bands);
    // The attempt just made may itself have set moduleSize_. Zero means that no track has been
    // counted yet.
    if (result || !mayEnlarge_ || moduleSize_ <= 0 || moduleSize_ >= 4) return result;
    const GreyPicture doubled = ScaleImageBilinear(crop, 2);
    // Bands are positions in one picture, so the doubled one needs its own.
    result = ReadInBands(doubled, doubled, FindSymbolBands(doubled, aspect, options_.wideLocate));
    if (result) {
      // Back to pixels of the crop, rounded towards zero: 101 becomes 50.
      for (Point_struct& corner : result->corners) corner = {corner.x / 2, corner.y / 2};
    }
    return result;
  }

  // The bands were found in `outlined`: the crop itself, or with its gaps closed.
  std::optional<Code2DReadResult> ReadInBands(GreyView crop, GreyView outlined,
                                              const std::optional<SymbolBands>& bands) {
    if (!bands) return std::nullopt;
    const Quadrilateral found = RefineOutline(outlined, OutlineFromBands(outlined, *bands));
    std::optional<UprightSymbol> symbol;
    if (!options_.wideLocate) {
      symbol = Orient(crop, found);
    } else if (const auto closed = MakeClosedView(crop, *bands, found)) {
      // The corners here are those in the closed view's own picture, so picture and corners must
      // be passed on together.
      symbol = Orient(closed->picture, closed->corners);
    }
    if (!symbol) return std::nullopt;
    // Must come before Decode, which picks the family of codes by the size.
    FitSizeToOptions(symbol->rows, symbol->cols);
    auto content = Decode(*symbol);
    if (!content) return std::nullopt;
    Quadrilateral corners = RepairSymbolCorners(crop, found, rectangular_);
    // Puts the finder corner first and keeps the order around the symbol: a finderCorner of 1
    // turns A, B, C, D into B, C, D, A.
    std::ranges::rotate(corners, corners.begin() + symbol->finderCorner);
    return Code2DReadResult{CodeTypeOf(content->ecc),
                            content->binaryData,
                            std::move(content->text),
                            corners,
                            content->correctedBits,
                            content->erasuresCorrected,
                            symbol->rows,
                            symbol->cols};
  }

  std::optional<UprightSymbol> Orient(GreyView image, const Quadrilateral& corners) {
    return FindSymbolOrientationAndGrid(
        RectifySymbolQuad(image, RepairSymbolCorners(image, corners, rectangular_)), moduleSize_);
  }

  // ECC 200 has even sizes, the older levels odd ones.
  void FitSizeToOptions(int& rows, int& cols) const {
    // A count of 22 by 23 becomes 21 by 21.
    if (options_.eccKind == OVRA_CODE2D_ECC_000_140_ONLY && rows % 2 == 0) cols = --rows;
    if (options_.eccKind == OVRA_CODE2D_ECC_200_ONLY) {
      // Columns round up, and without rectangles they decide the rows too: 16 rows by 17 columns
      // become 18 by 18.
      cols += cols % 2;
      rows = rectangular_ ? rows + rows % 2 : cols;
    }
  }

  std::vector<uint8_t> ModulesOf(const UprightSymbol& symbol) const {
    // A module size of 5.6 gives 2 * 5 + 5 = 15. One of 2.8 gives 9, which is doubled to 18 for
    // the enlarged picture.
    const int window = 2 * int(moduleSize_) + 5;
    if (moduleSize_ > 3) return SampleModuleGrid(symbol.picture, symbol.rows, symbol.cols, window);
    return SampleModuleGrid(ScaleImageBilinear(symbol.picture, 2.4f), symbol.rows, symbol.cols,
                            2 * window);
  }

  std::optional<DataMatrixContent> Decode(const UprightSymbol& symbol) const {
    // Sizes of ECC 200 are looked up first; what is not among them must be a size of the older
    // levels, or nothing is decoded.
    if (const auto* size = FindDataMatrixSize(symbol.rows, symbol.cols)) {
      return DecodeDataMatrixECC200(*size, ModulesOf(symbol));
    }
    if (!IsECC000140Size(symbol.rows, symbol.cols)) return std::nullopt;
    return DecodeDataMatrixECC000140(symbol.rows, ModulesOf(symbol));
  }

  // Held by reference, so the options must outlive the reader.
  const Code2DReadOptions& options_;
  bool rectangular_, mayEnlarge_;
  float moduleSize_ = 0;  // the latest estimate, from whichever region
};

}  // namespace

Code2DReadResults DataMatrixReader1::ReadAtLevel(GreyView image, int level,
                                                 const Code2DReadOptions& options) {
  // One reader serves all regions, so that a module size seen in one can cause a later one to be
  // enlarged.
  RegionReader reader(options, /*mayEnlarge=*/level == 0);
  std::vector<CandidateRegion> regions = FindCandidateRegions(image, reader.rectangular());
  if (options.searchMode == OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY) {
    // Put last, so that it is tried after the candidate regions.
    regions.push_back({{0, 0, image.width, image.height}, 1});
  }
  Code2DReadResults results;
  for (const auto& [bounds, aspect] : regions) {
    auto result = reader.Read(PartOf(image, bounds), aspect);
    if (!result) continue;
    // Read gives corners relative to the region; the caller gets them relative to the image.
    for (Point_struct& corner : result->corners)
      corner = MovedBy(corner, Point_struct{bounds.left, bounds.top});
    results.push_back(std::move(*result));
    if (!ReadsAll(options)) break;
  }
  return results;
}
