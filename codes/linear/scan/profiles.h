// Grey levels across a label.
#pragma once

#include <vector>

#include "codes/linear/boxes.h"
#include "platform/services/images/scratch_image.h"

namespace barcode {

struct Rows {
  int first, step, count;
};

// The mean of these rows in the columns from `left` to before `right`. All lie in the image.
void AverageLineProfiles(const GRImage_struct* image, int left, int right, Rows rows,
                         std::vector<double>& profile);

inline constexpr float kLevelOutsideImage = 255;

// A box of an image, set upright at twice its size, or smaller so as to have 1024 columns. Only the
// rows that are asked for are sampled.
class UprightView {
 public:
  explicit UprightView(const GRImage_struct* image) : image_(image), samples_(image->type) {}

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
  Outline outline_{};
  int width_ = 0, height_ = 0;
  double scale_ = 1;
};

}  // namespace barcode
