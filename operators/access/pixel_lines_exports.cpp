/*
 * Lines, rows and columns are offered here to C callers, who get new buffers, and to a host, whose
 * own arrays are read or refilled. The C functions pick the element type from the image and pass
 * untyped pointers on as that type. The host functions go through four helpers, in which
 * HostGreyArrays picks one of the arrays by the image's type. Only the C line functions handle
 * colour; rows, columns and host lines are for grey images.
 */
#include "colour/pixel_access.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/pixels.h"
#include "operators/access/host_grey_arrays.h"
#include "operators/access/pixel_lines.h"
#include "ovra/pixels.h"

namespace {

// The element type is known only inside the lambda, so the list leaves it as an untyped buffer
// that the caller will own. A line that misses the image gives a count of 0 and no error.
CallerResult<void> GetGreyLine(const GRImage_struct* image, const RasterLine& line,
                               int32_t* count) {
  CallerResult<void> result;
  ForGreyType(image->type, [&]<class P>(P) {
    TypedArray1D<ValueOf<P>> values;
    ThrowIfError(GetLineImpl(image, line, values));
    result = values.DetachToCaller(count);
  });
  return result;
}

// The colour engine has one list for 32-bit pixels and one for 64-bit ones. Only the list that
// fits the image is handed over.
CallerResult<void> GetColourLine(const GRImage_struct* image, const RasterLine& line,
                                 int32_t* count) {
  TypedArray1D<uint32_t> colours;
  TypedArray1D<RGBU64_struct> wideColours;
  ThrowIfError(GetColorPixelLineImpl(image, line, &colours, &wideColours));
  if (image->type == OVRA_IMAGE_RGBU64) return wideColours.DetachToCaller(count);
  return colours.DetachToCaller(count);
}

// The count is in elements of T, not bytes, and a negative one means no elements.
template <class T>
std::span<const T> ElementsAs(const void* elements, int32_t count) {
  return CallerElements(static_cast<const T*>(elements), count);
}

// The order is x and y of the start, then x and y of the end: {2, 0, 0, 0} runs from (2, 0) left
// to (0, 0). Numbers after the fourth are ignored. It throws, so it is called inside GWCall.
RasterLine HostLine(GWHandle line) {
  const auto ends = HostElements<const int32_t>(line);
  ThrowUnless(ends.size() >= 4, kTooFewPoints);
  return {{ends[0], ends[1]}, {ends[2], ends[3]}};
}

Status GetHostLine(const GRImage_struct* image, const RasterLine& line,
                   const HostGreyArrays& arrays) {
  // As with colour lines, one that misses the image is no error for any type of image.
  if (RasterLine inside = line; !ClipLine(image, inside)) return kSuccess;
  // The clipping above worked on a copy. GetLineImpl gets the whole line and clips it again.
  return arrays.With(image, [&]<class T>(T, GWHandle values) {
    return GetLineImpl(image, line, *CZRGWArray<T>(values));
  });
}

// Unlike reading, writing has no early way out for a line that misses the image, so an array for
// the image's type is needed even then.
Status SetHostLine(GRImage_struct* image, const RasterLine& line, const HostGreyArrays& arrays) {
  return arrays.With(image, [&]<class T>(T, GWHandle values) {
    return SetLineImpl(image, line, HostElements<const T>(values));
  });
}

// The engine resizes the host's array itself: an image 3 wide and 2 high leaves 3 values for a row
// and 2 for a column.
Status GetHostRowCol(const GRImage_struct* image, int index, bool column,
                     const HostGreyArrays& arrays) {
  return arrays.With(image, [&]<class T>(T, GWHandle values) {
    return GetRowColImpl(image, index, column, *CZRGWArray<T>(values));
  });
}

// The length of the host's array is not compared with the image. SetRowColImpl writes as many
// values as fit.
Status SetHostRowCol(GRImage_struct* image, int index, bool column, const HostGreyArrays& arrays) {
  return arrays.With(image, [&]<class T>(T, GWHandle values) {
    return SetRowColImpl(image, index, column, HostElements<const T>(values));
  });
}

}  // namespace

extern "C" void* ovraGetLine(const GRImage_struct* image, Point_struct start, Point_struct end,
                             int32_t* count) {
  return CCallReturning(460, {Read(image)}, [&] {
    // Set before the type is looked at, so a complex image, which fails in GetGreyLine, still
    // leaves a count of 0.
    SetIfGiven(count, 0);
    return IsColour(image->type) ? GetColourLine(image, {start, end}, count)
                                 : GetGreyLine(image, {start, end}, count);
  });
}

extern "C" int ovraSetLine(GRImage_struct* image, const void* values, int32_t count,
                           Point_struct start, Point_struct end) {
  return CCall(356, {Write(image), NotNull(values)}, [&] {
    if (IsColour(image->type)) {
      // The same pointer is offered as both kinds of colour, since the engine has a parameter for
      // each.
      ThrowIfError(SetColorPixelLineImpl(image, {start, end}, ElementsAs<uint32_t>(values, count),
                                         ElementsAs<RGBU64_struct>(values, count)));
      return;
    }
    ForGreyType(image->type, [&]<class P>(P) {
      ThrowIfError(SetLineImpl(image, {start, end}, ElementsAs<ValueOf<P>>(values, count)));
    });
  });
}

