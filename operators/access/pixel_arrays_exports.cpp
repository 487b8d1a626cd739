/*
 * Whole images are exchanged with 2D arrays of their own pixel type, for callers with plain
 * pointers and for a host with array handles. Each entry point names the arguments to be checked
 * ahead of its work, which then runs inside CCall, CCallReturning or GWCall. Both host functions
 * end in CopyFromHost, which takes the table that fits the image's type.
 */
#include <algorithm>

#include "frame/calls/export.h"
#include "frame/calls/rectangle_arguments.h"
#include "frame/objects/host_array.h"
#include "gw/pixels.h"
#include "operators/access/host_grey_arrays.h"
#include "ovra/pixels.h"
#include "platform/services/images/image_arrays.h"

namespace {

Status CopyFromHost(GRImage_struct* image, const HostGreyArrays& arrays) {
  return arrays.With(image, [&]<class T>(T, GWHandle table) {
    return CopyFromArray(image, CZRGWArray2D<T>(table)->get());
  });
}

}  // namespace

extern "C" int ovraArrayToImage(GRImage_struct* image, const void* pixels, int32_t columns,
                                int32_t rows) {
  return CCall(348, {Write(image), NotNull(pixels)}, [&] {
    // The view borrows the caller's pixels. Negative sizes count as 0, so -2 columns by 3 rows
    // empties the image.
    Array2D view;
    ThrowIfError(QBX_PtrToArray2D_v2(&view, const_cast<void*>(pixels), std::max(rows, 0),
                                     std::max(columns, 0), /*own=*/false));
    return CopyFromArray(image, &view);
  });
}

extern "C" void* ovraImageToArray(const GRImage_struct* image, Rect_struct rectangle,
                                  int32_t* columns, int32_t* rows) {
  return CCallReturning(461, {Read(image), NotNegative(rectangle)}, [&] {
    // A failed conversion leaves both sizes at 0, but a negative rectangle is refused earlier and
    // leaves them untouched.
    SetIfGiven(columns, 0);
    SetIfGiven(rows, 0);
    const RectBounds bounds = BoundsOf(rectangle);
    CallerResult<void> result;
    ForPixelSize(image->type, [&]<class P>(P) {
      TypedArray2D<ValueOf<P>> table;
      ThrowIfError(ConvertToArray(image, table.get(), &bounds));
      // The sizes are read while the table still has its array, which then passes to the caller.
      SetIfGiven(columns, table.columns());
      SetIfGiven(rows, table.rows());
      result = table.DetachToCaller();
    });
    return result;
  });
}

extern "C" void GW_ArrayToImage(GW_GRImage_struct* image, GWHandle u8, GWHandle i16,
                                GWHandle floats, GW_Error_struct* error) {
  GWCall(110, error, {Write(image)}, [&](auto* to) {
    return CopyFromHost(to, {u8, std::nullopt, i16, floats});
  });
}

extern "C" void GW_ArrayToImage_v2(GW_GRImage_struct* image, GWHandle u8, GWHandle u16,
                                   GWHandle i16, GWHandle floats, GW_Error_struct* error) {
  GWCall(110, error, {Write(image)}, [&](auto* to) {
    return CopyFromHost(to, {u8, u16, i16, floats});
  });
}
