// Turns a ring of an image into a strip and back. AnnulusUnwrapGeometry describes the strip and
// `orientation`. Interpolation is 0 (nearest pixel) or 1 (bilinear), else kBadUnwrapInterpolation.
// The destination has the type of the image that is read, and may be that image; it then loses
// its attributes (calibration, overlays, custom data), but unwrapping keeps the bit depth.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "calibration/view/view.h"
#include "ovra/regions.h"
#include "platform/services/images/images.h"

struct UnwrapOptions {
  // The source's, to unwrap the ring that the annulus becomes in the corrected image. A view that
  // is not calibrated gives kCalibrationBadMode.
  std::optional<ImageCalibrationView> calibration = {};
  int32_t extraColumns = 0;  // twice as many continue the sweep past its far end
  bool* valid = nullptr;     // cleared by a point that the calibration does not hold for
  uint8_t fill = 0;          // every byte of a pixel whose point lies outside the source
  // Takes 255 for each of those pixels and 0 for the others, row by row.
  std::vector<uint8_t>* outside = nullptr;
};

// For all types but complex.
Status UnwrapAnnulus(const GRImage_struct* source, GRImage_struct* destination,
                     const Annulus& annulus, uint32_t orientation, uint32_t interpolation,
                     const UnwrapOptions& options = {});

// The same with the fill 0 and, if `calibrated`, the calibration that the source carries.
Status UnwrapImageImpl(const GRImage_struct* source, GRImage_struct* destination,
                       const Annulus& annulus, uint32_t orientation, uint32_t interpolation,
                       bool calibrated = false, int32_t extraColumns = 0, bool* valid = nullptr);

// For a U8 or I16 strip. The destination takes the size and the offset of the annulus's bounds,
// and is 0 outside the annulus. Row 1 of the strip lands on the first radius.
Status RewrapAnnulus(const GRImage_struct* strip, GRImage_struct* destination,
                     const Annulus& annulus, uint32_t orientation, uint32_t interpolation);

// The ring of the same depth, less an odd pixel, in the corrected image that comes closest to the
// annulus. Its centre is truncated to whole pixels. Throws.
Annulus ConvertAnnulusToCalibrated(const Annulus& annulus, const ImageCalibrationView& view);
