/*
 * Exposes the angle, distance, area, line pixel and interpolation routines as C functions. Each
 * call adapts the caller's points to a span and its outputs to typed arrays, then hands both to
 * one implementation. Results come back in one of three ways: through an array wrapped around the
 * caller's own storage or handle, by a copy made once the work has succeeded, or in a buffer
 * detached to the caller. The functions that return a buffer set its count to 0 before any check,
 * so a failed call does not leave an old count behind.
 */
#include "gw/measurements.h"
#include "ovra/measurements.h"
#include "private/measurements.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/lines/measurements.h"
#include "geometry/sampling/point_interpolation.h"
#include "operators/labels/contour_points.h"

namespace {

// The presence of a vertex selects the mode, so the kOutsideImage failure for a missing one cannot
// arise here.
Status AnglesAboutOrBetween(std::span<const PointFloat> points, const PointFloat* vertex,
                            TypedArray1D<float>* degrees, TypedArray1D<float>* radians) {
  return GetAnglesImpl(points, vertex, vertex ? kAnglesAboutVertex : kAnglesBetweenLines, degrees,
                       radians);
}

// Resizes the destination to exactly the number of values before copying.
void CopyInto(Array1D* array, const TypedArray1D<float>& values) {
  std::ranges::copy(values, ResizedElements<float>(array, values.size()));
}

}  // namespace

extern "C" int ovraGetAngle(PointFloat start1, PointFloat end1, PointFloat start2, PointFloat end2,
                            float* angle) {
  return CCall(12, {NotNull(angle)}, [&] {
    const PointFloat points[] = {start1, end1, start2, end2};
    // Four points form a single group and so a single angle, which is what the one element at
    // `angle` has room for.
    CZRCArray<float> degrees(angle, 1);
    return GetAnglesImpl(points, /*vertex=*/nullptr, kAnglesBetweenLines, &*degrees, nullptr);
  });
}

extern "C" void GW_GetAngles(GWHandle points, const PointFloat* vertex, int32_t mode,
                             GWHandle degrees, GWHandle radians, GW_Error_struct* error) {
  GWCall(194, error, {}, [&] {
    const CZRGWArray<float> inDegrees(degrees), inRadians(radians);
    // The mode comes from the caller: kAnglesAboutVertex without a vertex fails, and with any
    // other value the vertex is ignored. Degrees are derived from the radians after these were
    // rounded to float, since both are requested.
    return GetAnglesImpl(HostElements<const PointFloat>(points), vertex, mode, &*inDegrees,
                         &*inRadians);
  });
}

extern "C" int Ord_220(const Array1D* points, Array1D* degrees, Array1D* radians,
                       const PointFloat* vertex) {
  return CCall(40181, {}, [&] {
    // Working in local arrays keeps a failed calculation from resizing either of the caller's.
    TypedArray1D<float> inDegrees, inRadians;
    // A null output is not computed at all. Without radians, the degrees come from the unrounded
    // angle and may differ in the last bit.
    ThrowIfError(AnglesAboutOrBetween(ElementsOf<PointFloat>(points), vertex,
                                      degrees ? &inDegrees : nullptr,
                                      radians ? &inRadians : nullptr));
    if (degrees) CopyInto(degrees, inDegrees);
    if (radians) CopyInto(radians, inRadians);
  });
}

extern "C" float* Priv_GetAngles(const PointFloat* points, int32_t count, int32_t* angleCount,
                                 const PointFloat* vertex) {
  // Must come before the checks, and accept null, because NotNull tests the pointer only
  // afterwards.
  SetIfGiven(angleCount, 0);
  return CCallReturning(40133, {NotNull(points, angleCount)}, [&] {
    TypedArray1D<float> radians;
    ThrowIfError(AnglesAboutOrBetween(CallerElements(points, count), vertex, nullptr, &radians));
    // The buffer has to be detached, as `radians` is destroyed when the lambda ends.
    return radians.DetachToCaller(angleCount);
  });
}

extern "C" int Ord_211(const Array1D* points, Array1D* distances) {
  return CCall(40181, {}, [&] {
    TypedArray1D<float> found;
    // n points give n - 1 distances, and fewer than 2 points fail before the caller's array is
    // touched.
    ThrowIfError(GetDistancesImpl(ElementsOf<PointFloat>(points), found));
    CopyInto(distances, found);
  });
}

