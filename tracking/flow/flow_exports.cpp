/*
 * Turns the C and host calls for optical flow into calls of the functions in flow.h. The bodies
 * run inside CCall or GWCall, which are told which arguments are read, written or must not be
 * null. A body then fills in defaults, converts regions, lists and arrays, and makes one call. The
 * C functions accept null for their options, while the host functions take the stop rule as plain
 * numbers and require the window, the pyramid options and the colour.
 */
#include <bit>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "platform/services/regions/roi.h"
#include "tracking/flow/flow.h"

using namespace Tracking;

namespace {

// The mode looks at the count alone, so two iterations run and the threshold has no effect.
constexpr OpticalFlowStopRule_struct kDefaultStopRule{
    .mode = OVRA_FLOW_STOP_AFTER_ITERATIONS, .iterations = 2, .threshold = 0.01};
constexpr OpticalFlowWindow_struct kDefaultWindow{15, 15};
constexpr PyramidFlowOptions_struct kDefaultPyramid{
    .levels = 4, .iterations = 5, .windowSize = 17, .threshold = 0.01};
// Binomial weights, used when the caller gives no kernel; their number is then taken from this
// array.
constexpr float kDefaultKernel[] = {1, 4, 6, 4, 1};
constexpr RGB_struct kRed{0, 0, 255, 0};

}  // namespace

extern "C" int ovraOpticalFlowHornSchunck(const GRImage_struct* previous,
                                          const GRImage_struct* current, const ROI_struct* roi,
                                          GRImage_struct* velocityX, GRImage_struct* velocityY,
                                          int usePrevious, float lambda,
                                          const OpticalFlowStopRule_struct* stopRule,
                                          int representation) {
  return CCall(40590, {Read(previous), Read(current), Write(velocityX), Write(velocityY)}, [&] {
    // Representations above 0 mean polar, so -2 is Cartesian and 7 is polar.
    OpticalFlowHornSchunckImpl({previous, current, roi, velocityX, velocityY, representation > 0},
                               usePrevious, lambda, stopRule ? *stopRule : kDefaultStopRule);
  });
}

extern "C" void GW_OpticalFlow_HornSchunck(const GW_GRImage_struct* previous,
                                           const GW_GRImage_struct* current, const GW_ROI* roi,
                                           GW_GRImage_struct* velocityX,
                                           GW_GRImage_struct* velocityY, uint32_t usePrevious,
                                           float lambda, uint32_t stopMode, uint32_t iterations,
                                           double threshold, uint32_t representation,
                                           GW_Error_struct* error) {
  GWCall(40433, error, {Read(previous), Read(current), Write(velocityX), Write(velocityY)},
         [&](auto* from, auto* to, auto* x, auto* y) {
           // A null region becomes an empty one, which ProcessingRectangle takes as the whole
           // frame. The object has to live until the call below returns.
           const AutoROI region = AutoROI::OrEmpty(roi);
           // The cast keeps negative representations Cartesian: -2 arrives as 4294967294, which
           // would count as above 0 without it.
           OpticalFlowHornSchunckImpl({from, to, region, x, y, int32_t(representation) > 0},
                                      usePrevious, lambda, {stopMode, iterations, threshold});
         });
}

extern "C" int ovraOpticalFlowLucasKanade(const GRImage_struct* previous,
                                          const GRImage_struct* current, const ROI_struct* roi,
                                          GRImage_struct* velocityX, GRImage_struct* velocityY,
                                          const OpticalFlowWindow_struct* window,
                                          int representation) {
  return CCall(40589, {Read(previous), Read(current), Write(velocityX), Write(velocityY)}, [&] {
    OpticalFlowLucasKanadeImpl({previous, current, roi, velocityX, velocityY, representation > 0},
                               window ? *window : kDefaultWindow);
  });
}

extern "C" void GW_OpticalFlow_LucasKanade(const GW_GRImage_struct* previous,
                                           const GW_GRImage_struct* current, const GW_ROI* roi,
                                           GW_GRImage_struct* velocityX,
                                           GW_GRImage_struct* velocityY,
                                           const OpticalFlowWindow_struct* window,
                                           uint32_t representation, GW_Error_struct* error) {
  // The body dereferences the window, so null is refused here instead of selecting a default as in
  // the C function.
  GWCall(
      40434, error,
      {Read(previous), Read(current), Write(velocityX), Write(velocityY), NotNull(window)},
      [&](auto* from, auto* to, auto* x, auto* y) {
        const AutoROI region = AutoROI::OrEmpty(roi);
        OpticalFlowLucasKanadeImpl({from, to, region, x, y, int32_t(representation) > 0}, *window);
      });
}

