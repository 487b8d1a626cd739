/*
 * Offers the average and the median of an image stack to C callers, who pass an array of pointers
 * with a count, and to the host, which passes a handle to an array of image references. Both paths
 * meet in CombineLocked, which runs CombineImageStack under the images' locks.
 */
#include "frame/calls/export.h"
#include "gw/stacks.h"
#include "ovra/stacks.h"
#include "threshold/image_stacks.h"

namespace {

// The checks of type and size run inside the locked call as well, next to the work that relies on
// them.
Status CombineLocked(StackStatistic statistic, ImageList stack, GRImage_struct* destination) {
  return RunWithImagesLocked(stack, {&destination, 1},
                             [&] { return CombineImageStack(statistic, stack, destination); });
}

Status CombineForCaller(StackStatistic statistic, GRImage_struct* const* images, int32_t count,
                        GRImage_struct* destination) {
  // Cast to size_t, a negative count would become a huge length. CheckStackSize turns it into the
  // status for too few images instead, as -1 is below 2.
  if (count < 0) return CheckStackSize(statistic, count);
  return CombineLocked(statistic, {images, size_t(count)}, destination);
}

Status CombineForHost(StackStatistic statistic, GWHandle images,
                      const GW_GRImage_struct* destination) {
  GRImage_struct* result = ReferencedImageOrNull(destination);
  ThrowUnless(result, kNotAnImage);
  const std::vector<GRImage_struct*> stack = ReferencedImages(images);
  // Checked ahead of the locking, so that a list with a single null reference is reported as too
  // short.
  ThrowIfError(CheckStackSize(statistic, std::ssize(stack)));
  return CombineLocked(statistic, stack, result);
}

}  // namespace

extern "C" int ovraComputeAverageImage(GRImage_struct* const* images, int32_t count,
                                       GRImage_struct* destination) {
  return CCall(40559, {NotNull(images, destination)}, [&] {
    return CombineForCaller(StackStatistic::kAverage, images, count, destination);
  });
}

extern "C" int ovraComputeMedianImage(GRImage_struct* const* images, int32_t count,
                                      GRImage_struct* destination) {
  return CCall(40560, {NotNull(images, destination)}, [&] {
    return CombineForCaller(StackStatistic::kMedian, images, count, destination);
  });
}

extern "C" void GW_ComputeAverageImage(GWHandle images, const GW_GRImage_struct* destination,
                                       GW_Error_struct* error) {
  GWCall(40555, error, {},
         [&] { return CombineForHost(StackStatistic::kAverage, images, destination); });
}

extern "C" void GW_ComputeMedianImage(GWHandle images, const GW_GRImage_struct* destination,
                                      GW_Error_struct* error) {
  GWCall(40556, error, {},
         [&] { return CombineForHost(StackStatistic::kMedian, images, destination); });
}
