// The six blades of a photograph, for comparisons.
#pragma once

#include <opencv2/imgproc.hpp>

#include "testing/peer.h"

struct Blades {
  using Outline = std::vector<cv::Point>;

  // `image` is already loaded here, as member initializers run before this body. Otsu's method
  // picks the threshold, so the 0 is ignored. The limits on the area drop specks and very large
  // outlines.
  Blades() {
    cv::Mat parts;
    cv::threshold(AsMat(image), parts, 0, 255, cv::THRESH_OTSU);
    cv::findContours(parts, outlines, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
    std::erase_if(outlines, [](const Outline& outline) {
      return cv::contourArea(outline) < 1e3 || cv::contourArea(outline) > 1e5;
    });
  }

  // Eight pixels of margin on each side, clipped to the image: a blade from x = 3 with width 40
  // gives -5 to 51, which becomes 0 to 51.
  cv::Rect Box(const Outline& outline) const {
    return (cv::boundingRect(outline) - cv::Point(8, 8) + cv::Size(16, 16)) &
           cv::Rect(0, 0, image->width, image->height);
  }

  // A box holds pieces of other blades too; this learn mask removes their edges.
  TestImage NeighbourMask(const Outline& outline) const {
    // The distance is positive inside the outline, so this marks pixels more than 6 outside it.
    // The box is that of Cut, so mask and part match pixel for pixel.
    const cv::Rect box = Box(outline);
    return GeneratedImage<PixelU8>(box.width, box.height, [&](int x, int y) {
      return cv::pointPolygonTest(outline, box.tl() + cv::Point(x, y), true) < -6;
    });
  }

  TestImage Cut(const Outline& outline) const {
    const cv::Rect box = Box(outline);
    TestImage part(OVRA_IMAGE_U8, box.width, box.height);
    // `part` already has the size and type of the box; otherwise copyTo would allocate a new
    // matrix and leave `part` unfilled.
    AsMat(image)(box).copyTo(AsMat(part));
    return part;
  }

  // How many have a match on them.
  int Found(const auto& matches) const {
    // Counts blades, not matches: two matches on one blade count once. A position up to 10 pixels
    // outside the outline still counts.
    return int(std::ranges::count_if(outlines, [&](const Outline& outline) {
      return std::ranges::any_of(matches, [&](const auto& match) {
        return cv::pointPolygonTest(outline, {match.position.x, match.position.y}, true) > -10;
      });
    }));
  }

  TestImage image = Photograph("pca_test1.jpg");
  std::vector<Outline> outlines;
};
