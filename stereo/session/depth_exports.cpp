/*
 * Turns disparity images into depth images, coordinate planes or single 3-D points, for C callers
 * who hold a session by pointer and for host callers who hold it by number. An entry point lists
 * its steps first: checks of the range, access to the images, then the hold on the session. Only
 * its body touches the rig and calls the depth code. The two point conversions share
 * ConvertPixelTo3DCoordinates and differ in how they hand over the results.
 */
#include "frame/objects/host_array.h"
#include "stereo/rig/depth.h"
#include "stereo/session/handles.h"

using namespace Stereo;

namespace {

Step Checked(StereoDepthRange range) { return Require(IsDepthRange(range), kStereoBadDepthRange); }
// The list of steps is built before the first of them runs, so a null range has to be caught here,
// before it is dereferenced; it then becomes a failing step.
Step Checked(const StereoDepthRange* range) { return range ? Checked(*range) : NotNull(range); }

// Only a position in the image needs the calibration. Returns its status.
int32_t ConvertOne(const Lumeno3DSessionHandle* handle, const PointConverter& converter,
                   PointFloat position, StereoPoint& point) {
  // The rig is fetched within the branch, so positions outside the image ask nothing of the
  // session.
  if (converter.IsInImage(position))
    return converter.Convert(handle->RigFor(converter.image()), position, point);
  // Outside the image the position itself comes back, with 1 as its third coordinate, and the
  // status 0 tells it from a converted point.
  point = {position.x, position.y, 1};
  return 0;
}

// Where the results go: the pointers take those of a single position and may be null, the arrays
// take those of a list.
struct PointResults {
  StereoPoint* point;
  int32_t* status;
  TypedArray1D<StereoPoint>& points;
  TypedArray1D<int32_t>& statuses;
};

// Converts either the list or the single position. A list that is not empty wins; with neither,
// both arrays end up empty.
void ConvertPixelTo3DCoordinates(const Lumeno3DSessionHandle* handle,
                                 const PointConverter& converter, const PointFloat* single,
                                 std::span<const PointFloat> positions,
                                 const PointResults& results) {
  if (positions.empty() && single) {
    StereoPoint point;
    SetIfGiven(results.status, ConvertOne(handle, converter, *single, point));
    // The arrays are left as they were for a single position.
    return SetIfGiven(results.point, point);
  }
  results.points.Reset();
  results.statuses.Reset();
  // Results are gathered here first, so a conversion that throws halfway leaves no partly filled
  // array. The statuses keep the order of the positions, one for each.
  std::vector<StereoPoint> points(positions.size());
  std::vector<int32_t> statuses(positions.size());
  for (size_t i = 0; i < positions.size(); ++i)
    statuses[i] = ConvertOne(handle, converter, positions[i], points[i]);
  results.points.Assign(points);
  results.statuses.Assign(statuses);
}

}  // namespace

extern "C" int ovraLumeno3DBincocularStereoGetDepthImage(
    const GRImage_struct* disparity, GRImage_struct* depth, GRImage_struct* depthError,
    Lumeno3DSessionHandle* session, uint32_t, float invalid, const StereoDepthRange* range) {
  // Unlike the host version, this one requires an image for the error.
  return CCall(629,
               {Checked(range), Read(disparity), Write(depth), Write(depthError), NotNull(session),
                HoldSession(session)},
               [&] {
                 // Takes rig() as it stands, while the planes below go through RigFor with the
                 // disparity image.
                 GetDepthImage(session->rig(), {disparity, invalid, *range}, depth, depthError);
               });
}

extern "C" int ovraLumeno3DBincocularStereoGetDepthPlanes(
    const GRImage_struct* disparity, GRImage_struct* x, GRImage_struct* y, GRImage_struct* z,
    Lumeno3DSessionHandle* session, uint32_t, float invalid, const StereoDepthRange* range) {
  return CCall(
      639,
      {Checked(range), Read(disparity), Write(x), Write(y), Write(z), NotNull(session),
       HoldSession(session)},
      [&] {
        // The order of the braces decides which image receives which coordinate.
        GetDepthPlanes(session->RigFor(disparity), {disparity, invalid, *range}, {x, y, z});
      });
}

