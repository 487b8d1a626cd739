/*
 * Reports area, bounds, perimeter, holes and coordinate sums for each particle of an 8-bit image.
 * The image is labelled as runs, RunsByParticle sorts these by particle, and a report is then
 * computed from the runs of one particle; perimeters are also traced in the image itself.
 * ForEachContact finds the runs that touch in successive rows and serves three ends: joining runs
 * to pieces, joining gaps to holes, and counting vertical segments. Particles are independent of
 * each other, so the full reports are made in parallel, with a HoleFinder for each range.
 */
#include "particles/particle_info.h"

#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

#include "frame/parallel.h"
#include "operators/labels/label.h"
#include "particles/particle_perimeter.h"
#include "platform/disjoint_sets.h"

namespace {

struct Run {
  int32_t begin, end, y;  // `end` lies outside
};
using Runs = std::span<const Run>;  // of one particle, in raster order

// A counting sort by label, which keeps the raster order within a particle. The runs are copied,
// so the labelled image may be a temporary.
class RunsByParticle {
 public:
  // Labels begin at 1 and particles at 0. Counting at label + 1 needs the two extra places. For
  // runs labelled 1, 2, 1 the starts are 0, 0, 2, 3 after summing and 0, 2, 3, 3 after filling;
  // without the last, particle 0 has runs 0 to 1 and particle 1 has run 2.
  explicit RunsByParticle(const LabelledRuns& labelled) : starts_(size_t(labelled.count()) + 2) {
    for (int y = 0; y < labelled.height(); ++y) {
      for (const LabelledRun& run : labelled.row(y)) ++starts_[size_t{run.label} + 1];
    }
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    runs_.resize(starts_.back());
    for (int y = 0; y < labelled.height(); ++y) {
      for (const auto [begin, end, label] : labelled.row(y))
        runs_[starts_[label]++] = {begin, end, y};
    }
    starts_.pop_back();  // filling has moved each start on to that of the next particle
  }

  int count() const { return int(starts_.size() - 1); }
  size_t runCount() const { return runs_.size(); }
  Runs operator[](int i) const { return {&runs_[starts_[i]], starts_[i + 1] - starts_[i]}; }

 private:
  std::vector<Run> runs_;
  std::vector<uint32_t> starts_;
};

// Calls visit(above, below) with the indices of the runs that share a column in successive rows
// after one has grown by `reach` on both sides: in raster order of `below`, and for each of these
// from right to left.
void ForEachContact(Runs runs, int reach, auto visit) {
  // `first` only moves forward, so the search does not begin again for each run. Runs must be in
  // raster order for this.
  size_t first = 0;
  for (size_t below = 0; below < runs.size(); ++below) {
    const auto [begin, end, y] = runs[below];
    // Skips what can touch neither this run nor a later one. A run above that ends at 2 does not
    // touch one that begins at 2 with a reach of 0, but does with a reach of 1, by the corner. The
    // loop stops at the run itself at the latest.
    while (runs[first].y < y - 1 || (runs[first].y < y && runs[first].end <= begin - reach))
      ++first;
    // A second index, as a wide run above may also touch the next run below and must not be
    // skipped.
    size_t above = first;
    while (runs[above].y < y && runs[above].begin - reach < end) ++above;
    while (above > first) visit(--above, below);
  }
}

// The perimeter of a disc of the same area. No shape of that area has a shorter one, so it serves
// as a lower limit for traced perimeters.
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
  Holes HolesOf(Runs runs) {
    // A connected particle has a run in each row that it spans, so as many runs as rows means one
    // for each row.
    if (std::ssize(runs) == runs.back().y - runs.front().y + 1) return {};  // no gaps
    // Must come first: a hole can only be added once its gaps are joined and their areas summed.
    JoinGaps(runs);
    pieces_.Reset(runs.size());
    holes_.assign(runs.size(), {});
    ForEachContact(runs, eightConnected_, [&](size_t above, size_t below) {
      const auto [kept, absorbed] = pieces_.Join(above, below);
      Holes& holes = holes_[kept];
      // Contacts come from right to left, so the piece was met before at a run further right. The
      // gap after `above` lies between the two and is closed from below, so its region is the
      // hole.
      if (kept == absorbed) return AddHole(holes, regions_.Find(above));
      holes.count += holes_[absorbed].count;
      holes.area += holes_[absorbed].area;
      holes.perimeter += holes_[absorbed].perimeter;
    });
    // All runs end in one piece, which is looked up under its first run. Entries of absorbed
    // pieces are stale by now.
    return holes_[0];
  }

 private:
  // Gap i follows run i; it is empty, and reaches nothing, at the end of a row.
  void JoinGaps(Runs runs) {
    gaps_.resize(runs.size() - 1);
    areas_.resize(gaps_.size());
    for (size_t i = 0; i < gaps_.size(); ++i) {
      const bool sameRow = runs[i + 1].y == runs[i].y;
      // Runs from 0 to 2 and from 5 to 7 in a row leave the gap from 2 to 5, of area 3. Pixels of
      // other particles in between count as gap. Empty gaps stay in the list, so that gaps and
      // runs share their indices.
      gaps_[i] = {runs[i].end, sameRow ? runs[i + 1].begin : runs[i].end, runs[i].y};
      areas_[i] = gaps_[i].end - gaps_[i].begin;
    }
    regions_.Reset(gaps_.size());
    // Gaps connect the opposite way to the particle. If both joined through corners, a diagonal
    // line of pixels would not separate what lies on its two sides.
    ForEachContact(gaps_, !eightConnected_, [&](size_t above, size_t below) {
      // With a reach of 1 even an empty gap can seem to touch its neighbours, and would join
      // regions past the end of a row.
      if (gaps_[above].begin == gaps_[above].end || gaps_[below].begin == gaps_[below].end) return;
      const auto [kept, absorbed] = regions_.Join(above, below);
      if (kept != absorbed) areas_[kept] += areas_[absorbed];
    });
  }

