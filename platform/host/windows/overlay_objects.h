// Overlays that belong to windows, not to images. ovraDispose releases them.
#pragma once

#include "platform/services/regions/roi.h"

namespace zrlumwnd {

struct WindowOverlay {
  AutoROI region;  // empty for a metafile, which is not drawn
};

// The region is copied. After a failure `*overlay` is null.
Status CreateOverlayFromROI(const ROI_struct* roi, WindowOverlay** overlay);
Status CreateOverlayFromMetafile(const void* metafile, WindowOverlay** overlay);
// The dispose procedure of every overlay, and what one is recognised by. It takes the overlay off
// all windows.
Status DisposeOverlay(void* overlay, void* context);

}  // namespace zrlumwnd
