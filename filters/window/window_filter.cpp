/*
 * Runs filters that cannot work in place and that read pixels beyond the edge of their source.
 * PrepareWindowSource comes first, since it fills the border that the windows reach into.
 * FilterUnderMask then lets the filter write a target apart from the source and puts the source's
 * pixels back where the mask is 0.
 */
#include "filters/window/window_filter.h"

#include "frame/objects/image_holder.h"

namespace {

void RestoreOutsideMask(const PixelOperationRecord& record) {
  ForGreyType(
      record.firstType, [&]<class P, class T = ValueOf<P>>(P) {
        const auto choose = [](T filtered, T given, uint8_t chosen) {
          return chosen ? filtered : given;
        };
        const Plane<T> out = DestinationOf<T>(record);
        // The output is also the first input: with filtered 90, source 40 and mask 0 the pixel
        // becomes 40 again, with any other mask value it stays 90.
        ParallelMapPixels(out, choose, out, FirstOf<T>(record), MaskPlaneOf(record));
      });
}

}  // namespace

void PrepareWindowSource(GRImage_struct* source, int reach, BorderMethod method) {
  ThrowUnless(source, kNotAnImage);
  ThrowUnless(IsGrey(source->type), kTypeNotSupported);
  ThrowUnless(reach <= source->border, kBorderTooSmall);
  ThrowIfError(FillBorderBy(source, method));
}

void FilterUnderMask(const GRImage_struct* source, const GRImage_struct* mask,
                     GRImage_struct* destination,
                     FunctionRef<void(const PixelOperationRecord&)> filter) {
  ThrowUnless(destination, kNotAnImage);
  WriteApart(source, destination, [&](GRImage_struct* target) {
    const auto transform = [&](const PixelOperationRecord& record) {
      filter(record);
      if (mask) RestoreOutsideMask(record);
    };
    TransformUnderMask(source, mask, target, transform);
  });
}

void CopyRecord(const PixelOperationRecord& record) {
  FilterBands(record, /*cost=*/1, [](auto in, auto out) {
    for (int y = 0; y < out.height; ++y) std::ranges::copy(in.line(y), out.row(y));
  });
}
