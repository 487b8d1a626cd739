/*
 * Exports the browser functions to a host that passes arrays by handle. Each call checks its
 * arguments through GWCall, constructs a Browser for the image and does its work on that.
 * CellArrays translates between a cell's index and the host's two arrays: Resolve reads them to
 * find a cell, and Describe writes the cell that was used back into the same arrays. So within a
 * call, Resolve or Require has to come before Describe.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "io/browser/browser.h"
#include "platform/kernels/numbers.h"

namespace {

constexpr int32_t kNoCell = -1;

// The two arrays by which a cell is named and described.
struct CellArrays {
  // The first source that names a cell wins: the index, then the location, then the rectangle. The
  // result can be negative or past the last cell.
  int Resolve(const Browser& browser, int32_t index) const {
    if (index != kNoCell) return index;
    for (const GWHandle array : {location, rectangle}) {
      const auto values = HostElements<const int32_t>(array);
      // An array that is too short or has a -1 in its first two values counts as not given.
      if (values.size() < 2 || values[0] == kNoCell || values[1] == kNoCell) continue;
      // A rectangle stands for the cell under its left top corner: with cells of 80 x 42 and 4
      // columns, (85, 50) is column 1, row 1, so index 5.
      const Point_struct given{values[0], values[1]},
          cell = array == location ? given : browser.CellAt(given);
      // Multiplied in 64 bits and then limited, as the row comes from the caller and can be of any
      // size.
      return Saturate<int32_t>(int64_t{cell.y} * browser.columns() + cell.x);
    }
    return kNoCell;
  }

  // Checks only the lower end. An index past the last cell is left to the caller: replacing grows
  // the browser, focusing does nothing.
  int Require(const Browser& browser, int32_t index) const {
    const int resolved = Resolve(browser, index);
    ThrowUnless(resolved >= 0, kBrowserNoCell);
    return resolved;
  }

  void Describe(const Browser& browser, int index) const {
    if (index == kNoCell) return Write({kNoCell, kNoCell}, {kNoCell, kNoCell, kNoCell, kNoCell});
    const auto [left, top, right, bottom] = browser.PictureOf(index);
    // The host's rectangles include their last pixel, while PictureOf excludes it.
    Write({index % browser.columns(), index / browser.columns()},
          {left, top, right - 1, bottom - 1});
  }

  void Write(std::array<int32_t, 2> cell, std::array<int32_t, 4> picture) const {
    CZRGWArray<int32_t>(location)->Assign(cell);
    CZRGWArray<int32_t>(rectangle)->Assign(picture);
  }

  GWHandle location, rectangle;
};

FullPalette ThumbnailPalette(GWHandle palette) {
  // An empty palette is filled with greys, and the caller's array keeps them.
  if (HostCount(palette) == 0) CZRGWArray<PaletteEntry_struct>(palette)->Assign(GreyPalette());
  return CallersPalette(HostElements<const PaletteEntry_struct>(palette));
}

}  // namespace

extern "C" void GW_BrowserSetup(GW_GRImage_struct* browser, const BrowserOptions* options,
                                float aspectRatio, int32_t* columns, int32_t* rows,
                                GW_Error_struct* error) {
  GWCall(256, error, {Write(browser), NotNull(options)}, [&](auto* image) {
    const Browser grid = Browser::SetUp(image, *options, aspectRatio);
    SetIfGiven(columns, grid.columns());
    SetIfGiven(rows, grid.rows());
  });
}

extern "C" void GW_BrowserInsert(const GW_GRImage_struct* thumbnail, GW_GRImage_struct* browser,
                                 uint32_t atEnd, GWHandle palette, int32_t* index,
                                 GWHandle location, GWHandle rectangle, GW_Error_struct* error) {
  GWCall(257, error, {Read(thumbnail), Write(browser)}, [&](auto* source, auto* image) {
    Browser grid(image);
    // Both give count() in a full browser, and PlaceThumbnail then adds a row.
    const int cell = atEnd ? grid.AfterLastThumbnail() : grid.FirstGap();
    grid.PlaceThumbnail(cell, source, ThumbnailPalette(palette));
    // The outputs are set after the placing, so if that throws they keep their values.
    SetIfGiven(index, cell);
    CellArrays{location, rectangle}.Describe(grid, cell);
  });
}

extern "C" void GW_BrowserReplace(const GW_GRImage_struct* thumbnail, GW_GRImage_struct* browser,
                                  GWHandle palette, int32_t* index, GWHandle location,
                                  GWHandle rectangle, GW_Error_struct* error) {
  GWCall(258, error, {Read(thumbnail), Write(browser), NotNull(index)},
         [&](auto* source, auto* image) {
           Browser grid(image);
           // An index past the end is accepted here: the browser grows until it has that cell.
           const CellArrays arrays{location, rectangle};
           *index = arrays.Require(grid, *index);
           grid.PlaceThumbnail(*index, source, ThumbnailPalette(palette));
           arrays.Describe(grid, *index);
         });
}

extern "C" void GW_BrowserDelete(GW_GRImage_struct* browser, uint32_t leaveGap, int32_t* index,
                                 GWHandle location, GWHandle rectangle, GW_Error_struct* error) {
  GWCall(259, error, {Write(browser), NotNull(index)}, [&](auto* image) {
    Browser grid(image);
    const CellArrays arrays{location, rectangle};
    // Resolve and not Require, since naming no cell is no error here: RemoveThumbnail refuses it,
    // and the index and both arrays come back as -1.
    const int cell = arrays.Resolve(grid, *index);
    *index = grid.RemoveThumbnail(cell, /*compact=*/!leaveGap) ? cell : kNoCell;
    arrays.Describe(grid, *index);
  });
}

extern "C" void GW_BrowserFocusSetup(GW_GRImage_struct* browser, uint32_t colour,
                                     GW_Error_struct* error) {
  // Redraws nothing; a cell that has the focus shows the new colour when its frame is next drawn.
  GWCall(260, error, {Write(browser)}, [&](auto* image) { Browser(image).SetFocusColour(colour); });
}

extern "C" void GW_BrowserFocus(GW_GRImage_struct* browser, uint32_t multiple, uint32_t* focused,
                                uint32_t set, int32_t* index, GWHandle location, GWHandle rectangle,
                                GW_Error_struct* error) {
  // Asking also needs the image for writing, because constructing a Browser puts a new grid in
  // place.
  GWCall(261, error, {Write(browser), NotNull(focused, index)}, [&](auto* image) {
    Browser grid(image);
    const CellArrays arrays{location, rectangle};
    const int cell = arrays.Require(grid, *index);
    // Returns without an error and leaves the outputs as they were; SetFocus and IsFocused need an
    // existing slot.
    if (cell >= grid.count()) return;
    // Without multiple, every cell loses the focus first, so setting a cell to 0 then leaves none
    // focused.
    for (int other = 0; set && !multiple && other < grid.count(); ++other)
      grid.SetFocus(other, false);
    // Setting reads *focused, asking writes it. An empty cell ignores the setting but is still
    // described.
    set ? grid.SetFocus(cell, *focused) : void(*focused = grid.IsFocused(cell));
    arrays.Describe(grid, *index = cell);
  });
}
