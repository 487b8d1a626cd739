/*
 * Reduces a contour to one of three cases, an upright rectangle, a turned one or a ring, and
 * converts pixels and coordinates between it and an upright picture. The constructor settles the
 * case and the part of the image that is needed; the other methods branch on ring_ and
 * IsUpright(). Extract and Greys fetch the picture, and ContinueImage extends it where the region
 * leaves the image. ToImage, AddCharacterContour and MapBack lead back, through the same origin_
 * or ring_. CentrePicture changes the geometry, so it has to come before any of these.
 */
#include "ocr/reading/text_region.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "geometry/points.h"
#include "geometry/sampling/rotated_rectangle.h"
#include "geometry/sampling/unwrap.h"
#include "geometry/turns.h"
#include "operators/geometric/rotation.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/resample.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Ocr {
namespace {

constexpr uint32_t kBilinearInterpolation = 1;
// Pixels kept around a turned region or a ring for the interpolation, and the distance from the
// image's edge below which the region counts as reaching outside.
constexpr int kSamplingMargin = 3;

// From the frame of a cut-out line to the upright picture: first the turn, then the shift to the
// line's corner.
PointDouble InRegion(PointDouble point, const OptionalLine& line) {
  return line ? TurnedCounterClockwise(point, line->degrees / kDecimalDegreesPerRadian) +
                    line->corner
              : point;
}

// Takes bounds whose right and bottom lie outside and returns a box whose last pixels lie inside:
// 10 to 20 with a margin of 3 becomes 7 to 22. The sum is made in 64 bits, as bounds near the ends
// of the 32-bit range would overflow.
Box Clipped(const RectBounds& bounds, int margin, const GRImage_struct* image) {
  const auto clip = [&](int64_t begin, int64_t end, int size) {
    const int64_t first = std::max<int64_t>(begin - margin, 0),
                  last = std::min<int64_t>(end + margin, size) - 1;
    // For 120 to 130 in a width of 100, first is 120 and last is 99, so the first column is taken.
    // The other axis is clipped on its own.
    return last < first ? std::pair(0, 0) : std::pair(int(first), int(last));
  };
  const auto [left, right] = clip(bounds.left, bounds.right, image->width);
  const auto [top, bottom] = clip(bounds.top, bounds.bottom, image->height);
  return {left, top, right, bottom};
}

PointDouble SizeOf(const RectBounds& bounds) {
  return {double(bounds.right) - bounds.left, double(bounds.bottom) - bounds.top};
}

// Subtracts `by`, which turns an image coordinate into one counted from a corner at `by`: 10 by 3
// is 7.
int32_t Moved(int32_t coordinate, int32_t by) {
  return Saturate<int32_t>(int64_t{coordinate} - by);
}
int32_t Nearest(double value) { return Saturate<int32_t>(std::round(value)); }

// Columns run through the angles in opposite directions for the two orientations, starting from
// opposite ends of the ring.
double RadiansAt(const AnnulusUnwrapGeometry& ring, double column) {
  return ring.outwards ? ring.startRadians - column * ring.step
                       : ring.endRadians + column * ring.step;
}

PointDouble MapAnnulusPoint(const AnnulusUnwrapGeometry& ring, PointFloat point) {
  const float radius = float(ring.radialStep) * point.y + float(ring.firstRadius);
  const double angle = RadiansAt(ring, point.x);
  return radius * PointDouble{std::cos(angle), std::sin(angle)} + ring.centre +
         PointDouble{0.5, 0.5};
}

Annulus SectorOf(const AnnulusUnwrapGeometry& ring, Point_struct centre, Box box) {
  // Inwards, the angle changes the other way along the columns, so the corners change places to
  // give the sector's angles in the same order as outwards.
  if (!ring.outwards) box = {box.right, box.bottom, box.left, box.top};
  const auto radius = [&](double row) {
    return Saturate<int32_t>(row * ring.radialStep + ring.firstRadius);
  };
  const auto angle = [&](int column) { return 360 - ToDegrees(RadiansAt(ring, column)); };
  return {centre, radius(box.top), radius(box.bottom), angle(box.left), angle(box.right)};
}

// Finds the level by partial sorting and so reorders the samples. They must not be empty, and the
// percentage must stay below 100 to keep the index inside: 95 percent of 40 samples is index 38.
double LevelAt(int percent, std::span<uint8_t> samples) {
  const auto sample = samples.begin() + std::ssize(samples) * percent / 100;
  std::ranges::nth_element(samples, sample);
  return *sample;
}

// Where print and a dark table around the label take more than a quarter, a threshold by share ends
// a fifth of the way from the ink to the brightest level. If that is only the paper's, strokes get
// thin; as much brighter than the paper as the ink is darker, it keeps them.
double LevelForShare(std::span<const uint8_t> samples, double paper, double ink) {
  const auto printed = std::ranges::count_if(
      samples, [&](uint8_t level) { return std::abs(level - ink) < std::abs(level - paper); });
  // With paper 150 and ink 60, 30 of 100 samples nearer to the ink give 240, but 20 give 150. The
  // result may leave the grey range, as 200 and 40 give 360; the caller saturates it.
  return 4 * printed > std::ssize(samples) ? 2 * paper - ink : paper;
}

// How the image goes on beyond its last pixels: as they are, but after print, and after a table
// that is rather like ink, as paper. So the threshold finds the light and the table that it would
// find in a larger image.
struct Continuation {
  Continuation(std::vector<uint8_t> samples, const Paper& paper) {
    // Bold print in a tight region is half of it, but not three quarters.
    const bool bright = paper.level != 0;
    const double usual = LevelAt(bright ? 75 : 25, samples),
                 ink = LevelAt(bright ? 5 : 95, samples);
    // Where the light has fallen, paper too may be nearer to the ink than to the usual paper.
    const double limit = ink + (usual - ink) / 4;
    // Bright paper of 200 with ink of 40 has its limit at 80 and keeps 81 to 255. Dark paper of 30
    // with ink of 230 has it at 180 and keeps 0 to 179.
    kept = bright ? GreyRange{int(std::floor(limit)) + 1, 255}
                  : GreyRange{0, int(std::ceil(limit)) - 1};
    instead = Saturate<uint8_t>(paper.isForShare ? LevelForShare(samples, usual, ink) : usual);
  }

