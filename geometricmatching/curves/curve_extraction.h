// The edges of a U8 image as curves; ovra/curves.h describes the options.
#pragma once

#include "geometricmatching/curves/curve_options.h"
#include "geometricmatching/curves/model_curve.h"
#include "platform/function_ref.h"

namespace GeometricMatching {

// Calls its argument for each seed in turn; seeds may lie outside the image.
using SeedWalker = FunctionRef<void(FunctionRef<void(PointDouble seed)>)>;

struct CurveSearch {
  const ROI_struct* roi = nullptr;  // null or empty: the whole image
  // Repeats the outer pixels, so that curves reach the edge of the image.
  bool pad = false;
  // No ordinary mask: bit 0 of a pixel removes curve points and bit 1 adds one, so 255 does both.
  // It acts only with `pad`, but in any case switches `roi` off. One without pixels is none.
  const GRImage_struct* editImage = nullptr;
  const SeedWalker* seeds = nullptr;  // in place of the grid of the options
  bool onOneCore = false;             // faster where other images are traced at the same time
};

// Throws kTypeNotSupported, the codes of the options, kSizesDiffer for the edit image,
// kTooManyContours and kBadRegion. Every curve has at least one point.
std::vector<ModelCurve> ExtractEdgeCurves(const GRImage_struct* image, const CurveOptions& options,
                                          const CurveSearch& search = {});

// The same, but an I16 or U16 image is first stretched to 8 bits, and the threshold with it.
std::vector<ModelCurve> ExtractEdgeCurvesOfAnyDepth(const GRImage_struct* image,
                                                    CurveOptions options,
                                                    const CurveSearch& search = {});
// That step alone, which also changes the threshold in `options`. Returns `narrow`, a U8 image that
// it fills, or `image` itself if that is neither I16 nor U16.
const GRImage_struct* NarrowForCurves(const GRImage_struct* image, GRImage_struct* narrow,
                                      CurveOptions& options);

}  // namespace GeometricMatching
