/*
 * Brings frames from the acquisition driver into images; a driver call that fails ends in a throw.
 * Snap, grab and buffer list share one path: the session's region is set or read, the pixel type
 * is derived from the session's attributes, the image is resized and cast to fit, and its pixel
 * address goes to the driver. A ring copy does the same for a part of the region, whereas
 * extraction looks up the image that belongs to the driver's buffer. Region and line pitch are
 * state of the session: a snap puts them back, while the setups leave what they set for the
 * acquisition that follows.
 */
#include "io/acquisition/acquisition.h"

#include <vector>

#include "platform/host/driver_attributes.h"
#include "platform/host/driver_module.h"
#include "platform/services/images/image_list.h"
#include "platform/services/regions/rectangles.h"

namespace {

using enum DriverAttribute;

struct Area {
  uint32_t top, left, height, width;
  bool operator==(const Area&) const = default;
};

// A bitDepth of 0 stands for no explicit depth, as with 8-bit, 32-bit and full 16-bit pixels.
struct FrameFormat {
  uint32_t type, bitDepth = 0;
};

// The argument types are deduced from the call, so callers spell out widths with casts and the u
// suffix.
void Drive(const char* function, auto... arguments) {
  ThrowIfError(CallDriver(function, arguments...));
}

uint32_t Attribute(uint32_t session, DriverAttribute attribute) {
  uint32_t value = 0;
  Drive("imgGetAttribute", session, uint32_t(attribute), &value);
  return value;
}

void SetLinePitch(uint32_t session, uint32_t pixels) {
  Drive("imgSetAttribute2", session, uint32_t(kLinePitch), pixels);
}

// -1 before the first, if the driver does not fail then. A fast camera passes 2^31 in weeks.
int64_t LastFrame(uint32_t session) {
  const uint32_t last = Attribute(session, kLastBuffer);
  return last == UINT32_MAX ? -1 : int64_t{last};
}

Area GetSessionROI(uint32_t session) {
  Area area{};
  Drive("imgSessionGetROI", session, &area.top, &area.left, &area.height, &area.width);
  return area;
}

// Saturating keeps large driver values positive: 3000000000 becomes 2147483647, not a negative
// bound.
RectBounds BoundsOfArea(const Area& area) {
  return BoundsOf(Rect_struct{Saturate<int32_t>(area.top), Saturate<int32_t>(area.left),
                              Saturate<int32_t>(area.height), Saturate<int32_t>(area.width)});
}

// The area is cut to the acquisition window, in which it must begin.
void ConfigureSessionROI(uint32_t session, const RectBounds& wanted) {
  const uint32_t width = Attribute(session, kWindowWidth),
                 height = Attribute(session, kWindowHeight);
  const RectBounds window = BoundsOfArea({0, 0, height, width});
  // This also keeps both corner coordinates from being negative before they are cast to unsigned
  // below.
  ThrowUnless(Contains(window, {wanted.left, wanted.top}), kBadRectangle);
  // In a window 640 wide, bounds from 600 to 800 give a width of 40. Bounds up to INT32_MAX thus
  // mean the rest of the window.
  const Area area{uint32_t(wanted.top), uint32_t(wanted.left),
                  uint32_t(std::min(wanted.bottom, window.bottom) - wanted.top),
                  uint32_t(std::min(wanted.right, window.right) - wanted.left)};
  if (GetSessionROI(session) == area) return;  // a camera may refuse every change
  Drive("imgSessionConfigureROI", session, area.top, area.left, area.height, area.width);
}

// With `testColour`, what a colour camera says of its pixels comes before their size.
FrameFormat GetSessionImageType(uint32_t session, bool testColour) {
  if (testColour && Attribute(session, kIsColour)) {
    const uint32_t representation = Attribute(session, kColourRepresentation);
    if (representation == kDriverRGB) return {OVRA_IMAGE_RGB32};
    if (representation == kDriverHSL) return {OVRA_IMAGE_HSL32};
    // A single colour plane arrives as 8-bit pixels; a representation beyond the last plane has no
    // image type here.
    ThrowUnless(representation <= kDriverLastPlane, kAcquisitionBadPixelFormat);
    return {OVRA_IMAGE_U8};
  }
  switch (Attribute(session, kBytesPerPixel)) {
    case 1:
      return {OVRA_IMAGE_U8};
    case 2: {
      const uint32_t bits = Attribute(session, kBitsPerPixel);
      // 12 significant bits give a depth of 12, while 16 fill the pixel and are given as 0.
      return {OVRA_IMAGE_I16, bits == 16 ? 0 : bits};
    }
    case 4:
      // Both colour types take 4 bytes, so the representation decides, and whatever is not HSL
      // counts as RGB.
      return {Attribute(session, kColourRepresentation) == kDriverHSL ? OVRA_IMAGE_HSL32
                                                                      : OVRA_IMAGE_RGB32};
    case 8:
      return {OVRA_IMAGE_RGBU64, Attribute(session, kBitsPerPixel)};
  }
  throw kAcquisitionBadPixelFormat;
}

// Returns where the driver is to write.
void* PrepareAcquisitionImage(GRImage_struct* image, const FrameFormat& format, const Area& area) {
  ThrowIfError(ResizeAndCastImage(image, Saturate<int32_t>(area.width),
                                  Saturate<int32_t>(area.height), format.type));
  ThrowIfError(SetBitDepth(image, format.bitDepth));
  // An empty area passes the resize but leaves nothing to write to. The address is taken last,
  // since resizing can move the pixels.
  ThrowUnless(HasPixels(image), kNoPixels);
  return BeginPixelWrite(image);
}

}  // namespace

