/*
 * Runs binary and grey morphology as chains of window minima and maxima. Morph checks the
 * arguments, settles the cases that are plain copies, and hands RunBinary or RunGrey a result
 * image apart from the source. These let a Passes object run one or two chains, then combine the
 * outcome pixel by pixel with the source or with the second image that Passes keeps. The source's
 * pixels must therefore stay unchanged to the end, though its border is filled.
 */
#include "filters/morphology/morphology.h"

#include <optional>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/images/pixel_types.h"

namespace {

using Chain = std::span<const Extreme>;
constexpr Extreme kDilate = Extreme::kMaximum, kErode = Extreme::kMinimum;
constexpr Extreme kDilation[] = {kDilate}, kErosion[] = {kErode};
constexpr Extreme kClosing[] = {kDilate, kErode}, kOpening[] = {kErode, kDilate};
constexpr Extreme kCloseOpenClose[] = {kDilate, kErode, kErode, kDilate, kDilate, kErode};
constexpr Extreme kOpenCloseOpen[] = {kErode, kDilate, kDilate, kErode, kErode, kDilate};

// A long repetition looks this often whether the image still changes.
constexpr int kPassesBetweenLooks = 16;

constexpr auto kSmaller = [](auto a, auto b) { return std::min(a, b); };
constexpr auto kLarger = [](auto a, auto b) { return std::max(a, b); };

bool HaveSamePixels(const GRImage_struct* a, const GRImage_struct* b) {
  bool same = true;
  ForPixelSize(a->type, [&]<class P>(P) {
    for (int y = 0; y < a->height && same; ++y)
      same = std::ranges::equal(PixelsOf<P>(a).line(y), PixelsOf<P>(b).line(y));
  });
  return same;
}

// The passes of one call. Binary ones are grey ones whose results are limited to 1.
class Passes {
 public:
  Passes(GRImage_struct* source, const StructuringElement& element, bool binary)
      : source_(source), shape_(element), binary_(binary) {}

  // The chain, `count` times over, from the source into `result`, which has its size. Only the last
  // pass writes there, as any of them may find no memory.
  void Run(Chain chain, GRImage_struct* result, int count = 1) {
    const int64_t passes = std::ssize(chain) * count;
    GRImage_struct* from = source_;
    for (int64_t done = 0; done < passes; ++done) {
      // The two spares take turns, so a pass does not write the image it reads. Six passes go to
      // spare 0, 1, 0, 1, 0 and then to the result; a single pass makes no spare.
      GRImage_struct* const to = done + 1 < passes ? Made(spare_[done % 2]) : result;
      Pass(from, to, shape_, chain[done % chain.size()]);
      // A pass that changes nothing ends the run, as those after it would change nothing either.
      // That holds because a count above 1 comes with chains of a single step; the longer chains
      // run once and stay below 16. Of 1000 dilations, 16 are enough if passes 15 and 16 agree.
      if ((done + 1) % kPassesBetweenLooks == 0 && HaveSamePixels(from, to))
        return ThrowIfError(CopyImagePixels(to, result));
      from = to;
    }
  }

  void Pass(GRImage_struct* from, GRImage_struct* to, const Footprint& shape,
            Extreme extreme) const {
    // The window reaches over the edge, so the border must be filled in whichever image is read,
    // spares included. This is why from cannot be const.
    ThrowIfError(CopyBorder(from));
    ForGreyType(
        from->type, [&]<class P, class T = ValueOf<P>>(P) {
          const auto in = PixelsOf<P>(from);
          const auto out = WritablePixelsOf<P>(to);
          const size_t cost = out.width * sizeof(T) * (2 + shape.OnRow(0).height / 4);
          // Each band starts the footprint at its own first row, as hexagonal shapes shift with
          // the parity of the row. The limit makes binary results 0 or 1: a minimum of 3 or 200
          // becomes 1, and 0 stays.
          ParallelRowsApart(out.height, cost, [&](int begin, int end) {
            WindowExtreme(in.rows(begin, end), out.rows(begin, end), shape.FromRow(begin), extreme,
                          binary_ ? T{1} : kTop<T>);
          });
        });
  }

  // An image for a second result, which is made before the first one is written.
  GRImage_struct* Other() { return Made(other_); }

 private:
  // The image is made at the first request and kept, so later calls of Other() return the one
  // already written. It has the source's border because a later pass may read it.
  GRImage_struct* Made(std::optional<AutoGRImage>& image) const {
    if (!image) image.emplace(source_->type, source_->width, source_->height, source_->border);
    return *image;
  }