// Returns a report that holds the single result as well as the arrays with their counts. Which of
// them is filled depends on whether positions are given.
extern "C" StereoPointReport_struct* ovraLumeno3DBincocularConvertPixelTo3DCoordinates(
    Lumeno3DSessionHandle* session, const GRImage_struct* disparity, uint32_t,
    const StereoPoint* translation, const StereoPoint* angles, const PointFloat* position,
    const PointFloat* positions, int32_t count, float invalid, double minDepth, double maxDepth) {
  using Report = StereoPointReport_struct;
  const StereoDepthRange range = {minDepth, maxDepth};
  // Runs after the steps, which is why it may dereference translation and angles.
  const auto convert = [&] {
    auto report = NewResult<Report, &Report::points, &Report::statuses>();
    TypedArray1D<StereoPoint> points;
    TypedArray1D<int32_t> statuses;
    // The single result is written straight into the report, the lists go through local arrays.
    ConvertPixelTo3DCoordinates(session, {{disparity, invalid, range}, *translation, *angles},
                                position, CallerElements(positions, count),
                                {&report->point, &report->status, points, statuses});
    // Detaching sets the count in the report, and release() gives up ownership, so that the memory
    // lives on with the report after the local arrays are gone.
    report->points = points.DetachToCaller(&report->pointCount).release();
    report->statuses = statuses.DetachToCaller(&report->statusCount).release();
    return report;
  };
  return CCallReturning(632,
                        {Checked(range), Read(disparity), NotNull(session, translation, angles),
                         HoldSession(session)},
                        convert);
}

extern "C" void GW_Lumeno3DBincocularStereoGetDepthImage(const uint32_t* session,
                                                         const GW_GRImage_struct* disparity,
                                                         GW_GRImage_struct* depth,
                                                         GW_GRImage_struct* depthError, uint32_t,
                                                         float invalid, double minDepth,
                                                         double maxDepth, GW_Error_struct* error) {
  // May be null for an unknown number. Found turns that into an error before the body uses the
  // handle.
  const Lumeno3DSessionHandle* handle = FindSession(session);
  const StereoDepthRange range = {minDepth, maxDepth};
  // The image steps supply the arguments of the body in their order, so a step added or moved here
  // changes the parameters there. The error image may be left out, and the depth may overwrite the
  // disparity.
  GWCall(629, error,
         {Found(handle), Checked(range), Read(disparity), WriteOrInPlace(depth),
          WriteIfGiven(depthError), HoldSession(handle)},
         [&](auto* from, auto* depths, auto* errors) {
           GetDepthImage(handle->rig(), {from, invalid, range}, depths, errors);
         });
}

extern "C" void GW_Lumeno3DBincocularStereoGetDepthPlanes(
    const uint32_t* session, const GW_GRImage_struct* disparity, GW_GRImage_struct* x,
    GW_GRImage_struct* y, GW_GRImage_struct* z, uint32_t, float invalid, double minDepth,
    double maxDepth, GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  const StereoDepthRange range = {minDepth, maxDepth};
  // Any of the three planes may be the disparity image itself.
  GWCall(639, error,
         {Found(handle), Checked(range), Read(disparity), WriteOrInPlace(x), WriteOrInPlace(y),
          WriteOrInPlace(z), HoldSession(handle)},
         [&](auto* from, auto* xs, auto* ys, auto* zs) {
           GetDepthPlanes(handle->RigFor(from), {from, invalid, range}, {xs, ys, zs});
         });
}

extern "C" void GW_Lumeno3DBincocularConvertPixelTo3DCoordinates(
    const uint32_t* session, const GW_GRImage_struct* disparity, uint32_t,
    const StereoPoint* translation, const StereoPoint* angles, const PointFloat* position,
    GWHandle positions, float invalid, StereoPoint* point, GWHandle points, int32_t* status,
    GWHandle statuses, double minDepth, double maxDepth, GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  const StereoDepthRange range = {minDepth, maxDepth};
  // Takes one image because the list below has a single image step. The host arrays are wrapped
  // only here, within the guarded call, so a failure in that is reported like the others.
  const auto convert = [&](auto* image) {
    const CZRGWArray<StereoPoint> pointList(points);
    const CZRGWArray<int32_t> statusList(statuses);
    // The results go directly into the caller's own arrays, with nothing to detach.
    ConvertPixelTo3DCoordinates(handle, {{image, invalid, range}, *translation, *angles}, position,
                                HostElements<const PointFloat>(positions),
                                {point, status, *pointList, *statusList});
  };
  GWCall(632, error,
         {Found(handle), Checked(range), Read(disparity), NotNull(translation, angles),
          HoldSession(handle)},
         convert);
}