void SnapImage(uint32_t session, GRImage_struct* image, const RectBounds& area) {
  const Area savedRegion = GetSessionROI(session);
  const uint32_t savedPitch = Attribute(session, kLinePitch);
  // Failures are held back as a status so that the session's settings are restored on either path.
  const Status status = StatusOf([&] {
    ConfigureSessionROI(session, area);
    // Read back after the change, so that the image gets the size the session really has, not the
    // one asked for.
    const Area region = GetSessionROI(session);
    void* pixels =
        PrepareAcquisitionImage(image, GetSessionImageType(session, /*testColour=*/true), region);
    // The driver must step by the image's own line length, which can exceed the region's width, or
    // rows would land in the wrong place. It is known only after the resize.
    SetLinePitch(session, image->pixelsPerLine);
    Drive("imgSnap", session, &pixels);
  });
  (void)StatusOf([&] { ConfigureSessionROI(session, BoundsOfArea(savedRegion)); });
  (void)StatusOf([&] { SetLinePitch(session, savedPitch); });
  // The outcome of the snap is what counts; failures while restoring were dropped above and cannot
  // hide it.
  ThrowIfError(status);
}

void EasyAcquireImage(const char* interfaceName, GRImage_struct* image) {
  uint32_t interface = 0, session = 0;
  Drive("imgInterfaceOpen", interfaceName, &interface);
  // From here on the interface is open, so a failure must reach the close below before it is
  // thrown. These bounds are cut to the whole window.
  const Status status = StatusOf([&] {
    Drive("imgSessionOpen", interface, &session);
    SnapImage(session, image, {0, 0, INT32_MAX, INT32_MAX});
  });
  (void)CallDriver("imgClose", interface, /*freeResources=*/1u);
  ThrowIfError(status);
}

void SetupGrabArea(uint32_t session, const RectBounds& area) {
  ConfigureSessionROI(session, area);
  Drive("imgGrabSetup", session, /*start=*/1u);
}

// Needs a session prepared by SetupGrabArea. With `immediate` the driver is told not to wait for a
// frame. The line length goes along as an argument, so the session's pitch stays untouched.
void GrabImage(uint32_t session, GRImage_struct* image, bool immediate) {
  const Area region = GetSessionROI(session);
  void* pixels =
      PrepareAcquisitionImage(image, GetSessionImageType(session, /*testColour=*/false), region);
  Drive("imgGrabArea", session, &pixels, uint32_t(!immediate), /*top=*/0u, /*left=*/0u,
        region.height, region.width, uint32_t(image->pixelsPerLine));
}

