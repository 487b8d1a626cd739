// Image pyramids of U8, I16 and U16 images, and the filters that come before them. Failures are
// thrown. No source is written, its border included.
#pragma once

#include <deque>

#include "platform/services/images/scratch_image.h"

namespace PatternMatching {

inline constexpr int kHighestPyramidLevel = 10;
inline void CheckPyramidLevel(int level) {
  ThrowUnless(level >= 0 && level <= kHighestPyramidLevel, kBadPyramidLevel);
}

// Any other value is kNoFilter. The edge filters need a border of 1, the diffusion one of 3.
enum FilterMode : int32_t {
  kNoFilter = 0,
  kSobelLogarithmFilter = 1,
  kSobelFilter = 2,
  kDiffusionFilter = 3,  // leaves level 0 alone, and halves by diffusion
};

// Level 0 of a template that is already learnt, whatever border its image has now. `destination`,
// another image of its type, takes its size and bit depth.
void PreprocessLearnImage(int filterMode, const GRImage_struct* source,
                          GRImage_struct* destination);

// How kDiffusionFilter halves, for the whole process.
struct NonLinearPyramidSettings {
  double rate = 0.142;
  int32_t contrast = 30, iterations = 1;
};
void SetNonLinearPyramidSettings(const NonLinearPyramidSettings& settings);

// Level 0 is the filtered source, and each further level half of the one before it, rounded up.
//
// Level 0 is the source itself where the filter leaves it alone: the source must outlive the
// pyramid, and no level has border pixels to rely on. Levels may lack attributes, so ask the source
// for the bit depth.
class ImagePyramid {
 public:
  // Above the first level on which `reference`, the template, has shrunk to about 16 pixels, the
  // levels are smoothed less. Without one, all are halved alike.
  ImagePyramid(const GRImage_struct* source, const ImageInfo* reference, int top,
               int filterMode = kNoFilter);

  // Of a U8 mask that goes with an image of this filter mode: above level 0, 127 or more becomes
  // 255 and all else 0.
  static ImagePyramid OfMask(const GRImage_struct* mask, const ImageInfo* reference, int top,
                             int filterMode = kNoFilter);

  int top() const { return int(levels_.size()) - 1; }
  const GRImage_struct* operator[](int level) const { return levels_[level]; }

 private:
  ImagePyramid() = default;
  void AddLevels(const ImageInfo* reference, int top, int filterMode);

  std::deque<AutoGRImage> owned_;
  std::deque<const GRImage_struct*> levels_;
};

// Enlarges `image` by 2^level into `destination`, another image of its type.
void ExpandPyramidLevel(const GRImage_struct* image, GRImage_struct* destination, int level);

}  // namespace PatternMatching
