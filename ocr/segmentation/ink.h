// Which pixels of a region or line belong to characters.
#pragma once

#include <optional>
#include <vector>

#include "ocr/session/settings.h"

namespace Ocr {

// A view of pixels with their thresholds. It has a range in force, which each character adapts to
// itself; under a computed threshold, blocks of columns replace that range's end towards the paper.
class Ink {
 public:
  // Computes the thresholds of the settings' mode. The pixels are not empty. With less contrast
  // than that of the faintest print they are paper, unless the threshold is fixed.
  Ink(GreyPlane pixels, const ThresholdSettings& settings, int faintestPrint);

  // The same thresholds over other pixels, whose column 0 lies at column `left` of these.
  Ink Over(GreyPlane pixels, int left = 0) const;
  // Between bare ends the thresholds lie close to the paper here, so that thin strokes outlast more
  // erosions.
  Ink WithBroadStrokes() const;

  GreyPlane pixels() const { return pixels_; }
  // False when the blocks would be too small; there is no ink then.
  bool hasThresholds() const { return hasThresholds_; }
  // Whether a threshold was to be computed where nothing can be told apart.
  bool blank() const { return blank_; }

  GreyRange range() const { return range_; }
  GreyRange RangeAt(int column) const;
  // Makes the character's range the one in force, and returns it.
  GreyRange AdaptTo(const Box& character);

  int64_t CountIn(const Box& box) const;
  // The ink of each column from `left` on; they all lie within the pixels.
  void CountColumns(int left, std::span<int32_t> counts) const;
  // 1 on the ink and 0 elsewhere; the mask has the size of the pixels.
  void Paint(Plane<uint8_t> mask) const;

 private:
  struct Block {
    int right, threshold;  // the last block has no end
  };

  struct InkBounds {
    int threshold;            // towards the paper
    std::optional<int> tail;  // where pixels become too extreme for ink, if the settings ask for it
    bool isPaper = false;     // there is no print
  };

  void ComputeBlocks(int count);
  InkBounds ComputeBounds(const Box& box, bool mayBeSolid) const;
  GreyRange RangeUpTo(int threshold) const;
  void ForEachBlock(const Box& box, auto visit) const;

  GreyPlane pixels_;
  ThresholdSettings settings_;
  int faintestPrint_;
  int faintestInBlock_ = 0;  // beside clear print, fainter differences are noise
  int fromBareEnds_ = 0;     // how far the thresholds lie from those that bare ends would give
  int mode_;
  bool dark_;
  GreyRange range_;
  int tailBound_;
  std::vector<Block> blocks_;
  bool hasThresholds_ = true, blank_ = false;
};

// 1 where the pixel lies in the range, else 0.
void PaintRange(GreyPlane pixels, GreyRange range, Plane<uint8_t> mask);

// A grey level that is no ink, if there is one.
uint8_t PaperOf(const ThresholdSettings& settings);

}  // namespace Ocr
