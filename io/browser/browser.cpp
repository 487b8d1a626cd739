/*
 * Keeps a grid of thumbnails in the pixels of an RGB32 image, and the state of its cells in a grid
 * object attached to that image. SetUp lays out the cells and attaches the object; a later call
 * constructs a Browser, which puts a copy of the grid in place so that a failing call can go back.
 * Changes then go to the slots and the pixels together. Ring gives the geometry for pictures,
 * frames and moved cells alike, and after the setup only SetRows changes the number of rows.
 */
#include "io/browser/browser.h"

#include "io/browser/thumbnail.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"

namespace {

enum FrameStyle { kRidge, kRaised, kLined, kFlat, kDoubleRaised, kLinedRidge };
// The order is that of the colour pairs in DrawFrame, which are indexed with it.
enum class RingLook { kFill, kLine, kUp, kDown };

// Ring 0 is the outermost.
RingLook LookOf(int ring, int width, int style, bool focused) {
  using enum RingLook;
  const bool first = ring == 0, last = ring == width - 1;
  const bool isBevelled = style == kRidge || style == kRaised || style == kDoubleRaised;
  // A bevel of one or two rings has no plain ring to show the focus colour, so a focused cell gets
  // a line instead.
  switch (isBevelled && focused && width < 3 ? kLined : style) {
    case kRidge:
      if (first) return kUp;
      return last ? kDown : kFill;
    case kRaised:
      return kUp;
    case kLined:
      return first ? kLine : kFill;
    case kDoubleRaised:
      // With five rings, 0, 1 and 4 are raised and 2 and 3 are plain.
      return ring <= 1 || last ? kUp : kFill;
    case kLinedRidge:
      // Five rings are line, up, plain, down, line.
      if (first || last) return kLine;
      if (ring == 1) return kUp;
      return ring == width - 2 ? kDown : kFill;
    default:
      return kFill;
  }
}

// Halves the three channels at once; the mask drops the bit that each channel shifts into its
// neighbour.
constexpr uint32_t Darker(uint32_t colour) { return colour >> 1 & 0x7F7F7F; }
// Goes half the way to white: 0x80 gains half of 0x7F and becomes 0xBF. A channel cannot pass
// 0xFF, so nothing carries into the next.
constexpr uint32_t Lighter(uint32_t colour) { return (colour & 0xFFFFFF) + Darker(~colour); }

BrowserGrid LayoutOf(const BrowserOptions& options, float aspectRatio) {
  const int columns = std::max(options.columns, 1);
  ThrowUnless(options.width >= columns && options.height > 0 && options.frameWidth >= 0,
              kSizesDiffer);
  // Limits the frame so that its two sides never exceed the cell: with a width of 320 and 4
  // columns, 50 becomes 319 / 2 / 4 = 39.
  const int frame = std::min(options.frameWidth, (options.width - 1) / 2 / columns);
  const int pictureWidth = options.width / columns - 2 * frame;
  // A ratio that is zero, negative or not a number counts as 4:3. A picture 76 wide with ratio 2
  // is 38 high, and with a frame of 2 its cell is 80 x 42.
  const int pictureHeight =
      Saturate<int32_t>(float(pictureWidth) / (aspectRatio > 0 ? aspectRatio : 4.f / 3));
  const int64_t cellHeight = int64_t{pictureHeight} + 2 * frame;
  // SetUp divides by the cell height, so zero has to stop here.
  ThrowUnless(cellHeight > 0 && cellHeight < INT32_MAX, kSizesDiffer);
  return {.columns = columns,
          .cellWidth = pictureWidth + 2 * frame,
          .cellHeight = int(cellHeight),
          .frameWidth = frame,
          .frameStyle = options.frameStyle,
          .width = options.width,
          .height = options.height,
          .backgroundColour = options.backgroundColor};
}

// A copy of the image's grid that takes its place. If the call runs out of memory, the image gets
// the old grid and the old picture back.
ComPtr<BrowserExtraInfo> NewGridOf(GRImage_struct* image) {
  // This reference keeps the old payload alive while Attach puts its copy in place.
  const ComPtr<BrowserExtraInfo> old = BrowserExtraInfo::Of(image);
  ThrowUnless(bool(old), kNotABrowser);
  KeepOriginal(image);
  BrowserExtraInfo::Attach(image, old->payload);
  return BrowserExtraInfo::Of(image);
}

}  // namespace

Browser Browser::SetUp(GRImage_struct* image, const BrowserOptions& options, float aspectRatio) {
  ThrowUnless(image->type == OVRA_IMAGE_RGB32, kTypeNotSupported);
  BrowserGrid grid = LayoutOf(options, aspectRatio);
  // Only whole rows count: a height of 100 holds two rows of 42, and the 16 lines below stay
  // background.
  const int64_t count = int64_t{grid.columns} * (grid.height / grid.cellHeight);
  ThrowUnless(count <= INT32_MAX, kOutOfMemory);
  KeepOriginal(image);
  ThrowIfError(ResizeImage(image, grid.width, grid.height));
  ThrowIfError(FillImage(image, &grid.backgroundColour));
  grid.slots.resize(count);
  // Has to come before the constructor, which throws for an image without a grid.
  BrowserExtraInfo::Attach(image, std::move(grid));
  Browser browser(image);
  for (int index = 0; index < count; ++index) browser.DrawFrame(index);
  return browser;
}

Browser::Browser(GRImage_struct* image)
    : image_(image), object_(NewGridOf(image)), grid_(object_->payload) {
  ThrowUnless(image->type == OVRA_IMAGE_RGB32, kTypeNotSupported);
  // Catches an image that was resized after its grid was laid out.
  ThrowUnless(image->width == grid_.width && image->height == grid_.height, kSizesDiffer);
}

