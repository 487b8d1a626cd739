// The pixels of an image, kept inside a learnt record.
#pragma once

#include <cstdint>

#include "frame/objects/property_exchange.h"
#include "platform/services/runtime/arrays.h"

struct OwnedArray2D {
  OwnedArray2D() = default;
  OwnedArray2D(const OwnedArray2D& other) { *this = other; }
  OwnedArray2D& operator=(const OwnedArray2D& other);
  ~OwnedArray2D() { (void)DisposeArray2DBytes(&array); }

  // Takes the image's type and pixels. Null leaves one row without cells.
  void Load(const GRImage_struct* image);
  // Gives the image this type, size and pixels. Null does nothing.
  void CopyTo(GRImage_struct* image) const;
  // Stores a version, the type, rows, columns and the pixels.
  void Exchange(PropertyExchange& exchange);

  uint32_t type = OVRA_IMAGE_U8;
  Array2D array;
};
