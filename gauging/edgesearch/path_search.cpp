/*
 * Finds edges along the first contour of a region. EdgeSearchAlongPath checks the contour and
 * picks a route by its kind: straight sides are searched one by one and joined by PiecewiseSearch,
 * while ovals and pixel paths are turned into a list of points for one search. An annulus is a
 * single arc if its radii are equal, and otherwise two arcs with straight sides between them. The
 * results end up in the EdgeSearch that the caller passes in. Closed curves are made to overlap
 * themselves, and open ones get a margin, so that the kernel has samples at the ends.
 */
#include "gauging/edgesearch/path_search.h"

#include "gauging/edgesearch/corner_search.h"
#include "gauging/edgesearch/segments.h"
#include "gauging/profiles/contour_path.h"
#include "geometry/sampling/arc_points.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

using Points = std::vector<PointFloat>;

PointFloat FloatPoint(Point_struct point) { return ToFloat(PixelCentre(point)); }

Points FloatPoints(std::span<const Point_struct> pixels) {
  Points points(pixels.size());
  std::ranges::transform(pixels, points.begin(), FloatPoint);
  return points;
}

// The points that the kernel reaches beyond the ends of a path.
int MarginOf(const EdgeSearch& search) {
  constexpr uint32_t kWidest = 1 << 16;
  // Points are really built for the margin, so the limit keeps a huge kernel size from asking for
  // a huge path.
  ThrowUnless(search.kernelSize / 2 <= kWidest, kBadEdgeKernelSize);
  return int(search.kernelSize / 2);
}

// Counter-clockwise, in (0, 360].
double SweepOf(double startAngle, double endAngle) {
  // From 350 to 10 degrees the difference of -340 becomes a sweep of 20. Angles that are equal but
  // for rounding give a value near 0 or near 360. Both mean the full circle and return exactly
  // 360, which EdgeSearchAlongArc compares with.
  const double sweep = WithinOneTurn(endAngle - startAngle);
  return sweep < kSameAngle || sweep > 360 - kSameAngle ? 360 : sweep;
}

PointFloat PointOnCircle(Point_struct centre, double radius, double degrees) {
  return ToFloat(PixelCentre(centre) + radius * ScreenDirection(degrees));
}

// Spreads the points of an outline evenly between its ends. As pixels they crowd where rows give
// way to columns, and the dip that this leaves in the derivative moves an edge by up to a pixel.
void SpreadEvenly(std::span<PointFloat> points) {
  // The old places are still read while `points` is being overwritten, hence the copy.
  const Points uneven(points.begin(), points.end());
  std::vector<double> walked(points.size());
  for (size_t i = 1; i < points.size(); ++i)
    walked[i] = walked[i - 1] + SegmentLength(uneven[i - 1], uneven[i]);
  // The first and last points stay. If the distances walked are 0, 1, 3 and 6, the inner points go
  // to 2 and 4: the first is found by going back 1 from the point at 3, the second by going back 2
  // from the point at 6. The targets only grow, so `next` never has to return.
  for (size_t i = 1, next = 1; i + 1 < points.size(); ++i) {
    const double target = walked.back() * double(i) / double(points.size() - 1);
    while (walked[next] < target) ++next;
    points[i] = MovedAlong(uneven[next], UnitDirection(uneven[next], uneven[next - 1]),
                           float(walked[next] - target));
  }
}

// Searches the pieces of a path one after the other and joins what they give.
class PiecewiseSearch {
 public:
  PiecewiseSearch(EdgeSearch& search, const GRImage_struct* image)
      : search_(search), image_(image) {}

  void AddSegment(PointFloat start, PointFloat end) {
    // Repeated corners give a piece without a direction, and it adds no length either.
    if (start == end) return;
    search_.FindEdges(image_, SearchSegment::Between(start, end), {.measureNoise = true});
    PointConverter convert{search_.calibration};
    // The whole length counts, also where the piece runs outside the image, so that later
    // positions are still measured along the path as drawn.
    Append(SegmentLength(start, end),
           SegmentLength(convert.ToRealWorld(start), convert.ToRealWorld(end)));
  }

  void AddArc(const Annulus& annulus, int32_t radius, bool reverse) {
    const auto [centre, inner, outer, startAngle, endAngle] = annulus;
    EdgeSearchAlongArc(search_, image_, centre, radius, startAngle, endAngle, reverse);
    Append(radius * ToRadians(SweepOf(startAngle, endAngle)), RealLengthOfArc(annulus, radius));
  }

  void Finish() {
    // Append drops the first and last value of each piece, so the joined derivative has one zero
    // at its start and this one at its end.
    derivative_.push_back(0);
    search_.derivative.swap(derivative_);
    search_.edges.swap(edges_);
    search_.calibratedEdges.swap(calibratedEdges_);
    search_.startOffset = startOffset_;
    // What remains is the noise since the last edge of the whole path. Setting earlierNoise back
    // to 0 keeps it from leaking into the next search made with this object.
    search_.noise = std::exchange(search_.earlierNoise, 0);
    search_.conversionOk = conversionOk_;
  }

