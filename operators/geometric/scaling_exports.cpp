/*
 * Exposes enlarging, thinning and resampling through two C interfaces. An ovra function takes the
 * destination first and returns the status, while a GW function takes the source first and reports
 * through its error struct. Both hand CCall or GWCall a call number, a list of argument checks and
 * a body that turns the rectangle into bounds and calls the engine.
 */
#include "frame/calls/export.h"
#include "frame/calls/rectangle_arguments.h"
#include "gw/scaling.h"
#include "operators/geometric/scaling.h"
#include "ovra/scaling.h"

extern "C" int ovraScale(GRImage_struct* destination, const GRImage_struct* source, int32_t xScale,
                         int32_t yScale, uint32_t mode, Rect_struct rectangle) {
  // The check is made here but stands last in the list, so a bad rectangle is reported ahead of a
  // bad mode.
  const Step knownMode = Require(mode <= OVRA_SCALE_SMALLER, kBadScaleMode);
  // Whatever is not OVRA_SCALE_LARGER picks extraction, which is sound because knownMode refuses
  // values above OVRA_SCALE_SMALLER before the engine runs. The two functions must keep identical
  // parameter lists for this choice to compile.
  const auto engine = mode == OVRA_SCALE_LARGER ? ExpandImpl : ExtractImageWithOverlays;
  return CCall(361, {Read(source), Write(destination), NotNegative(rectangle), knownMode},
               [&] { return engine(source, destination, BoundsOf(rectangle), xScale, yScale); });
}

extern "C" int ovraResample(GRImage_struct* destination, const GRImage_struct* source,
                            int32_t width, int32_t height, uint32_t method, Rect_struct rectangle) {
  // The method is unsigned, so one upper bound is enough; a method added after
  // kResampleCubicSpline has to move it.
  const Step knownMethod = Require(method <= kResampleCubicSpline, kBadInterpolation);
  return CCall(357, {Read(source), Write(destination), NotNegative(rectangle), knownMethod}, [&] {
    return ResampleImageWithOverlays(source, destination, BoundsOf(rectangle), width, height,
                                     method, /*keepOverlays=*/true);
  });
}

extern "C" void GW_Expand(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          GWHandle rectangle, int32_t xFactor, int32_t yFactor,
                          GW_Error_struct* error) {
  GWCall(99, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ExpandImpl(from, to, HostBounds(rectangle), xFactor, yFactor);
  });
}

extern "C" void GW_Extract(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                           GWHandle rectangle, int32_t xStep, int32_t yStep,
                           GW_Error_struct* error) {
  GWCall(101, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ExtractImageWithOverlays(from, to, HostBounds(rectangle), xStep, yStep);
  });
}

extern "C" void GW_Extract2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GWHandle rectangle, int32_t xStep, int32_t yStep,
                            GW_Error_struct* error) {
  GWCall(101, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    // The calibration survives only with both steps 1; larger steps give the same result as
    // GW_Extract, whose call number this function shares.
    return ExtractImageWithOverlays2(from, to, HostBounds(rectangle), xStep, yStep,
                                     /*keepCalibration=*/true);
  });
}

extern "C" void GW_Resample(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GWHandle rectangle, int32_t width, int32_t height, uint32_t method,
                            GW_Error_struct* error) {
  // Overlays are kept unconditionally here; GW_Resample2 leaves that to its caller.
  GWCall(107, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ResampleImageWithOverlays(from, to, HostBounds(rectangle), width, height, method,
                                     /*keepOverlays=*/true);
  });
}

extern "C" void GW_Resample2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             GWHandle rectangle, int32_t width, int32_t height, uint32_t method,
                             int32_t scaleOverlays, GW_Error_struct* error) {
  GWCall(582, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    // The integer becomes a bool, so any value but 0 keeps the overlays.
    return ResampleImageWithOverlays(from, to, HostBounds(rectangle), width, height, method,
                                     scaleOverlays);
  });
}
