// A template image at one angle, as learning and the rotation cache both must see it.
#pragma once

#include "patternmatching/levels/pyramid.h"
#include "patternmatching/levels/work_images.h"

namespace PatternMatching {

// The image turned into its bounding box, with its border mean around it, and the levels of that.
class TurnedPyramid {
 public:
  static TurnedPyramid OfImage(const GRImage_struct* image, int degrees, int top, int filterMode) {
    return {image, degrees, int32_t(ComputeBorderMean(image) + 0.5), top, filterMode, false};
  }
  // What is brought in from outside is masked.
  static TurnedPyramid OfMask(const GRImage_struct* mask, int degrees, int top, int filterMode) {
    return {mask, degrees, 255, top, filterMode, true};
  }

  const GRImage_struct* operator[](int level) const { return (*pyramid_)[level]; }

 private:
  TurnedPyramid(const GRImage_struct* image, int degrees, int32_t fill, int top, int filterMode,
                bool isMask)
      : turned_(image->type, 0, 0, /*border=*/filterMode == kNoFilter ? 0 : 3) {
    ThrowIfError(SetBitDepth(turned_, BitDepthOf(image)));
    RotateImageToBoundingBox(image, turned_, degrees, fill);
    pyramid_.emplace(isMask ? ImagePyramid::OfMask(turned_, image, top, filterMode)
                            : ImagePyramid(turned_, image, top, filterMode));
  }

  AutoGRImage turned_;
  std::optional<ImagePyramid> pyramid_;
};

}  // namespace PatternMatching
