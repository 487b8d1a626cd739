// Scratch images, and the first steps of every engine that writes a destination.
#pragma once

#include "platform/services/images.h"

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
using AutoImage = AutoGRImage;

// Gives `destination` the attributes and the size of `source`, which it may be.
inline void PrepareDestination(const GRImage_struct* source, GRImage_struct* destination) {
  ThrowIfError(CopyAttributes(source, destination));
  ThrowIfError(ResizeImage(destination, source->width, source->height));
}