 private:
  static void AppendEdges(std::span<const EdgeRecord> edges, double offset,
                          std::vector<EdgeRecord>& all) {
    for (const EdgeRecord& edge : edges) all.emplace_back(edge).position += offset;
  }

  void Append(double length, double realLength) {
    const std::vector<float>& values = search_.derivative;
    if (values.size() > 2) {
      // The noise left at the end of this piece is handed on, as it may belong to the first edge
      // of the next one.
      search_.earlierNoise = search_.noise;
      // A size of 1 means that only the leading zero is there, so this is the first piece with
      // values. If 30 pixels without any came before and its own offset is 4, the joined
      // derivative starts at 34.
      if (derivative_.size() == 1) startOffset_ = float(walked_) + search_.startOffset;
      derivative_.insert(derivative_.end(), values.begin() + 1, values.end() - 1);
      AppendEdges(search_.edges, walked_, edges_);
      AppendEdges(search_.calibratedEdges, realWalked_, calibratedEdges_);
    }
    // These lines also run for a piece that gave no values: it still moves the later ones along,
    // and one failed conversion marks the whole path.
    conversionOk_ &= search_.conversionOk;
    walked_ += length;
    realWalked_ += realLength;
  }

  // The sum of short chords, each lengthened to its arc: a slanted camera turns the circle into an
  // ellipse.
  double RealLengthOfArc(const Annulus& annulus, int32_t radius) const {
    if (!search_.calibration.IsCalibrated()) return 0;
    constexpr double kDegreesPerChord = 5;
    const double sweep = SweepOf(annulus.startAngle, annulus.endAngle);
    const int chords = int(std::ceil(sweep / kDegreesPerChord));
    PointConverter convert{search_.calibration};
    const auto end = [&](int chord) {
      const double degrees = annulus.startAngle + sweep * chord / chords;
      return convert.ToRealWorld(PointOnCircle(annulus.centre, radius, degrees));
    };
    double length = 0;
    for (int i = 0; i < chords; ++i) length += SegmentLength(end(i), end(i + 1));
    // An arc is longer than its chord by the ratio of half its angle to the sine of that half. For
    // chords of 5 degrees this is a factor of about 1.0003. The sweep is above 0, so there is at
    // least one chord and the sine is not 0.
    const double half = ToRadians(sweep / chords) / 2;
    return length * half / std::sin(half);
  }

  // Each piece is searched with this same object, so its results must be appended before the next
  // piece replaces them.
  EdgeSearch& search_;
  const GRImage_struct* image_;
  std::vector<EdgeRecord> edges_, calibratedEdges_;
  std::vector<float> derivative_{0};
  float startOffset_ = 0;
  bool conversionOk_ = true;
  double walked_ = 0, realWalked_ = 0;
};

void SearchAnnulus(EdgeSearch& search, const GRImage_struct* image, const Annulus& annulus,
                   bool reverse) {
  const auto [centre, inner, outer, startAngle, endAngle] = annulus;
  if (inner == outer)
    return EdgeSearchAlongArc(search, image, centre, outer, startAngle, endAngle, reverse);

  // The walk takes the outer arc, the side at `last`, the inner arc the opposite way, and the side
  // at `first` back to where it began. From 0 to 180 degrees, `last` is 180 going forwards and 0
  // in reverse. If the two angles are equal, the closing side is left out.
  const double first = reverse ? endAngle : startAngle, last = reverse ? startAngle : endAngle;
  PiecewiseSearch pieces(search, image);
  pieces.AddArc(annulus, outer, reverse);
  pieces.AddSegment(PointOnCircle(centre, outer, last), PointOnCircle(centre, inner, last));
  pieces.AddArc(annulus, inner, !reverse);
  if (startAngle != endAngle)
    pieces.AddSegment(PointOnCircle(centre, inner, first), PointOnCircle(centre, outer, first));
  pieces.Finish();
}

// Of a contour that is made of straight pieces.
Points CornersOf(const ROIContour_struct* contour) {
  if (contour->kind == OVRA_CONTOUR_ROTATED_RECT) {
    const auto turned = ConvertToROIRotatedRectangle(ROIRotatedRectOf(contour->words));
    Points corners;
    // The order 0, 1, 3, 2 goes round the rectangle; in plain order the way from 1 to 2 would be a
    // diagonal. The first corner comes again to close the path.
    for (int i : {0, 1, 3, 2, 0}) corners.push_back(FloatPoint(NearestPixel(turned.corners[i])));
    return corners;
  }
  Points points = FloatPoints(ContourPoints(contour));
  if (contour->kind == OVRA_CONTOUR_LINE) points.resize(2);
  if (contour->kind != OVRA_CONTOUR_RECT) return points;
  const PointFloat low = points[0], high = points[1];
  return {low, {high.x, low.y}, high, {low.x, high.y}, low};
}

// Goes once round `ring`, from `overlap` points ahead of its first to as many past its last.
void SearchRing(EdgeSearch& search, const GRImage_struct* image, const Points& ring,
                int64_t overlap) {
  const int64_t size = std::ssize(ring);
  Points points;
  // For a ring of 8 points and an overlap of 2 the indices are 6, 7, 0 to 7, 0, 1.
  for (int64_t k = -overlap; k < size + overlap; ++k)
    points.push_back(ring[PositiveRemainder(k, size)]);
  search.FindEdgesAlongPointPath(image, points, /*ringSize=*/ring.size());
}