  // Applying this again changes nothing, so a level can be handed on over many rows and still be
  // the one taken at the rim.
  KERNEL_INLINE uint8_t Of(uint8_t pixel) const { return kept.Holds(pixel) ? pixel : instead; }

  GreyRange kept;
  uint8_t instead;
};

// Fills the unknown pixels of a row whose neighbours in the next one are known.
KERNEL void ContinueRow(const uint8_t* next, const uint8_t* nextUnknown, Continuation continuation,
                        uint8_t* unknown, std::span<uint8_t> row) {
  const int width = int(row.size());
  LANES for (int x = 0; x < width; ++x) {
    // The flags are 255 for unknown and 0 for known, so this holds just where the pixel is unknown
    // and its neighbour known. Clearing the flag below lets the following row take over from this
    // one.
    const bool isFilled = unknown[x] > nextUnknown[x];
    row[x] = isFilled ? continuation.Of(next[x]) : row[x];
    unknown[x] = isFilled ? 0 : unknown[x];
  }
}

// Fills what lies outside the image from the nearest pixels of its columns, and whole columns from
// those beside them.
void ContinueImage(Plane<uint8_t> picture, GreyPlane outside, const Paper& paper) {
  const int width = picture.width, height = picture.height;
  std::vector<uint8_t> samples;
  // The steps give at most 10 rows and 32 columns, so the cost of the samples does not grow with
  // the picture.
  for (int y = 0; y < height; y += 1 + height / 10) {
    for (int x = 0; x < width; x += 1 + width / 32)
      if (!outside(x, y)) samples.push_back(picture(x, y));
  }
  // Without a sample there is no level to go by, and the picture keeps the fill it was resampled
  // with.
  if (samples.empty()) return;
  const Continuation continuation(std::move(samples), paper);

  // A copy, because filling clears the flags. It is taken in one piece, which needs rows that
  // follow each other without a gap.
  std::vector<uint8_t> unknown(outside.row(0), outside.row(0) + size_t(width) * height);
  const auto fill = [&](int y, int next) {
    ContinueRow(picture.row(next), &unknown[size_t(next) * width], continuation,
                &unknown[size_t(y) * width], picture.line(y));
  };
  // Downwards first, then upwards: the first pass fills what lies below a known pixel, the second
  // what lies above. Afterwards a column is known throughout or not at all, so the first row's
  // flags can stand for whole columns.
  for (int y = 1; y < height; ++y) fill(y, y - 1);
  for (int y = height - 2; y >= 0; --y) fill(y, y + 1);

  const std::span<const uint8_t> isUnknown(unknown.data(), width);  // by column now
  // A known column exists, since a sample was found. Columns ahead of it copy it, later ones the
  // last known column to their left: if 2 to 7 are known, 0 and 1 copy 2, and 8 and 9 copy 7.
  int known = int(std::ranges::find(isUnknown, 0) - isUnknown.begin());
  for (int x = 0; x < width; ++x) {
    if (!isUnknown[x]) {
      known = x;
      continue;
    }
    for (int y = 0; y < height; ++y) picture(x, y) = continuation.Of(picture(known, y));
  }
}

}  // namespace

