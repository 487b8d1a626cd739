/*
 * Resamples images by asking, for each destination pixel, where it lies in the source.
 * PositionSource delivers these positions row by row, from a table or from the camera model, and
 * marks outside ones with values that are not above 0. Row functions then fetch pixels by
 * truncation or by bilinear blending and put a fixed value outside. GetRectifiedImage goes from a
 * picture to the rectified view, and InverseRectifyImage goes back with disparities. Both secure
 * the source before they resize the destination, as the two may be one image.
 */
#include "stereo/rig/resample.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "stereo/disparity.h"

namespace Stereo {
namespace {

using Positions = std::span<const PointFloat>;

// Where the pixels of a destination lie in a source. Only coordinates above 0 are inside.
struct PositionSource {
  // Calls take(y, positions), on all cores, for some rows more than once if memory is short.
  void ForRows(ImageSize size, FunctionRef<void(int, Positions)> take) const {
    constexpr size_t kWork = 16;  // in bytes that take as long as a pixel
    ParallelRowsApart(int(size.height), kWork * size.width, [&](int begin, int end) {
      if (table.empty()) return ComputeRows(size.width, begin, end, take);
      // The table is read by rows of size.width, so `size` must be the one it was built for.
      for (int y = begin; y < end; ++y) take(y, {&table[size_t(y) * size.width], size.width});
    });
  }

  // The references and the source pointer are borrowed, so the rig and the image must outlive this
  // object.
  const PositionTable& table;  // empty: by the model
  const StereoCamera& camera;
  CameraMapping::Direction direction;
  const GRImage_struct* source;
  bool bilinear;

 private:
  void ComputeRows(size_t width, int begin, int end, FunctionRef<void(int, Positions)> take) const {
    const CameraMapping mapping(camera, direction);
    Calibration::Points exact(width);
    // One buffer serves all rows of a band, so `take` must be done with its positions when it
    // returns.
    PositionTable row(width);
    for (int y = begin; y < end; ++y) {
      mapping.MapRow(y, exact);
      Narrow(exact, row.data());
      take(y, row);
    }
  }

  // Decides what is inside, and which pixel is meant, before the precision goes.
  KERNEL void Narrow(std::span<const PointDouble> exact, PointFloat* row) const {
    const bool back = direction == CameraMapping::kToRectified, blend = bilinear;
    // Towards the rectified picture a coordinate of 0 counts as inside, even when rounding leaves
    // it a hair below; the other way 0 is outside. The margin ends the range at the last pixel:
    // width 640 admits x below 639.
    const double low = back ? -DBL_EPSILON : 0, margin = back || blend ? 1 : 0;
    const auto narrow = [=](double value, double high) {
      // An inside 0 is raised to 1e-30, since later tests take only values above 0 as inside.
      // Limiting first also keeps the conversion to int within range.
      const double inside = Limited(value, 1e-30, high);
      // Without blending, the pixel is fixed while still in double and stored as its middle.
      // 7.9999999999 would become 8 as a float and name the next pixel; here it becomes 7.5.
      const float kept = blend ? float(inside) : float(int(inside)) + 0.5f;
      return (value > low) & (value < high) ? kept : -1.f;
    };
    const double right = source->width - margin, bottom = source->height - margin;
    LANES for (size_t x = 0; x < exact.size(); ++x) {
      row[x].x = narrow(exact[x].x, right);
      row[x].y = narrow(exact[x].y, bottom);
    }
  }
};

KERNEL_INLINE float Blend(float first, float second, float share) {
  return first * (1 - share) + second * share;
}

// Rows are resampled in chunks and in steps, of which only the fetching is not vector code.
constexpr int kChunk = 256;

// The pixels at or before some positions. What lies outside has pixel (0, 0) and a mask of 0.
struct Located {
  // `end` lies outside, and `last` is the furthest pixel to be named.
  KERNEL_INLINE Located(Positions positions, PointFloat end, Point_struct last)
      : count(int(std::min<size_t>(kChunk, positions.size()))) {
    // The mask is all ones inside and 0 outside, so ANDing sends outside positions to pixel (0,
    // 0). The fetch that follows can then read without a test, provided the image has a pixel. NaN
    // fails the comparisons and counts as outside.
    const PointFloat* const at = positions.data();
    LANES_ROLLED for (int i = 0; i < count; ++i) {
      const float x = at[i].x, y = at[i].y;
      mask[i] = -int32_t((x > 0) & (y > 0) & (x < end.x) & (y < end.y));
      // The limit matters where `end` lies beyond `last` + 1, as in BilinearGreyRow.
      column[i] = std::min(int32_t(x), last.x) & mask[i];
      row[i] = std::min(int32_t(y), last.y) & mask[i];
    }
  }

