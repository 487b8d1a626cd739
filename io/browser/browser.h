// A grid of thumbnails in an image; gw/browser.h has the rules. Failures are thrown.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "gw/browser.h"
#include "platform/services/images/palettes.h"

struct BrowserSlot {
  bool focused = false, empty = true;
};

struct BrowserGrid {
  std::vector<BrowserSlot> slots{};  // row by row
  int32_t columns = 0, cellWidth = 0, cellHeight = 0, frameWidth = 0, frameStyle = 0;
  int32_t width = 0, height = 0;  // of the image
  uint32_t backgroundColour = 0, focusColour = 0;
};

inline constexpr ExtraInfoClass kBrowserClass{
    .id = MakeGuid("1FBC7068-CE50-4F74-769C-8C5108278C51"),
    .version = 0,
    .tooNew = kDataTooNew,
    .learntFromPixels = false,
    .stored = false,
    .answersKinds = false};
using BrowserExtraInfo = PXExtraInfo<kBrowserClass, BrowserGrid>;

// For the length of a call that holds the image for writing.
class Browser {
 public:
  static Browser SetUp(GRImage_struct* image, const BrowserOptions& options, float aspectRatio);
  explicit Browser(GRImage_struct* image);

  int columns() const { return grid_.columns; }
  int rows() const { return count() / columns(); }
  int count() const { return int(grid_.slots.size()); }
  bool IsFocused(int index) const { return grid_.slots[index].focused; }
  RectBounds PictureOf(int index) const { return Ring(index, grid_.frameWidth); }
  Point_struct CellAt(Point_struct point) const {
    return {point.x / grid_.cellWidth, point.y / grid_.cellHeight};
  }
  int FirstGap() const;
  int AfterLastThumbnail() const;

  // The index is not negative.
  void PlaceThumbnail(int index, const GRImage_struct* thumbnail, const FullPalette& palette);
  // False, and no change, when there is none.
  bool RemoveThumbnail(int index, bool compact);
  void SetFocus(int index, bool focused);
  void SetFocusColour(uint32_t colour) { grid_.focusColour = colour; }

 private:
  RectBounds Ring(int index, int depth) const;
  void Fill(const RectBounds& bounds, uint32_t colour);
  void DrawFrame(int index);
  void SetRows(int64_t rows);
  void Compact();

  GRImage_struct* image_;
  ComPtr<BrowserExtraInfo> object_;
  BrowserGrid& grid_;
};