// The current frame comes first here, but the function behind it takes the previous one first, so
// the body swaps them.
extern "C" int ovraOpticalFlowPyramidLucasKanade(const GRImage_struct* current,
                                                 const GRImage_struct* previous,
                                                 const PyramidFlowOptions_struct* options,
                                                 const float* kernel, int kernelSize,
                                                 DoubleList_struct* displacements,
                                                 const PointFloatList_struct* pointsIn,
                                                 PointFloatList_struct* pointsOut) {
  // Copied before the outputs are cleared, because pointsOut may be the same list as pointsIn.
  const PointFloatList_struct given = pointsIn ? *pointsIn : PointFloatList_struct{};
  // Cleared outside CCall, so that both lists are empty and not stale after a failure.
  SetIfGiven(displacements, DoubleList_struct{});
  SetIfGiven(pointsOut, PointFloatList_struct{});
  return CCall(40591, {Read(current), Read(previous), NotNull(pointsIn)}, [&] {
    // A null array is accepted for zero points.
    ThrowUnless(given.elements || given.count == 0, kNullPointer);
    const auto [levels, iterations, window, threshold] = options ? *options : kDefaultPyramid;
    // Without a kernel, kernelSize is ignored.
    const auto weights = kernel ? CallerElements(kernel, kernelSize) : kDefaultKernel;
    // A copy, because the call overwrites points that lie outside the frame, and the caller's
    // array is to stay as it is.
    std::vector points(given.elements, given.elements + given.count);
    const FollowedPoints followed = OpticalFlowPyramidLucasKanadeImpl(
        previous, current, {levels, iterations, window, int32_t(weights.size()), threshold},
        weights, points);
    // Both arrays are copied before either list is filled. If the second copy throws, the first is
    // freed by its owner and both lists stay empty. A copy for which no list was given is freed
    // the same way.
    auto distances = CopyToCaller<double>(followed.displacements);
    auto places = CopyToCaller<PointFloat>(followed.points);
    // The release passes ownership of the array to the caller.
    if (displacements) *displacements = {distances.release(), given.count};
    if (pointsOut) *pointsOut = {places.release(), given.count};
  });
}

// Unlike the C function, this one works on the host's own array of points: in a frame of 161 by
// 120, the point (-1, 0) is changed to (261, 220) there.
extern "C" void GW_OpticalFlow_PyramidLucasKanade(const GW_GRImage_struct* current,
                                                  const GW_GRImage_struct* previous,
                                                  const PyramidFlowParameters* options,
                                                  GWHandle kernel, GWHandle displacements,
                                                  GWHandle pointsIn, GWHandle pointsOut,
                                                  GW_Error_struct* error) {
  GWCall(
      40444, error, {Read(previous), Read(current), NotNull(options)}, [&](auto* from, auto* to) {
        const FollowedPoints followed =
            OpticalFlowPyramidLucasKanadeImpl(from, to, *options, HostElements<const float>(kernel),
                                              HostElements<PointFloat>(pointsIn));
        // Without points the output arrays keep what they had.
        if (followed.points.empty()) return;
        CZRGWArray<PointFloat>(pointsOut)->Assign(followed.points);
        CZRGWArray<double>(displacements)->Assign(followed.displacements);
      });
}

extern "C" int ovraOverlayMotionVectors(GRImage_struct* image, const GRImage_struct* velocityX,
                                        const GRImage_struct* velocityY, int representation,
                                        double threshold, double scale, int step,
                                        const RGB_struct* colour, const char* group) {
  return CCall(40592, {Write(image), Read(velocityX), Read(velocityY)}, [&] {
    // The representation is compared with one constant here, not with 0 as in the dense functions,
    // so 7 draws Cartesian vectors. A null colour gives red, and a null group the empty name.
    OverlayMotionVectorsImpl(
        image, velocityX, velocityY, representation == OVRA_VELOCITY_POLAR,
        {float(threshold), float(scale), step, colour ? *colour : kRed, group ? group : ""});
  });
}

extern "C" void GW_OverlayMotionVectors(GW_GRImage_struct* image,
                                        const GW_GRImage_struct* velocityX,
                                        const GW_GRImage_struct* velocityY, uint32_t representation,
                                        double threshold, double scale, int32_t step,
                                        const uint32_t* colour, GWHandle group,
                                        GW_Error_struct* error) {
  GWCall(40435, error, {Write(image), Read(velocityX), Read(velocityY), NotNull(colour)},
         [&](auto* shown, auto* x, auto* y) {
           // The packed colour has the byte order of RGB_struct: on a little-endian machine
           // 0xFF0000 puts 255 in the third byte, which is red.
           OverlayMotionVectorsImpl(shown, x, y, representation == OVRA_VELOCITY_POLAR,
                                    {float(threshold), float(scale), step,
                                     std::bit_cast<RGB_struct>(*colour), HostString(group)});
         });
}
