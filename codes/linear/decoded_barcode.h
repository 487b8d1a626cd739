#pragma once

#include "codes/linear/boxes.h"
#include "codes/linear/decoders/symbologies.h"

namespace barcode {

// A label that was read, and where it lies. Lengths are pixels.
struct DecodedBarcode : Reading {
  const Symbology* symbology = nullptr;
  // Of the same elements, in the order of reading.
  std::vector<int> units;
  std::vector<double> widths;
  bool backwards = false;  // it reads against the angle of the box
  double moduleWidth = 0;  // as the scan estimated it
  double length = 0;       // of the bars and a margin at either end
  double barHeight = 0;    // that of the box where their ends were not found
  PointDouble centre{};
  TurnedBox box{};

  // Moves the centre and the box, which keeps its angle.
  void Place(PointDouble at, double height) {
    centre = at;
    barHeight = height;
    box = TruncatedBox(at.x - length / 2 + 0.5, at.y - height / 2, at.x + length / 2 + 0.5,
                       at.y + height / 2, box.angle);
  }
};

inline constexpr double kBoxMargins = 10;  // at both ends together
// Of a box that a search gives, if its bars were not measured or, by default, are lower.
inline constexpr double kLeastBoxHeight = 50;

}  // namespace barcode