  GRImage_struct* source_;
  Footprint shape_;
  bool binary_;
  std::optional<AutoGRImage> spare_[2], other_;
};

// result = rule(result, operands...)
template <class P, class Rule, class... Images>
void Combine(GRImage_struct* result, Rule rule, Images... operands) {
  ParallelMapPixels(WritablePixelsOf<P>(result), rule, PixelsOf<P>(result),
                    PixelsOf<P>(operands)...);
}

template <class Rule>
void CombineGrey(GRImage_struct* result, Rule rule, const GRImage_struct* operand) {
  ForGreyType(result->type, [&]<class P>(P) { Combine<P>(result, rule, operand); });
}

// The operations that binary and grey images share; any other is the opening.
void RunSingleChain(Passes& passes, GRImage_struct* result, int operation, int count) {
  // The count reaches dilation and erosion alone; closing and opening run once whatever it is.
  // Grey gradients and hit-or-miss also arrive here and become openings.
  if (operation == MorphDilation) return passes.Run(kDilation, result, count);
  if (operation == MorphErosion) return passes.Run(kErosion, result, count);
  passes.Run(operation == MorphClosing ? kClosing : kOpening, result);
}

void HitOrMiss(GRImage_struct* source, GRImage_struct* result, const StructuringElement& element,
               Passes& passes) {
  // Other() becomes nonzero where an object pixel lies under a position around the shape, and the
  // erosion gives 1 where the whole shape lies on object. A pixel matches when hit is 1 and miss
  // is 0; 1 and 1, or 0 and 0, give 0.
  passes.Pass(source, passes.Other(), Footprint(element, Footprint::kAroundShape), kDilate);
  passes.Run(kErosion, result);
  Combine<PixelU8>(
      result, [](uint8_t hit, uint8_t miss) { return uint8_t(hit > miss); }, passes.Other());
}

void RunBinary(GRImage_struct* source, GRImage_struct* result, const StructuringElement& element,
               int operation, int count) {
  // Object pixels of the source may hold any value but 0, so these rules test against 0 and return
  // 0 or 1: a result of 0 and a source of 200 give 1 in either. The result is the first argument,
  // the operand the second.
  const auto either = [](uint8_t a, uint8_t b) { return uint8_t((a | b) != 0); };
  const auto firstOnly = [](uint8_t a, uint8_t b) { return uint8_t((a != 0) & (b == 0)); };
  const auto secondOnly = [](uint8_t a, uint8_t b) { return uint8_t((a == 0) & (b != 0)); };
  Passes passes(source, element, /*binary=*/true);
  switch (operation) {
    case MorphAutoMedian:
      passes.Run(kOpenCloseOpen, passes.Other());
      passes.Run(kCloseOpenClose, result);
      return Combine<PixelU8>(result, kSmaller, passes.Other());
    case MorphGradient:
      passes.Run(kErosion, passes.Other());
      passes.Run(kDilation, result);
      return Combine<PixelU8>(result, firstOnly, passes.Other());
    case MorphOuterGradient:
      passes.Run(kDilation, result);
      return Combine<PixelU8>(result, firstOnly, source);
    case MorphInnerGradient:
      passes.Run(kErosion, result);
      return Combine<PixelU8>(result, secondOnly, source);
    case MorphHitOrMiss:
      return HitOrMiss(source, result, element, passes);
    case MorphProperClosing:
      passes.Run(kOpenCloseOpen, result);
      return Combine<PixelU8>(result, either, source);
    case MorphProperOpening:
      passes.Run(kCloseOpenClose, result);
      return Combine<PixelU8>(result, kSmaller, source);
    case MorphThickening:
      HitOrMiss(source, result, element, passes);
      return Combine<PixelU8>(result, either, source);
    case MorphThinning:
      HitOrMiss(source, result, element, passes);
      return Combine<PixelU8>(result, secondOnly, source);
    default:
      return RunSingleChain(passes, result, operation, count);
  }
}

void RunGrey(GRImage_struct* source, GRImage_struct* result, const StructuringElement& element,
             int operation, int count) {
  Passes passes(source, element, /*binary=*/false);
  switch (operation) {
    case MorphAutoMedian:
      passes.Run(kOpenCloseOpen, passes.Other());
      passes.Run(kCloseOpenClose, result);
      // The order counts: the minimum with the source comes first, then the maximum with the other
      // chain. If result holds 5 and Other() 3, a source of 9 gives 5, one of 4 gives 4, and one
      // of 1 gives 3.
      CombineGrey(result, kSmaller, source);
      return CombineGrey(result, kLarger, passes.Other());
    case MorphProperClosing:
      passes.Run(kOpenCloseOpen, result);
      return CombineGrey(result, kLarger, source);
    case MorphProperOpening:
    case MorphThickening:
    case MorphThinning:
      passes.Run(kCloseOpenClose, result);
      return CombineGrey(result, kSmaller, source);
    default:
      return RunSingleChain(passes, result, operation, count);
  }
}

void Morph(GRImage_struct* source, GRImage_struct* destination, const StructuringElement& element,
           int operation, int count, bool binary) {
  ThrowUnless(source && destination, kNotAnImage);
  ThrowUnless(binary ? source->type == OVRA_IMAGE_U8 : IsGrey(source->type), kTypeNotSupported);
  ThrowUnless(element.reach() <= source->border, kBorderTooSmall);
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(element.HasPositions(binary ? 1 : 3), kBadKernelSize);

  // Numbers outside the enumeration take its nearest end, so -1 runs the auto median and 13 the
  // thinning.
  operation = std::clamp<int>(operation, MorphAutoMedian, MorphThinning);
  const bool repeats = operation == MorphDilation || operation == MorphErosion;
  // A count below 1 matters just to dilation and erosion, and a blank element just to grey images;
  // a binary erosion by a blank element goes on and gives 1 everywhere. The copies keep the pixel
  // values, so a binary 7 stays 7.
  if ((repeats && count < 1) || (!binary && element.IsBlank()) || !HasPixels(source)) {
    ThrowIfError(CopyAttributes(source, destination));
    return ThrowIfError(CopyImagePixels(source, destination));
  }
  WriteApart(source, destination, [&](GRImage_struct* result) {
    PrepareDestination(source, result);
    (binary ? RunBinary : RunGrey)(source, result, element, operation, count);
  });
}

}  // namespace

Status MorphologyImpl(GRImage_struct* source, GRImage_struct* destination,
                      const StructuringElement& element, int operation, int count) {
  return StatusOf([&] { Morph(source, destination, element, operation, count, /*binary=*/true); });
}

Status GrayMorphologyImpl(GRImage_struct* source, GRImage_struct* destination,
                          const StructuringElement& element, int operation, int count) {
  return StatusOf([&] { Morph(source, destination, element, operation, count, /*binary=*/false); });
}
