/*
 * Exports stereo matching, rectification of single images and filling of holes in disparity
 * images, to C and host callers. With a session, both pictures are rectified into temporary
 * images, matched there, and the results are mapped back if the rig asks for it; without one, the
 * images are taken as rectified already. The exported functions only pack their arguments into a
 * method description, and a few shared templates list the checks and run the work. The steps must
 * come before the work, because it dereferences the options and reads the session.
 */
#include "platform/services/images/scratch_image.h"
#include "stereo/matching/interpolation.h"
#include "stereo/matching/matching.h"
#include "stereo/rig/resample.h"
#include "stereo/session/handles.h"

using namespace Stereo;

namespace {

// Makes one step out of the option pointers that a method carries, so the shared templates can
// check either method without knowing which it is.
Step Given(const BlockMatching& method) {
  return NotNull(method.prefilter, method.options, method.filter);
}
// There is no prefilter to check: this method takes its cap as a plain number.
Step Given(const SemiGlobalMatching& method) { return NotNull(method.options, method.filter); }

// Needs the session held and the options checked. The disparity is first computed in rectified
// geometry, and stays there unless the rig has unrectifiedGeometry set.
void RectifyAndMatch(const StereoCalibrationData& rig, const MatchImages& images,
                     const auto& method) {
  ThrowUnless(images.left->type == images.right->type, kTypeNotSupported);
  // One option decides the interpolation both on the way into rectified geometry and on the way
  // back.
  const bool bilinear = method.options->interpolateRectification > 0;
  // The matcher works on these temporary 8-bit images, so the caller's pictures are only read.
  const AutoGRImage left(OVRA_IMAGE_U8), right(OVRA_IMAGE_U8);
  GetRectifiedImage(rig, images.left, left, /*camera=*/0, bilinear);
  GetRectifiedImage(rig, images.right, right, /*camera=*/1, bilinear);
  ComputeDisparity({left, right, images.disparity, images.confidence}, method);
  if (!rig.unrectifiedGeometry) return;
  // Works in place and so has to follow the matching. The invalid value must be the one the
  // matcher was given, as it marks the holes that must not be blended and fills pixels without a
  // source.
  InverseRectifyImage(rig, images.disparity, bilinear, method.options->invalidDisparity);
  // The confidence image is optional, and 0 takes the place of the invalid value for it.
  if (images.confidence) InverseRectifyImage(rig, images.confidence, bilinear, /*invalid=*/0);
}

// The default argument is evaluated where the function is called, so name is that of the exported
// function and not of this template. A further helper in between would have to pass it on.
int MatchForCaller(const Lumeno3DSessionHandle* session, const MatchImages& images,
                   const auto& method, const char* name = __builtin_FUNCTION()) {
  // The confidence image may be null, the disparity image may not. The session is held last, once
  // the other arguments have passed.
  return CCall(
      628,
      {Read(images.left), Read(images.right), Write(images.disparity), NotNull(session),
       Given(method), WriteIfGiven(images.confidence), HoldSession(session)},
      [&] { RectifyAndMatch(session->RigFor(images.left), images, method); }, name);
}

// The disparity and confidence images are written to, although all four pointers are const here.
struct HostImages {
  const GW_GRImage_struct *left, *right, *disparity, *confidence;
};

// The host counterpart of MatchForCaller. The session is looked up by number, and name works in
// the same way.
void MatchForHost(const uint32_t* session, const HostImages& images, const auto& method,
                  GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  // Receives the images that the four image steps open, in the order of those steps. It is generic
  // because the images it is given are not the host's own structures.
  const auto match = [&](auto* left, auto* right, auto* disparity, auto* confidence) {
    // Runs only after Found has made sure that the handle is not null and HoldSession has locked
    // it.
    RectifyAndMatch(handle->RigFor(left), {left, right, disparity, confidence}, method);
  };
  GWCall(628, error,
         {Found(handle), Read(images.left), Read(images.right), Write(images.disparity),
          WriteIfGiven(images.confidence), Given(method), HoldSession(handle)},
         match, name);
}

// Matches without a session, so nothing is rectified or mapped back, and the two images reach the
// matcher in the type they have. There is no rig to check them against either.
void MatchRectified(const HostImages& images, const auto& method, GW_Error_struct* error,
                    const char* name = __builtin_FUNCTION()) {
  const auto match = [&](auto* left, auto* right, auto* disparity, auto* confidence) {
    ComputeDisparity({left, right, disparity, confidence}, method);
  };
  GWCall(40181, error,
         {Read(images.left), Read(images.right), Write(images.disparity),
          WriteIfGiven(images.confidence), Given(method)},
         match, name);
}

// Both host versions of the interpolation end here. The destination may be the source image
// itself.
void InterpolateForHost(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                        const HoleFilling& filling, GW_Error_struct* error,
                        const char* name = __builtin_FUNCTION()) {
  const auto fill = [&](auto* from, auto* to) { InterpolateDisparityImage(from, to, filling); };
  GWCall(641, error, {Read(source), WriteOrInPlace(destination)}, fill, name);
}

}  // namespace

