// Samples a quadrilateral on a grid of width x height points whose corners are its corners.
//
// `corners` are four: top left, top right, bottom right and bottom left of the grid. Interpolation
// is 0 (nearest pixel), 1 or 4 (bilinear). All types but complex are supported. Under a calibration
// that is not linear the corners lie in the corrected image; CalibratedSampler describes `valid`
// and `boundsTest`, which count only then.
#pragma once

#include <cstdint>
#include <vector>

#include "calibration/view/view.h"
#include "platform/services/images/images.h"

// The grid becomes `destination`, another image of the source's type, which a failure other than
// kOutOfMemory clears. Points outside the source get the grey value `fill`, as do those
// `frameWidth` or more from every side of the grid unless that is 0.
Status ResampleQuadrilateral(const GRImage_struct* source, GRImage_struct* destination,
                             const PointFloat* corners, uint32_t interpolation, uint32_t width,
                             uint32_t height, uint32_t frameWidth = 0, float fill = 0,
                             const ImageCalibrationView& view = {}, bool* valid = nullptr,
                             bool boundsTest = false);

// The sum of each column of the grid. RGB counts as the mean of its colours and HSL as its
// lightness; fractions are dropped at every addition. A point outside the source counts as the
// nearest one inside.
Status ResampleQuadrilateralProfile(const GRImage_struct* source, std::vector<int32_t>& profile,
                                    const PointFloat* corners, uint32_t interpolation,
                                    uint32_t width, uint32_t height,
                                    const ImageCalibrationView& view = {}, bool* valid = nullptr,
                                    bool boundsTest = false);

// The same grid as grey levels, row after row. A sample has the precision of the source's type, and
// only the mean of its colours adds a fraction. Neither function allocates once its list is long
// enough.
Status ResampleQuadrilateralLevels(const GRImage_struct* source, std::vector<float>& levels,
                                   const PointFloat* corners, uint32_t interpolation,
                                   uint32_t width, uint32_t height,
                                   const ImageCalibrationView& view = {}, bool* valid = nullptr,
                                   bool boundsTest = false);
