/*
 * Resamples a rectangle of pixels to another size by weighting two, three or four neighbours along
 * one axis and then along the other. An Axis holds, per new position, where its taps start and how
 * much they count; both axes are computed once and read by all bands. A BandInterpolator owns the
 * scratch rows of its band, mixes rows with BlendRows and changes their width with StretchOldRow.
 * Sums stay in floats until a finished row is written, so integers are rounded once. Exact halving
 * with two taps takes a shorter way.
 */
#include "platform/services/images/interpolation.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/services/images/rows.h"
#include "platform/services/regions/rectangles.h"

namespace {

// How far taps reach past either end of a row or column.
constexpr int kMargin = 2;

// `t` is the position counted from tap (N - 1) / 2.
template <size_t N>
std::array<float, N> WeightsAt(double t) {
  // The weights add up to 1, so a flat area keeps its value. With two or four taps t lies in [0,
  // 1), with three in [-0.5, 0.5). At t = 0.5 the cubic gives -0.0625, 0.5625, 0.5625, -0.0625.
  if constexpr (N == 2) {
    return {float(1 - t), float(t)};
  } else if constexpr (N == 3) {
    return {float(t * (t - 1) / 2), float(1 - t * t), float(t * (t + 1) / 2)};
  } else {  // Catmull-Rom
    return {float(((2 - t) * t - 1) * t / 2), float(((3 * t - 5) * t * t + 2) / 2),
            float(((4 - 3 * t) * t + 1) * t / 2), float((t - 1) * t * t / 2)};
  }
}

// For each new position along an axis, the first of its N old neighbours and their weights.
template <size_t N>
struct Axis {
  Axis(int oldSize, int newSize) : first(newSize), weights(newSize) {
    for (int i = 0; i < newSize; ++i) {
      // Aligns pixel centres, not corners. From 2 pixels to 4, position 0 lies at 0.5 * 2 / 4 -
      // 0.5 = -0.25; with two taps the anchor is -1 and t is 0.75, so pixel 0 gets the weight
      // 0.75.
      const double position = (i + 0.5) * oldSize / newSize - 0.5;
      const double anchor = std::floor(N % 2 ? position + 0.5 : position);
      // With four taps this can be as low as -2, and the last tap can lie 2 past the final pixel,
      // so whoever reads the taps must clamp or pad.
      first[i] = int(anchor) - int(N - 1) / 2;
      weights[i] = WeightsAt<N>(position - anchor);
    }
  }

