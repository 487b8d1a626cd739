#include "tracking/objects/steps.h"

#include "frame/iterations.h"
#include "geometry/points.h"
#include "platform/services/regions/raster.h"
#include "tracking/objects/modelling.h"
#include "tracking/objects/shape.h"

namespace Tracking {
namespace {

constexpr double kLongStep = 5;  // pixels; a longer one ends the search if the similarity dropped

// A window that moves over a frame. It stays binned until it moves on.
class Candidate {
 public:
  Candidate(const SearchArea& area, const TrackedObjectState& kernel, int bins)
      : area_(area), kernel_(kernel), bins_(bins) {}

  RectBounds BoundsAt(Point_struct centre) const {
    return area_.Window(centre, kernel_.width, kernel_.height);
  }
  const BinnedWindow& At(Point_struct centre) {
    if (!window_ || !SamePixel(centre, centre_)) {
      window_.emplace(area_, BoundsAt(centre), bins_);
      centre_ = centre;
      histogram_.reset();
    }
    return *window_;
  }
  const HistogramModel& HistogramAt(Point_struct centre) {
    const BinnedWindow& window = At(centre);
    if (!histogram_) histogram_ = window.ObjectHistogram(kernel_);
    return *histogram_;
  }

 private:
  const SearchArea& area_;
  const TrackedObjectState& kernel_;
  int bins_;
  Point_struct centre_{};
  std::optional<BinnedWindow> window_;
  std::optional<HistogramModel> histogram_;
};

// From where the pixels have their mean now to where they had it when the object was learnt. The
// offset is that mean, half a pixel farther out and with the opposite sign.
double StepTo(double mean, double offset) {
  return std::round(mean + offset - std::copysign(0.5, offset));
}

// None when the object is lost.
std::optional<Point_struct> SearchMeanShift(const SearchArea& area, Candidate& candidate,
                                            const TrackedObjectRecord& object, int iterations) {
  const std::vector<double> weights = EntryWeights(object.model, AtThreshold::kKept);
  Point_struct centre = RoundedPixel(object.position);
  for (float previous = 0; iterations-- > 0;) {
    if (!IsMostlyVisible(candidate.BoundsAt(centre), object)) return {};
    const WeightedMoments moments = candidate.At(centre).Moments(weights, centre);
    if (!moments.HasWeight()) return {};
    const PointDouble mean = moments.Mean();
    const PointDouble next{centre.x + StepTo(mean.x, object.offset.x),
                           centre.y + StepTo(mean.y, object.offset.y)};
    if (!area.Holds(next)) return {};

    const float similarity =
        HistogramSimilarity<float>(object.model, candidate.HistogramAt(centre));
    const double shift = PointLength(mean);
    if ((previous > similarity && shift > kLongStep) || next == PixelCentre(centre)) break;
    centre = RoundedPixel(next), previous = similarity;
  }
  return centre;
}

struct ExtendedSearch {
  bool lost = false;
  Point_struct centre, lastStart;
  std::optional<WeightedMoments> moments;  // of the last iteration, about its start
};

ExtendedSearch SearchExtended(const SearchArea& area, Candidate& candidate,
                              const TrackedObjectRecord& object, Point_struct start,
                              int iterations) {
  const std::vector<double> weights = EntryWeights(object.model, AtThreshold::kDropped);
  ExtendedSearch search{.centre = start, .lastStart = start, .moments = {}};
  for (float previous = 0; iterations-- > 0;) {
    const Point_struct from = search.lastStart = search.centre;
    search.moments = candidate.At(from).Moments(weights, from);
    const PointDouble mean = search.moments->Mean();
    const PointDouble next{from.x + StepTo(mean.x, object.offset.x),
                           from.y + StepTo(mean.y, object.offset.y)};
    search.lost = !search.moments->HasWeight() || !area.Holds(next);
    if (search.lost) break;

    search.centre = RoundedPixel(next);
    const float similarity =
        HistogramSimilarity<double>(object.model, candidate.HistogramAt(search.centre));
    const double shift = PointLength(next - PixelCentre(from));
    if ((previous > similarity && shift > kLongStep) || shift == 0) break;
    previous = similarity;
  }
  return search;
}

ShapeCovariance ShapeOf(const WeightedMoments& moments) {
  const float xy = float(moments.xy / moments.weight);
  return {float(moments.xx / moments.weight), xy, xy, float(moments.yy / moments.weight)};
}

// None for pixels that lie on a line. Without an iteration the shape is the one so far.
std::optional<KalmanState> MeasuredState(const ExtendedSearch& search, const KalmanFilter& filter) {
  KalmanState state = filter.state;
  state[0] = float(search.centre.x), state[1] = float(search.centre.y);
  if (search.moments && ShapeCovarianceToState(search.centre, ShapeOf(*search.moments), state))
    return {};
  return state;
}

// Moves the record to what was found. Its next window is the smallest round the object's centre
// that holds the rectangle where it was measured: in a part of two colours the one that stands out
// from the ground lies beside that centre, and a tighter window cuts off more of it in every frame.
Sighting Follow(const ExtendedSearch& search, int score, const RectangleLimits& limits,
                ExtendedTrackedObjectRecord& object) {
  object.score = score;
  object.position = object.lastFound = PixelCentre(search.centre);
  if (search.moments) {
    object.shapeCovariance = ShapeOf(*search.moments);
    object.rectangle =
        LimitedRectangle(RectangleOfMoments(*search.moments), object.rectangle, limits);
  }
  const std::array corners = CornersOf(object.rectangle, search.centre);
  const auto extent = [&](auto axis, double offset) {
    const auto [low, high] = std::ranges::minmax(corners, {}, axis);
    const int distance = int(std::abs(offset));  // rounded, as an offset is half a pixel longer
    return high.*axis - low.*axis + 2 * distance;
  };
  object.windowWidth = extent(&Point_struct::x, object.offset.x);
  object.windowHeight = extent(&Point_struct::y, object.offset.y);
  return {score, search.centre, object.rectangle.angle, corners};
}

// Blends in the object's rectangle, grown by the tolerance and shrunk to fit the area at any angle.
void UpdateModelFromRectangle(const SearchArea& area, const ExtendedMeanShiftData& tracker,
                              ExtendedTrackedObjectRecord& object) {
  const Point_struct centre = RoundedPixel(object.position);
  const auto [left, top, right, bottom] = area.bounds;
  const int room =
      std::min({centre.x - left, right - 1 - centre.x, centre.y - top, bottom - 1 - centre.y}) - 1;
  const auto grown = [&](int size) {
    return int(size * (1 + tracker.limits.scaleTolerance) * 0.5);
  };
  Point_struct reach{grown(object.rectangle.length), grown(object.rectangle.breadth)};
  if (const int radius = int(PointLength(PixelCentre(reach))); radius > room) {
    const auto shrunk = [&](int half) {
      return int(float(half) * float(room) / float(radius)) - 1;
    };
    reach = {shrunk(reach.x), shrunk(reach.y)};
  }
  const Status status = StatusOf([&] {
    UpdateModelHistogram(
        object.model,
        RectangleHistograms(area, centre, reach, object.rectangle.angle, tracker.options.bins),
        tracker.options.updateRate);
  });
  if (status != kBadRegion && status != kTrackingNoWeightedPixels) ThrowIfError(status);
}

}  // namespace

std::optional<Sighting> TrackObject(const GRImage_struct* frame, const MeanShiftData& tracker,
                                    int minimumScore, TrackedObjectRecord& object) {
  const MeanShiftOptions& options = tracker.options;
  const int width = object.windowWidth, height = object.windowHeight;
  const SearchArea area(frame, RoundedPixel(object.position), width, height);
  Candidate candidate(area, object.state, options.bins);
  const auto centre =
      SearchMeanShift(area, candidate, object, std::min(options.maxIterations, kMostIterations));
  if (!centre) return {};
  const double similarity =
      HistogramSimilarity<float>(object.model, candidate.HistogramAt(*centre));
  const int score = Saturate<int>(kPerfectScore * similarity);
  if (score < minimumScore) return {};

  if (UpdatesModels(options, minimumScore)) {
    UpdateModelHistogram(object.model, candidate.At(*centre).Histograms(object.state),
                         options.updateRate);
  }
  object.score = score;
  object.position = object.lastFound = PixelCentre(*centre);
  const int left = centre->x - width / 2, right = centre->x + width / 2;
  const int top = centre->y - height / 2, bottom = centre->y + height / 2;
  return Sighting{
      score, *centre, 0, {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}}};
}

