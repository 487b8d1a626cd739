/*
 * Learns an object's histograms, window and offset from an outlined region of a frame, and learns
 * them again when the bins or the tracker change. The outline becomes a byte mask, whose moments
 * give centre, window and shape; ModelWindow then counts the pixels under a kernel, weighs the
 * entries and notes where the weights pull. The extended tracker adds a rectangle from those
 * weights and a Kalman filter from the mask's shape. A change of tracker draws a region around the
 * last place found and learns from that.
 */
#include "tracking/objects/modelling.h"

#include "geometry/points.h"
#include "geometry/sampling/tetragon.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/roi_pixels.h"
#include "platform/services/regions/roi_shapes.h"
#include "tracking/objects/shape.h"

namespace Tracking {
namespace {

// The pixels of a contour within a window.
class ContourMask {
 public:
  // The bytes start at 0. The fill checks no limits, so each span must lie within the window.
  ContourMask(const ROIContour_struct* contour, const RectBounds& window)
      : bytes_(PixelCount(window)),
        plane_{bytes_.data(), WidthOf(window), WidthOf(window), HeightOf(window)} {
    ForEachContourSpan(contour, window, [&](int y, int first, int end) {
      std::fill_n(&plane_(first - window.left, y - window.top), end - first, 1);
    });
  }
  // A copy's plane would still point into the bytes of the original.
  ContourMask(const ContourMask&) = delete;

  Plane<const uint8_t> plane() const { return plane_; }

