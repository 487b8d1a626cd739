// Grey levels across a label.
#pragma once

#include <vector>

#include "codes/linear/boxes.h"
#include "platform/services/images/scratch_image.h"

namespace barcode {

struct Rows {
  int first, step, count;
};

// The level of paper: 255, or in a brighter image that of the brightest of up to 65,536 pixels.
float WhiteLevel(const GRImage_struct* image);

// The mean of these rows in the columns from `left` to before `right`. All lie in the image.
void AverageLineProfiles(const GRImage_struct* image, int left, int right, Rows rows,
                         std::vector<double>& profile);

// A box of an image, set upright at twice its size, or smaller so as to have 1024 columns. Only the
// rows that are asked for are sampled.
class UprightView {
 public:
  // `outside` is the level of what lies outside the image.
  UprightView(const GRImage_struct* image, float outside)
      : image_(image), samples_(image->type), outside_(outside) {}

  void Aim(const TurnedBox& box);
  int width() const { return width_; }
  int height() const { return height_; }
  double scale() const { return scale_; }  // samples for a pixel
  bool BeginsOutsideImage() const;

  // Valid until the next call.
  const GRImage_struct* Sample(Rows rows);
  void Average(Rows rows, std::vector<double>& profile);

 private:
  const GRImage_struct* image_;
  AutoGRImage samples_;
  float outside_;
  Outline outline_{};
  int width_ = 0, height_ = 0;
  double scale_ = 1;
};

}  // namespace barcode
