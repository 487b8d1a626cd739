// The pixels of a region as reading, training and verification all see them: upright, U8,
// thresholded, cleaned and cut into lines. Failures are thrown.
#pragma once

#include <list>

#include "ocr/reading/text_region.h"
#include "ocr/segmentation/automatic_threshold.h"
#include "ocr/segmentation/ink.h"
#include "ocr/segmentation/text_lines.h"
#include "platform/services/images/scratch_image.h"

namespace Ocr {

struct Line {
  Ink ink;
  GreyPlane samples;  // what training keeps
  GreyPlane greys;    // what the local strategy has thresholded, for the shortest cut in lines
  OptionalLine frame;
};

// All that it hands out lives as long as it does, and as the region's image.
class Page {
 public:
  // `thresholded` may be null; see ShowThresholds. For `faintestPrint` see BarePaper.
  Page(const TextRegion& region, const Settings& settings, GRImage_struct* thresholded,
       int faintestPrint = kFaintestPrint);

  bool empty() const { return !whole_; }
  // The rest is for a page that is not empty.
  const Line& whole() const { return *whole_; }
  bool HasDarkPrint() const { return paper_ != 0; }

  // From top to bottom; the whole page as one line where none can be made out. Without
  // any ink that is kNoPixels, unless a computed threshold has found no print.
  std::vector<Line> FindLines();

  // Marks a character of the whole page by its own range.
  void PaintCharacter(const Box& box, GreyRange range);
  // Gives the caller's image, if there is one, the ink. That may be the region's image, so this
  // comes last.
  void ShowThresholds() const;

 private:
  GRImage_struct* NewPicture() { return pictures_.emplace_back(OVRA_IMAGE_U8); }
  Paper Outside();
  GRImage_struct* StrategySource();
  GreyPlane Straightened(GreyPlane pixels, const TextObject& object, bool particlesOnly);

  const TextRegion& region_;
  const Settings& settings_;
  GRImage_struct *thresholded_, *mask_ = nullptr;
  std::list<AutoGRImage> pictures_;
  uint8_t paper_;
  std::vector<uint8_t> outside_;  // see Paper
  std::optional<Line> whole_;
};

}  // namespace Ocr