extern "C" PixelArray_struct* ovraGetRowCol(const GRImage_struct* image, int32_t index,
                                            int column) {
  return CCallReturning(40563, {Read(image)}, [&] {
    auto result = NewResult<PixelArray_struct, &PixelArray_struct::elements>();
    ForGreyType(image->type, [&]<class P>(P) {
      TypedArray1D<ValueOf<P>> values;
      ThrowIfError(GetRowColImpl(image, index, column, values));
      // release() gives up the temporary owner's hold on the buffer, which from then on belongs to
      // the result.
      result->elements = values.DetachToCaller(&result->count).release();
    });
    return result;
  });
}

extern "C" int ovraSetRowCol(GRImage_struct* image, int32_t index, int column,
                             const PixelArray_struct* values) {
  // The count must match exactly here, although SetRowColImpl would take any: an image 3 wide and
  // 2 high needs 3 values for a row and 2 for a column. Null elements pass only with a count of 0.
  const auto checkCount = [&] {
    ThrowUnless(values->count == (column ? image->height : image->width), kBadElementCount);
    ThrowUnless(values->elements || values->count == 0, kNullPointer);
  };
  const auto write = [&] {
    ForGreyType(image->type, [&]<class P>(P) {
      ThrowIfError(SetRowColImpl(image, index, column,
                                 ElementsAs<ValueOf<P>>(values->elements, values->count)));
    });
  };
  // A wrong count is refused before the write lock.
  return CCall(40564, {}, [&] {
    // The locks follow one another, so SetRowColImpl still limits the count to the size it finds
    // under the second.
    ThrowIfError(RunLocked({Read(image), NotNull(values)}, checkCount));
    return RunLocked({Write(image)}, write);
  });
}

extern "C" void GW_GetPixelLine(const GW_GRImage_struct* image, const PixelLine* line, GWHandle u8,
                                GWHandle i16, GWHandle floats, GW_Error_struct* error) {
  GWCall(100, error, {Read(image), NotNull(line)}, [&](auto* from) {
    // This version has no array for U16, so such an image is refused unless the line misses it.
    return GetHostLine(from, {line->start, line->end}, {u8, std::nullopt, i16, floats});
  });
}

extern "C" void GW_GetPixelLine_v2(const GW_GRImage_struct* image, GWHandle line, GWHandle u8,
                                   GWHandle u16, GWHandle i16, GWHandle floats,
                                   GW_Error_struct* error) {
  GWCall(100, error, {Read(image)}, [&](auto* from) {
    // The line is unpacked within the call, so that too few numbers are reported through `error`.
    return GetHostLine(from, HostLine(line), {u8, u16, i16, floats});
  });
}

extern "C" void GW_SetPixelLine(GW_GRImage_struct* image, const PixelLine* line, GWHandle u8,
                                GWHandle i16, GWHandle floats, GW_Error_struct* error) {
  GWCall(114, error, {Write(image), NotNull(line)}, [&](auto* to) {
    return SetHostLine(to, {line->start, line->end}, {u8, std::nullopt, i16, floats});
  });
}

extern "C" void GW_SetPixelLine_v2(GW_GRImage_struct* image, GWHandle line, GWHandle u8,
                                   GWHandle u16, GWHandle i16, GWHandle floats,
                                   GW_Error_struct* error) {
  GWCall(114, error, {Write(image)}, [&](auto* to) {
    return SetHostLine(to, HostLine(line), {u8, u16, i16, floats});
  });
}

extern "C" void GW_GetRowCol(const GW_GRImage_struct* image, int32_t index, int32_t column,
                             GWHandle u8, GWHandle i16, GWHandle floats, GW_Error_struct* error) {
  // Any nonzero `column` selects a column, and an index beyond the image is moved to the nearest
  // one.
  GWCall(113, error, {Read(image)}, [&](auto* from) {
    return GetHostRowCol(from, index, column, {u8, std::nullopt, i16, floats});
  });
}

extern "C" void GW_GetRowCol_v2(const GW_GRImage_struct* image, int32_t index, int32_t column,
                                GWHandle u8, GWHandle u16, GWHandle i16, GWHandle floats,
                                GW_Error_struct* error) {
  GWCall(113, error, {Read(image)}, [&](auto* from) {
    return GetHostRowCol(from, index, column, {u8, u16, i16, floats});
  });
}

extern "C" void GW_SetRowCol(GW_GRImage_struct* image, int32_t index, int32_t column, GWHandle u8,
                             GWHandle i16, GWHandle floats, GW_Error_struct* error) {
  GWCall(116, error, {Write(image)}, [&](auto* to) {
    return SetHostRowCol(to, index, column, {u8, std::nullopt, i16, floats});
  });
}

extern "C" void GW_SetRowCol_v2(GW_GRImage_struct* image, int32_t index, int32_t column,
                                GWHandle u8, GWHandle u16, GWHandle i16, GWHandle floats,
                                GW_Error_struct* error) {
  GWCall(116, error, {Write(image)}, [&](auto* to) {
    return SetHostRowCol(to, index, column, {u8, u16, i16, floats});
  });
}
