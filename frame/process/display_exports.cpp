/*
 * Exposes the display functions under numbered C names. The functions here keep no state and check
 * nothing: they hand their arguments on and return the status they get back. A display comes from
 * Ord_13 and is then passed to the others, apart from Ord_64, which needs none. C linkage carries
 * no parameter types, so a changed signature would still link with an old caller, which would then
 * pass the wrong arguments.
 */
#include "platform/host/windows/display.h"
#include "private/display.h"

using namespace zrlumwnd;

extern "C" int32_t Ord_13(uint64_t parent, Display_struct** display) {
  return HKDisplay_CreateChildWindow(parent, display);
}
// The display comes first here, while Ord_13 takes the parent first.
extern "C" int32_t Ord_14(Display_struct* display, uint64_t parent) {
  return HKDisplay_Reparent(display, parent);
}
// A refused image must leave the one attached before in place, as the display test checks.
extern "C" int32_t Ord_12(Display_struct* display, const GRImage_struct* image) {
  return HKDisplay_AttachImage(display, image);
}
// The point goes by value here and in Ord_362, but by pointer in Ord_72 and Ord_77.
extern "C" int32_t Ord_25(Display_struct* display, Point_struct origin) {
  return HKDisplay_SetImageOrigin(display, origin);
}
extern "C" int32_t Ord_72(Display_struct* display, const Point_struct* centre) {
  return HKDisplay_SetCenterPos(display, centre);
}
extern "C" int32_t Ord_77(Display_struct* display, Point_struct* centre) {
  return HKDisplay_GetCenterPos(display, centre);
}
// Zooming ends zoom-to-fit: after Ord_356 with 1, factors of 2 and 3 leave zoomToFit false. To
// have both calls count, the order matters.
extern "C" int32_t Ord_362(Display_struct* display, float xFactor, float yFactor,
                           Point_struct centre) {
  return HKDisplay_Zoom2(display, xFactor, yFactor, centre);
}
// The entries may be null when the type names a built-in palette, as with kPaletteRainbow in the
// test.
extern "C" int32_t Ord_63(Display_struct* display, uint32_t type, const Array1D* entries) {
  return HKDisplay_SetPalette(display, type, entries);
}
extern "C" int32_t Ord_222(Display_struct* display, const DisplayMapping* mapping) {
  return HKDisplay_SetDisplayMapping(display, mapping);
}
// Writes the mapping in use to the caller's struct, so the pointer is not const as it is in
// Ord_222.
extern "C" int32_t Ord_223(Display_struct* display, DisplayMapping* mapping) {
  return HKDisplay_CheckDisplayMapping(display, mapping);
}
// The two styles share a type, and so do the two colours; swapped arguments would compile without
// a warning.
extern "C" int32_t Ord_335(Display_struct* display, uint32_t fillStyle, uint32_t hatchStyle,
                           const RGB_struct* fill, const RGB_struct* background) {
  return HKDisplay_SetWindBackgroundOptions(display, fillStyle, hatchStyle, fill, background);
}
// The switch travels as a full 32-bit value and must not be narrowed to a byte on the way: 256
// means on, though its low byte is 0.
extern "C" int32_t Ord_16(Display_struct* display, uint32_t on) {
  return HKDisplay_ShowCoordinates(display, on);
}
extern "C" int32_t Ord_17(Display_struct* display, uint32_t on) {
  return HKDisplay_ShowColor(display, on);
}
extern "C" int32_t Ord_19(Display_struct* display, uint32_t on) {
  return HKDisplay_ShowIndicators(display, on);
}
extern "C" int32_t Ord_66(Display_struct* display, uint32_t on) {
  return HKDisplay_ShowScrollBars(display, on);
}
extern "C" int32_t Ord_287(Display_struct* display, uint32_t on) {
  return HKDisplay_ShowToolbar(display, on);
}
extern "C" int32_t Ord_71(Display_struct* display, uint32_t on) {
  return HKDisplay_SetAutoDelete(display, on);
}
extern "C" int32_t Ord_232(Display_struct* display, uint32_t on) {
  return HKDisplay_ContextSensitiveTools(display, on);
}
extern "C" int32_t Ord_309(Display_struct* display, uint32_t on) {
  return HKDisplay_SetWindNonTearing(display, on);
}
extern "C" int32_t Ord_356(Display_struct* display, uint32_t on) {
  return HKDisplay_ZoomToFit(display, on);
}
extern "C" int32_t Ord_11(Display_struct* display, uint32_t tool) {
  return HKDisplay_SetTool(display, tool);
}
extern "C" int32_t Ord_361(Display_struct* display, uint32_t* tool) {
  return HKDisplay_GetTool(display, tool);
}
extern "C" int32_t Ord_288(Display_struct* display, const Array1D* tools) {
  return HKDisplay_SetVisibleTools(display, tools);
}
extern "C" int32_t Ord_15(Display_struct* display, DisplaySize* size) {
  return HKDisplay_GetToolsDlgMinSize(display, size);
}
extern "C" int32_t Ord_326(Display_struct* display, int32_t width, DisplaySize* size) {
  return HKDisplay_GetToolsDlgMinSizeWithWidth(display, width, size);
}
// Both numbers are int32_t, so nothing but their order tells the height from the offset.
extern "C" int32_t Ord_18(Display_struct* display, int32_t height, int32_t offset) {
  return HKDisplay_SetToolsDlgHeightAndOffset(display, height, offset);
}
extern "C" int32_t Ord_20(Display_struct* display, const RGB_struct* colour) {
  return HKDisplay_SetToolsDlgBkColor(display, colour);
}
extern "C" int32_t Ord_21(Display_struct* display, const RGB_struct* colour) {
  return HKDisplay_SetToolsDlgTextColor(display, colour);
}
extern "C" int32_t Ord_33(Display_struct* display, const ROIContour_struct* contour, uint32_t* id) {
  return HKDisplay_CreateElement(display, contour, id);
}
// The element keeps its id, so the caller can go on using it for Ord_44 and Ord_34.
extern "C" int32_t Ord_32(Display_struct* display, uint32_t id, const ROIContour_struct* contour) {
  return HKDisplay_ReplaceElement(display, id, contour);
}
extern "C" int32_t Ord_43(Display_struct* display, uint32_t id) {
  return HKDisplay_DeleteElement(display, id);
}
extern "C" int32_t Ord_44(Display_struct* display, uint32_t id, const RGB_struct* colour) {
  return HKDisplay_SetElementColor(display, id, colour);
}
// Hands out a copy of the element. For an id that has been deleted the status is kBadRegion and
// the pointer becomes null.
extern "C" int32_t Ord_34(Display_struct* display, uint32_t id, ROIContour_struct** contour) {
  return HKDisplay_CreateContourFromElement(display, id, contour);
}
extern "C" int32_t Ord_358(Display_struct* display, const ROI_struct* roi) {
  return HKDisplay_SetROIInfo(display, roi);
}
extern "C" int32_t Ord_302(Display_struct* display, uint32_t count) {
  return HKDisplay_SetMaxContourCount(display, count);
}
extern "C" int32_t Ord_360(Display_struct* display, uint32_t* count) {
  return HKDisplay_GetMaxContourCount(display, count);
}

// The cast needs PaletteEntry_struct to be laid out as three plain bytes. The 256 in the parameter
// is not enforced, since an array parameter is a pointer to its first row; the caller must provide
// room for 256 rows.
extern "C" int32_t Ord_64(uint32_t type, uint8_t entries[256][3]) {
  return GetPalette(type, reinterpret_cast<PaletteEntry_struct*>(entries));
}
