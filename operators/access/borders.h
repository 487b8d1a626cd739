/*
 * Chooses the image function that fills a border by a method numbered like the public constants;
 * any other number gives kBadBorderMethod.
 */
#pragma once

#include "ovra/borders.h"
#include "platform/services/images/images.h"

enum class BorderMethod {
  kMirror = OVRA_BORDER_MIRROR,
  kCopy = OVRA_BORDER_COPY,
  kClear = OVRA_BORDER_CLEAR
};

inline Status FillBorderBy(GRImage_struct* image, BorderMethod method) {
  if (method == BorderMethod::kMirror) return MirrorBorder(image);
  if (method == BorderMethod::kCopy) return CopyBorder(image);
  return method == BorderMethod::kClear ? ClearBorder(image) : kBadBorderMethod;
}