 private:
  // Declared before the plane, which is built from its data pointer.
  std::vector<uint8_t> bytes_;
  Plane<uint8_t> plane_;
};

struct MaskMoments {
  Point_struct centre;
  int windowWidth, windowHeight;  // of the box around the pixels, made odd
  ShapeCovariance shape;          // about `centre`
};

// Goes over the mask twice, since distances can be summed only once the centre is known. The shape
// is taken about the rounded centre and not the mean: pixels at 0 and 1 have their mean at 0.5 and
// their centre at 1, so xx is 0.5 and not 0.25.
MaskMoments ComputeMaskMoments(const GRImage_struct* frame, const ROIContour_struct* outline) {
  RectBounds box;
  ThrowIfError(CalcROIContourExtents(outline, &box));
  box = Intersection(box, BoundsOf(frame));
  const ContourMask mask(outline, box);
  const auto forEachPixel = [&](auto body) {
    for (int y = box.top; y < box.bottom; ++y) {
      for (int x = box.left; x < box.right; ++x) {
        if (mask.plane()(x - box.left, y - box.top)) body(x, y);
      }
    }
  };

  double count = 0, xx = 0, xy = 0, yy = 0;
  PointDouble sum{};
  Point_struct low{INT32_MAX, INT32_MAX}, high{};
  forEachPixel([&](int x, int y) {
    ++count, sum.x += x, sum.y += y;
    // Rows come from top to bottom, so the last y seen is the highest.
    low = {std::min(low.x, x), std::min(low.y, y)}, high = {std::max(high.x, x), y};
  });
  ThrowUnless(count > 0, kBadRegion);
  const Point_struct centre = RoundedPixel(sum / count);
  forEachPixel([&](int x, int y) {
    const double dx = x - centre.x, dy = y - centre.y;
    xx += dx * dx, xy += dx * dy, yy += dy * dy;
  });
  // The sizes count both edges: pixels 10 to 19 are 10 across and give 11, and 10 to 20 give 11 as
  // well.
  return {centre,
          (high.x - low.x + 1) | 1,
          (high.y - low.y + 1) | 1,
          {float(xx / count), float(xy / count), float(xy / count), float(yy / count)}};
}

// Fills what both trackers keep, and returns the moments of the weights about the centre.
WeightedMoments ModelWindow(const GRImage_struct* frame, const ROIContour_struct* outline,
                            const MaskMoments& mask, int bins, bool extended,
                            TrackedObjectRecord& object) {
  const int width = object.windowWidth = mask.windowWidth;
  const int height = object.windowHeight = mask.windowHeight;
  ThrowUnless(std::min(width, height) >= kSmallestObject, kTrackingObjectTooSmall);
  const SearchArea area(frame, mask.centre, width, height);
  const BinnedWindow window(area, area.Window(mask.centre, width, height), bins);
  if (extended) {
    object.state = KernelTableFor(window.bounds());
    object.state.centre.x -= area.bounds.left, object.state.centre.y -= area.bounds.top;
  } else {
    object.state = BuildKernelTable(width, height, {width / 2, height / 2});
  }
  object.model = window.Histograms(object.state, ContourMask(outline, window.bounds()).plane());

  const WeightedMoments moments = window.Moments(
      EntryWeights(object.model, extended ? AtThreshold::kDropped : AtThreshold::kKept),
      mask.centre);
  // Must come before Mean(), which divides by the weight.
  ThrowUnless(moments.HasWeight(), kTrackingObjectLost);
  // Negates the mean and goes half a pixel further: 1.2 becomes -1.7, -1.2 becomes 1.7 and 0
  // becomes -0.5.
  const auto cancelling = [](double mean) { return mean >= 0 ? -(mean + 0.5) : -(mean - 0.5); };
  object.offset = {cancelling(moments.Mean().x), cancelling(moments.Mean().y)};
  object.position = object.lastFound = PixelCentre(mask.centre);
  object.score = kPerfectScore;
  return moments;
}

// It is not clipped: cut before the turn, it would come to lie beside the object.
AutoROI RectangleRegion(Point_struct centre, Point_struct reach, double angle) {
  AutoROI roi;
  ThrowIfError(AddGWRotatedRectContour(roi, {centre.x - reach.x, centre.y - reach.y,
                                             centre.x + reach.x, centre.y + reach.y, angle}));
  return roi;
}

Point_struct ReachOf(const ObjectRectangle& rectangle) {
  return {rectangle.length / 2, rectangle.breadth / 2};
}

void KeepIdentity(const TrackedObjectRecord& from, TrackedObjectRecord& to) {
  to.label = from.label;
  to.objectImage = from.objectImage;
}

// An edge outside the image becomes the image's own.
RectBounds WithinImage(RectBounds box, const GRImage_struct* image) {
  // Each edge is judged alone. In an image 100 wide, -10 to 130 becomes 0 to 100, and so does 120
  // to 150. A box whose left is below its right thus keeps at least one column.
  const auto first = [](int edge, int size) { return edge >= 0 && edge < size ? edge : 0; };
  const auto end = [](int edge, int size) { return edge > 0 && edge <= size ? edge : size; };
  return {first(box.left, image->width), first(box.top, image->height),
          end(box.right, image->width), end(box.bottom, image->height)};
}

// {0.2, 0.5, 0.3} becomes {0.4, 1, 0.6}. Zeros stay zeros instead of being divided by 0; an empty
// histogram has no maximum and must not come here.
void ScaleToPeak(std::vector<double>& histogram) {
  const double peak = std::ranges::max(histogram);
  for (double& share : histogram) share = peak > 0 ? share / peak : 0;
}

}  // namespace

TrackedObjectRecord ModelTrackedObject(const GRImage_struct* frame,
                                       const ROIContour_struct* outline, int bins) {
  CheckBins(frame->type, bins);
  TrackedObjectRecord object;
  ModelWindow(frame, outline, ComputeMaskMoments(frame, outline), bins, /*extended=*/false, object);
  return object;
}

ExtendedTrackedObjectRecord ModelObjectExtendedMeanShift(const GRImage_struct* frame,
                                                         const ROIContour_struct* outline,
                                                         int bins) {
  CheckBins(frame->type, bins);
  const MaskMoments mask = ComputeMaskMoments(frame, outline);
  KalmanState start;
  // Comes before the window is modelled, so an outline of a single column ends here with
  // kTrackingObjectLost, its xx being 0, and not as too small.
  ThrowIfError(ShapeCovarianceToState(mask.centre, mask.shape, start));
  ExtendedTrackedObjectRecord object;
  object.kalman = NewKalmanFilter(start);
  object.shapeCovariance = mask.shape;
  ObjectRectangle& rectangle = object.rectangle;
  rectangle =
      RectangleOfMoments(ModelWindow(frame, outline, mask, bins, /*extended=*/true, object));
  // One short side resets both: 40 by 6 becomes 10 by 10, at the same angle.
  if (std::min(rectangle.length, rectangle.breadth) < kSmallestObject)
    rectangle.length = rectangle.breadth = kSmallestObject;
  return object;
}

OwnedArray2D ObjectImage(const GRImage_struct* frame, const ROI_struct* roi) {
  const AutoGRImage straightened(frame->type);
  ExtractTetragonImpl(frame, straightened, roi, /*corners=*/{},
                      {.interpolation = 1, .width = 0, .height = 0, .fill = 0});
  OwnedArray2D pixels;
  pixels.Load(straightened);
  return pixels;
}

// A window of 11 by 11 has 121 pixels, so (363 + 2) / 4 asks for 91 of them. The product is taken
// in 64 bits.
bool IsMostlyVisible(const RectBounds& visible, const TrackedObjectRecord& object) {
  return PixelCount(visible) >= (3 * int64_t{object.windowWidth} * object.windowHeight + 2) / 4;
}

HistogramModel RectangleHistograms(const SearchArea& area, Point_struct centre, Point_struct reach,
                                   double angle, int bins) {
  const AutoROI roi = RectangleRegion(centre, reach, angle);
  const RectBounds window = Intersection(roi->bounds, area.bounds);
  ThrowUnless(WidthOf(window) > 1 && HeightOf(window) > 1, kBadRegion);
  return BinnedWindow(area, window, bins)
      .Histograms(KernelTableFor(window), ContourMask(roi->first, window).plane());
}

// Counts again with the kernel learnt before. There is no outline now, so every pixel of the
// window is the object's.
TrackedObjectRecord WithNewBins(const GRImage_struct* frame, TrackedObjectRecord object, int bins) {
  const SearchArea area(frame);
  const RectBounds window =
      area.Window(RoundedPixel(object.lastFound), object.windowWidth, object.windowHeight);
  ThrowUnless(IsMostlyVisible(window, object), kTrackingObjectLeftImage);
  object.model = BinnedWindow(area, window, bins).Histograms(object.state);
  return object;
}

ExtendedTrackedObjectRecord WithNewBins(const GRImage_struct* frame,
                                        ExtendedTrackedObjectRecord object, int bins) {
  object.model = RectangleHistograms(SearchArea(frame), RoundedPixel(object.lastFound),
                                     ReachOf(object.rectangle), object.rectangle.angle, bins);
  return object;
}

ExtendedTrackedObjectRecord HandOverToExtendedMeanShift(const GRImage_struct* frame,
                                                        const TrackedObjectRecord& object, int bins,
                                                        const RectangleLimits& limits) {
  const int width = object.windowWidth, height = object.windowHeight;
  const AutoROI roi = RectangleRegion(RoundedPixel(object.lastFound), {width / 2, height / 2}, 0);
  ExtendedTrackedObjectRecord extended = ModelObjectExtendedMeanShift(frame, roi->first, bins);
  KeepIdentity(object, extended);
  // Plays the previous rectangle. It has the new angle, so the angle passes unchanged, and its
  // longer side counts as the length. With a scale tolerance of 0.1, a window of 41 by 21 allows
  // lengths from 36.9 to 45.1.
  const ObjectRectangle window{extended.rectangle.angle, std::max(width, height),
                               std::min(width, height)};
  extended.rectangle = LimitedRectangle(extended.rectangle, window, limits);
  return extended;
}

TrackedObjectRecord ConvertObjectToMeanShift(const GRImage_struct* frame,
                                             const ExtendedTrackedObjectRecord& object, int bins) {
  const AutoROI roi = RectangleRegion(RoundedPixel(object.lastFound), ReachOf(object.rectangle),
                                      object.rectangle.angle);
  TrackedObjectRecord plain = ModelTrackedObject(frame, roi->first, bins);
  KeepIdentity(object, plain);
  return plain;
}

void ComputeBackprojectedImage(const GRImage_struct* source, GRImage_struct* destination,
                               const ROI_struct* roi, int bins) {
  ThrowUnless(destination->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  CheckBins(source->type, bins);
  const AutoGRImage mask(OVRA_IMAGE_U8);
  ThrowIfError(ROIToMaskImpl2(mask, source->width, source->height, roi, 255, 0));
  const SearchArea area(source);
  const RectBounds box = WithinImage(roi->bounds, source);
  const TrackedObjectState kernel = KernelTableFor(box);
  HistogramModel model =
      BinnedWindow(area, box, bins).Histograms(kernel, PartOf(PixelsOf<PixelU8>(mask), box));
  // With the commonest entry of each at 1, the two are compared by shape and not by how widely
  // their pixels spread over the entries.
  ScaleToPeak(model.object);
  ScaleToPeak(model.background);
  const std::vector<double> weights = EntryWeights(model, AtThreshold::kDropped);

  // Columns 20 to 50 of an image 100 wide widen to -10 to 80 and are cut to 0 to 80.
  const RectBounds shown =
      Intersection(area.bounds, {box.left - WidthOf(box), box.top - HeightOf(box),
                                 box.right + WidthOf(box), box.bottom + HeightOf(box)});
  // The entries are taken before the destination is resized; the source is not read after this.
  const BinnedWindow window(area, shown, bins);
  ThrowIfError(ResizeImage(destination, WidthOf(shown), HeightOf(shown)));
  const Plane<uint8_t> out = WritablePixelsOf<PixelU8>(destination);
  // One pointer can keep step with the output because both have the size of `shown`.
  const uint16_t* entry = window.entries().data();
  for (int y = 0; y < out.height; ++y) {
    for (uint8_t& pixel : out.line(y)) pixel = Saturate<uint8_t>(weights[*entry++] * 255);
  }
}

}  // namespace Tracking