  std::vector<int> first;
  std::vector<std::array<float, N>> weights;
};

// The weighted sum of N rows of `count` channels; integers are rounded and limited.
template <class In, class Out, size_t N>
KERNEL void BlendRows(std::array<const In*, N> rows, std::array<float, N> weights, size_t count,
                      Out* out) {
  LANES for (size_t i = 0; i < count; ++i) {
    float sum = weights[0] * rows[0][i];
    for (size_t k = 1; k < N; ++k) sum += weights[k] * rows[k][i];
    if constexpr (std::is_integral_v<Out>) {
      // The cast truncates, so half is first added away from zero: -2.5 becomes -3. Negative
      // weights can overshoot the type: cubic taps 0, 255, 255, 0 at t = 0.5 sum to 286.875, which
      // ends as 255 in a uint8_t.
      out[i] = Saturate<Out>(int32_t(sum + std::copysign(0.5f, sum)));
    } else {
      out[i] = sum;
    }
  }
}

template <class In, class Out>
void ConvertRow(const In* row, size_t count, Out* out) {
  BlendRows<In, Out, 1>({row}, {1}, count, out);
}

template <int kChannels, size_t N>
KERNEL void BlendColumns(const float* in, const Axis<N>& axis, float* __restrict out) {
  const int* const first = axis.first.data();
  const float* const weights = axis.weights.data()->data();
  const size_t count = axis.first.size();
  for (size_t x = 0; x < count; ++x) {
    const float* const taps = in + std::ptrdiff_t{first[x]} * kChannels;
    for (int c = 0; c < kChannels; ++c) {
      float sum = weights[x * N] * taps[c];
      for (size_t k = 1; k < N; ++k) sum += weights[x * N + k] * taps[k * kChannels + c];
      out[x * kChannels + c] = sum;
    }
  }
}

// With one channel the taps are first laid side by side, so that their sums vectorise. A tap
// beyond the Nth may be copied, but never counts.
template <size_t N>
KERNEL void BlendGreyColumns(const float* in, const Axis<N>& axis, float* __restrict out) {
  // Three taps are copied as four. The extra one reaches at most 2 past the last pixel, which
  // kMargin still covers.
  constexpr size_t kBlock = 256, kCopied = std::bit_ceil(N);
  float taps[kBlock][kCopied];
  for (size_t start = 0; start < axis.first.size(); start += kBlock) {
    const size_t count = std::min(kBlock, axis.first.size() - start);
    const int* const first = &axis.first[start];
    const float* const weights = axis.weights[start].data();
#pragma GCC unroll 4
    for (size_t x = 0; x < count; ++x) std::memcpy(taps[x], in + first[x], sizeof taps[x]);
    for (size_t x = 0; x < count; ++x) {
      float sum = weights[x * N] * taps[x][0];
      for (size_t k = 1; k < N; ++k) sum += weights[x * N + k] * taps[x][k];
      out[start + x] = sum;
    }
  }
}

// Makes a band of new rows. The planes count channels, not pixels. Blending columns costs the most,
// so it is done on whichever side has fewer rows.
template <class T, size_t N>
class BandInterpolator {
 public:
  // The axes are kept by reference and must outlive this object.
  BandInterpolator(Plane<const T> in, Plane<T> out, int channels, const Axis<N>& columns,
                   const Axis<N>& rows)
      : in_(in),
        out_(out),
        channels_(channels),
        columns_(columns),
        rows_(rows),
        padded_(size_t(in.width) + 2 * kMargin * channels),
        newRows_(N * out.width) {}

  void Run(int begin, int end) {
    // Growing from 100 rows to 400, one run over all of them stretches at most 100 old rows
    // instead of 400 new ones.
    if (out_.height > in_.height) return ColumnsFirst(begin, end);
    RowsFirst(begin, end);
  }

 private:
  float* oldRow() { return padded_.data() + kMargin * channels_; }
  float* newRow(size_t slot) { return newRows_.data() + slot * out_.width; }
  // Past the top or bottom the edge row repeats, as the edge pixels do in StretchOldRow.
  int TapRow(int y, size_t tap) const {
    return std::clamp(rows_.first[y] + int(tap), 0, in_.height - 1);
  }

  void RowsFirst(int begin, int end) {
    for (int y = begin; y < end; ++y) {
      std::array<const T*, N> taps;
      for (size_t k = 0; k < N; ++k) taps[k] = in_.row(TapRow(y, k));
      BlendRows(taps, rows_.weights[y], in_.width, oldRow());
      StretchOldRow(newRow(0));
      ConvertRow(newRow(0), out_.width, out_.row(y));
    }
  }

  // The last N stretched rows are kept, row r in slot r % N.
  void ColumnsFirst(int begin, int end) {
    // Tap rows do not decrease from one tap or new row to the next, so a row up to this one is
    // still in its slot when needed. With four taps, rows 3 to 6 fill slots 3, 0, 1, 2; when rows
    // 4 to 7 are wanted, row 7 alone is stretched, over row 3.
    int lastStretched = -1;
    for (int y = begin; y < end; ++y) {
      std::array<const float*, N> taps;
      for (size_t k = 0; k < N; ++k) {
        const int row = TapRow(y, k);
        taps[k] = newRow(row % N);
        if (row <= lastStretched) continue;
        ConvertRow(in_.row(row), in_.width, oldRow());
        StretchOldRow(newRow(row % N));
        lastStretched = row;
      }
      BlendRows(taps, rows_.weights[y], out_.width, out_.row(y));
    }
  }

  void StretchOldRow(float* out) {
    float* const row = oldRow();
    // Has to run upwards: with four channels, row[-5] copies row[-1], which received row[3] four
    // steps earlier.
    for (int i = 0; i < kMargin * channels_; ++i) {  // repeats the first and the last pixel
      row[-1 - i] = row[channels_ - 1 - i];
      row[in_.width + i] = row[in_.width + i - channels_];
    }
    if (channels_ == 1) return BlendGreyColumns(row, columns_, out);
    if (channels_ == 2) return BlendColumns<2>(row, columns_, out);
    BlendColumns<4>(row, columns_, out);
  }

