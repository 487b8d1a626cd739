/*
 * Slides a window over the area and paints, for each position, the block of pixels around its
 * centre as defect or not. DefectMap scans in coarse steps and, if asked, widens what it found and
 * judges the marked places again in finer steps. The threads share the session and the band levels
 * for reading, while each batch of rows has a WindowJudge with its own buffers.
 * DetectTextureDefect checks its arguments and finishes the map before it touches the destination,
 * which may be the source.
 */
#include "classification/texture/defect_detection.h"

#include "filters/morphology/morphology.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "operators/access/cast.h"
#include "operators/pixelwise/mask.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Classification {
namespace {

// Along one side of the scanned area: where a window starts, and the pixels that it decides.
struct Block {
  int window, begin, end;
};
using Blocks = std::vector<Block>;

Blocks CoarseBlocks(const WindowAxis& axis) {
  Blocks blocks;
  // With a window of 9 and a step of 4 the first block is 2 to 6, around the centre 4; the edge
  // pixels then go to the first and the last block. At least one window has to fit, which
  // CheckWindows sees to.
  for (int i = 0, begin = axis.window / 2 - axis.step / 2; i < axis.count(); ++i)
    blocks.push_back({axis.Start(i), begin + i * axis.step, begin + (i + 1) * axis.step});
  blocks.front().begin = 0;
  blocks.back().end = axis.length;
  return blocks;
}

// These always end with a window at the edge, even when the one before it lies there too.
Blocks FineBlocks(const WindowAxis& axis) {
  Blocks blocks = CoarseBlocks(axis);
  // For length 20, window 8 and step 4 the window at 12 already ends at the edge. Its block now
  // stops at 12 + 4 + 2 = 18, and a second block with the same window takes 18 to 20.
  if ((axis.length - axis.window) % axis.step == 0) {
    const int begin = axis.length - axis.window + axis.window / 2 + (axis.step + 1) / 2;
    blocks.back().end = begin;
    blocks.push_back({axis.length - axis.window, begin, axis.length});
  }
  return blocks;
}

void Paint(Plane<uint8_t> map, const Block& column, const Block& row, uint8_t value) {
  for (int y = row.begin; y < row.end; ++y)
    std::fill(map.row(y) + column.begin, map.row(y) + column.end, value);
}

// For one thread.
class WindowJudge {
 public:
  WindowJudge(const Session& session, const BandLevels& levels)
      : session_(session), describer_(levels), features_(levels.options().FeatureCount()) {}

  // The identification score of a defect, also an "Unknown" one, and 0 for any other class.
  double DefectScore(const Block& column, const Block& row) {
    describer_.Describe(column.window, row.window, features_.data());
    session_.Classify(features_, result_);
    // The first letter of the class name decides, so "Texture_A" scores 0; in an empty name
    // nothing is found, and it scores 0 too.
    const bool defect = session_.ClassName(result_.classIndex).find_first_of("DdUu") == 0;
    return defect ? result_.identificationScore : 0;
  }

 private:
  const Session& session_;
  WindowDescriber describer_;
  std::vector<double> features_;
  ClassificationResult result_;
};

// The map of the scanned area.
class DefectMap {
 public:
  // At least 1 is painted, because Refine reads the map back as a mask in which 0 means not
  // marked. The session and the levels are held by reference and must outlive the map.
  DefectMap(const Session& session, const BandLevels& levels, const DefectSearch& search)
      : session_(session),
        levels_(levels),
        search_(search),
        window_(levels.options().window),
        value_(std::max<uint8_t>(search.defectValue, 1)),
        image_(OVRA_IMAGE_U8, levels.width(), levels.height()) {
    Scan();
    if (search.fineStep == 0 || search.fineStep == search.coarseStep) return;
    Grow();
    Refine();
  }

  const GRImage_struct* image() const { return image_; }

 private:
  WindowAxis Across(int step) const { return {levels_.width(), window_.windowWidth, step}; }
  WindowAxis Down(int step) const { return {levels_.height(), window_.windowHeight, step}; }

  // Calls decide(judge, column, row) from left to right, and for several rows at a time.
  void PaintBlocks(const Blocks& columns, std::span<const Block> rows, const auto& decide) {
    const Plane<uint8_t> map = WritablePixelsOf<PixelU8>(image_);
    const auto paintRows = [&](int begin, int end) {
      WindowJudge judge(session_, levels_);
      for (const Block& row : rows.subspan(begin, end - begin)) {
        for (const Block& column : columns)
          Paint(map, column, row, decide(judge, column, row) ? value_ : 0);
      }
    };
    ParallelRows(int(rows.size()), columns.size() * levels_.WindowCost(), paintRows);
  }

  void Scan() {
    PaintBlocks(CoarseBlocks(Across(search_.coarseStep)), CoarseBlocks(Down(search_.coarseStep)),
                [&](WindowJudge& judge, const Block& column, const Block& row) {
                  // Strictly above, so that the 0 of a good window fails even when the minimum is
                  // 0.
                  return float(judge.DefectScore(column, row)) > float(search_.minimumScore);
                });
  }

