// The template pixels on which a match is refined, with their derivatives.
#pragma once

#include <span>
#include <vector>

#include "platform/services/images/scratch_image.h"

namespace PatternMatching {

// Every vector has an entry for each point, but those of the rotation may be empty.
//
// The values have the mean 0 and the norm 1. On their scale, gx and gy are the 3 x 3 Prewitt
// responses over 8, so three quarters of the slope, and the second derivatives are over 8 too, dxy
// with its sign reversed. Each derivation by the angle scales by a further 2^-bitCount.
struct TemplateSampleSet {
  std::vector<Point_struct> points;  // from the template's top left pixel, row by row
  int32_t bitCount = 0;              // of the longer side less 1
  double scale = 0;                  // from centred grey levels to `values`
  std::vector<float> values, gx, gy, dxx, dxy, dyy;
  std::vector<float> r, rx, ry, rr;  // by the angle; by it and x, it and y, and it twice
  double gxgx = 0, gxgy = 0, gygy = 0, rgx = 0, rgy = 0, rdotr = 0;  // sums over the points
  double inverseSquaredNorm = 0;                                     // of `values`

  bool hasRotation() const { return !r.empty(); }
};

// A whole U8, I16 or U16 template with the mean 0 and the norm 256, and its first derivatives.
struct TemplateGradientData {
  explicit TemplateGradientData(const GRImage_struct* image);

  int width, height;
  int32_t bitCount;
  double scale;                  // from centred grey levels to the norm 1
  AutoGRImage normalised;        // float, with a mirrored border of 1
  std::vector<float> gx, gy, r;  // row after row, as of the norm 1
};

// Fills in everything at the set's points, which lie inside `image`, the image of `data`.
void FillSampleSetDerivatives(TemplateSampleSet& set, const TemplateGradientData& data,
                              const GRImage_struct* image, bool withRotation);

// The pixels at the points of a template of that size, whose centre ((w - 1) / 2, (h - 1) / 2) is
// laid on `centre` and which is turned by `radians`: bilinear, truncated, 0 outside and, unless the
// template stays in its place, on the image's last row and column. They are given the mean 0 and,
// unless all are equal, the norm 1, and the factor for that is returned.
double SampleRotatedPointsNormalized(const GRImage_struct* image, int templateWidth,
                                     int templateHeight, PointDouble centre, double radians,
                                     std::span<const Point_struct> points, std::span<float> values);

}  // namespace PatternMatching
