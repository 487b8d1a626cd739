/*
 * Turns the labelled runs of a U8 image into one record for each particle: a full report with
 * perimeters, holes, coordinate sums and segments, or a short one with area and box. The particles
 * are shared out in parallel. For full reports each share has a HoleFinder of its own, because its
 * working storage cannot serve two threads at once. Both Impl functions set the count to 0 before
 * anything can fail.
 */
#include "particles/reports/particle_info.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "operators/labels/label.h"
#include "particles/reports/particle_perimeter.h"
#include "platform/disjoint_sets.h"

namespace {

// Calls visit(above, below) for the runs that touch, from right to left for each run below.
void ForEachPair(PixelRuns runs, bool diagonally, auto visit) {
  ForEachContact(runs, diagonally, [&](uint32_t below, uint32_t first, uint32_t last) {
    // `last` is included. Starting one above it and decrementing before the call lets the unsigned
    // index stop at 0: for 0 to 2 it visits 2, 1, 0.
    for (uint32_t above = last + 1; above > first;) visit(--above, below);
  });
}

// The perimeter of a disc of the same area, the least that any shape can have, which makes it a
// lower limit for traced lengths. 100 pixels with steps of 1 give about 35.4.
float DiscPerimeter(const GRImage_struct* image, int64_t pixels) {
  const double area = double(pixels) * image->xStep * image->yStep;
  return float(2 * std::sqrt(std::numbers::pi * area));
}

struct Holes {
  int32_t count = 0;
  int64_t area = 0;
  float perimeter = 0;
};

// Keeps its working storage from one particle to the next.
class HoleFinder {
 public:
  HoleFinder(const GRImage_struct* image, bool eightConnected)
      : image_(image), eightConnected_(eightConnected) {}

  // The particle grows row by row from pieces. A run that meets the same piece twice closes a hole.
  Holes HolesOf(PixelRuns runs) {
    // With a single run in each row nothing can be enclosed, so the work below is spared.
    if (HasOneRunPerRow(runs)) return {};
    // Must come first, as AddHole needs whole regions. If a part of the particle hangs into a hole
    // from nowhere and splits its lower end in two, only the second end closes the ring, yet the
    // area must include both.
    JoinGaps(runs);
    pieces_.Reset(runs.size());
    holes_.assign(runs.size(), {});
    ForEachPair(runs, eightConnected_, [&](size_t above, size_t below) {
      const auto [kept, absorbed] = pieces_.Join(above, below);
      Holes& holes = holes_[kept];
      // The contacts come from right to left, so the run below has already met a run further
      // right. The gap that follows `above` therefore lies between the two, directly over the run
      // below, and belongs to the hole just closed.
      if (kept == absorbed) return AddHole(holes, regions_.Find(above));
      holes.count += holes_[absorbed].count;
      holes.area += holes_[absorbed].area;
      holes.perimeter += holes_[absorbed].perimeter;
    });
    // By now all runs form one piece. This relies on Join keeping the entry of run 0 for it.
    return holes_[0];
  }

 private:
  // Gap i follows run i; it is empty, and reaches nothing, at the end of a row.
  void JoinGaps(PixelRuns runs) {
    gaps_.resize(runs.size() - 1);
    areas_.resize(gaps_.size());
    for (size_t i = 0; i < gaps_.size(); ++i) {
      const bool sameRow = runs[i + 1].y == runs[i].y;
      // Ends are exclusive: runs 2 to 5 and 8 to 10 of a row leave the gap 5 to 8, of length 3.
      gaps_[i] = {runs[i].end, sameRow ? runs[i + 1].begin : runs[i].end, runs[i].y};
      areas_[i] = gaps_[i].end - gaps_[i].begin;
    }
    regions_.Reset(gaps_.size());
    // Gaps connect the opposite way to the particle, or a hole could run on through a diagonal
    // joint that closes it.
    ForEachPair(gaps_, !eightConnected_, [&](size_t above, size_t below) {
      if (gaps_[above].begin == gaps_[above].end || gaps_[below].begin == gaps_[below].end) return;
      const auto [kept, absorbed] = regions_.Join(above, below);
      // Two gaps may touch by several ways; adding the area again when they are already joined
      // would count it twice.
      if (kept != absorbed) areas_[kept] += areas_[absorbed];
    });
  }

  // The lower limit holds for the holes of a piece together.
  void AddHole(Holes& holes, size_t firstGap) const {
    // `firstGap` must be the entry that stands for its region, since only there does `areas_` hold
    // the total.
    const float traced = TraceHolePerimeter(image_, {gaps_[firstGap].begin, gaps_[firstGap].y});
    ++holes.count;
    holes.area += areas_[firstGap];
    holes.perimeter = std::max(holes.perimeter + traced, DiscPerimeter(image_, holes.area));
  }

