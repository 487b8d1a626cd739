/*
 * Offers border filling, border size and image offset to C callers and to the host. Each function
 * passes its conditions and a lambda with the actual work to CCall or GWCall. The C functions
 * refuse a method or size out of range, whereas the host functions adjust it and go on.
 */
#include <algorithm>

#include "frame/calls/export.h"
#include "gw/borders.h"
#include "operators/access/borders.h"

namespace {

constexpr uint32_t kWidestBorder = 50;

}  // namespace

extern "C" int ovraFillBorder(GRImage_struct* image, uint32_t method) {
  return CCall(342, {Write(image), Require(method <= OVRA_BORDER_CLEAR, kBadBorderMethod)},
               [&] { return FillBorderBy(image, BorderMethod(method)); });
}

extern "C" int ovraGetBorderSize(const GRImage_struct* image, int32_t* border) {
  // Comes before the checks, so a refused call leaves -1 behind.
  SetIfGiven(border, -1);
  return CCall(351, {Read(image), NotNull(border)}, [&] { *border = image->border; });
}

extern "C" int ovraSetBorderSize(GRImage_struct* image, uint32_t border) {
  // The size is unsigned, so a caller's -1 arrives as a huge number and is refused as too large.
  return CCall(343, {Write(image), Require(border <= kWidestBorder, kBorderTooLarge)},
               [&] { return ResizeBorder(image, int(border)); });
}

extern "C" void GW_ImageBorderOperation(GW_GRImage_struct* image, uint32_t method,
                                        GW_Error_struct* error) {
  GWCall(88, error, {Write(image)}, [&](auto* to) {
    // A method above OVRA_BORDER_CLEAR counts as clearing instead of failing.
    return FillBorderBy(to, BorderMethod(std::min<uint32_t>(method, OVRA_BORDER_CLEAR)));
  });
}

extern "C" void GW_ImageBorderSize(GW_GRImage_struct* image, int32_t* border, int32_t set,
                                   GW_Error_struct* error) {
  if (set) {
    // A negative size becomes 0, but kWidestBorder does not apply here: 60 stays 60.
    GWCall(89, error, {Write(image), NotNull(border)},
           [&](auto* to) { return ResizeBorder(to, std::max(*border, 0)); });
  } else {
    GWCall(89, error, {Read(image), NotNull(border)}, [&](auto* from) { *border = from->border; });
  }
}

extern "C" void GW_GetOffset(const GW_GRImage_struct* image, int32_t* x, int32_t* y,
                             GW_Error_struct* error) {
  GWCall(103, error, {Read(image)}, [&](auto* from) {
    SetIfGiven(x, from->xOffset);
    SetIfGiven(y, from->yOffset);
  });
}

extern "C" void GW_SetOffset(GW_GRImage_struct* image, int32_t x, int32_t y,
                             GW_Error_struct* error) {
  GWCall(105, error, {Write(image)}, [&](auto* to) { return SetOffset(to, x, y); });
}
