// The road of the operators that give each pixel a new value, everywhere or under a U8 mask.
// Failures are thrown.
#pragma once

#include "frame/parallel.h"
#include "operators/pixelwise/pixel_rows.h"

// Gives `destination`, which has the source's type and may be the source or the mask, the source's
// size, attributes and the pixels that lie beyond the mask. `transform` writes all the others, if
// there are any.
void TransformUnderMask(const GRImage_struct* source, const GRImage_struct* mask,
                        GRImage_struct* destination,
                        FunctionRef<void(const PixelOperationRecord&)> transform);

// Whether there is a mask, and it has no pixel over the image.
bool MissesImage(const GRImage_struct* mask, const GRImage_struct* image);

// destination = rule(first), or `first` itself where the record has a mask and that is 0.
template <class T, class Rule>
void MapUnderMask(const PixelOperationRecord& record, Rule rule) {
  if (!record.isMasked)
    return ParallelMapPixels(DestinationOf<T>(record), rule, FirstOf<T>(record));
  const auto masked = [=](T pixel, uint8_t chosen) { return chosen ? T(rule(pixel)) : pixel; };
  ParallelMapPixels(DestinationOf<T>(record), masked, FirstOf<T>(record),
                    SecondOf<uint8_t>(record));
}
