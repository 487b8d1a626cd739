#pragma once

#include <algorithm>

#include "platform/services/images/pixel_types.h"

// An edge beyond the range of 32 bits stays at its end, so a huge size means "all the rest".
inline RectBounds BoundsOf(const Rect_struct& rect) {
  return {rect.left, rect.top, Saturate<int32_t>(int64_t{rect.left} + rect.width),
          Saturate<int32_t>(int64_t{rect.top} + rect.height)};
}

inline Rect_struct RectOf(const RectBounds& bounds) {
  return {bounds.top, bounds.left, Saturate<int32_t>(int64_t{bounds.bottom} - bounds.top),
          Saturate<int32_t>(int64_t{bounds.right} - bounds.left)};
}

inline RectBounds BoundsOf(const ImageInfo* image) { return {0, 0, image->width, image->height}; }

// In the image.
inline RectBounds CoveredBounds(const MaskPart& part) {
  return {part.imageX, part.imageY, part.imageX + part.width, part.imageY + part.height};
}

inline bool IsEmpty(const RectBounds& bounds) {
  return bounds.right <= bounds.left || bounds.bottom <= bounds.top;
}

inline bool Contains(const RectBounds& bounds, Point_struct p) {
  return p.x >= bounds.left && p.x < bounds.right && p.y >= bounds.top && p.y < bounds.bottom;
}
inline bool IsInside(const ImageInfo* image, Point_struct p) {
  return Contains(BoundsOf(image), p);
}

// Whether `inner` has pixels, and all of them lie in `outer`.
inline bool Covers(const RectBounds& outer, const RectBounds& inner) {
  return !IsEmpty(inner) && inner.left >= outer.left && inner.top >= outer.top &&
         inner.right <= outer.right && inner.bottom <= outer.bottom;
}

// All 0 when the two have no pixel in common.
inline RectBounds Intersection(const RectBounds& a, const RectBounds& b) {
  const RectBounds common{std::max(a.left, b.left), std::max(a.top, b.top),
                          std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
  return IsEmpty(common) ? RectBounds{} : common;
}

inline RectBounds BoxAroundBoth(const RectBounds& a, const RectBounds& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom)};
}

// Calls visit(part) for what lies around `hole`, a part of `whole`. It may be all 0 only if `whole`
// begins at (0, 0), as an image does.
template <class Visit>
void ForPartsAround(const RectBounds& hole, const RectBounds& whole, const Visit& visit) {
  const RectBounds parts[] = {{whole.left, whole.top, whole.right, hole.top},
                              {whole.left, hole.top, hole.left, hole.bottom},
                              {hole.right, hole.top, whole.right, hole.bottom},
                              {whole.left, hole.bottom, whole.right, whole.bottom}};
  for (const RectBounds& part : parts) {
    if (!IsEmpty(part)) visit(part);
  }
}

// Throws.
inline void ClearAround(const RectBounds& hole, GRImage_struct* image) {
  const uint64_t zero = 0;
  ForPartsAround(hole, BoundsOf(image),
                 [&](const RectBounds& part) { ThrowIfError(FillImageRect(image, part, &zero)); });
}

template <class T>
Plane<T> PartOf(Plane<T> plane, const RectBounds& bounds) {
  return plane.part(bounds.left, bounds.top, bounds.right - bounds.left,
                    bounds.bottom - bounds.top);
}
