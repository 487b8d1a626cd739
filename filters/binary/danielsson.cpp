#include "filters/binary/danielsson.h"

#include <cmath>
#include <cstring>
#include <vector>

#include "filters/padded_plane.h"
#include "frame/objects/image_holder.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The way to the nearest background pixel known: rows in the upper half, columns in the lower.
using Offset = uint32_t;
constexpr Offset kOneColumn = 1, kOneRow = 1 << 16;

// It wraps for two sides near 65535, but stays above the square of every real distance.
KERNEL_INLINE uint32_t Square(Offset offset) {
  const uint32_t rows = offset >> 16, columns = offset & 0xFFFF;
  return rows * rows + columns * columns;
}

// Whether the way through a neighbour is shorter, and that way. No side grows beyond `cap`.
template <Offset kStep>
struct Through {
  KERNEL_INLINE Through(Offset neighbour, uint32_t cap) {
    const uint32_t side = neighbour / kStep & 0xFFFF;
    square = Square(neighbour) + 2 * side + 1;
    offset = neighbour + (side < cap ? kStep : 0);
  }
  KERNEL_INLINE bool Beats(Offset own) const { return square < Square(own); }

  uint32_t square;
  Offset offset;
};

class Propagation {
 public:
  Propagation(int width, uint32_t cap) : cap_(cap), gains_(width) {}

  void FromRow(Plane<Offset> row, Plane<Offset> other) const {
    const auto shorter = [cap = cap_](Offset own, Offset neighbour) {
      const Through<kOneRow> way(neighbour, cap);
      return way.Beats(own) ? way.offset : own;
    };
    MapPixels(row, shorter, row, other);
  }

  void AlongRow(Plane<Offset> row) {
    Scan<1>(row);
    Scan<-1>(row);
  }

 private:
  // Few pixels gain from their neighbour as it is. Vector code finds them, and only from those is
  // the gain passed on pixel by pixel.
  template <int kDirection>
  void Scan(Plane<Offset> row) {
    const int pairs = row.width - 1;
    const auto gains = [cap = cap_](Offset own, Offset neighbour) {
      return uint8_t(Through<kOneColumn>(neighbour, cap).Beats(own));
    };
    const Plane<Offset> takers = row.part(kDirection > 0, 0, pairs, 1);
    MapPixels(Plane<uint8_t>{gains_.data(), 0, pairs, 1}, gains, takers,
              takers.part(-kDirection, 0, pairs, 1));
    for (int x = kDirection > 0 ? 0 : pairs - 1; (x = NextGain<kDirection>(x, pairs)) >= 0;) {
      for (Offset last = takers.first[x - kDirection]; x >= 0 && x < pairs; x += kDirection) {
        const Through<kOneColumn> way(last, cap_);
        if (!way.Beats(takers.first[x])) break;
        takers.first[x] = last = way.offset;
      }
      x += kDirection;
    }
  }

  // From `x` on; -1 when there is none.
  template <int kDirection>
  int NextGain(int x, int pairs) const {
    if (x < 0 || x >= pairs) return -1;
    const void* found =
        kDirection > 0 ? std::memchr(&gains_[x], 1, pairs - x) : memrchr(gains_.data(), 1, x + 1);
    return found ? int(static_cast<const uint8_t*>(found) - gains_.data()) : -1;
  }

  uint32_t cap_;
  std::vector<uint8_t> gains_;
};

void StartRow(const GRImage_struct* source, int y, Plane<Offset> row, Offset unknown) {
  ForIntegerType(source->type, [&]<class P>(P) {
    const auto start = [=](ValueOf<P> pixel) { return pixel ? unknown : 0; };
    MapPixels(row, start, PixelsOf<P>(source).rows(y, y + 1));
  });
}

void FinishRow(Plane<Offset> row, GRImage_struct* distances, int y) {
  ForIntegerType(distances->type, [&]<class P>(P) {
    const auto length = [](Offset offset) {
      // By halves, since the compiler converts an unsigned word with a fused multiply-add.
      const uint32_t square = Square(offset);
      const int32_t upper = square >> 16, lower = square & 0xFFFF;
      return Saturate<ValueOf<P>>(std::sqrt(float(upper) * 65536 + float(lower)));
    };
    MapPixels(WritablePixelsOf<P>(distances).rows(y, y + 1), length, row);
  });
}

}  // namespace

void MapDistances(const GRImage_struct* source, GRImage_struct* distances) {
  uint32_t cap;
  ForIntegerType(distances->type, [&]<class P>(P) { cap = kHighest<ValueOf<P>>; });
  const PaddedPlane<Offset> offsets(source->width, source->height, /*margin=*/0);
  const auto row = [&](int y) { return offsets.plane().rows(y, y + 1); };
  Propagation propagation(source->width, cap);

  const int last = source->height - 1;
  for (int y = 0; y <= last; ++y) {
    StartRow(source, y, row(y), cap * (kOneRow + kOneColumn));
    if (y > 0) propagation.FromRow(row(y), row(y - 1));
    // The first row waits for the way back, unless it is the only one.
    if (y > 0 || last == 0) propagation.AlongRow(row(y));
  }
  FinishRow(row(last), distances, last);
  for (int y = last - 1; y >= 0; --y) {
    propagation.FromRow(row(y), row(y + 1));
    propagation.AlongRow(row(y));
    FinishRow(row(y), distances, y);
  }
}

Status DanielssonImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->width >= 3 || source->height >= 3, kNoPixels);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowUnless(IsInteger(source->type), kTypeNotSupported);
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    if (HasPixels(source)) MapDistances(source, destination);
    ForgetDeepGreys(destination);
  });
}
