// Gives the points of a template their values, after learning and after loading alike.
#pragma once

#include "patternmatching/samples/second/store/learnt_record.h"

namespace PatternMatching {

// An image as the sample points see it: itself if it is U8, and a copy by ConvertTo8BitByRange if
// it has 16 bits. Any other type throws kTypesDiffer.
class EightBitView {
 public:
  explicit EightBitView(const GRImage_struct* image);
  operator const GRImage_struct*() const { return image_; }

 private:
  std::optional<AutoGRImage> copy_;
  const GRImage_struct* image_;
};

// The record has its size, which is that of the U8 image, all its points, its ring, and the number
// of rows and point lists of each table. The rest of the tables is filled in.
void CompletePatternTemplate2(PatternTemplate2& record, const GRImage_struct* image,
                              const TemplateGradientData& gradients);

}  // namespace PatternMatching
