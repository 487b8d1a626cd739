// What the find tools show of their work, in one group of an image's overlay. Failures are thrown.
#pragma once

#include <optional>
#include <string_view>

#include "gauging/straightedge/straight_edges.h"
#include "ovra/find.h"

struct ArrowParts {
  bool line = true, headAtStart = false, headAtEnd = true;
};
// The heads are outlines, 6 pixels long.
void OverlayArrowLine(GRImage_struct* image, const LineFloat& line, RGB_struct colour,
                      ArrowParts parts, std::string_view group);

// Each function draws only if its colour is given.
struct FindOverlays {
  std::optional<RGB_struct> searchArea, searchLines, edges,
      result = RGB_struct{0, 0, /*red=*/0xFF, 0};
  std::string_view group;

  void OverlaySearchArea(GRImage_struct* image, const ROI_struct* roi) const;
  void OverlaySearchLines(GRImage_struct* image, std::span<const SearchLineReport> lines) const;
  void OverlaySearchArcs(GRImage_struct* image, std::span<const SearchArcReport> arcs,
                         uint32_t direction) const;
  // Only the first edge under the two fit modes of StraightEdgeMode_enum.
  void OverlayEdgeMarks(GRImage_struct* image, std::span<const EdgeInfo> found, bool rectangles,
                        uint32_t mode) const;
  void OverlayEdgePoints(GRImage_struct* image, std::span<const EdgeInfo> found) const;
  // Where the calibration is non-linear, lines are drawn as they bend in the image.
  void OverlayStraightEdgeResults(GRImage_struct* image, std::span<const StraightEdge> lines) const;
  void OverlayLineResult(GRImage_struct* image, const ConcentricEdgeResult& line) const;
  void OverlayCircleResult(GRImage_struct* image, PointFloat centre, double radius) const;
  void OverlayAxis(GRImage_struct* image, const LineFloat& axis) const;
};
