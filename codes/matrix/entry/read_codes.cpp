/*
 * Checks the image, the options and the region, cuts the region's bounding rectangle out of the
 * image and searches it from the coarsest level to the full resolution. ReadPyramid runs the given
 * reader method level by level and brings the corners to the scale of the crop; Read2DCodesImpl
 * then moves them to their place in the image. Pixels outside a region that is not a rectangle are
 * first replaced by the background colour, so a reader needs to know nothing of regions.
 */
#include "codes/matrix/entry/read_codes.h"

#include "frame/regions/roi_rectangle.h"
#include "geometry/points.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_pixels.h"

namespace {

constexpr int kSmallestSide = 16;

void CheckOptions(const Code2DReadOptions& options, const Code2DReader& reader) {
  ThrowUnless(options.searchMode <= OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY, kCode2dBadSearchMode);
  ThrowUnless(
      options.searchMode != OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY || reader.HasWholeImagePasses(),
      kCode2dSearchModeNotSupported);
  ThrowUnless(options.polarity <= OVRA_CODE2D_LIGHT_ON_DARK, kCode2dBadPolarityOption);
  ThrowUnless(options.wideLocate <= 1, kCode2dBadWideSearchOption);
  ThrowUnless(options.rectangular <= 1, kCode2dBadShape);
  ThrowUnless(options.eccKind <= OVRA_CODE2D_ECC_200_ONLY, kCode2dBadEccOption);
}

struct SearchArea {
  RectBounds bounds;
  bool masked;
};

SearchArea AreaOf(const ImageInfo* image, const ROI_struct* roi) {
  const SearchArea whole{BoundsOf(image), false};
  if (GetROIContourCount(roi) == 0) return whole;
  RectBounds bounds;
  const bool masked = GetRectFromROI(roi, &bounds) != kSuccess;
  if (masked) {
    const uint32_t kind = GetROIType(roi->first);
    ThrowUnless(kind == OVRA_CONTOUR_OVAL || kind == OVRA_CONTOUR_ANNULUS ||
                    kind == OVRA_CONTOUR_ROTATED_RECT || HasClosingPoint(kind),
                kBadRegion);
    bounds = roi->bounds;
  }
  bounds = Intersection(bounds, whole.bounds);
  // A region wholly outside the image counts as no region, and the whole image is searched.
  return IsEmpty(bounds) ? whole : SearchArea{bounds, masked};
}

// `crop`, which lies at `bounds`, with the background's colour outside the region.
GreyPicture Masked(GreyView crop, const RectBounds& bounds, const ROI_struct* roi,
                   uint32_t polarity) {
  // The fill must look like background, and which colour that is depends on the polarity, so the
  // caller has to settle it.
  ThrowUnless(polarity != OVRA_CODE2D_EITHER_POLARITY, kCode2dNoPolarity);
  const uint8_t background = polarity == OVRA_CODE2D_DARK_ON_LIGHT ? 255 : 0;
  const AutoGRImage mask(OVRA_IMAGE_U8);
  // The mask reaches from the image's origin to the far corner of `bounds`, so that the region
  // keeps its image coordinates; the part at `bounds` then matches the crop pixel by pixel.
  ThrowIfError(ROIToMaskImpl2(mask, bounds.right, bounds.bottom, roi, /*inside=*/1, /*outside=*/0));
  const GreyView inside = PartOf(PixelsOf<PixelU8>(mask), bounds);
  GreyPicture masked(crop);
  for (int y = 0; y < crop.height; ++y) {
    std::ranges::transform(crop.line(y), inside.line(y), masked.row(y),
                           [=](uint8_t pixel, uint8_t keep) { return keep ? pixel : background; });
  }
  return masked;
}

void PaintQuadrilateral(GreyPicture& picture, const Quadrilateral& corners) {
  ForEachPolygonSpan(corners, {0, 0, picture.width(), picture.height()},
                     [&](int y, int first, int end) {
                       std::fill(picture.row(y) + first, picture.row(y) + end, 0);
                     });
}

bool LiesOn(const Code2DReadResult& part, const Code2DReadResult& symbol) {
  const PointDouble centre = (PixelCentre(part.corners[0]) + PixelCentre(part.corners[2])) / 2;
  for (int i = 0; i < 4; ++i) {
    const PointDouble corner = PixelCentre(symbol.extent[i]);
    // For a clockwise outline with y downwards, each product is positive if the centre lies
    // inside: (0, 0), (10, 0), (10, 10), (0, 10) with the centre (5, 5) gives 50 each time. An
    // `extent` left at zero gives 0, so nothing lies on it.
    if (Cross(PixelCentre(symbol.extent[(i + 1) % 4]) - corner, centre - corner) <= 0) return false;
  }
  return true;
}

// A symbol may be met at neighbouring angles, and on both sides of a blot that cuts it in two.
bool IsRepeated(const Code2DReadResult& result, const Code2DReadResults& earlier) {
  return std::ranges::any_of(earlier, [&](const Code2DReadResult& other) {
    return other.data == result.data && (LiesOn(result, other) || LiesOn(other, result));
  });
}

// What has been found is blacked out, in a copy, so that neither the same level nor a finer one
// finds it again.
Code2DReadResults ReadPyramid(GreyView image, const Code2DReadOptions& options,
                              Code2DReader& reader, decltype(&Code2DReader::ReadAtLevel) read) {
  // At a level that keeps showing symbols.
  const int mostLooks = ReadsAll(options) && reader.LooksForHidden() ? 4 : 1;
  Code2DReadResults results;
  GreyPicture painted;
  for (int level = kCoarsestCode2DLevel; level >= 0; --level) {
    const int step = 1 << level;
    for (int look = 0; look < mostLooks; ++look) {
      Code2DReadResults found = level > 0
                                    ? (reader.*read)(SubsampleImage(image, step), level, options)
                                    : (reader.*read)(image, level, options);
      const size_t before = results.size();
      for (Code2DReadResult& result : found) {
        for (Quadrilateral* outline : {&result.corners, &result.extent}) {
          // At level 2 a corner (10, 7) becomes (40, 28) of the crop.
          for (Point_struct& corner : *outline) corner = {corner.x * step, corner.y * step};
        }
        if (ReadsAll(options)) {
          // The copy is made once, before the first result is stored, and `image` then views it,
          // so that later looks and finer levels see the painting while the caller's pixels stay
          // as they are.
          if (results.empty()) image = painted = GreyPicture(image);
          PaintQuadrilateral(painted, result.corners);
        }
        if (!IsRepeated(result, results)) results.push_back(std::move(result));
      }
      if (results.size() == before) break;
    }
    if (!results.empty() && !ReadsAll(options)) break;
  }
  return results;
}

}  // namespace

