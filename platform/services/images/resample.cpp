/*
 * Builds an image from a rectangle of another, either by copying chosen pixels or by
 * interpolating. Both entry points clip the rectangle, settle the new size and hand a writer to
 * ProducePart, which sets up the attributes before the pixels are produced. Copying follows two
 * lists of old indices, one for columns and one for rows, and PickPixels takes shorter paths when
 * the columns are evenly spaced. It moves pixels by their size alone, whatever their type.
 */
#include "platform/services/images/resample.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <vector>

#include "platform/services/images/image_object.h"
#include "platform/services/images/interpolation.h"
#include "platform/services/images/rows.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Which old column or row each new one shows.
using Picks = std::vector<int>;

Picks EveryNth(int count, int step) {
  Picks picks(count);
  for (int i = 0; i < count; ++i) picks[i] = i * step;
  return picks;
}

// A centre that falls between two pixels takes the first, so halving picks 0, 2, 4, ...
Picks Nearest(uint64_t oldSize, uint64_t newSize) {
  Picks picks(newSize);
  for (uint64_t i = 0; i < newSize; ++i) {
    // Subtracting 1 sends a centre on a pixel boundary to the lower pixel: from 4 to 2, i = 1
    // gives (3 * 4 - 1) / 4 = 2. The product of two int sizes needs the 64 bits. An old size of 0
    // would wrap around, so the new size must then be 0 too.
    picks[i] = int(((2 * i + 1) * oldSize - 1) / (2 * newSize));
  }
  return picks;
}

template <size_t kStep, class T>
KERNEL void ThinRow(const T* in, size_t count, T* out) {
  LANES for (size_t x = 0; x < count; ++x) out[x] = in[kStep * x];
}

template <class T>
void PickFromRow(const T* in, std::span<const int> columns, T* out) {
  const size_t count = columns.size();
#pragma GCC unroll 4
  for (size_t x = 0; x < count; ++x) out[x] = in[columns[x]];
}

// n for the picks 0, n, 2n, ...; 0 for any others.
size_t StepOf(const Picks& picks) {
  // A single pick has no second one to measure by and passes as step 1 if it is 0. Doubling gives
  // 0, 0, 1, 1, where the step 0 fails at the third pick.
  const size_t step = picks.size() > 1 ? picks[1] : 1;
  for (size_t i = 0; i < picks.size(); ++i) {
    if (size_t(picks[i]) != i * step) return 0;
  }
  return step;
}

template <class T>
void PickPixels(Plane<const T> in, const Picks& columns, const Picks& rows, Plane<T> out) {
  const size_t step = StepOf(columns);
  const size_t rowBytes = out.width * sizeof(T);
  SpreadRows(out.height, rowBytes + in.width * sizeof(T), [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      // The row before `begin` belongs to another band and may not be written yet, so it is not
      // copied from.
      const bool repeated = y > begin && rows[y] == rows[y - 1];
      if (step == 1 || repeated) {
        std::memcpy(out.row(y), repeated ? out.row(y - 1) : in.row(rows[y]), rowBytes);
      } else if (step >= 2 && step <= 4) {
        constexpr std::array kThinners{ThinRow<2, T>, ThinRow<3, T>, ThinRow<4, T>};
        kThinners[step - 2](in.row(rows[y]), out.width, out.row(y));
      } else {
        PickFromRow(in.row(rows[y]), columns, out.row(y));
      }
    }
  });
}

void PickImage(const GRImage_struct* source, const RectBounds& part, const Picks& columns,
               const Picks& rows, GRImage_struct* target) {
  ForPixelSize(source->type, [&]<class P>(P) {
    PickPixels(PartOf(PixelsOf<P>(source), part), columns, rows, WritablePixelsOf<P>(target));
  });
}

// Produce for an image that shows `part` of the source and keeps its attributes.
template <class Write>
void ProducePart(const GRImage_struct* source, const RectBounds& part, GRImage_struct* destination,
                 int width, int height, FunctionRef<void()> adapt, const Write& write) {
  ThrowIfError(CopyAttributes(source, destination));
  // The corner of the part becomes (0, 0) in the new image.
  AttachmentsOf(destination).ShiftOverlay(-part.left, -part.top);
  adapt();
  Produce(source, destination, source->type, width, height, write);
  ObjectOf(destination).bitDepth = ObjectOf(source).bitDepth;  // its type was another until now
}

}  // namespace

Status ExtractImpl(const GRImage_struct* source, GRImage_struct* destination,
                   const RectBounds& bounds, int xStep, int yStep, FunctionRef<void()> adapt) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    xStep = std::max(xStep, 1);
    yStep = std::max(yStep, 1);
    const RectBounds part = Intersection(bounds, BoundsOf(source));
    // Rounded up so that a partial last step still counts: 10 columns at step 3 give 0, 3, 6, 9.
    // The last pick stays inside the part.
    const int width = DivideRoundingUp(part.right - part.left, xStep);
    const int height = DivideRoundingUp(part.bottom - part.top, yStep);
    const Picks columns = EveryNth(width, xStep), rows = EveryNth(height, yStep);
    ProducePart(source, part, destination, width, height, adapt,
                [&](GRImage_struct* target) { PickImage(source, part, columns, rows, target); });
  });
}

Status ResampleImpl(const GRImage_struct* source, GRImage_struct* destination,
                    const RectBounds* bounds, int width, int height, uint32_t method,
                    FunctionRef<void()> adapt) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(method <= kResampleCubicSpline, kBadInterpolation);
    const RectBounds part = Intersection(bounds ? *bounds : BoundsOf(source), BoundsOf(source));
    const int oldWidth = part.right - part.left, oldHeight = part.bottom - part.top;
    // One unusable dimension empties both, which leaves Nearest no positions to compute.
    if (IsEmpty(part) || width < 1 || height < 1) width = height = 0;
    // At an unchanged size the new centres fall on the old ones and all weights but one are 0, so
    // interpolating would give the same pixels. Nearest then yields 0, 1, 2, ... and rows are
    // copied whole.
    const bool picks = method == kResampleZeroOrder || source->type == OVRA_IMAGE_HSL32 ||
                       (width == oldWidth && height == oldHeight);
    const Picks columns = picks ? Nearest(oldWidth, width) : Picks{};
    const Picks rows = picks ? Nearest(oldHeight, height) : Picks{};
    // To interpolate needs memory, so a destination of another size gets new pixels.
    if (!picks && source != destination)
      ThrowIfError(ResizeAndCastImage(destination, width, height, source->type));
    ProducePart(source, part, destination, width, height, adapt, [&](GRImage_struct* target) {
      // Relies on the order of ResampleMethod: kResampleBilinear is 1 and takes 2 taps,
      // kResampleCubicSpline is 3 and takes 4. The pick lists are empty on this path.
      if (!picks) return InterpolateImage(source, part, /*taps=*/int(method) + 1, target);
      PickImage(source, part, columns, rows, target);
    });
  });
}
