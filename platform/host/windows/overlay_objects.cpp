/*
 * Creates overlays that own a copied region, with DisposeOverlay registered as the procedure that
 * later takes them apart.
 */
#include "platform/host/windows/overlay_objects.h"

#include "platform/host/windows/windows.h"
#include "platform/services/runtime/memory.h"

namespace zrlumwnd {
namespace {

Status CreateOverlay(const ROI_struct* roi, const void* metafile, WindowOverlay** out) {
  return StatusOf([&] {
    ThrowUnless(out, kNullPointer);
    *out = nullptr;
    ThrowUnless(roi || metafile, kNullPointer);
    auto overlay = std::make_unique<WindowOverlay>();
    if (roi) ThrowIfError(CopyROI(roi, overlay->region));
    // The unique_ptr still owns the overlay here, so a failed copy or registration frees it and
    // leaves *out null.
    ThrowIfError(RegisterDisposeProc(overlay.get(), nullptr, DisposeOverlay));
    *out = overlay.release();
  });
}

}  // namespace

Status CreateOverlayFromROI(const ROI_struct* roi, WindowOverlay** overlay) {
  return CreateOverlay(roi, nullptr, overlay);
}

Status CreateOverlayFromMetafile(const void* metafile, WindowOverlay** overlay) {
  return CreateOverlay(nullptr, metafile, overlay);
}

Status DisposeOverlay(void* overlay, void* /*context*/) {
  ForgetDisposeProc(overlay);
  // Windows hold plain pointers to overlays, so those showing this one must drop it before the
  // delete.
  for (int number = 0; number < kWindowCount; ++number) {
    ChangeWindow(number, [&](Window& window) {
      if (window.overlay == overlay) window.overlay = nullptr;
    });
  }
  delete static_cast<WindowOverlay*>(overlay);
  return kSuccess;
}

}  // namespace zrlumwnd
