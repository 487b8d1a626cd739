/*
 * Turns the mask of one group of cells into scored places for a label. FindRegionCandidates joins
 * touching cells into particles, drops the small ones and gives the others an angle taken from the
 * cell codes. AddSplit looks for stretches of lines rich in edges; AddWhole takes the particle as
 * one place if AddSplit was not tried or added nothing. Both measure edges in the image itself
 * through the shared search_ and append to `candidates`, which grows from call to call. Particles
 * are counted in cells, edges in pixels, and InPixels leads from one to the other.
 */
#include "codes/linear/locate/candidates.h"

#include <numeric>

#include "frame/regions/labelled_runs.h"
#include "gauging/profiles/trend_line.h"
#include "gauging/rakes/parallel_rakes.h"
#include "platform/services/regions/roi_shapes.h"

namespace barcode {
namespace {

constexpr int kRakeStep = 6;  // pixels

// Measured in cells, with right and bottom exclusive. The bounds start inside out, so that the
// first run sets left and top through std::min.
struct Particle {
  int area = 0;
  RectBounds bounds{INT32_MAX, INT32_MAX, 0, 0};
};

std::vector<Particle> ParticlesOf(const GRImage_struct* mask) {
  const LabelledRuns runs(mask, /*eightConnected=*/true);
  std::vector<Particle> particles(runs.count());
  for (int y = 0; y < runs.height(); ++y) {
    for (const LabelledRun& run : runs.row(y)) {
      // Labels count from 1, as 0 is left for the background.
      auto& [area, box] = particles[run.label - 1];
      area += run.end - run.begin;
      // Rows come from the top down, so y + 1 is the lowest bottom so far without a comparison.
      box = {std::min(box.left, run.begin), std::min(box.top, y), std::max(box.right, run.end),
             y + 1};
    }
  }
  return particles;
}

struct StrongEdges {
  int count = 0;
  double sum = 0;
};

// Those above a quarter of the strongest.
StrongEdges StrongEdgesOf(std::span<const EdgeRecord> edges) {
  // With no edges, or with all strengths 0, the count stays 0. AddSplit therefore checks it before
  // dividing.
  double strongest = 0;
  for (const EdgeRecord& edge : edges) strongest = std::max(strongest, edge.strength);
  StrongEdges strong;
  for (const EdgeRecord& edge : edges) {
    if (edge.strength > strongest / 4) ++strong.count, strong.sum += edge.strength;
  }
  return strong;
}

// True if the standard deviation is below a quarter of the mean, so that no gap between labels
// shows. 90, 100, 110 deviate by about 8 from 100 and are even; 100, 100, 0, 0, 100, 100 deviate
// by 47 from 67 and are not. The profile must not be empty.
bool IsEven(std::span<const double> profile) {
  const double mean = std::accumulate(profile.begin(), profile.end(), 0.0) / double(profile.size());
  double squares = 0;
  for (const double value : profile) squares += (value - mean) * (value - mean);
  return std::sqrt(squares / double(profile.size())) < mean / 4;
}

struct Run {
  int start, end;
};

// Where the profile lies above its trend; nowhere unless it comes down again.
std::vector<Run> SplitProfileRuns(std::span<const double> profile) {
  // Over a level trend of 5, the profile 0, 10, 10, 0, 0, 10, 10, 0 gives the runs 1 to 3 and 5 to
  // 7. A value right on the trend neither opens nor closes a run.
  const TrendLine trend = FitLineToProfile(profile);
  const int last = int(profile.size()) - 1;
  std::vector<Run> runs;
  bool open = false;
  for (int i = 0; i <= last; ++i) {
    if (!open && profile[i] > trend(i)) {
      runs.push_back({i, last});
      open = true;
    } else if (open && profile[i] < trend(i)) {
      runs.back().end = i;
      open = false;
    }
  }
  // A last run that stays open ends at the last line, but if it is the sole one, nothing was
  // divided.
  if (open && runs.size() == 1) runs.clear();
  return runs;
}

}  // namespace

double LengthWithin(const LabelArea& area) {
  const auto [left, top, right, bottom] = area.bounds;
  const double width = right - left, height = bottom - top;
  // The remainder lies within -45 to 45, so this asks for more than 20 degrees from both axes. At
  // 30 degrees, an area of 100 x 60 gives 87 + 30 = 117, not 100.
  const bool diagonal = std::abs(std::remainder(area.angle, 90)) > 20;
  const PointDouble along = ScreenDirection(area.angle);
  return diagonal ? width * std::abs(along.x) + height * std::abs(along.y)
                  : std::max(width, height);
}

// The scale comes from the number of cells, not from cellSize: 642 pixels over 160 cells make
// 4.0125 pixels per cell, so that the remainder at the border is spread out. `codes` must have at
// least one column and row, and `image` and `request` must outlive the finder.
CandidateFinder::CandidateFinder(const GRImage_struct* image, CellPlane codes, int cellSize,
                                 const ReadRequest& request)
    : image_(image),
      codes_(codes),
      cellSize_(cellSize),
      pixelsPerCell_{double(image->width) / codes.width, double(image->height) / codes.height},
      request_(request),
      search_(MakeBarSearch(image, request.options.edgeThreshold)) {}

void CandidateFinder::FindRegionCandidates(const GRImage_struct* mask) {
  // As many pixels as 0.75 % of the cells, not of the image.
  const double leastPixels = std::trunc(mask->width * 0.75 * mask->height / 100);
  for (const auto& [area, cells] : ParticlesOf(mask)) {
    // With 160 x 120 cells of 4 x 4 pixels the limit is 144 pixels, so 9 cells are still too few
    // and 10 pass.
    if (area * pixelsPerCell_.x * pixelsPerCell_.y <= leastPixels) continue;
    const LabelArea label =
        InPixels({cells, DominantAngleInRect(codes_, cells, PixelsOf<PixelU8>(mask))});
    // 80 cells set in bounds of 20 x 10 fill 0.4 of them, which lets the area be split even if one
    // label is wanted.
    const double fill = area / (double(cells.right - cells.left) * (cells.bottom - cells.top));
    const bool maySplit = request_.maxCount > 1 || (fill > 0.34 && fill < 0.48);
    if (!maySplit || !AddSplit(label, cells)) AddWhole(label);
  }
}

void CandidateFinder::AddWhole(const LabelArea& area) {
  constexpr int kLines = 5;
  const TurnedBox box = BoxAlong(area);
  // A copy, because EdgesAcross returns a reference and is called again below while this set is
  // still needed.
  std::vector<EdgeRecord> edges = EdgesAcross(box);
  if (!AreEnough(edges)) {
    const int breadth = int(ShortSide(box));
    for (int i = 0; i < kLines; ++i) {
      // A breadth of 50 puts the lines at -25, -15, -5, 5 and 15 from the middle.
      const auto& found = EdgesAcross(box, i * (breadth / kLines) - breadth / 2);
      if (found.size() > edges.size()) edges = found;
    }
  }
  if (!AreEnough(edges)) return;
  // The count weighs against a mean strength over all edges, where AddSplit averages the strong
  // ones alone.
  const double score =
      edges.empty() ? 0 : StrongEdgesOf(edges).count + MeanStrength(edges) / request_.Scaled(1);
  candidates.push_back({{box, LengthWithin(area)}, score});
}

// One candidate for each stretch of lines along the label that meet many edges. False if
// there is none, as for a label of fewer cells in height than twice the size of a cell.
bool CandidateFinder::AddSplit(const LabelArea& area, const RectBounds& cells) {
  const TurnedBox box = BoxAlong(area);
  const std::vector<double> profile = RakeEdgeProfile(box);
  if (profile.size() < 2 || IsEven(profile)) return false;
  const auto toCells = [&](size_t line) { return int(line * kRakeStep / cellSize_); };
  const PointDouble middle = WholeCentre(box);
  const PointDouble centre{std::trunc(middle.x / pixelsPerCell_.x),
                           std::trunc(middle.y / pixelsPerCell_.y)};
  // Each part keeps the full length of the particle; only its extent along the bars is cut.
  const int halfLength = std::max(cells.right - cells.left, cells.bottom - cells.top) / 2;
  const size_t before = candidates.size();
  for (const Run& run : SplitProfileRuns(profile)) {
    const int start = toCells(run.start), end = toCells(run.end), half = (end - start) / 2;
    if (end - start < 2 * cellSize_) continue;
    const int aside = (start + end) / 2 - toCells(profile.size()) / 2;
    const PointDouble at = AtOffset(centre, {0, double(aside)}, box.angle);
    const int x = int(at.x), y = int(at.y);
    const LabelArea partCells =
        AreaOf({x - halfLength, y - half, x + halfLength, y + half, box.angle});
    const TurnedBox part = BoxAlong(InPixels(partCells));
    const auto& edges = EdgesAcross(part);
    if (!AreEnough(edges)) continue;
    const auto [count, sum] = StrongEdgesOf(edges);
    candidates.push_back({{part, std::max(LongSide(part), LengthWithin(area))},
                          count > 0 ? count + sum / count / request_.Scaled(1) : 0});
  }
  return candidates.size() > before;
}

// The strength of all edges on each line; no lines where the rake does not fit.
std::vector<double> CandidateFinder::RakeEdgeProfile(const TurnedBox& box) const {
  const AutoROI roi;
  ThrowIfError(AddGWRotatedRectContour(roi, box));
  const RakeSettings settings{.edgeOptions = {.polarity = OVRA_POLARITY_ALL,
                                              .kernelSize = 3,
                                              .width = 3,
                                              .minThreshold = float(request_.options.edgeThreshold),
                                              .interpolationType = 0,
                                              .columnProcessingMode = OVRA_COLUMNS_AVERAGE},
                              .step = kRakeStep,
                              .measureNoise = false};
  TypedArray1D<SearchLineReport> lines;
  const Status raked = ParallelRake(image_, roi, settings, lines);
  // Other failures pass, and a profile of fewer than two lines makes AddSplit give way to
  // AddWhole.
  ThrowUnless(raked != kOutOfMemory, raked);
  std::vector<double> profile;
  for (const SearchLineReport& line : lines) {
    float sum = 0;
    for (const EdgeInfo& edge : line.found.edges) sum += float(edge.strength);
    // A line without edges still adds its 0, so that an index times kRakeStep remains a distance
    // in pixels.
    profile.push_back(sum);
  }
  return profile;
}

// On a line as long as the box's longer side, moved by so many pixels along the bars.
const std::vector<EdgeRecord>& CandidateFinder::EdgesAcross(const TurnedBox& box, double aside) {
  const PointDouble middle = AtOffset(WholeCentre(box), {0, aside}, box.angle);
  const double half = std::trunc(LongSide(box) / 2);
  return FindEdgesAlongTurnedLine(search_, image_, middle, {-half, 0}, {half, 0}, box.angle);
}

bool CandidateFinder::AreEnough(const std::vector<EdgeRecord>& edges) const {
  return std::ssize(edges) >= request_.options.minimumBarCount;
}

LabelArea CandidateFinder::InPixels(const LabelArea& cells) const {
  const auto [left, top, right, bottom] = cells.bounds;
  const auto [x, y] = pixelsPerCell_;
  return {{Saturate<int32_t>(left * x), Saturate<int32_t>(top * y), Saturate<int32_t>(right * x),
           Saturate<int32_t>(bottom * y)},
          cells.angle};
}

}  // namespace barcode
