// Shapes painted with a brush. The work depends on what is visible, not on a shape's size, and
// points that are not finite paint nothing. Boxes have right and bottom outside.
#pragma once

#include "platform/services/drawing/brush.h"

// The least box that holds both pixels.
RectBounds BoundsAround(Point_struct a, Point_struct b);

// Where two parts of a line meet, a brush that does not cover paints twice. Lines wider than one
// pixel have round ends.
void PaintPolyline(const Brush& brush, std::span<const PointDouble> points, uint32_t width = 1,
                   bool closed = false);

// These change each pixel once.
void FillPolygon(const Brush& brush, std::span<const PointDouble> corners);
void PaintRect(const Brush& brush, const RectBounds& box, bool filled);
void PaintOval(const Brush& brush, const RectBounds& box, bool filled);

// The points centre + u cos t + v sin t.
struct EllipticArc {
  PointDouble centre, u, v;
  double start, sweep;  // of t, in radians
};
// A polyline that looks like the arc within `clip` when it is painted `width` pixels wide.
std::vector<PointDouble> Flattened(const EllipticArc& arc, const RectBounds& clip, uint32_t width);