Code2DReadResults Read2DCodesImpl(const GRImage_struct* image, const ROI_struct* roi,
                                  const Code2DReadOptions& options, Code2DReader& reader) {
  ThrowUnless(HasPixels(image), kNoPixels);
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  CheckOptions(options, reader);
  const SearchArea area = AreaOf(image, roi);
  GreyView crop = PartOf(PixelsOf<PixelU8>(image), area.bounds);
  // Declared out here because `crop` may become a view of it and is used further down.
  GreyPicture masked;
  if (area.masked) crop = masked = Masked(crop, area.bounds, roi, options.polarity);
  // A side of 16 still leaves 4 pixels at the coarsest level, the least that ReadAtLevel takes.
  if (crop.width < kSmallestSide || crop.height < kSmallestSide) return {};

  Code2DReadResults results = ReadPyramid(crop, options, reader, &Code2DReader::ReadAtLevel);
  if (results.empty() && reader.LooksForHidden())
    results = ReadPyramid(crop, options, reader, &Code2DReader::ReadHiddenAtLevel);
  for (Code2DReadResult& result : results) {
    // Only `corners` moves; `extent` stays relative to the crop, where IsRepeated has used it.
    for (Point_struct& corner : result.corners) {
      corner = {corner.x + area.bounds.left, corner.y + area.bounds.top};
    }
  }
  return results;
}
