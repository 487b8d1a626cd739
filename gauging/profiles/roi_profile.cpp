/*
 * Turns the outlines of a region into one list of pixels and measures the grey levels there.
 * ROIProfileImpl hands the contours in turn to an OutlineWalk, which appends to a single path; the
 * profile is taken along that path, and the same path becomes `points`. Both outputs are emptied
 * first and filled last, so a throw on the way leaves them empty.
 */
#include "gauging/profiles/roi_profile.h"

#include "gauging/profiles/contour_path.h"
#include "geometry/sampling/arc_points.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

class OutlineWalk {
 public:
  explicit OutlineWalk(const ImageInfo* image) : image_(image) {}
  std::span<const Point_struct> path() const { return path_; }

  void Add(const ROIContour_struct& contour) {
    const auto points = ContourPoints(&contour);
    switch (contour.kind) {
      case OVRA_CONTOUR_POINT:
        return AddPoint(points[0]);
      case OVRA_CONTOUR_LINE:
        return AddChain(points.first(2), contour.kind);
      // The end corner lies outside: {0, 0, 4, 3} covers columns 0 to 3 and rows 0 to 2.
      case OVRA_CONTOUR_RECT: {
        const Point_struct first = points[0], last = LastPixelBefore(points[1]);
        return AddQuadrilateral(first, {last.x, first.y}, last, {first.x, last.y});
      }
      case OVRA_CONTOUR_ROTATED_RECT: {
        const auto shape = ConvertToROIRotatedRectangle(ROIRotatedRectOf(contour.words));
        const auto corner = [&](int i) { return NearestPixel(shape.corners[i]); };
        // The corners come row by row, so the last two change places; otherwise the outline would
        // cross itself.
        return AddQuadrilateral(corner(0), corner(1), corner(3), corner(2));
      }
      case OVRA_CONTOUR_OVAL:
        return AddOval(points[0], LastPixelBefore(points[1]));
      case OVRA_CONTOUR_ANNULUS:
        return AddAnnulus(ConvertToROIAnnulus(contour.words));
      default:
        return AddChain(points, contour.kind);
    }
  }

 private:
  // The 64-bit subtraction keeps INT_MIN - 1 from overflowing before it is clamped.
  static Point_struct LastPixelBefore(Point_struct end) {
    return {Saturate<int>(int64_t{end.x} - 1), Saturate<int>(int64_t{end.y} - 1)};
  }

  void AddPoint(Point_struct point) {
    ThrowUnless(IsInside(image_, point), kBadRegion);
    path_.push_back(point);
  }
  void AddIfInside(Point_struct point) {
    if (IsInside(image_, point)) path_.push_back(point);
  }

  void AddChain(std::span<const Point_struct> corners, uint32_t kind) {
    for (size_t i = 1; i < corners.size(); ++i) {
      RasterLine side{corners[i - 1], corners[i]};
      ThrowUnless(ClipLine(image_, side), kBadRegion);
      // A shared corner would count twice, so a side can leave its last pixel to the next one. A
      // polygon's last side does so too, because its end is the start of the walk.
      const bool joined = SideYieldsItsEnd(kind, i + 1 == corners.size());
      for (uint64_t k = 0; k < side.size() - joined; ++k) path_.push_back(side[k]);
    }
  }
  void AddQuadrilateral(Point_struct a, Point_struct b, Point_struct c, Point_struct d) {
    const Point_struct corners[] = {a, b, c, d, a};
    AddChain(corners, OVRA_CONTOUR_POLYGON);
  }

  void AddOval(Point_struct first, Point_struct last) {
    // {2, 3, 3, 9} has its last pixel at (2, 8), one column wide, so just the point (2, 3) is
    // added, and it must lie inside.
    if (last.x <= first.x || last.y <= first.y) return AddPoint(first);
    for (const Point_struct point : GetOvalCoordinates(first.x, first.y, last.x, last.y))
      AddIfInside(point);
  }

  void AddAnnulus(const ROIAnnulus& ring) {
    if (ring.outerRadius == 0) return AddPoint(ring.centre);
    const bool full = ring.startAngle == ring.endAngle, thin = ring.innerRadius == ring.outerRadius;
    const auto addArc = [&](int radius, bool forward) {
      const auto arc = BuildArcPoints<Point_struct>(ring.centre, radius, ring.startAngle,
                                                    ring.endAngle, forward);
      for (const Point_struct point : arc) AddIfInside(point);
    };
    const auto addSide = [&](const RasterLine& side) {
      for (uint64_t k = 0; k < side.size() && !full && !thin; ++k) AddIfInside(side[k]);
    };
    addArc(ring.outerRadius, /*forward=*/true);
    addSide({ring.outerEnd, ring.innerEnd});
    // A sector walks this arc backwards, from the end angle to the start, so that the outline
    // closes. With an inner radius of 0 the two sides meet at the centre instead.
    if (ring.innerRadius != 0 && !thin) addArc(ring.innerRadius, /*forward=*/full);
    addSide({ring.innerStart, ring.outerStart});
  }

  const ImageInfo* image_;
  std::vector<Point_struct> path_;
};

}  // namespace

Status ROIProfileImpl(const GRImage_struct* image, const ROI_struct* roi, ProfileReport& report,
                      TypedArray1D<Point_struct>& points) {
  return StatusOf([&] {
    report = {};
    points.Reset();
    OutlineWalk walk(image);
    for (const ROIContour_struct& contour : ContoursOf(roi)) {
      if (MinimumWordCount(contour.kind) < 0) continue;
      // Four words make the two points that Add reads for a line, a rectangle or an oval.
      const int wordsNeeded =
          contour.kind == OVRA_CONTOUR_POINT ? 2 : std::max(4, MinimumWordCount(contour.kind));
      ThrowUnless(std::ssize(ContourWords(&contour)) >= wordsNeeded, kBadRegion);
      walk.Add(contour);
      // Tested after the walk, so a bad outline is reported before a wrong pixel type.
      ThrowUnless(IsGrey(image->type), kTypeNotSupported);
    }

    ProfileReport profile;
    ProfileAlong(image, walk.path(), profile);
    if (profile.minimum > profile.maximum) {  // no pixel counts
      profile.minimum = 1e38f;
      profile.maximum = -1e38f;
    }
    points.Assign(walk.path());
    report = profile;
  });
}
