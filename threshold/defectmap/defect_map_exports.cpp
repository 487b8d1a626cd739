/*
 * Two C entry points lead to one locked calculation: the first takes plain pointers and returns a
 * status, the second takes handles and reports through its error struct.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/defect_map.h"
#include "ovra/defect_map.h"
#include "threshold/defectmap/defect_map.h"

namespace {

Status CalculateLocked(const GRImage_struct* image, int32_t windowSize, ImageList maps) {
  // The lock helper wants pointers to non-const images, hence the cast; the image is passed in the
  // first list and the maps, which get written, in the second.
  GRImage_struct* const read = const_cast<GRImage_struct*>(image);
  return RunWithImagesLocked({&read, 1}, maps,
                             [&] { return CalculateDefectMapImpl(image, windowSize, maps); });
}

}  // namespace

extern "C" int ovraCalculateDefectMap(const GRImage_struct* image, int32_t windowSize,
                                      GRImage_struct* const* defectMaps, int32_t numDefectMaps) {
  // A null array is refused here just with a positive count.
  return CCall(40631,
               {Require(IsImage(image), kNotAnImage),
                Require(defectMaps || numDefectMaps <= 0, kNullPointer)},
               [&] {
                 return CalculateLocked(image, windowSize,
                                        CallerElements(defectMaps, numDefectMaps));
               });
}

extern "C" void GW_ScoreMapCalculator(const GW_GRImage_struct* image, int32_t windowSize,
                                      GWHandle defectMaps, GW_Error_struct* error) {
  GWCall(40630, error, {}, [&] {
    return CalculateLocked(ReferencedImageOrNull(image), windowSize, ReferencedImages(defectMaps));
  });
}