extern "C" int ovraLumeno3DBincocularStereoGetRectifiedImage(const GRImage_struct* source,
                                                             GRImage_struct* destination,
                                                             Lumeno3DSessionHandle* session,
                                                             uint32_t camera,
                                                             uint32_t interpolation) {
  // Camera 0 is the left one and 1 the right, as in the matching above. An interpolation of 0
  // takes a single pixel and 1 blends four.
  return CCall(
      631, {Read(source), Write(destination), NotNull(session), HoldSession(session)}, [&] {
        GetRectifiedImage(session->RigFor(source), source, destination, camera, interpolation);
      });
}

extern "C" void GW_Lumeno3DBincocularStereoGetRectifiedImage(
    const uint32_t* session, const GW_GRImage_struct* source, GW_GRImage_struct* destination,
    uint32_t camera, uint32_t interpolation, GW_Error_struct* error) {
  const Lumeno3DSessionHandle* handle = FindSession(session);
  // Here the result may replace the source image, which the C version does not offer through its
  // steps.
  GWCall(631, error,
         {Found(handle), Read(source), WriteOrInPlace(destination), HoldSession(handle)},
         [&](auto* from, auto* to) {
           GetRectifiedImage(handle->RigFor(from), from, to, camera, interpolation);
         });
}

extern "C" int ovraLumeno3DBinocularStereoCorrespondenceUsingBM2(
    const GRImage_struct* left, const GRImage_struct* right, GRImage_struct* disparity,
    GRImage_struct* confidence, Lumeno3DSessionHandle* session, uint32_t,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand) {
  // Any number other than 0 keeps the left band. The unnamed argument is accepted and ignored.
  return MatchForCaller(session, {left, right, disparity, confidence},
                        BlockMatching{prefilter, options, filter, keepLeftBand != 0});
}

extern "C" int ovraLumeno3DBinocularStereoCorrespondenceUsingSGBM2(
    const GRImage_struct* left, const GRImage_struct* right, GRImage_struct* disparity,
    GRImage_struct* confidence, Lumeno3DSessionHandle* session, uint32_t, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand) {
  // The method description holds the caller's pointers, not copies, so the options must stay valid
  // until the call returns. Only the cap and the flags travel by value.
  return MatchForCaller(session, {left, right, disparity, confidence},
                        SemiGlobalMatching{preFilterCap, options, filter, keepLeftBand != 0,
                                           /*fixedConfidenceScale=*/false});
}

extern "C" void GW_Lumeno3DBinocularStereoCorrespondenceUsingBM(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, GW_Error_struct* error) {
  // The same as the BM2 version with a keepLeftBand of 0, as callers of this one have no way to
  // ask for the band.
  MatchForHost(session, {left, right, disparity, confidence},
               BlockMatching{prefilter, options, filter, /*keepLeftBand=*/false}, error);
}

extern "C" void GW_Lumeno3DBinocularStereoCorrespondenceUsingBM2(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t,
    const PrefilterOptions_struct* prefilter, const BlockMatchingOptions_struct* options,
    const CorrespondenceFilterOptions_struct* filter, uint32_t keepLeftBand,
    GW_Error_struct* error) {
  // Unlike the version above, leaves the left band to the caller.
  MatchForHost(session, {left, right, disparity, confidence},
               BlockMatching{prefilter, options, filter, keepLeftBand != 0}, error);
}

extern "C" void GW_Lumeno3DBinocularStereoCorrespondenceUsingSGBM(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    GW_Error_struct* error) {
  // Not the same as the SGBM2 version with a keepLeftBand of 0: the scale of the confidence is
  // fixed here and is not there. Callers who compare confidences between the two must allow for
  // that.
  MatchForHost(session, {left, right, disparity, confidence},
               SemiGlobalMatching{preFilterCap, options, filter, /*keepLeftBand=*/false,
                                  /*fixedConfidenceScale=*/true},
               error);
}

