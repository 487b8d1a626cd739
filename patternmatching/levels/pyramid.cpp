/*
 * Builds image pyramids by repeated halving, and enlarges levels again. The constructor provides
 * level 0, either the caller's image or an owned edge image, and AddLevels then derives each level
 * from the one before it. Its loop chooses between three ways of halving: diffusion or Gaussian up
 * to a cap set by the template's size, and binomial above it. Pyramids share nothing but the
 * diffusion settings, which a mutex guards.
 */
#include "patternmatching/levels/pyramid.h"

#include <mutex>

#include "filters/window/convolution.h"
#include "filters/window/diffusion.h"
#include "filters/window/edge_filter.h"
#include "frame/parallel.h"
#include "operators/levels/math_transform.h"
#include "ovra/filters.h"
#include "platform/kernels/halve.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/resample.h"

namespace PatternMatching {
namespace {

// Every level above 0 of a diffused pyramid is made with this border, since it may be the source
// of the next halving.
constexpr int kDiffusionBorder = 3;

// Guards `currentSettings`, whose three values must be read and replaced together.
std::mutex settingsMutex;
NonLinearPyramidSettings currentSettings;

int HalfOf(int side) { return DivideRoundingUp(side, 2); }

bool FindsEdges(int filterMode) {
  return filterMode == kSobelLogarithmFilter || filterMode == kSobelFilter;
}

void CopyWithDepth(const GRImage_struct* source, GRImage_struct* destination) {
  ThrowIfError(CopyImagePixels(source, destination));
  ThrowIfError(SetBitDepth(destination, BitDepthOf(source)));
}

void FindEdges(int filterMode, const GRImage_struct* source, int border,
               GRImage_struct* destination) {
  constexpr float kWeakestEdge = 10;
  // The filter works on a copy with a border, so whatever happens to border pixels does not reach
  // the caller's source.
  const AutoGRImage bordered(source->type, 0, 0, border);
  CopyWithDepth(source, bordered);
  ThrowIfError(EdgeFilterImpl(bordered, nullptr, destination, OVRA_EDGE_SOBEL, kWeakestEdge));
  if (filterMode == kSobelLogarithmFilter)
    ThrowIfError(MathTransformImpl(destination, nullptr, destination, OVRA_TRANSFORM_LOG, {}, 0));
}

void RequireDiffusible(const GRImage_struct* image) {
  ThrowUnless(image->border >= kDiffusionBorder, kBorderTooSmall);
  ThrowUnless(image->width >= 4 && image->height >= 4, kSizesDiffer);
}

// The last level that is smoothed in full.
int ReductionCap(const ImageInfo* reference, int top) {
  // A shorter side of 100 gives 50, 26 and 14, so the cap is 3. The level that gets down to 16 or
  // less is still smoothed in full, because the cap is raised before the test.
  constexpr int kSmallSide = 16;
  if (!reference) return top;
  int side = std::min(reference->width, reference->height), cap = 0;
  while (cap < top) {
    ++cap;
    side = side / 2 + side / 2 % 2;  // to even numbers, unlike the levels themselves
    if (side <= kSmallSide) break;
  }
  return cap;
}

template <class In, class Out>
void HalveOnAllCores(Plane<const In> in, Plane<Out> out) {
  ParallelRows(out.height, 3 * in.width * sizeof(In),
               [&](int begin, int end) { HalveRows(in, out, begin, end); });
}

// 16-bit levels are rounded from a chain of floats, so that errors do not add up. `exact` holds the
// source in that chain, if it is not level 0, and afterwards the result.
void HalveByGaussian(const GRImage_struct* source, GRImage_struct* half,
                     std::unique_ptr<AutoGRImage>& exact) {
  if (source->type == OVRA_IMAGE_U8)
    return HalveOnAllCores(PixelsOf<PixelU8>(source), WritablePixelsOf<PixelU8>(half));
  ForPixelType<PixelI16, PixelU16>(source->type, [&]<class P>(P) {
    auto next = std::make_unique<AutoGRImage>(OVRA_IMAGE_FLOAT, half->width, half->height);
    const Plane<float> floats = WritablePixelsOf<PixelFloat32>(*next);
    // Without `exact` the source is level 0, whose integers carry no rounding error yet.
    if (exact) {
      HalveOnAllCores(PixelsOf<PixelFloat32>(*exact), floats);
    } else {
      HalveOnAllCores(PixelsOf<P>(source), floats);
    }
    const auto round = [](float value) { return Saturate<ValueOf<P>>(value + 0.5f); };
    ParallelMapPixels(WritablePixelsOf<P>(half), round, floats);
    // Only now may the old chain image go, as the halving above read from it.
    exact = std::move(next);
  });
}

void HalveByDiffusion(const GRImage_struct* source, GRImage_struct* half) {
  // The settings are copied and the lock released before the filter runs, so a change need not
  // wait for it and takes effect from the next level halved.
  std::unique_lock lock(settingsMutex);
  const auto [rate, contrast, iterations] = currentSettings;
  lock.unlock();
  ThrowIfError(NonLinearFilterImpl(source, half, rate, contrast, iterations, /*halves=*/true));
}

void HalveByBinomial(const GRImage_struct* source, GRImage_struct* half) {
  // The weights add up to 16, hence the divisor: a flat area keeps its value.
  const ConvolutionKernel binomial{3, 3, {1, 2, 1, 2, 4, 2, 1, 2, 1}};
  const AutoGRImage bordered(source->type, 0, 0, 1), smooth(source->type);
  ThrowIfError(CopyImagePixels(source, bordered));
  ThrowIfError(ConvolveImpl(bordered, nullptr, smooth, binomial, /*divisor=*/16,
                            BorderMethod::kMirror, /*rounding=*/0));
  ThrowIfError(ResampleImpl(smooth, half, nullptr, half->width, half->height, kResampleZeroOrder));
}

template <class P>
void DoubleInPlace(GRImage_struct* image) {
  // `small` keeps the old pixels, because the last step overwrites `image` with the doubled ones.
  const AutoGRImage small(P::kType), large(P::kType, 2 * image->width, 2 * image->height);
  ThrowIfError(ConvertPixels(image, small));
  EnlargePixels(PixelsOf<P>(small), WritablePixelsOf<P>(large));
  ThrowIfError(ConvertPixels(large, image));
}

}  // namespace

void PreprocessLearnImage(int filterMode, const GRImage_struct* source,
                          GRImage_struct* destination) {
  if (FindsEdges(filterMode)) {
    FindEdges(filterMode, source, /*border=*/1, destination);
  } else {
    CopyWithDepth(source, destination);
  }
}

void SetNonLinearPyramidSettings(const NonLinearPyramidSettings& settings) {
  const std::lock_guard lock(settingsMutex);
  currentSettings = settings;
}

ImagePyramid::ImagePyramid(const GRImage_struct* source, const ImageInfo* reference, int top,
                           int filterMode) {
  ThrowUnless(source, kNotAnImage);
  ThrowUnless(IsInteger(source->type), kTypeNotSupported);
  if (filterMode == kDiffusionFilter) RequireDiffusible(source);
  if (FindsEdges(filterMode))
    FindEdges(filterMode, source, source->border, owned_.emplace_back(source->type));
  // Adding to the end of a deque does not move its elements, so the images in `owned_` stay put
  // while `levels_` points at them.
  levels_.push_back(owned_.empty() ? source : owned_.front().get());
  AddLevels(reference, top, filterMode);
}

ImagePyramid ImagePyramid::OfMask(const GRImage_struct* mask, const ImageInfo* reference, int top,
                                  int filterMode) {
  ThrowUnless(mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ImagePyramid pyramid;
  pyramid.levels_.push_back(mask);
  pyramid.AddLevels(reference, top, filterMode);
  // `owned_` holds just the levels above 0, so the caller's mask is not written. They are cut to 0
  // and 255 only after all are made, so that each is halved from smoothed greys.
  for (const AutoGRImage& level : pyramid.owned_) {
    const Plane<uint8_t> pixels = WritablePixelsOf<PixelU8>(level);
    MapPixels(
        pixels, [](uint8_t value) { return uint8_t(value >= 127 ? 255 : 0); }, pixels);
  }
  return pyramid;
}

void ImagePyramid::AddLevels(const ImageInfo* reference, int top, int filterMode) {
  const int cap = ReductionCap(reference, top);
  const bool diffuses = filterMode == kDiffusionFilter;
  // Matches the current source whenever it is set: the levels above the cap come last, and no
  // Gaussian halving follows them.
  std::unique_ptr<AutoGRImage> exact;
  for (int level = 1; level <= top; ++level) {
    const GRImage_struct* source = levels_.back();
    GRImage_struct* half =
        owned_.emplace_back(source->type, HalfOf(source->width), HalfOf(source->height),
                            diffuses ? kDiffusionBorder : 0);
    levels_.push_back(half);
    // An empty level is still listed, so that the pyramid reaches `top`.
    if (!HasPixels(half)) continue;
    if (level > cap) {
      HalveByBinomial(source, half);
    } else if (diffuses) {
      HalveByDiffusion(source, half);
    } else {
      HalveByGaussian(source, half, exact);
    }
  }
}

void ExpandPyramidLevel(const GRImage_struct* image, GRImage_struct* destination, int level) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  ThrowIfError(CopyImagePixels(image, destination));
  for (int step = 0; step < level; ++step) {
    // 16-bit images are enlarged as floats, but return to their own type after each step.
    if (image->type == OVRA_IMAGE_U8) {
      DoubleInPlace<PixelU8>(destination);
    } else {
      DoubleInPlace<PixelFloat32>(destination);
    }
  }
}

}  // namespace PatternMatching