  const GRImage_struct* image_;
  bool eightConnected_;
  DisjointSets pieces_, regions_;  // of runs, of gaps
  std::vector<Holes> holes_;       // by piece
  std::vector<PixelRun> gaps_;
  std::vector<int64_t> areas_;  // by region
};

int32_t PixelCount(int64_t pixels) {
  // A larger count ends in an error instead of wrapping to a wrong number.
  ThrowUnless(pixels <= INT32_MAX, kCountTooLarge);
  return int32_t(pixels);
}

BasicParticleRecord BasicRecordOf(const GRImage_struct* image, PixelRuns runs) {
  // The runs are ordered by row, so the first and last give top and bottom. Left and right can
  // come from any run, hence the search.
  RectBounds bounds{runs.front().begin, runs.front().y, runs.front().end, runs.back().y + 1};
  int64_t area = 0;
  for (const PixelRun& run : runs) {
    area += run.length();
    bounds.left = std::min(bounds.left, run.begin);
    bounds.right = std::max(bounds.right, run.end);
  }
  return {PixelCount(area), float(area) * (image->yStep * image->xStep), bounds};
}

// In double precision, and rounded once.
void SumCoordinates(PixelRuns runs, ParticleReportRecord& report) {
  double x = 0, y = 0, xx = 0, yy = 0, xy = 0;
  for (const PixelRun& run : runs) {
    const double length = run.length(), middle = run.begin + (length - 1) / 2;
    x += length * middle;
    y += length * run.y;
    // The sum of squares of a run in closed form: its length times the squared middle, plus the
    // spread about it. Pixels 3, 4 and 5 give 3 * 16 + 3 * 8 / 12 = 50, which is 9 + 16 + 25.
    xx += length * middle * middle + length * (length * length - 1) / 12;
    yy += length * run.y * run.y;
    xy += length * middle * run.y;
  }
  report.sumX = float(x), report.sumY = float(y);
  report.sumXX = float(xx), report.sumYY = float(yy), report.sumXY = float(xy);
}

void CountSegments(PixelRuns runs, ParticleReportRecord& report) {
  // Of several equally long runs the first wins, that is the topmost and then the leftmost.
  const PixelRun longest = std::ranges::max(runs, {}, [](PixelRun run) { return run.length(); });
  report.longestSegmentLength = longest.length();
  report.longestSegmentX = longest.begin;
  report.longestSegmentY = longest.y;
  report.horizontalSegmentCount = int32_t(runs.size());
  report.verticalSegmentCount = int32_t(CountVerticalSegments(runs));
}

ComplexParticleReport ComplexReportOf(const GRImage_struct* image, int32_t connectivity,
                                      PixelRuns runs, const Holes& holes) {
  const auto [area, calibratedArea, bounds] = BasicRecordOf(image, runs);
  // The first pixel of the first run has none of the particle above it or to its left in its row,
  // so it lies on the outer contour and not on that of a hole.
  const float traced = TraceParticlePerimeter(image, {runs[0].begin, runs[0].y}, connectivity != 0);
  ComplexParticleReport report;
  report.area = area;
  report.calibratedArea = calibratedArea;
  report.perimeter = std::max(traced, DiscPerimeter(image, area));
  report.holeCount = holes.count;
  report.holeArea = PixelCount(holes.area);
  report.holePerimeter = holes.perimeter;
  report.bounds = bounds;
  report.connectivity = connectivity;
  SumCoordinates(runs, report);
  CountSegments(runs, report);
  return report;
}

}  // namespace

ParticleRuns ReportParticles(const GRImage_struct* image, int32_t connectivity,
                             TypedArray1D<ComplexParticleReport>& reports) {
  const bool eightConnected = connectivity != 0;
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  // Both checks precede the resize, so an unsuitable image leaves `reports` as it was.
  ThrowUnless(image->border >= BorderNeeded(eightConnected), kBorderTooSmall);
  ParticleRuns particles(LabelledRuns(image, eightConnected));
  reports.Resize(particles.count());
  // Taken only after the resize, which may move the storage. Each worker then writes just the
  // elements of its own range, so no lock is needed.
  const std::span<ComplexParticleReport> out = reports;
  particles.InParallel(/*costOfRun=*/1024, [&](int begin, int end) {
    HoleFinder finder(image, eightConnected);
    for (int i = begin; i < end; ++i)
      out[i] = ComplexReportOf(image, connectivity, particles[i], finder.HolesOf(particles[i]));
  });
  // Handed back so that a caller can go on with the same runs without labelling again.
  return particles;
}

Status GetParticleInfoImpl(const GRImage_struct* image, int32_t connectivity, int32_t* count,
                           TypedArray1D<ComplexParticleReport>& reports) {
  *count = 0;
  // Assigned only once all reports are written.
  return StatusOf([&] { *count = ReportParticles(image, connectivity, reports).count(); });
}

Status BasicParticleInfoImpl(GRImage_struct* image, int32_t connectivity, int32_t* count,
                             TypedArray1D<BasicParticleRecord>& records) {
  *count = 0;
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  return StatusOf([&] {
    const ParticleRuns particles(LabelParticlesCore(image, connectivity != 0));
    records.Resize(particles.count());
    const std::span<BasicParticleRecord> out = records;
    // BasicRecordOf works from the runs alone and keeps nothing between particles, so the workers
    // need no storage of their own.
    particles.InParallel(/*costOfRun=*/32, [&](int begin, int end) {
      for (int i = begin; i < end; ++i) out[i] = BasicRecordOf(image, particles[i]);
    });
    *count = particles.count();
  });
}
