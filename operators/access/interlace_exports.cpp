/*
 * Passes field calls from both interfaces on to the two interlace functions. The C functions take
 * the odd field before the even one, so their lambdas swap them, while the GW order already fits
 * and the function is passed as it is.
 */
#include "frame/calls/export.h"
#include "gw/copy.h"
#include "operators/access/interlace.h"
#include "ovra/copy.h"

extern "C" int ovraInterlaceCombine(GRImage_struct* frame, const GRImage_struct* odd,
                                    const GRImage_struct* even) {
  return CCall(367, {Write(frame), Read(odd), Read(even)},
               [&] { return InterlaceCombineImpl(frame, even, odd); });
}

extern "C" int ovraInterlaceSeparate(const GRImage_struct* frame, GRImage_struct* odd,
                                     GRImage_struct* even) {
  return CCall(366, {Read(frame), WriteIfGiven(odd), WriteIfGiven(even)},
               [&] { return InterlaceSeparateImpl(frame, even, odd); });
}

extern "C" void GW_Interlace(GW_GRImage_struct* frame, GW_GRImage_struct* even,
                             GW_GRImage_struct* odd, int32_t separate, GW_Error_struct* error) {
  // The flag also decides which images are read and which are written, hence two separate calls.
  if (separate) {
    GWCall(93, error, {Read(frame), WriteIfGiven(even), WriteIfGiven(odd)}, &InterlaceSeparateImpl);
  } else {
    GWCall(93, error, {Write(frame), ReadIfGiven(even), ReadIfGiven(odd)}, &InterlaceCombineImpl);
  }
}
