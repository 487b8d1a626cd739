// Scratch images, and what lets a destination be one of the sources.
#pragma once

#include <optional>

#include "platform/services/images/images.h"

// Owns a scratch image for a scope. It may be resized, cast, and swapped with a caller's image.
class AutoGRImage {
 public:
  explicit AutoGRImage(uint32_t type, int width = 0, int height = 0, int border = 0) {
    ThrowIfError(NewUnlockableImage(&image_, type, width, height, border));
  }
  // Type, size, border and attributes of the model: what an engine works into before SwapImages.
  explicit AutoGRImage(const GRImage_struct* model)
      : AutoGRImage(model->type, model->width, model->height, model->border) {
    ThrowIfError(CopyAttributes(model, image_));
  }
  ~AutoGRImage() { (void)DisposeUnlockableImage(image_); }
  AutoGRImage(const AutoGRImage&) = delete;
  AutoGRImage& operator=(const AutoGRImage&) = delete;

  GRImage_struct* get() const { return image_; }
  GRImage_struct* operator->() const { return image_; }
  operator GRImage_struct*() const { return image_; }

 private:
  GRImage_struct* image_ = nullptr;
};

// `input`, or a copy in `spare` when it is the image that is about to be written. The copy has the
// pixels, the offset and the width of the border.
inline const GRImage_struct* ApartFrom(const GRImage_struct* written, const GRImage_struct* input,
                                       std::optional<AutoGRImage>& spare) {
  if (input != written) return input;
  ThrowIfError(CopyImagePixels(input, spare.emplace(input->type, 0, 0, input->border)));
  ThrowIfError(SetOffset(*spare, input->xOffset, input->yOffset));
  return *spare;
}

// As SwapImages, for a result that was made in place of the image. Attached objects that were not
// learnt from pixels, such as a classifier, stay; a calibration, an overlay or custom data do not.
Status ReplaceImage(GRImage_struct* image, GRImage_struct* result);

// Calls write(target) on the destination or, if that is the source, on an empty image of its type
// and border. That one replaces it afterwards, attributes included, unless `write` throws.
template <class Write>
void WriteApart(const GRImage_struct* source, GRImage_struct* destination, const Write& write) {
  if (source != destination) return write(destination);
  const AutoGRImage target(source->type, 0, 0, source->border);
  write(target.get());
  ThrowIfError(ReplaceImage(destination, target));
}
