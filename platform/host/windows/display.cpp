/*
 * Keeps the state of display controls in memory and lets callers set and read it through the
 * HKDisplay functions. They meet in With, which takes the one mutex over all displays, checks that
 * the pointer is still registered and reports what is thrown as a status. Attaching an image takes
 * two steps: the copy is made under the image's own lock, and the mutex is taken only afterwards,
 * to swap the pointers. The memory of a replaced copy goes to a small pool that later copies draw
 * on, and disposing of a display empties the pool.
 */
#include "platform/host/windows/display.h"

#include <algorithm>
#include <mutex>
#include <span>

#include "platform/services/attachments/overlays.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/locks.h"
#include "platform/services/runtime/memory.h"

namespace zrlumwnd {
namespace {

using Display = Display_struct;

// Over all displays. Never held while an image lock is waited for.
constinit std::mutex mutex;

// The registration is gone by now, so only a call that is already under way can reach the display.
Status DisposeDisplay(void* display, void* /*context*/) {
  // Waits for a call that is already inside With to finish. One that gets the mutex later finds no
  // registration and fails before it touches the display.
  const std::lock_guard lock(mutex);
  delete static_cast<Display*>(display);
  // Has to follow the delete, which may itself put the display's image into the pool.
  ReleaseSpareImages();
  return kSuccess;
}

// Runs `body` under the mutex if the display is alive.
template <class Body>
Status With(Display* display, Body body) {
  return StatusOf([&] {
    const std::lock_guard lock(mutex);
    // Checked under the mutex, since otherwise the display could be deleted between the check and
    // the body. Comparing with DisposeDisplay also turns away an object that is registered with
    // another dispose function.
    ThrowUnless(FindDisposeProc(display) == DisposeDisplay, kNullPointer);
    body();
  });
}

template <class T>
Status SetFrom(Display* display, T Display::*field, const T* value) {
  // The value is read under the mutex, and a null one is refused before the display is looked up.
  return value ? With(display, [&] { display->*field = *value; }) : kNullPointer;
}
// T is deduced from the field and from the value, and both must agree. That is why the switches
// below pass `on != 0`, a bool, for their bool fields.
template <class T>
Status Set(Display* display, T Display::*field, T value) {
  return SetFrom(display, field, &value);
}
template <class T>
Status Get(Display* display, T Display::*field, T* value) {
  return value ? With(display, [&] { *value = display->*field; }) : kNullPointer;
}

// Fresh memory would cost a live display several times the copy itself.
struct SpareImages {
  static constexpr size_t kCount = 2;
  std::mutex mutex;
  std::array<GRImage_struct*, kCount> images{};  // oldest first
};

// A spare still has the pixels, bit depth and overlay of its former use, so the caller must
// overwrite all three. Taking it out of the pool keeps two copies from sharing one buffer.
GRImage_struct* TakeSpare(const GRImage_struct* like) {
  SpareImages& spares = Immortal<SpareImages>();
  const std::lock_guard lock(spares.mutex);
  for (GRImage_struct*& spare : spares.images) {
    if (spare && spare->type == like->type && SameSize(spare, like))
      return std::exchange(spare, nullptr);
  }
  // With no match the image starts at 0 by 0 and gets its size from the copying that follows.
  GRImage_struct* fresh;
  ThrowIfError(NewUnlockableImage(&fresh, like->type, /*width=*/0, /*height=*/0, /*border=*/0));
  return fresh;
}

// The deleter of every copy that CopyForDisplay makes, so it runs when the last holder lets go, on
// whatever thread that is.
void KeepAsSpare(GRImage_struct* image) {
  SpareImages& spares = Immortal<SpareImages>();
  const std::lock_guard lock(spares.mutex);
  // Puts the image in the last place and shifts the others towards the front. With {A, B} held and
  // C coming in, the pool becomes {B, C} and A is left over to be disposed of. A free place ends
  // the loop early, with nothing left over.
  for (size_t i = SpareImages::kCount; i-- > 0 && image;) std::swap(image, spares.images[i]);
  (void)DisposeImage(image);
}

// Call it from inside With: the iterator is good only while the mutex is held, and the throw for
// an unknown id becomes the status kBadRegion.
auto FindElement(Display* display, uint32_t id) {
  const auto found = display->elements.find(id);
  ThrowUnless(found != display->elements.end(), kBadRegion);
  return found;
}

}  // namespace

// Do not call it with the display mutex held, because it waits for the image's lock.
Display::Image CopyForDisplay(const GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  std::shared_ptr<GRImage_struct> copy;
  // One read lock spans all the steps, so that pixels, bit depth and overlay belong to the same
  // moment.
  ThrowIfError(WithImagesLocked({{image, Access::kRead}}, [&] {
    // The shared pointer takes over at once, so a later step that throws still sends the image
    // back to the pool.
    copy.reset(TakeSpare(image), KeepAsSpare);
    ThrowIfError(CopyImagePixels(image, copy.get()));
    ThrowIfError(SetBitDepth(copy.get(), BitDepthOf(image)));
    return CopyAllImageOverlays(image, copy.get());
  }));
  return copy;
}

void ReleaseSpareImages() {
  SpareImages& spares = Immortal<SpareImages>();
  const std::lock_guard lock(spares.mutex);
  // Leaves null in each place, so the pool can be used again afterwards.
  for (GRImage_struct*& spare : spares.images) (void)DisposeImage(std::exchange(spare, nullptr));
}

Display::Element CopyOf(const ROIContour_struct* contour) {
  ThrowUnless(contour, kNullPointer);
  Display::Element copy(CopyROIContour(contour));
  ThrowUnless(copy != nullptr, kOutOfMemory);
  return copy;
}

// Takes no lock itself. The contours are copied in ascending order of their ids.
AutoROI RegionOf(const Display& display) {
  AutoROI roi;
  for (const auto& [id, contour] : display.elements) ThrowIfError(CopyContour(roi, contour.get()));
  return roi;
}

// Builds the new elements aside, so a contour that cannot be copied leaves the display as it was.
// Ids start afresh: three contours get 1, 2 and 3, and the next element created gets 4. Ids handed
// out before may then name other contours.
void SetRegion(Display& display, const ROI_struct* roi) {
  std::map<uint32_t, Display::Element> elements;
  uint32_t id = 0;
  for (const ROIContour_struct& contour : ContoursOf(roi)) elements[++id] = CopyOf(&contour);
  display.elements.swap(elements);
  display.lastElementId = id;
}

Status HKDisplay_CreateChildWindow(uint64_t parent, Display** display) {
  return StatusOf([&] {
    ThrowUnless(display, kNullPointer);
    *display = nullptr;
    auto fresh = std::make_unique<Display>();
    fresh->parent = parent;
    // The unique pointer owns the display until it is registered, so a failure here frees it and
    // the caller is left with null. No mutex is needed, as nobody else has the pointer yet.
    ThrowIfError(RegisterDisposeProc(fresh.get(), nullptr, DisposeDisplay));
    *display = fresh.release();
  });
}
Status HKDisplay_Reparent(Display* display, uint64_t parent) {
  return Set(display, &Display::parent, parent);
}

// The view.

Status HKDisplay_AttachImage(Display* display, const GRImage_struct* image) {
  return StatusOf([&] {
    // Copied before With, because the image's lock must not be waited for under the mutex.
    Display::Image copy = image ? CopyForDisplay(image) : nullptr;
    return With(display, [&] {
      // Must come before the swap, after which `copy` is the old image. An image of 640 by 480
      // puts the centre at (320, 240); detaching with null keeps the old centre.
      if (copy) display->centre = {copy->width / 2, copy->height / 2};
      // The old image goes away with `copy` once With has released the mutex, so returning it to
      // the pool does not hold up other displays.
      display->image.swap(copy);
    });
  });
}
Status HKDisplay_SetImageOrigin(Display* display, Point_struct origin) {
  return Set(display, &Display::origin, origin);
}
Status HKDisplay_SetCenterPos(Display* display, const Point_struct* centre) {
  return SetFrom(display, &Display::centre, centre);
}
Status HKDisplay_GetCenterPos(Display* display, Point_struct* centre) {
  return Get(display, &Display::centre, centre);
}
Status HKDisplay_Zoom2(Display* display, float xFactor, float yFactor, Point_struct centre) {
  return With(display, [&] {
    display->xZoom = xFactor;
    display->yZoom = yFactor;
    display->centre = centre;
    // Explicit factors take the place of fitting. Switching zoomToFit on later leaves the factors
    // stored.
    display->zoomToFit = false;
  });
}
Status HKDisplay_SetPalette(Display* display, uint32_t type, const Array1D* entries) {
  return With(display, [&] {
    // The palette is built in full before it is assigned, so a failure keeps the old one. The
    // entries are looked at only for kCallersPalette.
    display->palette = type == kCallersPalette
                           ? CallersPalette(ElementsOf<PaletteEntry_struct>(entries))
                           : PredefinedPalette(type);
  });
}
Status HKDisplay_SetDisplayMapping(Display* display, const DisplayMapping* mapping) {
  return SetFrom(display, &Display::mapping, mapping);
}
Status HKDisplay_CheckDisplayMapping(Display* display, DisplayMapping* mapping) {
  return Get(display, &Display::mapping, mapping);
}
Status HKDisplay_SetWindBackgroundOptions(Display* display, uint32_t fillStyle, uint32_t hatchStyle,
                                          const RGB_struct* fill, const RGB_struct* background) {
  return With(display, [&] {
    // Both colours are checked before the first field is written, so that a refused call changes
    // nothing.
    ThrowUnless(fill && background, kNullPointer);
    display->fillStyle = fillStyle;
    display->hatchStyle = hatchStyle;
    display->fillColour = *fill;
    display->backgroundColour = *background;
  });
}

// Switches.

Status HKDisplay_ShowCoordinates(Display* display, uint32_t on) {
  return Set(display, &Display::showCoordinates, on != 0);
}
Status HKDisplay_ShowColor(Display* display, uint32_t on) {
  return Set(display, &Display::showColour, on != 0);
}
Status HKDisplay_ShowIndicators(Display* display, uint32_t on) {
  return Set(display, &Display::showIndicators, on != 0);
}
Status HKDisplay_ShowScrollBars(Display* display, uint32_t on) {
  return Set(display, &Display::showScrollBars, on != 0);
}
Status HKDisplay_ShowToolbar(Display* display, uint32_t on) {
  return Set(display, &Display::showToolbar, on != 0);
}
Status HKDisplay_SetAutoDelete(Display* display, uint32_t on) {
  return Set(display, &Display::autoDelete, on != 0);
}
Status HKDisplay_ContextSensitiveTools(Display* display, uint32_t on) {
  return Set(display, &Display::contextSensitive, on != 0);
}
Status HKDisplay_SetWindNonTearing(Display* display, uint32_t on) {
  return Set(display, &Display::nonTearing, on != 0);
}
Status HKDisplay_ZoomToFit(Display* display, uint32_t on) {
  return Set(display, &Display::zoomToFit, on != 0);
}

// Tools.

Status HKDisplay_SetTool(Display* display, uint32_t tool) {
  return Set(display, &Display::tool, tool);
}
Status HKDisplay_GetTool(Display* display, uint32_t* tool) {
  return Get(display, &Display::tool, tool);
}
Status HKDisplay_SetVisibleTools(Display* display, const Array1D* tools) {
  return With(display, [&] {
    const auto given = ElementsOf<uint32_t>(tools);
    // A copy, so the display does not depend on the caller's array afterwards.
    display->visibleTools.assign(given.begin(), given.end());
  });
}
Status HKDisplay_GetToolsDlgMinSize(Display* display, DisplaySize* size) {
  return HKDisplay_GetToolsDlgMinSizeWithWidth(display, /*width=*/0, size);
}
Status HKDisplay_GetToolsDlgMinSizeWithWidth(Display* display, int32_t width, DisplaySize* size) {
  return With(display, [&] {
    ThrowUnless(size, kNullPointer);
    *size = {std::max(width, 0), 0};  // a panel that is not drawn needs no room
  });
}
Status HKDisplay_SetToolsDlgHeightAndOffset(Display* display, int32_t height, int32_t offset) {
  return With(display, [&] {
    display->toolsHeight = height;
    display->toolsOffset = offset;
  });
}
Status HKDisplay_SetToolsDlgBkColor(Display* display, const RGB_struct* colour) {
  return SetFrom(display, &Display::toolsColour, colour);
}
Status HKDisplay_SetToolsDlgTextColor(Display* display, const RGB_struct* colour) {
  return SetFrom(display, &Display::toolsTextColour, colour);
}

// Elements.

Status HKDisplay_CreateElement(Display* display, const ROIContour_struct* contour, uint32_t* id) {
  return With(display, [&] {
    ThrowUnless(id, kNullPointer);
    // The counter goes up only after the insertion, so a failed copy uses up no id. Deleting does
    // not lower it: after 3 is created and deleted, the next is 4.
    display->elements.emplace(display->lastElementId + 1, CopyOf(contour));
    *id = ++display->lastElementId;
  });
}
Status HKDisplay_ReplaceElement(Display* display, uint32_t id, const ROIContour_struct* contour) {
  // The element keeps its id, and its old contour if the new one cannot be copied.
  return With(display, [&] { FindElement(display, id)->second = CopyOf(contour); });
}
Status HKDisplay_DeleteElement(Display* display, uint32_t id) {
  return With(display, [&] { display->elements.erase(FindElement(display, id)); });
}
Status HKDisplay_SetElementColor(Display* display, uint32_t id, const RGB_struct* colour) {
  return With(display, [&] {
    ThrowUnless(colour, kNullPointer);
    FindElement(display, id)->second->colour = *colour;
  });
}
Status HKDisplay_CreateContourFromElement(Display* display, uint32_t id,
                                          ROIContour_struct** contour) {
  // Tested ahead of With, so that the caller's pointer can be cleared even when the display turns
  // out to be dead.
  if (!contour) return kNullPointer;
  *contour = nullptr;
  // Releasing the handle passes the copy to the caller, who must destroy it; the element itself
  // stays in the display.
  return With(display,
              [&] { *contour = CopyOf(FindElement(display, id)->second.get()).release(); });
}
Status HKDisplay_SetROIInfo(Display* display, const ROI_struct* roi) {
  return With(display, [&] { SetRegion(*display, roi); });
}
Status HKDisplay_SetMaxContourCount(Display* display, uint32_t count) {
  return Set(display, &Display::maxContourCount, count);
}
Status HKDisplay_GetMaxContourCount(Display* display, uint32_t* count) {
  return Get(display, &Display::maxContourCount, count);
}

}  // namespace zrlumwnd