// Gives count() when no slot is empty, which makes PlaceThumbnail add a row.
int Browser::FirstGap() const {
  return int(std::ranges::find(grid_.slots, true, &BrowserSlot::empty) - grid_.slots.begin());
}

int Browser::AfterLastThumbnail() const {
  int end = count();
  while (end > 0 && grid_.slots[end - 1].empty) --end;
  return end;
}

// Depth 0 is the whole cell and depth frameWidth the picture; right and bottom are exclusive. With
// 4 columns and cells of 80 x 42, cell 5 at depth 2 is {82, 44, 158, 82}.
RectBounds Browser::Ring(int index, int depth) const {
  const int left = index % columns() * grid_.cellWidth, top = index / columns() * grid_.cellHeight;
  return {left + depth, top + depth, left + grid_.cellWidth - depth,
          top + grid_.cellHeight - depth};
}

void Browser::Fill(const RectBounds& bounds, uint32_t colour) {
  ThrowIfError(FillImageRect(image_, bounds, &colour));
}

void Browser::DrawFrame(int index) {
  const bool focused = IsFocused(index);
  const uint32_t base = focused ? grid_.focusColour : grid_.backgroundColour,
                 line = focused ? base : 0;
  const std::pair<uint32_t, uint32_t> colours[] = {
      {base, base}, {line, line}, {Lighter(base), Darker(base)}, {Darker(base), Lighter(base)}};
  for (int ring = 0; ring < grid_.frameWidth; ++ring) {
    const auto [topAndLeft, bottomAndRight] =
        colours[int(LookOf(ring, grid_.frameWidth, grid_.frameStyle, focused))];
    const auto [left, top, right, bottom] = Ring(index, ring);
    // Each ring is four strips one pixel wide. The bottom and right ones come last and so own the
    // corners they share with the others.
    Fill({left, top, right, top + 1}, topAndLeft);
    Fill({left, top, left + 1, bottom}, topAndLeft);
    Fill({left, bottom - 1, right, bottom}, bottomAndRight);
    Fill({right - 1, top, right, bottom}, bottomAndRight);
  }
}

// A failure changes nothing.
void Browser::SetRows(int64_t newRows) {
  const int oldCount = count(),
            keptHeight = int(std::min<int64_t>(rows(), newRows)) * grid_.cellHeight;
  // Adds or removes whole rows, so leftover lines below the last row stay: 100 becomes 142 with
  // one more row of 42.
  const int64_t height = grid_.height + (newRows - rows()) * grid_.cellHeight;
  ThrowUnless(height <= INT32_MAX && newRows * columns() <= INT32_MAX, kOutOfMemory);
  // Memory for the slots is taken before the image changes, so the resize of the slots further
  // down cannot fail.
  grid_.slots.reserve(newRows * columns());
  ThrowIfError(ResizeImagePreserveData(image_, grid_.width, int(height)));
  grid_.height = int(height);
  grid_.slots.resize(newRows * columns());
  Fill({0, keptHeight, grid_.width, grid_.height}, grid_.backgroundColour);
  for (int index = oldCount; index < count(); ++index) DrawFrame(index);
}

void Browser::PlaceThumbnail(int index, const GRImage_struct* thumbnail,
                             const FullPalette& palette) {
  ThrowUnless(thumbnail->type != OVRA_IMAGE_COMPLEX, kTypeNotSupported);
  std::optional<AutoGRImage> spare;
  thumbnail = ApartFrom(image_, thumbnail, spare);
  // Grows far enough for the index: with 4 columns, index 9 needs 9 / 4 + 1 = 3 rows. Cells
  // skipped on the way stay empty.
  if (index >= count()) SetRows(int64_t{index} / columns() + 1);
  grid_.slots[index].empty = false;
  Fill(PictureOf(index), grid_.backgroundColour);
  DrawThumbnail(thumbnail, palette,
                PartOf(WritablePixelsOf<PixelBits<uint32_t>>(image_), PictureOf(index)));
}

void Browser::Compact() {
  int kept = 0;
  for (int index = 0; index < count(); ++index) {
    if (grid_.slots[index].empty) continue;
    const RectBounds target = Ring(kept, 0);
    // kept never passes index, so a cell is copied only over one that was empty or has already
    // moved. The frame is copied along, and with it the look of the focus.
    if (index != kept)
      ThrowIfError(CopyImageRect(image_, Ring(index, 0), image_, {target.left, target.top}));
    grid_.slots[kept++] = grid_.slots[index];
  }
  for (int index = kept; index < count(); ++index) {
    grid_.slots[index] = {};
    Fill(PictureOf(index), grid_.backgroundColour);
    DrawFrame(index);
  }
  // An empty browser keeps one row.
  SetRows(std::max(DivideRoundingUp(kept, columns()), 1));
}

bool Browser::RemoveThumbnail(int index, bool compact) {
  // The exchange marks the slot empty and tells whether it already was; the range checks before it
  // keep it from touching a slot that does not exist.
  if (index < 0 || index >= count() || std::exchange(grid_.slots[index].empty, true)) return false;
  if (compact) {
    Compact();
  } else {
    Fill(PictureOf(index), grid_.backgroundColour);
  }
  return true;
}

// The index has to be below count(). An empty cell cannot get or lose the focus.
void Browser::SetFocus(int index, bool focused) {
  if (grid_.slots[index].empty) return;
  grid_.slots[index].focused = focused;
  DrawFrame(index);
}