TextRegion::TextRegion(const GRImage_struct* image, const ROIContour_struct* contour,
                       Orientation orientation)
    : image_(image), bounds_(BoundsOf(image)) {
  // An annulus without an orientation falls through to the next branch, whose check of the kind
  // refuses it.
  if (contour && contour->kind == OVRA_CONTOUR_ANNULUS && orientation) {
    ThrowIfError(ConvertContourToAnnulus(contour, &annulus_));
    ring_.emplace(annulus_, *orientation);
  } else if (contour) {
    const bool rotated = contour->kind == OVRA_CONTOUR_ROTATED_RECT;
    ThrowUnless(rotated || contour->kind == OVRA_CONTOUR_RECT, kBadRegion);
    ThrowIfError(ValidateROIContour(contour, /*strict=*/rotated));
    const std::span<const int32_t> words = ContourWords(contour);
    bounds_ = {words[0], words[1], words[2], words[3]};
    // Full turns drop out, so a rectangle turned by 360 degrees counts as upright.
    if (rotated) angleWord_ = int32_t(PositiveRemainder(words[4], kAngleWordsPerTurn));
  }
  // An upright picture is cut to the image, so reachesOutside_ stays false and no pixel has to be
  // invented.
  if (IsUpright()) {
    footprint_ = Clipped(bounds_, 0, image);
    origin_ = PixelCentre({footprint_.left, footprint_.top});
    return;
  }
  RectBounds extents;
  ThrowIfError(CalcROIContourExtents(contour, &extents));
  footprint_ = Clipped(extents, kSamplingMargin, image);
  const auto isInside = [](int begin, int end, int size) {
    return begin >= kSamplingMargin && end <= size - kSamplingMargin;
  };
  reachesOutside_ = !isInside(extents.left, extents.right, image->width) ||
                    !isInside(extents.top, extents.bottom, image->height);
  const PointDouble half = SizeOf(bounds_) / 2;
  // The rectangle turns about its middle, so its corner lies half the size, turned, away from
  // there. Later, ToImage merely turns a point and adds this origin.
  origin_ = PixelCentre({bounds_.left, bounds_.top}) + half -
            TurnedCounterClockwise(half, degrees() / kDecimalDegreesPerRadian);
  // Within half a pixel of upside down, the picture starts with the rectangle's own last pixel.
  const PointDouble beyond = origin_ - PixelCentre({bounds_.right, bounds_.bottom});
  // A 20 by 10 rectangle at (100, 50) turned by 180 degrees has its origin at (120, 60), just past
  // its last pixel; this makes it (119, 59).
  if (std::abs(beyond.x) < 0.5 && std::abs(beyond.y) < 0.5) origin_ = origin_ - PointDouble{1, 1};
}