  // The lower limit holds for the holes of a piece together.
  void AddHole(Holes& holes, size_t firstGap) const {
    const float traced = TraceHolePerimeter(image_, {gaps_[firstGap].begin, gaps_[firstGap].y});
    ++holes.count;
    holes.area += areas_[firstGap];
    holes.perimeter = std::max(holes.perimeter + traced, DiscPerimeter(image_, holes.area));
  }

  const GRImage_struct* image_;
  bool eightConnected_;
  DisjointSets pieces_, regions_;  // of runs, of gaps
  std::vector<Holes> holes_;       // by piece
  std::vector<Run> gaps_;
  std::vector<int64_t> areas_;  // by region
};

// Areas are summed in 64 bits, and one that does not fit the 32-bit field throws instead of
// wrapping round.
int32_t PixelCount(int64_t pixels) {
  ThrowUnless(pixels <= INT32_MAX, kCountTooLarge);
  return int32_t(pixels);
}

BasicParticleRecord BasicRecordOf(const GRImage_struct* image, Runs runs) {
  // Raster order gives top and bottom at once, while left and right may come from any run.
  RectBounds bounds{runs.front().begin, runs.front().y, runs.front().end, runs.back().y + 1};
  int64_t area = 0;
  for (const Run& run : runs) {
    area += run.end - run.begin;
    bounds.left = std::min(bounds.left, run.begin);
    bounds.right = std::max(bounds.right, run.end);
  }
  return {PixelCount(area), float(area) * (image->yStep * image->xStep), bounds};
}

// In double precision, and rounded once.
void SumCoordinates(Runs runs, ParticleReportRecord& report) {
  double x = 0, y = 0, xx = 0, yy = 0, xy = 0;
  for (const Run& run : runs) {
    const double length = run.end - run.begin, middle = run.begin + (length - 1) / 2;
    x += length * middle;
    y += length * run.y;
    // The squares of a run in closed form: for columns 2 to 4 with middle 3 it is 3 * 9 + 3 * 8 /
    // 12 = 29, which is 4 + 9 + 16.
    xx += length * middle * middle + length * (length * length - 1) / 12;
    yy += length * run.y * run.y;
    xy += length * middle * run.y;
  }
  report.sumX = float(x), report.sumY = float(y);
  report.sumXX = float(xx), report.sumYY = float(yy), report.sumXY = float(xy);
}

void CountSegments(Runs runs, ParticleReportRecord& report) {
  // Of equally long runs the first in raster order is taken.
  const Run longest = std::ranges::max(runs, {}, [](Run run) { return run.end - run.begin; });
  report.longestSegmentLength = longest.end - longest.begin;
  report.longestSegmentX = longest.begin;
  report.longestSegmentY = longest.y;
  report.horizontalSegmentCount = int32_t(runs.size());
  // Each pixel starts a vertical segment unless there is one above it, so the columns shared by
  // successive rows are taken off. A block 2 wide and 3 high gives 6 - 2 - 2 = 2.
  report.verticalSegmentCount = report.area;
  ForEachContact(runs, /*reach=*/0, [&](size_t above, size_t below) {
    report.verticalSegmentCount -=
        std::min(runs[above].end, runs[below].end) - std::max(runs[above].begin, runs[below].begin);
  });
}

ComplexParticleReport ComplexReportOf(const GRImage_struct* image, int32_t connectivity, Runs runs,
                                      const Holes& holes) {
  const auto [area, calibratedArea, bounds] = BasicRecordOf(image, runs);
  // Tracing starts at the leftmost pixel of the top row of the particle.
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

// The count is zero until all reports are done, so a refusal or an exception leaves it at zero.
Status GetParticleInfoImpl(const GRImage_struct* image, int32_t connectivity, int32_t* count,
                           TypedArray1D<ComplexParticleReport>& reports) {
  const bool eightConnected = connectivity != 0;
  *count = 0;
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  if (image->border < BorderNeeded(eightConnected)) return kBorderTooSmall;
  return StatusOf([&] {
    constexpr size_t kCostOfRun = 1024;
    const RunsByParticle particles(LabelledRuns(image, eightConnected));
    // Sized before the threads start, so that these write to separate elements of a fixed array.
    reports.Resize(particles.count());
    const std::span<ComplexParticleReport> out = reports;
    // The cost of a particle is taken from the mean number of runs: 300 runs in 100 particles give
    // 3 * 1024. The lower limit of 1 avoids dividing by zero in an empty image.
    const size_t cost = kCostOfRun * particles.runCount() / std::max(particles.count(), 1);
    ParallelRows(particles.count(), cost, [&](int begin, int end) {
      // The finder reuses its buffers from particle to particle and so cannot be shared between
      // threads.
      HoleFinder finder(image, eightConnected);
      for (int i = begin; i < end; ++i)
        out[i] = ComplexReportOf(image, connectivity, particles[i], finder.HolesOf(particles[i]));
    });
    *count = particles.count();
  });
}

// Needs neither holes nor traced perimeters, so it does not ask for a border and makes the records
// in a plain loop.
Status BasicParticleInfoImpl(GRImage_struct* image, int32_t connectivity, int32_t* count,
                             TypedArray1D<BasicParticleRecord>& records) {
  *count = 0;
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  return StatusOf([&] {
    const RunsByParticle particles(LabelParticlesCore(image, connectivity != 0));
    records.Resize(particles.count());
    for (int i = 0; i < particles.count(); ++i) records[i] = BasicRecordOf(image, particles[i]);
    *count = particles.count();
  });
}