  // Widens the marks by about half a coarse step, so that Refine also looks at windows just
  // outside the blocks that the scan marked.
  void Grow() {
    const auto side = [&](int window) {
      // Odd sides give the box a centre pixel: a step of 8 becomes 9, and step 0 with a window of
      // 15 gives 7.
      return (search_.coarseStep > 0 ? search_.coarseStep : window / 2) | 1;
    };
    const auto box = StructuringElement::Box(side(window_.windowWidth), side(window_.windowHeight));
    ThrowIfError(ResizeBorder(image_, box.reach()));
    ThrowIfError(MorphologyImpl(image_, image_, box, MorphDilation));
  }

  // A window is looked at when the map, as the blocks before it left it, is set at its centre.
  void Refine() {
    const Blocks columns = FineBlocks(Across(search_.fineStep));
    Blocks rows = FineBlocks(Down(search_.fineStep));
    // The last row of blocks also decides the pixel row before it, and so waits for the others.
    --rows.back().begin;
    const Plane<const uint8_t> map = PixelsOf<PixelU8>(image_);
    const auto decide = [&](WindowJudge& judge, const Block& column, const Block& row) {
      // The classifier runs only where the centre is marked. For windows a step apart the centre
      // lies in the rows of their own block, so a thread does not read rows that another is
      // painting.
      return map(column.window + window_.windowWidth / 2, row.window + window_.windowHeight / 2) &&
             judge.DefectScore(column, row) > search_.minimumScore;
    };
    // The last row of blocks overlaps its neighbour by one pixel row; painted at the same time,
    // the result would depend on which thread came first.
    PaintBlocks(columns, std::span(rows).first(rows.size() - 1), decide);
    PaintBlocks(columns, std::span(rows).last(1), decide);
  }

  const Session& session_;
  const BandLevels& levels_;
  DefectSearch search_;
  WindowOptions_struct window_;
  uint8_t value_;
  AutoGRImage image_;
};

// The region's bounds with half a window around them.
RectBounds ScannedArea(const GRImage_struct* source, const ROI_struct* roi,
                       const WindowOptions_struct& window) {
  if (GetROIContourCount(roi) == 0) return BoundsOf(source);
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  RectBounds b;
  // The one closed contour need not be a rectangle here, since the mask at the end cuts out its
  // shape.
  ThrowUnless(
      GetROIContourCount(roi) == 1 && CalcROIContourExtents(GetROIContour(roi, 0), &b) == kSuccess,
      kBadRegion);
  // Half the window, rounded up: 15 gives 8. The sums are 64-bit because CheckWindows has not seen
  // the window yet and the bounds may reach INT32_MAX.
  const int64_t x = (int64_t{window.windowWidth} + 1) / 2,
                y = (int64_t{window.windowHeight} + 1) / 2;
  return Intersection(BoundsOf(source),
                      {Saturate<int32_t>(b.left - x), Saturate<int32_t>(b.top - y),
                       Saturate<int32_t>(b.right + x), Saturate<int32_t>(b.bottom + y)});
}

void CheckWindows(const TextureOptions& options, const Rect_struct& area,
                  const DefectSearch& search) {
  const auto [width, height, trainingStep] = options.window;
  const int32_t coarse = search.coarseStep, fine = search.fineStep;
  ThrowUnless(area.width >= width && area.height >= height, kNoPixels);
  ThrowUnless(HoldsAPair(width, height, options.cooccurrence), kBadWindowSize);
  // A negative coarse step is refused here as well: `fine` is at least 0 and so greater than it.
  ThrowUnless(fine >= 0 && fine <= std::min(width, height) && (coarse == 0 || fine <= coarse),
              kTextureBadRefinementStep);
  ThrowUnless(coarse <= std::min(width, height), kBadStepSize);
}

}  // namespace

void DetectTextureDefect(const TextureDefectSession& session, const GRImage_struct* source,
                         GRImage_struct* destination, const ROI_struct* roi,
                         const DefectSearch& search) {
  ThrowUnless(IsInteger(destination->type), kTypeNotSupported);
  // NaN fails both comparisons and is refused.
  ThrowUnless(search.minimumScore >= 0 && search.minimumScore <= kFullScore,
              kBadIdentificationScore);
  ThrowUnless(IsInteger(source->type), kTypeNotSupported);
  const RectBounds area = ScannedArea(source, roi, session.options().window);
  CheckWindows(session.options(), RectOf(area), search);
  const BandLevels levels(source, area, session.options());
  const DefectMap map(session, levels, search);

  KeepOriginal(destination);  // the region needs memory, and the map took far longer than a copy
  if (destination->type != OVRA_IMAGE_U8)
    ThrowIfError(CastImageImpl(destination, destination, OVRA_IMAGE_U8, {}, /*shift=*/-1));
  ThrowIfError(CopyAttributes(source, destination));
  ThrowIfError(ResizeImage(destination, source->width, source->height));
  // The map covers just the scanned area, so the rest has to be 0 beforehand.
  ThrowIfError(ClearImage(destination));
  ThrowIfError(
      CopyImageRect(map.image(), BoundsOf(map.image()), destination, {area.left, area.top}));
  if (GetROIContourCount(roi) == 0) return;
  // The scan went half a window beyond the region; the mask clears that margin and the corners
  // around other shapes.
  const AutoGRImage mask(OVRA_IMAGE_U8);
  ThrowIfError(ROIToMaskCore(mask, destination, roi, UINT8_MAX));
  ThrowIfError(MaskImpl(destination, mask, destination));
}

}  // namespace Classification
