// A display control, kept in memory; private/display.h describes its functions. Any thread may
// call them.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"
#include "platform/services/regions/roi.h"
#include "platform/services/runtime/arrays.h"
#include "platform/unique_handle.h"
#include "private/display.h"

// All that a screen would need to show it.
struct Display_struct {
  using Image = std::shared_ptr<const GRImage_struct>;
  using Element = UniqueHandle<ROIContour_struct, DestroyROIContour>;

  // Only stored and replaced as a number by the functions here, which do not look behind it.
  uint64_t parent = 0;

  // Null when nothing is attached. Whoever holds a copy of the pointer keeps that image alive
  // after another is attached, and the image is not changed once it is here.
  Image image;
  // The centre is in pixels of the image and moves to the middle whenever an image is attached;
  // the origin stays as set.
  Point_struct origin{}, centre{};
  // One factor for each axis. HKDisplay_Zoom2 sets both together with the centre and clears
  // zoomToFit.
  float xZoom = 1, yZoom = 1;
  // Grey from the start, so a display has a usable palette before one is set.
  FullPalette palette = GreyPalette();
  // Returned by HKDisplay_CheckDisplayMapping just as it was set.
  DisplayMapping mapping{};
  uint32_t fillStyle = 0, hatchStyle = 0;
  RGB_struct fillColour{}, backgroundColour{};

  // All off at first. The functions take a number, and whatever is not 0 counts as on.
  bool showCoordinates = false, showColour = false, showIndicators = false;
  bool showScrollBars = false, showToolbar = false;
  bool autoDelete = false, contextSensitive = false, nonTearing = false, zoomToFit = false;

  uint32_t tool = 0;
  // In the caller's order, and replaced as a whole.
  std::vector<uint32_t> visibleTools;
  int32_t toolsHeight = 0, toolsOffset = 0;
  RGB_struct toolsColour{}, toolsTextColour{};

  // By id, which also settles the order in which RegionOf copies them. Each entry owns its
  // contour, so erasing the entry destroys it.
  std::map<uint32_t, Element> elements;
  // The last id given out, not the number of elements; 0 means that none has been, so ids begin at
  // 1. The greatest possible count stands for no limit.
  uint32_t lastElementId = 0, maxContourCount = UINT32_MAX;
};

namespace zrlumwnd {

// These throw. The copy of an image has its pixels, bit depth and overlay; it takes the lock
// itself.
Display_struct::Image CopyForDisplay(const GRImage_struct* image);
// The memory of a copy that is no longer shown may wait for the next one, until this is called.
void ReleaseSpareImages();
// The result owns its contour and is never null, as a null argument or a failed copy throws.
Display_struct::Element CopyOf(const ROIContour_struct* contour);
// The elements as a region, and the other way round; null leaves none.
AutoROI RegionOf(const Display_struct& display);
// Replaces all elements and numbers the new ones from 1. If it throws, the old ones are still
// there.
void SetRegion(Display_struct& display, const ROI_struct* roi);

// When this fails, `*display` is null, unless `display` itself was null.
Status HKDisplay_CreateChildWindow(uint64_t parent, Display_struct** display);
Status HKDisplay_Reparent(Display_struct* display, uint64_t parent);
// A null image detaches the present one. The display keeps its own copy, so later changes to the
// caller's image do not show until it is attached again.
Status HKDisplay_AttachImage(Display_struct* display, const GRImage_struct* image);
Status HKDisplay_SetImageOrigin(Display_struct* display, Point_struct origin);
Status HKDisplay_SetCenterPos(Display_struct* display, const Point_struct* centre);
Status HKDisplay_GetCenterPos(Display_struct* display, Point_struct* centre);
Status HKDisplay_Zoom2(Display_struct* display, float xFactor, float yFactor, Point_struct centre);
// `entries` matters only when the type is kCallersPalette.
Status HKDisplay_SetPalette(Display_struct* display, uint32_t type, const Array1D* entries);
Status HKDisplay_SetDisplayMapping(Display_struct* display, const DisplayMapping* mapping);
Status HKDisplay_CheckDisplayMapping(Display_struct* display, DisplayMapping* mapping);
Status HKDisplay_SetWindBackgroundOptions(Display_struct* display, uint32_t fillStyle,
                                          uint32_t hatchStyle, const RGB_struct* fill,
                                          const RGB_struct* background);
Status HKDisplay_ShowCoordinates(Display_struct* display, uint32_t on);
Status HKDisplay_ShowColor(Display_struct* display, uint32_t on);
Status HKDisplay_ShowIndicators(Display_struct* display, uint32_t on);
Status HKDisplay_ShowScrollBars(Display_struct* display, uint32_t on);
Status HKDisplay_ShowToolbar(Display_struct* display, uint32_t on);
Status HKDisplay_SetAutoDelete(Display_struct* display, uint32_t on);
Status HKDisplay_ContextSensitiveTools(Display_struct* display, uint32_t on);
Status HKDisplay_SetWindNonTearing(Display_struct* display, uint32_t on);
Status HKDisplay_ZoomToFit(Display_struct* display, uint32_t on);
Status HKDisplay_SetTool(Display_struct* display, uint32_t tool);
Status HKDisplay_GetTool(Display_struct* display, uint32_t* tool);
Status HKDisplay_SetVisibleTools(Display_struct* display, const Array1D* tools);
Status HKDisplay_GetToolsDlgMinSize(Display_struct* display, DisplaySize* size);
// Answers with the given width, or 0 if that is negative, and a height of 0.
Status HKDisplay_GetToolsDlgMinSizeWithWidth(Display_struct* display, int32_t width,
                                             DisplaySize* size);
Status HKDisplay_SetToolsDlgHeightAndOffset(Display_struct* display, int32_t height,
                                            int32_t offset);
Status HKDisplay_SetToolsDlgBkColor(Display_struct* display, const RGB_struct* colour);
Status HKDisplay_SetToolsDlgTextColor(Display_struct* display, const RGB_struct* colour);
// The contour is copied. The id stays valid until the element is deleted or the region is set as a
// whole.
Status HKDisplay_CreateElement(Display_struct* display, const ROIContour_struct* contour,
                               uint32_t* id);
// This and the other functions that take an id answer kBadRegion for one that is unknown.
Status HKDisplay_ReplaceElement(Display_struct* display, uint32_t id,
                                const ROIContour_struct* contour);
Status HKDisplay_DeleteElement(Display_struct* display, uint32_t id);
Status HKDisplay_SetElementColor(Display_struct* display, uint32_t id, const RGB_struct* colour);
// The caller owns the new contour. On failure `*contour` is null.
Status HKDisplay_CreateContourFromElement(Display_struct* display, uint32_t id,
                                          ROIContour_struct** contour);
// A null region removes all elements.
Status HKDisplay_SetROIInfo(Display_struct* display, const ROI_struct* roi);
Status HKDisplay_SetMaxContourCount(Display_struct* display, uint32_t count);
Status HKDisplay_GetMaxContourCount(Display_struct* display, uint32_t* count);

}  // namespace zrlumwnd