extern "C" int ovraGetDistance(PointFloat first, PointFloat second, float* distance) {
  return CCall(40206, {NotNull(distance)}, [&] {
    const PointFloat points[] = {first, second};
    // Two points have one step between them, so the result fills the single float: (0, 0) and (3,
    // 4) give 5.
    return GetDistancesImpl(points, *CZRCArray<float>(distance, 1));
  });
}

extern "C" void GW_PointDistances(GWHandle points, GWHandle distances, GW_Error_struct* error) {
  GWCall(193, error, {}, [&] {
    return GetDistancesImpl(HostElements<const PointFloat>(points), *CZRGWArray<float>(distances));
  });
}

extern "C" int ovraGetPolygonArea(const PointFloat* points, int32_t count, float* area) {
  // Fewer than 3 points are an error here, whereas GW_PolygonArea reports an area of 0 for them.
  // Winding order does not matter to either.
  return CCall(40205, {NotNull(points, area), Require(count >= 3, kTooFewPoints)},
               [&] { *area = GetPolygonAreaImpl(CallerElements(points, count)); });
}

extern "C" void GW_PolygonArea(GWHandle points, float* area, GW_Error_struct* error) {
  GWCall(206, error, {NotNull(area)},
         [&] { *area = GetPolygonAreaImpl(HostElements<const PointFloat>(points)); });
}

extern "C" Point_struct* ovraGetPointsOnLine(Point_struct start, Point_struct end, int32_t* count) {
  SetIfGiven(count, 0);
  return CCallReturning(362, {}, [&] {
    // The two ends are passed as a list of two vertices, the form that GetPointsOnLineImpl takes.
    const Point_struct vertices[] = {start, end};
    TypedArray1D<Point_struct> pixels;
    ThrowIfError(GetPointsOnLineImpl(vertices, pixels));
    return pixels.DetachToCaller(count);
  });
}

extern "C" void GW_GetPointsOnLine(GWHandle vertices, GWHandle pixels, uint32_t* count,
                                   GW_Error_struct* error) {
  GWCall(272, error, {}, [&] {
    return GetPointsOnLineImpl(HostElements<const Point_struct>(vertices),
                               *CZRGWArray<Point_struct>(pixels), count);
  });
}

extern "C" float* ovraInterpolatePoints(const GRImage_struct* image, const Point_struct* points,
                                        int32_t count, int32_t method, int32_t inserted,
                                        int32_t* valueCount) {
  SetIfGiven(valueCount, 0);
  // Public methods are numbered one higher than ProfileInterpolation, hence the method - 1 below.
  // The range is checked first so that an unknown number is refused before the cast.
  const bool known = method >= OVRA_POINTS_LINEAR && method <= OVRA_POINTS_CUBIC_SPLINE;
  return CCallReturning(
      9, {Read(image), NotNull(points), Require(known, kBadPointInterpolation)}, [&] {
        TypedArray1D<float> values;
        ThrowIfError(InterpolatePointsImpl(image, CallerElements(points, count), inserted,
                                           ProfileInterpolation(method - 1), values));
        return values.DetachToCaller(valueCount);
      });
}

extern "C" void GW_Interpolate1D(const GW_GRImage_struct* image, GWHandle points,
                                 const GW_InterpolationOptions* options, GWHandle values,
                                 uint32_t* count, GW_Error_struct* error) {
  // The lambda receives the image that Read yields as `source`. Unlike in ovraInterpolatePoints,
  // options->method is already numbered like ProfileInterpolation and is not shifted.
  GWCall(192, error, {Read(image), NotNull(options)}, [&](auto* source) {
    const CZRGWArray<float> profile(values);
    ThrowIfError(InterpolatePointsImpl(source, HostElements<const Point_struct>(points),
                                       options->inserted, ProfileInterpolation(options->method),
                                       *profile));
    // The size is known only once the values are in place, and a failure throws before this,
    // leaving `count` as it was.
    SetIfGiven(count, profile->size());
  });
}
