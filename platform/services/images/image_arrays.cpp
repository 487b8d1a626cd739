/*
 * Moves pixels between images and two-dimensional arrays without converting them. Both directions
 * pick a cell type by the size of the image's pixel, settle the size of the target and then copy
 * row by row.
 */
#include "platform/services/images/image_arrays.h"

#include "platform/services/images/image_object.h"
#include "platform/services/images/rows.h"
#include "platform/services/regions/rectangles.h"

Status CopyFromArray(GRImage_struct* image, const Array2D* array) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    uint32_t rows, columns;
    const void* cells;
    ThrowIfError(GetArray2DSize(array, &rows, &columns));
    ThrowIfError(GetConstArray2DPtr(array, &cells));
    // An array without cells empties the image and returns before the cell pointer or cell size
    // matters.
    if (rows == 0 || columns == 0) return ShapeForWriting(image, image->type, 0, 0);
    // Image sizes are signed, so larger counts would turn negative in the casts below.
    ThrowUnless(rows <= INT32_MAX && columns <= INT32_MAX, kSizesDiffer);
    ForPixelSize(
        image->type, [&]<class P, class T = ValueOf<P>>(P) {
          // A view of foreign storage does not know the size of its cells.
          ThrowUnless(array->cellSize == 0 || array->cellSize == sizeof(T), kTypesDiffer);
          ShapeForWriting(image, image->type, int(columns), int(rows));
          CopyRows({static_cast<const T*>(cells), columns, int(columns), int(rows)},
                   WritablePixelsOf<P>(image));
        });
  });
}

Status ConvertToArray(const GRImage_struct* image, Array2D* array, const RectBounds* bounds) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    const RectBounds part = Intersection(bounds ? *bounds : BoundsOf(image), BoundsOf(image));
    ForPixelSize(
        image->type, [&]<class P, class T = ValueOf<P>>(P) {
          // The array gets the size of the clipped part, not that of the requested bounds, and its
          // rows follow one another without padding.
          const auto in = PartOf(PixelsOf<P>(image), part);
          void* cells;
          ThrowIfError(ResizeArray2D(array, sizeof(T), in.height, in.width));
          ThrowIfError(GetArray2DPtr(array, &cells));
          CopyRows(in, Plane<T>{static_cast<T*>(cells), in.width, in.width, in.height});
        });
  });
}
