/*
 * Offers stereo sessions through two sets of C functions: one takes pointers to handles, the
 * other, with the GW_ prefix, takes numbers that hostSessions gives out. In both, a wrapper gets a
 * list of steps that check the arguments and hold the session, and a body that does the work and
 * may throw. Learning and the valid regions are shared by the two sets. A handle only refers to
 * its session, so reading a file can put another session behind a handle or number that the caller
 * already has.
 */
#include "frame/objects/host_array.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/roi.h"
#include "stereo/rig/learning.h"
#include "stereo/session/handles.h"

using namespace Stereo;

namespace {

using Session = BinocularStereoSession;

// The result owns the new object until release() passes it to the caller.
CallerResult<Lumeno3DSessionHandle> HandleOf(const ComPtr<Session>& session) {
  return AdoptForCaller<DestroyThreadSafeObject>(
      SessionObject::Create(Lumeno3DSessionHandle{session}));
}

uint32_t NumberOf(const ComPtr<Session>& session) {
  return hostSessions.Create(Lumeno3DSessionHandle{session});
}

// For calls where a null handle is allowed and means that a new one is wanted: the step then
// passes without holding anything.
Step HoldIfGiven(const Lumeno3DSessionHandle* handle) {
  return handle ? HoldSession(handle) : Require(true, kSuccess);
}

// The order decides what a failure costs. Unequal types or sizes and images without a camera model
// throw before Forget, so the earlier calibration survives. If the learning itself throws, for
// instance for want of a baseline, the session is left uncalibrated.
StereoCalibrationQuality Learn(const Lumeno3DSessionHandle* handle, const GRImage_struct* left,
                               const GRImage_struct* right, const LearnOptions& options) {
  ThrowUnless(left->type == right->type, kTypeNotSupported);
  ThrowUnless(SameSize(left, right), kSizesDiffer);
  const auto leftModel = CameraModelOf(left), rightModel = CameraModelOf(right);
  handle->session->Forget();
  StereoCalibrationQuality quality;
  handle->session->SetRig(LearnStereoCalibration(
      leftModel, rightModel, {uint32_t(left->width), uint32_t(left->height)}, options, quality));
  return quality;
}

// Adds one contour to each region. If the second addition throws, the left region already has its
// contour.
void AddValidRegions(const StereoCalibrationData& rig, ROI_struct* left, ROI_struct* right) {
  ThrowIfError(AddRectContour(left, rig.cameras[0].validRegion));
  ThrowIfError(AddRectContour(right, rig.cameras[1].validRegion));
}

}  // namespace

extern "C" Lumeno3DSessionHandle* ovra3DLumenoCreateBinocularStereoSession() {
  return CCallReturning(635, {}, [] { return HandleOf(NewComObject<Session>()); });
}

extern "C" int ovra3DLumenoDisposeBincocularStereoSession(Lumeno3DSessionHandle* session) {
  // Another kind of object would be destroyed as readily.
  return CCall(636, {Require(IsThreadSafeObject(session, SessionObject::Kind), kNotAStereoSession)},
               [&] { return DestroyThreadSafeObject(session); });
}

extern "C" int ovra3DLumenoWriteBincocularStereoFile(Lumeno3DSessionHandle* session,
                                                     const char* path, uint32_t,
                                                     const char* description) {
  // The description must be given but goes no further, so its length is not checked here, unlike
  // in the GW_ function.
  return CCall(638, {NotNull(session, path, description), HoldSession(session)},
               [&] { session->session->WriteToFile(path); });
}

extern "C" Lumeno3DSessionHandle* ovra3DLumenoReadBincocularStereoFile(
    Lumeno3DSessionHandle* session, const char* path, char* description) {
  const int succeeded = CCall(637, {NotNull(path, description), HoldIfGiven(session)}, [&] {
    const ComPtr<Session> stored = Session::ReadFromFile(path);
    // The file has been read completely by now, so a failed read leaves the handle with its old
    // session.
    if (session) session->session = stored;
    if (!session) session = HandleOf(stored).release();
    *description = 0;
  });
  // Null reports a failure even if a handle was passed in; that handle still belongs to the
  // caller.
  return succeeded ? session : nullptr;
}

extern "C" int ovraLumeno3DLearnBincocularStereoCalibration(
    const GRImage_struct* left, const GRImage_struct* right, Lumeno3DSessionHandle* session,
    StereoCalibrationQuality* quality, const StereoLearnOptions_struct* options) {
  return CCall(626,
               {Read(left), Read(right), NotNull(session, options, quality), HoldSession(session)},
               [&] {
                 *quality = Learn(session, left, right,
                                  {options->buildTables != 0, options->unrectifiedGeometry != 0,
                                   double(options->scaling)});
               });
}