// `images` must not be empty, as the first one supplies the border and the pitch.
void SetupAcquisitionBuffers(uint32_t session, std::span<GRImage_struct* const> images,
                             uint32_t skipCount, const RectBounds& area, BufferList kind) {
  for (const GRImage_struct* image : images) {
    ThrowUnless(image, kNullPointer);
    // One pitch serves the whole list, so the borders must agree. The loop ends before the session
    // or an image is changed.
    ThrowUnless(image->border == images[0]->border, kSizesDiffer);
  }
  ConfigureSessionROI(session, area);
  const Area region = GetSessionROI(session);
  const FrameFormat format = GetSessionImageType(session, /*testColour=*/true);
  std::vector<void*> buffers;
  for (GRImage_struct* image : images)
    buffers.push_back(PrepareAcquisitionImage(image, format, region));
  SetLinePitch(session, images[0]->pixelsPerLine);
  const auto count = uint32_t(images.size());
  if (kind == BufferList::kRing)
    return Drive("imgRingSetup", session, count, buffers.data(), skipCount, /*start=*/0u);
  // A ring takes one skip count, a sequence one for each buffer: 2 with three images becomes 2, 2,
  // 2.
  std::vector<uint32_t> skipCounts(count, skipCount);
  Drive("imgSequenceSetup", session, count, buffers.data(), skipCounts.data(), /*flags=*/0u, 0u);
}

int32_t CopyRingBuffer(uint32_t session, GRImage_struct* image, int32_t wanted,
                       const RectBounds& area) {
  const Area region = GetSessionROI(session);
  const RectBounds whole = BoundsOfArea({0, 0, region.height, region.width});
  // The area is relative to the session's region and is cut to it; without overlap no width is
  // left.
  const Rect_struct rect = RectOf(Intersection(area, whole));
  ThrowUnless(rect.width > 0, kBadRectangle);
  const Area part{uint32_t(rect.top), uint32_t(rect.left), uint32_t(rect.height),
                  uint32_t(rect.width)};

  int64_t last = LastFrame(session);
  const uint32_t waitValue = last < wanted ? Attribute(session, kWaitValue) : 0;
  // A signal may belong to a frame before the wanted one, so the number is read again after each
  // wait.
  for (; last < wanted; last = LastFrame(session))
    Drive("imgSessionWaitSignal", session, kBufferCompleteSignal, /*always=*/0u, waitValue);
  const uint32_t ringSize = Attribute(session, kRingSize);
  ThrowUnless(ringSize > 0, kNoSuchFrame);
  // The ring keeps the last ringSize frames. With 4 buffers and last 10, frames 7 to 10 remain:
  // wanted 7 is copied from slot 7 % 4 = 3, but 6 is overwritten and 10 is taken instead.
  const int64_t number = last - ringSize >= wanted ? last : wanted;
  ThrowUnless(number >= 0, kNoSuchFrame);
  void* pixels =
      PrepareAcquisitionImage(image, GetSessionImageType(session, /*testColour=*/false), part);
  Drive("imgSessionCopyArea", session, uint32_t(number % ringSize), part.top, part.left,
        part.height, part.width, pixels, uint32_t(image->pixelsPerLine), /*wait=*/0u);
  return int32_t(number);
}

// No pixels are copied: the driver names the buffer's address, and the image is found by it. The
// number returned is the driver's, which need not be `wanted`.
int32_t ExtractRingBuffer(uint32_t session, int32_t wanted, GRImage_struct** image) {
  uint32_t number = 0;
  void* pixels = nullptr;
  Drive("imgSessionExamineBuffer", session, uint32_t(wanted), &number, &pixels);
  ThrowIfError(GetImageByBuffer(pixels, image));
  return int32_t(number);
}