Points WithStraightMargins(const Points& path, int margin) {
  // The ends are carried on in a straight line, so the kernel can be centred on the first and last
  // points of the path itself. This needs at least two points.
  const PointFloat backwards = UnitDirection(path[1], path[0]);
  const PointFloat onwards = UnitDirection(path.end()[-2], path.back());
  Points points;
  for (int k = margin; k >= 1; --k) points.push_back(MovedAlong(path[0], backwards, float(k)));
  points.insert(points.end(), path.begin(), path.end());
  for (int k = 1; k <= margin; ++k) points.push_back(MovedAlong(path.back(), onwards, float(k)));
  return points;
}

// Follows an oval or a path of pixels.
void SearchPointPath(EdgeSearch& search, const GRImage_struct* image,
                     const ROIContour_struct* contour, bool reverse) {
  const int margin = MarginOf(search);
  const uint32_t kind = contour->kind;
  const int32_t* words = contour->words;
  // The right and bottom bounds of an oval lie one past its last pixel, so 51 becomes 50. The
  // subtraction is done in 64 bits and clamped, since the lowest int32_t would otherwise overflow.
  const auto lastWithin = [](int32_t end) { return Saturate<int32_t>(end - int64_t{1}); };
  Points path =
      kind == OVRA_CONTOUR_OVAL
          ? GetOvalCoordinatesFloat(words[0], words[1], lastWithin(words[2]), lastWithin(words[3]))
          : FloatPoints(BuildContourPathPoints(contour));
  ThrowUnless(path.size() >= 2, kBadRegion);
  if (kind == OVRA_CONTOUR_OVAL) SpreadEvenly(path);
  if (reverse) std::ranges::reverse(path);
  if (kind == OVRA_CONTOUR_OPEN_PATH) {
    path = WithStraightMargins(path, margin);
    return search.FindEdgesAlongPointPath(image, path);
  }
  // The closing point is dropped, or the ring would hold the place of its first point twice.
  if (kind == OVRA_CONTOUR_CLOSED_PATH) path.pop_back();
  // Beyond the margin the path overlaps itself by a point at each end, so that an edge at the joint
  // has neighbours.
  SearchRing(search, image, path, std::min<int64_t>(margin + 1, std::ssize(path)));
}

}  // namespace

void EdgeSearchAlongArc(EdgeSearch& search, const GRImage_struct* image, Point_struct centre,
                        int32_t radius, double startAngle, double endAngle, bool reverse) {
  const bool isRing = SweepOf(startAngle, endAngle) == 360;
  const int margin = MarginOf(search);
  Points points =
      BuildArcPoints<PointFloat>(centre, radius, ToRadians(startAngle), ToRadians(endAngle),
                                 !reverse, /*extension=*/isRing ? 0 : margin);
  ThrowUnless(!points.empty(), kBadRegion);
  if (isRing) {
    // It overlaps itself by the very same points, or an edge at the joint is found twice or never.
    SpreadEvenly(points);
    return SearchRing(search, image, points, margin + 1);
  }
  // Only the arc proper is spread. Including the margin would move the points at which the arc
  // starts and ends, and with them the positions of the edges.
  SpreadEvenly(std::span(points).subspan(margin, points.size() - 2 * margin));
  search.FindEdgesAlongPointPath(image, points);
}

void EdgeSearchAlongPath(EdgeSearch& search, const GRImage_struct* image, const ROI_struct* roi,
                         bool reverse) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  const ROIContour_struct* contour = roi->first;
  ThrowIfError(ValidateROIContour(contour));
  ThrowUnless(MinimumWordCount(contour->kind) >= 0 && contour->kind != OVRA_CONTOUR_POINT &&
                  GetROIContourCoordinateCount(contour) >= 2,
              kBadRegion);
  // The calibration has to be in place before any piece is added, because PiecewiseSearch reads it
  // to measure lengths in real units.
  search.calibration = ImageCalibrationView(image);
  search.ClearResults();

  switch (contour->kind) {
    case OVRA_CONTOUR_ANNULUS: {
      Annulus annulus;
      ThrowIfError(ConvertContourToAnnulus(contour, &annulus));
      return SearchAnnulus(search, image, annulus, reverse);
    }
    case OVRA_CONTOUR_OVAL:
    case OVRA_CONTOUR_CLOSED_PATH:
    case OVRA_CONTOUR_OPEN_PATH:
      return SearchPointPath(search, image, contour, reverse);
  }
  Points corners = CornersOf(contour);
  if (reverse) std::ranges::reverse(corners);
  PiecewiseSearch pieces(search, image);
  for (size_t i = 1; i < corners.size(); ++i) pieces.AddSegment(corners[i - 1], corners[i]);
  pieces.Finish();
  // A piece sees nothing beyond its own ends, so edges at the corners are looked for separately.
  // This follows Finish, which puts the joined results into `search`.
  AddEdgesAtCorners(search, image, corners);
}