extern "C" StereoCalibrationInfo_struct* ovraLumeno3DBincocularGetCalibrationInfo(
    Lumeno3DSessionHandle* session, ROI_struct* leftRegion, ROI_struct* rightRegion) {
  using Info = StereoCalibrationInfo_struct;
  const auto query = [&] {
    const StereoCalibrationData& rig = session->rig();
    auto info = NewResult<Info, &Info::R, &Info::T, &Info::E, &Info::F, &Info::Q>();
    // Each array is stored in the result as soon as it is copied. The assignment after the last
    // one reads these pointers back and writes them again together with the dimensions, so it has
    // to follow all five.
    info->R = CopyToCaller<double>(rig.R).release();
    info->T = CopyToCaller<double>(rig.T).release();
    info->E = CopyToCaller<double>(rig.E).release();
    info->F = CopyToCaller<double>(rig.F).release();
    info->Q = CopyToCaller<double>(rig.Q).release();
    *info = {info->R, 3, 3, info->T, 3, info->E, 3, 3, info->F, 3, 3, info->Q, 4, 4};
    // Comes after the copies, so that a failed allocation leaves the caller's regions as they
    // were.
    AddValidRegions(rig, leftRegion, rightRegion);
    return info;
  };
  return CCallReturning(
      627, {Require(leftRegion && rightRegion, kBadRegion), NotNull(session), HoldSession(session)},
      query);
}

extern "C" void GW_3DLumenoCreateBinocularStereoSession(uint32_t* session, GW_Error_struct* error) {
  // The number is zeroed first, so a creation that throws leaves no stale number behind.
  GWCall(635, error, {NotNull(session)}, [&] {
    *session = 0;
    *session = NumberOf(NewComObject<Session>());
  });
}

extern "C" void GW_3DLumenoDisposeBincocularStereoSession(uint32_t* session,
                                                          GW_Error_struct* error) {
  // Disposal also runs when the error structure already holds a failure, so that a chain of calls
  // that went wrong can still give back its sessions.
  GWCall(636, error, {EvenAfterError()}, [&] { hostSessions.Destroy(session); });
}

extern "C" void GW_3DLumenoReadBincocularStereoFile(uint32_t* session, GWHandle path,
                                                    GWHandle description, GW_Error_struct* error) {
  Lumeno3DSessionHandle* handle = FindSession(session);
  GWCall(637, error, {NotNull(session), HoldIfGiven(handle)}, [&] {
    // Without a session the number becomes 0 before the file is opened, and stays so if the
    // reading throws. With one, the number is kept and only the session behind it changes.
    if (!handle) *session = 0;
    const ComPtr<Session> stored = Session::ReadFromFile(std::string(HostString(path)).c_str());
    CZRGWArray<char>(description)->Reset();
    if (handle) handle->session = stored;
    if (!handle) *session = NumberOf(stored);
  });
}

extern "C" void GW_3DLumenoWriteBincocularStereoFile(const uint32_t* session, GWHandle path,
                                                     uint32_t, GWHandle description,
                                                     GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  GWCall(638, error, {HoldSession(handle)}, [&] {
    // The copy of the path ends in a zero, which the const char* parameter needs. The description
    // does reach WriteToFile here, which refuses more than 255 characters.
    handle->session->WriteToFile(std::string(HostString(path)).c_str(), HostString(description));
  });
}

extern "C" void GW_Lumeno3DLearnBincocularStereoCalibration(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    uint32_t buildTables, uint32_t unrectifiedGeometry, float scaling,
    double* maxReprojectionDistance, double* reprojectionScore, double* maxEpipolarDistance,
    double* epipolarScore, GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  // The two Read steps of the call below supply these images, already in the form that Learn
  // takes.
  const auto learn = [&](auto* first, auto* second) {
    const StereoCalibrationQuality quality =
        Learn(handle, first, second, {buildTables != 0, unrectifiedGeometry != 0, scaling});
    // Reached only after a successful learning, so a failure leaves the four outputs untouched.
    // Each of them may be null.
    SetIfGiven(maxReprojectionDistance, quality.maxReprojectionDistance);
    SetIfGiven(reprojectionScore, quality.reprojectionScore);
    SetIfGiven(maxEpipolarDistance, quality.maxEpipolarDistance);
    SetIfGiven(epipolarScore, quality.epipolarScore);
  };
  GWCall(626, error, {Found(handle), Read(left), Read(right), HoldSession(handle)}, learn);
}

extern "C" void GW_Lumeno3DBincocularGetCalibrationInfo(const uint32_t* session, GWHandle R,
                                                        GWHandle T, GWHandle E, GWHandle F,
                                                        GWHandle Q, GW_ROI* leftRegion,
                                                        GW_ROI* rightRegion,
                                                        GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  GWCall(627, error, {HoldSession(handle)}, [&] {
    const StereoCalibrationData& rig = handle->rig();
    CZRGWArray2D<double>(R)->AssignFrom(rig.R.data(), 3, 3);
    CZRGWArray<double>(T)->Assign(rig.T);
    CZRGWArray2D<double>(E)->AssignFrom(rig.E.data(), 3, 3);
    CZRGWArray2D<double>(F)->AssignFrom(rig.F.data(), 3, 3);
    CZRGWArray2D<double>(Q)->AssignFrom(rig.Q.data(), 4, 4);
    // AddValidRegions works on ROI_struct, so the contours are made in two temporary regions and
    // then converted. Both exist before the first of the caller's regions is written.
    const AutoROI left, right;
    AddValidRegions(rig, left, right);
    ThrowIfError(ConvertToGWROI(left, leftRegion));
    ThrowIfError(ConvertToGWROI(right, rightRegion));
  });
}
