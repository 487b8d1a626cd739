// Regions to and from the form in which the host holds them.
#include <algorithm>
#include <cstring>

#include "platform/host/handles.h"
#include "platform/services/regions/roi.h"

namespace {

// Lays out a 32-bit count, then the elements from the offset that their type asks for. Throws when
// memory is short.
template <class T>
GWHandle NewHostArray(uint32_t count) {
  const GWHandle handle = NewHandle(kHostDataOffset<T> + count * sizeof(T));
  ThrowUnless(handle, kOutOfMemory);
  std::memcpy(*handle, &count, sizeof(count));
  return handle;
}

GWHandle NewHostWords(std::span<const int32_t> words) {
  const GWHandle handle = NewHostArray<int32_t>(uint32_t(words.size()));
  std::ranges::copy(words, HostElements<int32_t>(handle).begin());
  return handle;
}

// Moves the new block behind the handle that the host has, which may know it from elsewhere too.
void KeepHandle(GWHandle& old, GWHandle& made) {
  if (!old) return;
  // The first swap puts the new data behind the host's handle, the second puts that handle into
  // the new record. The old data ends up behind the new handle, to be freed with it.
  std::swap(*old, *made);
  std::swap(old, made);
}

}  // namespace

// With a region given, the only failure left is short memory.
AutoROI::AutoROI(const GW_ROI* hostRegion, Status failure)
    : AutoROI(CreateFromGWROI(hostRegion), hostRegion ? kOutOfMemory : failure) {}

ROI_struct* CreateFromGWROI(const GW_ROI* hostRegion) {
  ROI_struct* roi = hostRegion ? CreateROI() : nullptr;
  if (!roi) return nullptr;
  for (const auto& [excluded, kind, words] : HostElements<GW_ROIContour>(hostRegion->contours)) {
    if (AddROIContour(roi, kind, HostElements<int32_t>(words)) != kSuccess)
      return DestroyROI(roi), nullptr;
    // AddROIContour appends at the tail as included, so the flag is set afterwards; any value but
    // 0 becomes 1.
    roi->last->excluded = excluded != 0;
  }
  return roi;
}

Status ConvertToGWROI(const ROI_struct* roi, GW_ROI* hostRegion) {
  if (!roi || !hostRegion) return kNullPointer;
  // Everything that can fail is built here before the host's region is touched.
  GW_ROI other{};
  const Status status = StatusOf([&] {
    const auto [left, top, right, bottom] = roi->bounds;
    other.bounds = NewHostWords({{left, top, right, bottom}});
    other.contours = NewHostArray<GW_ROIContour>(roi->contourCount);
    auto element = HostElements<GW_ROIContour>(other.contours).begin();
    for (const ROIContour_struct& contour : ContoursOf(roi))
      *element++ = {contour.excluded, contour.kind, NewHostWords(ContourWords(&contour))};
    const auto old = HostElements<GW_ROIContour>(hostRegion->contours);
    const auto made = HostElements<GW_ROIContour>(other.contours);
    // Contours are matched by position. Word handles beyond the shorter list are not carried over.
    for (size_t i = 0; i < std::min(old.size(), made.size()); ++i)
      KeepHandle(old[i].words, made[i].words);
    KeepHandle(hostRegion->bounds, other.bounds);
    KeepHandle(hostRegion->contours, other.contours);
    // From here `other` holds the old data, or after a failure the unfinished new data, and is
    // disposed of either way.
    std::swap(other, *hostRegion);
  });
  (void)DisposeGWROI(&other);
  return status;
}

Status DisposeGWROI(GW_ROI* hostRegion) {
  if (!hostRegion) return kNullPointer;
  // Word handles go first, as they are stored in the array freed next.
  for (const auto& contour : HostElements<GW_ROIContour>(hostRegion->contours))
    DisposeHandle(contour.words);
  DisposeHandle(hostRegion->contours);
  DisposeHandle(hostRegion->bounds);
  *hostRegion = {};
  return kSuccess;
}