TextRegion TextRegion::Of(const GRImage_struct* image, const ROI_struct* roi,
                          Orientation orientation) {
  ThrowUnless(GetROIContourCount(roi) <= 1, kBadRegion);
  return {image, roi ? roi->first : nullptr, orientation};
}

void TextRegion::CentrePicture() {
  if (IsUpright() || ring_) return;
  const PointDouble half = (SizeOf(bounds_) - PointDouble{1, 1}) / 2;
  // The distance between the middle of the picture, taken to the image, and that of the rectangle,
  // both by pixel centres. A quarter turn is off by one pixel along one axis, whatever the size.
  const PointDouble off =
      ToImage(half, std::nullopt) - (PixelCentre({bounds_.left, bounds_.top}) + half);
  const Point_struct by{Nearest(off.x), Nearest(off.y)};
  // Resample reads bounds_ and ToImage reads origin_, so both must move by the same amount or
  // characters would be marked beside their pixels. footprint_ stays, as its margin has room for
  // the shift.
  bounds_ = {Moved(bounds_.left, by.x), Moved(bounds_.top, by.y), Moved(bounds_.right, by.x),
             Moved(bounds_.bottom, by.y)};
  origin_ = origin_ - PixelCentre(by);
}

double TextRegion::degrees() const { return AngleDegrees(angleWord_); }

void TextRegion::Extract(GRImage_struct* picture, uint32_t type, Paper paper) const {
  ThrowIfError(ResizeAndCastImage(picture, 0, 0, type));
  if (!IsUpright() && type == image_->type) return Resample(image_, {0, 0}, picture, paper);
  const auto [left, top, right, bottom] = footprint_;
  const RectBounds needed{left, top, right + 1, bottom + 1};
  if (type == image_->type) return ThrowIfError(ExtractImpl(image_, picture, needed, 1, 1));
  // For another type, just the needed part is converted. A turned region or ring is then resampled
  // from that part, whose first pixel lies at the footprint's corner.
  const AutoGRImage part(image_->type);
  ThrowIfError(ExtractImpl(image_, part, needed, 1, 1));
  ThrowIfError(ConvertPixels(part, picture));
  if (!IsUpright()) Resample(picture, {left, top}, picture, paper);
}

void TextRegion::Resample(const GRImage_struct* source, Point_struct sourceCorner,
                          GRImage_struct* picture, Paper paper) const {
  const auto [x, y] = sourceCorner;
  std::vector<uint8_t>* const outside = reachesOutside_ ? paper.outside : nullptr;
  if (ring_) {
    // A copy is moved, as annulus_ must stay in the coordinates of the image for MapBack and
    // AddCharacterContour.
    Annulus moved = annulus_;
    moved.centre = {Moved(moved.centre.x, x), Moved(moved.centre.y, y)};
    ThrowIfError(UnwrapAnnulus(source, picture, moved, ring_->outwards, kBilinearInterpolation,
                               {.fill = paper.level, .outside = outside}));
  } else {
    const int32_t words[] = {Moved(bounds_.left, x), Moved(bounds_.top, y), Moved(bounds_.right, x),
                             Moved(bounds_.bottom, y), angleWord_};
    // The multiplication repeats the level in three bytes: 255 becomes 0xFFFFFF.
    ThrowIfError(ExtractRotatedRectangle(source, picture, words, paper.level,
                                         paper.level * 0x010101u, /*degrees=*/nullptr, outside));
  }
  if (!outside) return;
  const auto pixels = WritablePixelsOf<PixelU8>(picture);
  ContinueImage(pixels, {outside->data(), pixels.width, pixels.width, pixels.height}, paper);
}

