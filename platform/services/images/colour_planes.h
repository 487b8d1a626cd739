// The planes of RGB32 and HSL32 images in the first four modes, as U8 images. Null planes are
// left out.
#pragma once

#include "platform/function_ref.h"
#include "platform/services/images/images.h"

// The planes take the image's size and attributes.
Status ExtractColorPlanes(const GRImage_struct* image, GRImage_struct* plane1,
                          GRImage_struct* plane2, GRImage_struct* plane3, int32_t mode);
// The destination has the source's type and may be the source. Alpha is kept.
Status ReplaceColorPlane(const GRImage_struct* source, GRImage_struct* destination,
                         const GRImage_struct* plane1, const GRImage_struct* plane2,
                         const GRImage_struct* plane3, int32_t mode);
// 0 to 2: red, green, blue; 3 to 5: hue, saturation, lightness; 6 and 7: hexcone value and
// lightness. A source that is the destination becomes U8.
Status ExtractSingleColorPlane(const GRImage_struct* source, GRImage_struct* destination,
                               int32_t selector);

// Gives the destination the source's size and attributes.
void ShapeLike(const GRImage_struct* source, GRImage_struct* destination);
// Calls write(target) on the U8 destination or, if that is the source, on a U8 image that then
// replaces it. The target has the source's size and attributes.
void WriteU8Result(const GRImage_struct* source, GRImage_struct* destination,
                   FunctionRef<void(GRImage_struct*)> write);