std::optional<Sighting> TrackObject(const GRImage_struct* frame,
                                    const ExtendedMeanShiftData& tracker, int minimumScore,
                                    ExtendedTrackedObjectRecord& object) {
  const MeanShiftOptions& options = tracker.options;
  const Point_struct start =
      RoundedPixel({Limited<double>(object.kalman.state[0], 0, frame->width - 1),
                    Limited<double>(object.kalman.state[1], 0, frame->height - 1)});
  TrackedObjectState kernel = BuildKernelTable(object.windowWidth | 1, object.windowHeight | 1, {});
  const SearchArea area(frame, start, kernel.width, kernel.height);
  Candidate candidate(area, kernel, options.bins);
  const auto similarityAt = [&](Point_struct centre) {
    return HistogramSimilarity<double>(object.model, candidate.HistogramAt(centre));
  };

  const ExtendedSearch search = SearchExtended(area, candidate, object, start,
                                               std::min(options.maxIterations, kMostIterations));
  const auto measured = search.lost ? std::nullopt : MeasuredState(search, object.kalman);
  const int score =
      measured ? std::min(Saturate<int>(similarityAt(search.centre) * 1000.0 + 0.5), kPerfectScore)
               : 0;
  if (!measured || score < minimumScore) {
    // The model follows the light even while the object is lost.
    if (UpdatesModels(options, minimumScore)) {
      UpdateModelHistogram(object.model, candidate.At(search.lastStart).Histograms(kernel),
                           options.updateRate);
    }
    return {};
  }

  UpdateKalmanFilter(object.kalman, *measured, similarityAt);
  const Sighting sighting = Follow(search, score, tracker.limits, object);
  object.state = std::move(kernel);
  object.state.centre = {search.centre.x - area.bounds.left, search.centre.y - area.bounds.top};
  object.state.shape = object.shapeCovariance;
  if (UpdatesModels(options, minimumScore)) UpdateModelFromRectangle(area, tracker, object);
  return sighting;
}

}  // namespace Tracking
