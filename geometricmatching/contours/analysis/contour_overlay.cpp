/*
 * Draws a contour's points and its fitted equation as overlays, each only if enabled and present.
 */
#include "geometricmatching/contours/analysis/contour_overlay.h"

#include "geometricmatching/contours/contour.h"

namespace GeometricMatching {

void ContourOverlay(GRImage_struct* image, const GRImage_struct* contourImage,
                    const ContourOverlaySettings_struct& points,
                    const ContourOverlaySettings_struct& fit, std::string_view group) {
  const bool own = !contourImage || contourImage == image;
  const auto contour = GetContour(own ? image : contourImage);
  // A contour taken from another image is moved by its stored offset; the image's own is drawn in
  // place.
  const PointDouble shift = own ? PointDouble{} : contour->offset;
  if (points.enabled && !contour->pixel.points.empty()) {
    std::vector<PointDouble> outline = contour->pixel.points;
    // Adds the closing segment; the check above ensures there is a first point.
    if (contour->closed) outline.push_back(outline.front());
    DrawPolyline(image, std::move(outline), shift, points, group);
  }
  if (fit.enabled && contour->pixel.fit) contour->pixel.fit->DrawOverlay(image, shift, fit, group);
}

}  // namespace GeometricMatching
