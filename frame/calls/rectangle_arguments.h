// Rectangles as the callers of exported functions pass them.
#pragma once

#include "frame/calls/export.h"
#include "platform/host/handles.h"
#include "platform/services/regions/rectangles.h"

// The check of a C rectangle; BoundsOf converts it.
inline Step NotNegative(const Rect_struct& rectangle) {
  return Require(rectangle.width >= 0 && rectangle.height >= 0, kBadRectangle);
}

// From a host array of left, top, right and bottom. An edge that it lacks is the image's.
inline RectBounds HostBounds(GWHandle rectangle) {
  const auto given = HostElements<const int32_t>(rectangle);
  const auto entry = [&](size_t i, int32_t absent) { return i < given.size() ? given[i] : absent; };
  return {entry(0, 0), entry(1, 0), entry(2, INT32_MAX), entry(3, INT32_MAX)};
}