  Plane<const T> in_;
  Plane<T> out_;
  int channels_;
  const Axis<N>& columns_;
  const Axis<N>& rows_;
  std::vector<float> padded_, newRows_;
};

template <class Channel, class Pixel>
Plane<Channel> ChannelsOf(Plane<Pixel> pixels) {
  constexpr int kChannels = sizeof(Pixel) / sizeof(Channel);
  // Keeps the channels of a row and its right margin within int, in which StretchOldRow computes
  // its indices.
  ThrowUnless(pixels.width < INT32_MAX / kChannels - kMargin, kOutOfMemory);
  return PlaneAs<Channel>(pixels);
}

template <int kChannels, class T>
KERNEL void MeanOfFour(const T* upper, const T* lower, size_t pixels, T* out) {
  LANES for (size_t x = 0; x < pixels; ++x) {
    for (int c = 0; c < kChannels; ++c) {
      const size_t left = 2 * kChannels * x + c, right = left + kChannels;
      // Adding 2 rounds halves up: 1, 1, 2, 2 sum to 6 and give 8 / 4 = 2.
      const uint32_t sum = upper[left] + upper[right] + lower[left] + lower[right];
      out[kChannels * x + c] = T((sum + 2) / 4);
    }
  }
}

// What a line through two neighbours gives at half the size, without the way through floats.
template <int kChannels, class T>
void HalvePlane(Plane<const T> in, Plane<T> out) {
  SpreadRows(out.height, 3 * out.width * sizeof(T), [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      MeanOfFour<kChannels>(in.row(2 * y), in.row(2 * y + 1), out.width / kChannels, out.row(y));
    }
  });
}

template <size_t N, class T>
void InterpolatePlane(Plane<const T> in, Plane<T> out, int channels) {
  if constexpr (N == 2 && std::is_unsigned_v<T>) {
    // At exactly half the size t is 0.5 on both axes, so the four pixels weigh 0.25 each.
    if (in.width == 2 * out.width && in.height == 2 * out.height)
      return channels == 1 ? HalvePlane<1>(in, out) : HalvePlane<4>(in, out);
  }
  const Axis<N> columns(in.width / channels, out.width / channels), rows(in.height, out.height);
  const size_t rowBytes = (size_t(in.width) + out.width) * sizeof(float);
  SpreadRowsApart(out.height, rowBytes, [&](int begin, int end) {
    BandInterpolator<T, N>(in, out, channels, columns, rows).Run(begin, end);
  });
}

}  // namespace

void InterpolateImage(const GRImage_struct* source, const RectBounds& bounds, int taps,
                      GRImage_struct* target) {
  const auto interpolate = [&]<class P, class T>(P, T /*channel*/) {
    // Cropping first makes the edges of `bounds` act as image edges, so taps beyond them repeat
    // pixels from inside.
    const auto in = ChannelsOf<const T>(PartOf(PixelsOf<P>(source), bounds));
    const auto out = ChannelsOf<T>(WritablePixelsOf<P>(target));
    constexpr int kChannels = sizeof(ValueOf<P>) / sizeof(T);
    if (taps == 2) return InterpolatePlane<2>(in, out, kChannels);
    if (taps == 3) return InterpolatePlane<3>(in, out, kChannels);
    InterpolatePlane<4>(in, out, kChannels);
  };
  switch (source->type) {
    case OVRA_IMAGE_COMPLEX:
      return interpolate(PixelComplex{}, float{});
    case OVRA_IMAGE_RGB32:
      return interpolate(PixelRGB32{}, uint8_t{});
    case OVRA_IMAGE_RGBU64:
      return interpolate(PixelRGBU64{}, uint16_t{});
    default:
      // HSL32 is not a grey type and ends in kTypeNotSupported here; ResampleImpl picks pixels for
      // it instead.
      ForGreyType(source->type, [&]<class P>(P) { interpolate(P{}, ValueOf<P>{}); });
  }
}
