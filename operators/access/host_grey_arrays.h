// The host passes pixels as one array for each grey type, and the image's type picks one.
#pragma once

#include <optional>

#include "gw/types.h"
#include "platform/services/images/pixel_types.h"

struct HostGreyArrays {
  GWHandle u8;
  std::optional<GWHandle> u16;  // the first versions of the functions have none
  GWHandle i16, floats;

  // Returns body(T{}, array) for the image's pixel type T, or kTypeNotSupported.
  template <class Body>
  Status With(const ImageInfo* image, const Body& body) const {
    if (image->type == OVRA_IMAGE_U8) return body(uint8_t{}, u8);
    if (image->type == OVRA_IMAGE_U16 && u16) return body(uint16_t{}, *u16);
    if (image->type == OVRA_IMAGE_I16) return body(int16_t{}, i16);
    if (image->type == OVRA_IMAGE_FLOAT) return body(float{}, floats);
    return kTypeNotSupported;
  }
};
