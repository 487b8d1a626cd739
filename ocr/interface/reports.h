// One reading serves the reports of all versions, for C and for the host.
#pragma once

#include <array>

#include "geometry/points.h"
#include "ocr/reading/read_text.h"

namespace Ocr {

// Clockwise from the top left, in the image.
inline std::array<PointFloat, 4> CornersOf(const ReadCharacter& character,
                                           const TextRegion& region) {
  const auto [left, top, right, bottom] = character.box;
  const auto at = [&](int x, int y) {
    return ToFloat(region.ToImage(PixelCentre({x, y}), character.frame));
  };
  return {at(left, top), at(right, top), at(right, bottom), at(left, bottom)};
}

// All the numbers that the report has, but the corners.
template <class Report>
void FillNumbers(Report& report, const ReadCharacter& character) {
  report.lowerThreshold = decltype(report.lowerThreshold)(std::max(character.range.lower, 0));
  report.upperThreshold = decltype(report.upperThreshold)(std::max(character.range.upper, 0));
  if constexpr (requires { report.score; }) {
    report.score = 1000 - (character.match.distance >> 1);
  } else {
    report.classificationScore = character.match.score;
    report.verificationScore = character.match.verificationScore;
    report.referenceFound = character.match.referenceFound;
  }
  if constexpr (requires { report.pixelCount; }) {
    const Box box = BoxInRegion(character.box, character.frame);
    report.left = box.left;
    report.top = box.top;
    report.width = box.width();
    report.height = box.height();
    report.pixelCount = uint32_t(character.pixelCount);
  }
}

inline AutoROI OutlinesOf(const Reading& reading, const TextRegion& region) {
  AutoROI outlines;
  for (const ReadCharacter& character : reading.characters)
    region.AddCharacterContour(character.box, character.frame, outlines);
  return outlines;
}

}  // namespace Ocr