  int count;
  int32_t column[kChunk], row[kChunk], mask[kChunk];
};

template <class T, class Convert, class Out>
KERNEL void TruncatedRow(Plane<const T> in, Positions positions, Convert convert, Out outside,
                         Out* out) {
  const PointFloat end = {float(in.width), float(in.height)};
  for (size_t done = 0; done < positions.size(); done += kChunk, out += kChunk) {
    const Located at(positions.subspan(done), end, {in.width - 1, in.height - 1});
    T pixels[kChunk];
    for (int i = 0; i < at.count; ++i) pixels[i] = in(at.column[i], at.row[i]);
    LANES_ROLLED for (int i = 0; i < at.count; ++i) {
      // `convert` also runs on pixel (0, 0) for outside positions; the mask drops that result
      // afterwards.
      const Out value = convert(pixels[i]);
      out[i] = at.mask[i] ? value : outside;
    }
  }
}

// A pixel of T holds the sum of so many channels.
template <class T>
constexpr int kChannels = sizeof(T) == 1 ? 1 : 3;

// `in` is at least 2 x 2.
template <class T>
KERNEL void BilinearGreyRow(Plane<const T> in, Positions positions, uint8_t* out) {
  // The smallest float above width - 1, so that the last pixel itself is inside. In a width of
  // 640, x = 639 gets column 638 and a share of 1, which yields pixel 639 without reading past the
  // row.
  const PointFloat end = {std::nextafter(float(in.width - 1), INFINITY),
                          std::nextafter(float(in.height - 1), INFINITY)};
  for (size_t done = 0; done < positions.size(); done += kChunk, out += kChunk) {
    const Located at(positions.subspan(done), end, {in.width - 2, in.height - 2});
    // Wide enough for two neighbouring pixels, which one copy fetches together. The low half is
    // the left pixel, which relies on little-endian order.
    std::conditional_t<sizeof(T) == 1, uint16_t, uint32_t> upper[kChunk], lower[kChunk];
    for (int i = 0; i < at.count; ++i) {
      const T* const corner = &in(at.column[i], at.row[i]);
      std::memcpy(&upper[i], corner, sizeof upper[i]);
      std::memcpy(&lower[i], corner + in.step, sizeof lower[i]);
    }
    const PointFloat* const exact = &positions[done];
    LANES_ROLLED for (int i = 0; i < at.count; ++i) {
      const float across = exact[i].x - float(at.column[i]), down = exact[i].y - float(at.row[i]);
      // Fractions are cut after blending across and again after blending down: 10 and 13 at half
      // way give 11, and 11 over 20 at half way gives 15. The division by kChannels comes before
      // blending, so a sum of 300 counts as 100. Masked pairs are 0 and so give 0.
      const auto along = [across](uint32_t pair) {
        const auto grey = [](T sum) { return float(int32_t(sum)) / kChannels<T>; };
        return float(int(Blend(grey(T(pair)), grey(T(pair >> 8 * sizeof(T))), across)));
      };
      out[i] =
          uint8_t(int(Blend(along(upper[i] & at.mask[i]), along(lower[i] & at.mask[i]), down)));
    }
  }
}

template <class T>
void Rectify(const PositionSource& from, Plane<const T> in, Plane<uint8_t> out) {
  from.ForRows({uint32_t(out.width), uint32_t(out.height)}, [&](int y, Positions positions) {
    if (!from.bilinear) {
      const auto grey = [](T sum) { return uint8_t(sum / kChannels<T>); };
      TruncatedRow(in, positions, grey, uint8_t{0}, out.row(y));
    } else if (in.width > 1 && in.height > 1) {
      BilinearGreyRow(in, positions, out.row(y));
    } else {
      std::ranges::fill(out.line(y), 0);
    }
  });
}

// The lightness as U8, or the sum of the colours as U16.
void GreyOfColours(const GRImage_struct* source, GRImage_struct* grey) {
  const bool rgb = source->type == OVRA_IMAGE_RGB32;
  ThrowIfError(ResizeAndCastImage(grey, source->width, source->height,
                                  rgb ? OVRA_IMAGE_U16 : OVRA_IMAGE_U8));
  const Plane<const uint32_t> words = PixelsOf<PixelBits<uint32_t>>(source);
  const auto first = [](uint32_t pixel) { return uint8_t(pixel); };
  // The sum is at most 765, hence U16. Keeping it undivided lets the blend work with thirds that a
  // U8 grey would lose. The top byte is ignored.
  const auto sum = [](uint32_t p) {
    return uint16_t((p & 255) + (p >> 8 & 255) + (p >> 16 & 255));
  };
  if (rgb) {
    ParallelMapPixels(WritablePixelsOf<PixelU16>(grey), sum, words);
  } else {
    ParallelMapPixels(WritablePixelsOf<PixelU8>(grey), first, words);
  }
}

template <class T>
T BilinearDisparity(Plane<const T> in, PointFloat at, const Holes<T>& holes, T outside) {
  // Negated as a whole so that NaN, which fails each comparison, also ends up outside.
  if (!(at.x > 0 && at.y > 0 && at.x < float(in.width) && at.y < float(in.height))) return outside;
  const int x = int(at.x), y = int(at.y);
  // On the last column or row the pixel is its own neighbour, so nothing beyond the image is read.
  const int right = std::min(x + 1, in.width - 1), below = std::min(y + 1, in.height - 1);
  const T a = in(x, y), b = in(right, y), c = in(x, below), d = in(right, below);
  // One hole among the four is enough, even if its share is 0.
  if (holes(a) | holes(b) | holes(c) | holes(d)) return outside;
  const auto blend = [](T first, T second, float share) {
    return Saturate<T>(Blend(first, second, share));
  };
  return blend(blend(a, b, at.x - float(x)), blend(c, d, at.x - float(x)), at.y - float(y));
}

}  // namespace

void GetRectifiedImage(const StereoCalibrationData& rig, const GRImage_struct* source,
                       GRImage_struct* destination, uint32_t camera, uint32_t interpolation) {
  ThrowUnless(destination->type == OVRA_IMAGE_U8, kTypesDiffer);
  ThrowUnless(camera < rig.cameras.size(), kStereoBadCamera);
  ThrowUnless(HasPixels(source), kNoPixels);
  ThrowUnless(IsOneOf<PixelU8, PixelRGB32, PixelHSL32>(source->type), kTypeNotSupported);
  ThrowUnless(interpolation <= 1, kBadInterpolation);
  ThrowUnless(rig.Suits(source), kSizesDiffer);
  // Owns the temporary image that `grey` may point to, so it must live until the resampling ends.
  std::optional<AutoGRImage> spare;
  const GRImage_struct* grey = ApartFrom(destination, source, spare);
  if (IsColour(source->type)) {
    GreyOfColours(source, spare.emplace(OVRA_IMAGE_U8));
    grey = *spare;
  }
  // Comes after `grey` is settled, because resizing could destroy the source's pixels when both
  // are one image.
  ThrowIfError(ResizeImage(destination, rig.rectifiedSize.width, rig.rectifiedSize.height));
  const StereoCamera& chosen = rig.cameras[camera];
  // The positions lead from rectified pixels to the picture, the reverse of the way the pixels
  // travel.
  const PositionSource from = {chosen.table, chosen, CameraMapping::kToPicture, grey,
                               interpolation == 1};
  ForPixelType<PixelU8, PixelU16>(grey->type, [&]<class P>(P) {
    Rectify(from, PixelsOf<P>(grey), WritablePixelsOf<PixelU8>(destination));
  });
}

void InverseRectifyImage(const StereoCalibrationData& rig, GRImage_struct* image, bool bilinear,
                         float invalid) {
  std::optional<AutoGRImage> spare;
  // Has to precede the resize, which changes the very image being read.
  const GRImage_struct* source = ApartFrom(image, image, spare);
  ThrowIfError(ResizeImage(image, rig.size.width, rig.size.height));
  const PositionSource from = {rig.inverseTable, rig.left(), CameraMapping::kToRectified, source,
                               bilinear};
  ForDisparityType(image->type, [&]<class P>(P) {
    using T = ValueOf<P>;
    const Plane<const T> in = PixelsOf<P>(source);
    const Plane<T> out = WritablePixelsOf<P>(image);
    const Holes<T> holes(invalid, 0);
    const T outside = Truncated<T>(invalid);
    from.ForRows(rig.size, [&](int y, Positions positions) {
      // Truncation copies values unchanged, holes among them; just positions outside get
      // `outside`.
      if (!bilinear) return TruncatedRow(in, positions, std::identity(), outside, out.row(y));
      std::ranges::transform(positions, out.row(y), [&](PointFloat at) {
        return BilinearDisparity(in, at, holes, outside);
      });
    });
  });
}

}  // namespace Stereo