extern "C" void GW_Lumeno3DBinocularStereoCorrespondenceUsingSGBM2(
    const uint32_t* session, const GW_GRImage_struct* left, const GW_GRImage_struct* right,
    GW_GRImage_struct* disparity, GW_GRImage_struct* confidence, uint32_t, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand, GW_Error_struct* error) {
  // The fixed scale goes with the version that has no left band argument; this one gives it up and
  // takes the argument instead.
  MatchForHost(session, {left, right, disparity, confidence},
               SemiGlobalMatching{preFilterCap, options, filter, keepLeftBand != 0,
                                  /*fixedConfidenceScale=*/false},
               error);
}

extern "C" void GW_BinocularStereoCorrespondenceUsingBM(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t, const PrefilterOptions_struct* prefilter,
    const BlockMatchingOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    GW_Error_struct* error) {
  // Like the version with a session, but for images whose rows already correspond. The disparity
  // stays in the geometry of those images.
  MatchRectified({left, right, disparity, confidence},
                 BlockMatching{prefilter, options, filter, /*keepLeftBand=*/false}, error);
}

extern "C" void GW_BinocularStereoCorrespondenceUsingBM2(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t, const PrefilterOptions_struct* prefilter,
    const BlockMatchingOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand, GW_Error_struct* error) {
  // Differs from the BM version only in the left band.
  MatchRectified({left, right, disparity, confidence},
                 BlockMatching{prefilter, options, filter, keepLeftBand != 0}, error);
}

extern "C" void GW_BinocularStereoCorrespondenceUsingSGBM(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    GW_Error_struct* error) {
  // Keeps the fixed confidence scale, in line with the SGBM version that takes a session.
  MatchRectified({left, right, disparity, confidence},
                 SemiGlobalMatching{preFilterCap, options, filter, /*keepLeftBand=*/false,
                                    /*fixedConfidenceScale=*/true},
                 error);
}

extern "C" void GW_BinocularStereoCorrespondenceUsingSGBM2(
    const GW_GRImage_struct* left, const GW_GRImage_struct* right, GW_GRImage_struct* disparity,
    GW_GRImage_struct* confidence, uint32_t, uint32_t preFilterCap,
    const SGBMOptions_struct* options, const CorrespondenceFilterOptions_struct* filter,
    uint32_t keepLeftBand, GW_Error_struct* error) {
  // As with a session, the left band is the caller's choice and the confidence scale is not fixed.
  MatchRectified({left, right, disparity, confidence},
                 SemiGlobalMatching{preFilterCap, options, filter, keepLeftBand != 0,
                                    /*fixedConfidenceScale=*/false},
                 error);
}

extern "C" int ovraInterpolateDisparityImage2(const GRImage_struct* source,
                                              GRImage_struct* destination, int32_t step,
                                              uint32_t degree, int32_t minDisparity,
                                              int32_t numberOfDisparities, float invalid,
                                              uint32_t interpolateLeftBand) {
  // The settings are packed within the body, after both images have been opened. No session is
  // needed, since the holes are filled from the disparity image alone.
  return CCall(641, {Read(source), Write(destination)}, [&] {
    InterpolateDisparityImage(
        source, destination,
        {step, degree, minDisparity, numberOfDisparities, invalid, interpolateLeftBand != 0});
  });
}

extern "C" void GW_InterpolateDisparityImage(const GW_GRImage_struct* source,
                                             GW_GRImage_struct* destination, int32_t step,
                                             uint32_t degree, int32_t minDisparity,
                                             int32_t numberOfDisparities, float invalid,
                                             GW_Error_struct* error) {
  // The fields are filled by position, and several have types that convert into each other, so a
  // swapped pair could go unnoticed. Without the argument for the left band, it is left out of the
  // interpolation.
  InterpolateForHost(source, destination,
                     {step, degree, minDisparity, numberOfDisparities, invalid, /*leftBand=*/false},
                     error);
}

extern "C" void GW_InterpolateDisparityImage2(const GW_GRImage_struct* source,
                                              GW_GRImage_struct* destination, int32_t step,
                                              uint32_t degree, int32_t minDisparity,
                                              int32_t numberOfDisparities, float invalid,
                                              uint32_t interpolateLeftBand,
                                              GW_Error_struct* error) {
  // With an interpolateLeftBand of 0 this does the same as the version above.
  InterpolateForHost(
      source, destination,
      {step, degree, minDisparity, numberOfDisparities, invalid, interpolateLeftBand != 0}, error);
}
