// A rectangle, rotated rectangle or annulus that is read as an upright picture, and the ways
// between that picture and the image. Failures are thrown.
#pragma once

#include <optional>
#include <vector>

#include "geometry/sampling/annulus_geometry.h"
#include "ocr/box.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

namespace Ocr {

// How an annulus is read, as for AnnulusUnwrapGeometry; none refuses it with kBadRegion.
using Orientation = std::optional<uint32_t>;
inline constexpr Orientation kNoAnnulus, kTopsInwards = 1;

// Where a line that was found and cut out lies in the upright picture.
struct LineFrame {
  PointDouble corner;
  double degrees;  // counter-clockwise on the screen
};
// None: the picture itself was read.
using OptionalLine = std::optional<LineFrame>;

// What fills the places outside the image.
struct Paper {
  uint8_t level;
  // If given, the image goes on there as it is at its rim, but without print; the level then only
  // tells bright paper, of 255, from dark. Takes 255 for each such pixel and 0 for the others, row
  // by row, or nothing if the region lies well within the image.
  std::vector<uint8_t>* outside = nullptr;
  bool isForShare = false;  // the threshold goes by the share of ink
};

class TextRegion {
 public:
  // Null is the whole image. A rectangle is clipped to the image; one outside it becomes its first
  // column or row.
  TextRegion(const GRImage_struct* image, const ROIContour_struct* contour,
             Orientation orientation);
  // Of a region with one contour or none.
  static TextRegion Of(const GRImage_struct* image, const ROI_struct* roi, Orientation orientation);

  // The picture of a turned rectangle lies up to a pixel beside it, which matters in a tight box.
  // Brings it as near as whole pixels can.
  void CentrePicture();

  const GRImage_struct* image() const { return image_; }
  bool IsUpright() const { return !ring_ && angleWord_ == 0; }

  // The picture in the given type: U8, or the image's own if the image does not go on outside.
  void Extract(GRImage_struct* picture, uint32_t type, Paper paper) const;
  // The U8 picture: the image's own pixels where they will do, else those of `storage`.
  GreyPlane Greys(GRImage_struct* storage, Paper paper) const;
  // Lays a U8 picture as it lies in the image, with its place there as offset.
  void MapBack(const GRImage_struct* picture, GRImage_struct* destination) const;

  PointDouble ToImage(PointDouble point, const OptionalLine& line) const;
  void AddCharacterContour(const Box& box, const OptionalLine& line, ROI_struct* roi) const;

 private:
  void Resample(const GRImage_struct* source, Point_struct sourceCorner, GRImage_struct* picture,
                Paper paper) const;
  double degrees() const;

  const GRImage_struct* image_;
  Box footprint_;                // the pixels of the image that are needed
  bool reachesOutside_ = false;  // the image, or comes close to its edge
  RectBounds bounds_{};          // of a rectangle, before it is turned
  int32_t angleWord_ = 0;        // within one turn
  PointDouble origin_{};         // where a rectangle's picture starts in the image
  Annulus annulus_{};
  std::optional<AnnulusUnwrapGeometry> ring_;
};

// The box between the top left and bottom right corners of a line's box, in the upright picture.
Box BoxInRegion(const Box& box, const OptionalLine& line);

}  // namespace Ocr