// An upright region of a U8 image is returned as a view of the image and leaves `storage`
// untouched. The result therefore depends on the image or on `storage` staying alive and
// unchanged.
GreyPlane TextRegion::Greys(GRImage_struct* storage, Paper paper) const {
  if (IsUpright() && image_->type == OVRA_IMAGE_U8)
    return Within(PixelsOf<PixelU8>(image_), footprint_);
  Extract(storage, OVRA_IMAGE_U8, paper);
  return PixelsOf<PixelU8>(storage);
}

void TextRegion::MapBack(const GRImage_struct* picture, GRImage_struct* destination) const {
  ThrowIfError(ResizeAndCastImage(destination, 0, 0, OVRA_IMAGE_U8));
  if (ring_) {
    ThrowIfError(
        RewrapAnnulus(picture, destination, annulus_, ring_->outwards, kBilinearInterpolation));
  } else if (IsUpright()) {
    ThrowIfError(CopyImagePixels(picture, destination));
    ThrowIfError(SetOffset(destination, footprint_.left, footprint_.top));
  } else {
    ThrowIfError(RotateImpl(picture, destination, float(degrees()), 0, 0, kBilinearInterpolation,
                            /*keepSize=*/false));
    // The turned picture has a size of its own and is centred on the rectangle: 100 by 20 at (50,
    // 80), turned by 90 degrees into 20 by 100, is placed at (90, 40).
    const PointDouble corner = (SizeOf(bounds_) - SizeOf(BoundsOf(destination))) / 2 +
                               PixelCentre({bounds_.left, bounds_.top});
    ThrowIfError(SetOffset(destination, Saturate<int32_t>(corner.x + 0.5),
                           Saturate<int32_t>(corner.y + 0.5)));
  }
}

PointDouble TextRegion::ToImage(PointDouble point, const OptionalLine& line) const {
  point = InRegion(point, line);
  return ring_ ? MapAnnulusPoint(*ring_, ToFloat(point))
               : TurnedCounterClockwise(point, degrees() / kDecimalDegreesPerRadian) + origin_;
}

void TextRegion::AddCharacterContour(const Box& box, const OptionalLine& line,
                                     ROI_struct* roi) const {
  if (ring_) {
    Box upright = BoxInRegion(box, line);
    upright.right =
        std::max(upright.right, upright.left + 1);  // equal angles would be the whole ring
    ThrowIfError(AddAnnulusContour(roi, SectorOf(*ring_, annulus_.centre, upright)));
  } else if (IsUpright() && !line) {
    ThrowIfError(AddRectContour(
        roi, {footprint_.top + box.top, footprint_.left + box.left, box.height(), box.width()}));
  } else {
    // Also taken in an upright region if the character's line was cut out, since the line may be
    // tilted. The contour is stored unturned about its centre: ten columns centred on 54.5 run
    // from 50 to 60, the end outside.
    const PointDouble half = PixelCentre({box.right - box.left, box.bottom - box.top}) / 2;
    const PointDouble centre = ToImage(PixelCentre({box.left, box.top}) + half, line);
    const PointDouble from = centre - half, to = centre + half + PointDouble{1, 1};
    const int32_t tilt = line ? Saturate<int32_t>(line->degrees * kAngleWordsPerDegree) : 0;
    const int32_t words[] = {Nearest(from.x), Nearest(from.y), Nearest(to.x), Nearest(to.y),
                             angleWord_ + tilt};
    ThrowIfError(AddROIContour(roi, OVRA_CONTOUR_ROTATED_RECT, words));
  }
}

Box BoxInRegion(const Box& box, const OptionalLine& line) {
  const PointDouble from = InRegion(PixelCentre({box.left, box.top}), line);
  // The corner is taken one pixel further and brought back after rounding, so without a line the
  // box comes out unchanged.
  const PointDouble to = InRegion(PixelCentre({box.right + 1, box.bottom + 1}), line);
  return {Nearest(from.x), Nearest(from.y), Nearest(to.x) - 1, Nearest(to.y) - 1};
}

}  // namespace Ocr
