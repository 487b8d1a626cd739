// The pixels of a line, a row or a column as a list, unconverted.
//
// A list to be written may be shorter or longer than its line: the rest of either is left alone.
// It may lie in the image itself.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "frame/objects/typed_array.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

// These two take a line that lies in the image, and any T of the pixels' size. They throw.
template <class T>
void ReadAlongLine(const GRImage_struct* image, const RasterLine& line, TypedArray1D<T>& values) {
  const auto pixels = PixelsOf<PixelBits<T>>(image);
  const std::vector<Point_struct> steps = BuildBresenham(line, BresenhamMode::kSteps);
  values.Resize(steps.size());
  const T* pixel = &pixels(line.start.x, line.start.y);
  T* value = values.data();
  for (const auto [dx, dy] : steps) {
    pixel += dy * pixels.step + dx;
    *value++ = *pixel;
  }
}

template <class T>
void WriteAlongLine(GRImage_struct* image, const RasterLine& line, std::span<const T> values) {
  const auto pixels = WritablePixelsOf<PixelBits<T>>(image);
  const std::vector<Point_struct> path = BuildBresenham(line);
  const std::vector<T> apart(values.begin(), values.begin() + std::min(values.size(), path.size()));
  for (size_t i = 0; i < apart.size(); ++i) pixels(path[i].x, path[i].y) = apart[i];
}

// The engines are for grey images, whose pixel type T must be: kTypeNotSupported otherwise.

// The line is clipped to the image. If nothing of it remains, list and image stay as they are.
template <class T>
Status GetLineImpl(const GRImage_struct* image, RasterLine line, TypedArray1D<T>& values);
template <class T>
Status SetLineImpl(GRImage_struct* image, RasterLine line, std::span<const T> values);

// An index beyond the image means the nearest row or column.
template <class T>
Status GetRowColImpl(const GRImage_struct* image, int index, bool column, TypedArray1D<T>& values);
template <class T>
Status SetRowColImpl(GRImage_struct* image, int index, bool column, std::span<const T> values);
