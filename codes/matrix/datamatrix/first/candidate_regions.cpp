/*
 * Finds where a symbol may lie by its texture. The image is subsampled, the magnitude of its
 * Laplacian is averaged and halved again, and pixels above a threshold drawn from that picture's
 * own histogram are joined into blobs. A blob that passes the square or the rectangular test
 * becomes a region. Blobs are measured in pixels of the reduced picture until FindCandidateRegions
 * scales their bounds back.
 */
#include "codes/matrix/datamatrix/first/candidate_regions.h"

#include <cmath>
#include <numbers>
#include <optional>

#include "codes/matrix/datamatrix/first/scatter_threshold.h"
#include "frame/regions/labelled_runs.h"
#include "platform/services/regions/rectangles.h"

namespace {

constexpr int64_t kLargestSmallImage = 60000;
constexpr int kBoxReach = 2, kSecondReduction = 2;
constexpr int kMostBlobs = 1023, kMargin = 32;

KERNEL void LaplacianRow(const uint8_t* above, const uint8_t* row, const uint8_t* below, int width,
                         uint8_t* out) {
  LANES for (int x = 1; x < width - 1; ++x) {
    // Eight times the pixel less its eight neighbours, as the loop takes the pixel itself away
    // once. A pixel of 0 amid neighbours of 200 gives 1600 and a quarter of that is 400, which
    // would not fit a byte without the cap.
    int sum = 9 * row[x];
    for (int i = x - 1; i <= x + 1; ++i) sum -= above[i] + row[i] + below[i];
    out[x] = uint8_t(std::min(std::abs(sum) / 4, 255));
  }
}

GreyPicture LaplacianMagnitude(GreyView in) {
  GreyPicture out(in.width, in.height);
  for (int y = 1; y < in.height - 1; ++y) {
    LaplacianRow(in.row(y - 1), in.row(y), in.row(y + 1), in.width, out.row(y));
  }
  return out;
}

// The box mean at every second pixel. Missing rows are left out, missing columns repeat the edge.
GreyPicture ReducedBoxMean(GreyView in) {
  GreyPicture out(in.width / kSecondReduction, in.height / kSecondReduction);
  std::vector<int> sums(in.width);
  for (int y = 0; y < out.height(); ++y) {
    // Five rows, but fewer at the top and bottom: for y = 0 they are rows 0 to 2, so the divisor
    // is 15 in place of 25.
    const int top = std::max(kSecondReduction * y - kBoxReach, 0);
    const int bottom = std::min(kSecondReduction * y + kBoxReach + 1, in.height);
    std::ranges::fill(sums, 0);
    for (int row = top; row < bottom; ++row) {
      std::ranges::transform(sums, in.line(row), sums.begin(), std::plus());
    }
    for (int x = 0; x < out.width(); ++x) {
      int sum = 0;
      for (int i = -kBoxReach; i <= kBoxReach; ++i) {
        sum += sums[std::clamp(kSecondReduction * x + i, 0, in.width - 1)];
      }
      out(x, y) = uint8_t(sum / ((2 * kBoxReach + 1) * (bottom - top)));
    }
  }
  return out;
}

// The pixels that lie above the threshold, as does the majority around them.
std::vector<PixelRun> TexturedRuns(GreyView texture) {
  const int threshold = MinScatterThreshold(CountGreyValues(texture));
  std::vector<PixelRun> runs;
  for (int y = 1; y < texture.height - 1; ++y) {
    for (int x = 1; x < texture.width - 1; ++x) {
      if (texture(x, y) <= threshold) continue;
      int votes = 0;
      for (int row = y - 1; row <= y + 1; ++row) {
        for (int column = x - 1; column <= x + 1; ++column)
          votes += texture(column, row) > threshold;
      }
      // The pixel counts itself, so four of its eight neighbours must be above the threshold too.
      if (votes < 5) continue;
      // Runs are half open and in raster order. BoundsOfBlob relies on that order: it takes the
      // top from a blob's first run and the bottom from its last.
      if (runs.empty() || runs.back().y != y || runs.back().end != x) runs.push_back({x, x, y});
      ++runs.back().end;
    }
  }
  return runs;
}

using Blob = std::vector<PixelRun>;

std::vector<Blob> FindBlobs(PixelRuns runs) {
  if (runs.empty()) return {};
  const LabelledRuns labelled(runs, /*eightConnected=*/false);
  if (labelled.count() > kMostBlobs) return {};
  std::vector<Blob> blobs(labelled.count());
  // Labels start at 1. Going through the runs in order keeps each blob in raster order.
  for (size_t i = 0; i < runs.size(); ++i) blobs[labelled.all()[i].label - 1].push_back(runs[i]);
  return blobs;
}

RectBounds BoundsOfBlob(const Blob& blob) {
  return {std::ranges::min(blob, {}, &PixelRun::begin).begin, blob.front().y,
          std::ranges::max(blob, {}, &PixelRun::end).end, blob.back().y + 1};
}

// A blob's pixel stands for `reduction` x `reduction` of the image.
std::optional<CandidateRegion> AsSquare(const Blob& blob, int reduction) {
  constexpr int kSmallestSide = 50, kLargestSide = 500;
  constexpr float kLeastFill = 0.5f, kMostElongation = 1.25f;
  const int64_t area = PixelCountOf(blob), unit = reduction * reduction;
  // With a reduction of 4 a blob must have 156 to 15625 pixels, with 8 it must have 39 to 3906.
  if (area < kSmallestSide * kSmallestSide / unit || area > kLargestSide * kLargestSide / unit) {
    return std::nullopt;
  }
  const RectBounds bounds = BoundsOfBlob(blob);
  const float width = float(bounds.right - bounds.left), height = float(bounds.bottom - bounds.top);
  // A square turned by 45 degrees fills just half of its upright bounds, so a higher limit would
  // lose it.
  if (float(area) / (width * height) < kLeastFill) return std::nullopt;
  if (std::max(width, height) / std::min(width, height) > kMostElongation) return std::nullopt;
  return CandidateRegion{bounds, 1};
}

float WidthAcross(const Blob& blob, int degrees) {
  const double angle = degrees * std::numbers::pi / 180;
  const float sine = float(std::sin(angle)), cosine = float(std::cos(angle));
  float least = kTop<float>, most = kBottom<float>;
  for (const PixelRun& run : blob) {
    // The projection changes evenly along a row, so its extremes lie at the ends of a run.
    for (const int x : {run.begin, run.end - 1}) {
      const float projection = float(run.y) * sine - float(x) * cosine;
      least = std::min(least, projection);
      most = std::max(most, projection);
    }
  }
  return most - least;
}

std::optional<CandidateRegion> AsRectangle(const Blob& blob, int reduction) {
  // In pixels of the blob times the reduction, not its square: these are no areas in the image.
  constexpr int kSmallestArea = 250, kLargestArea = 1000000;
  constexpr float kAspects[] = {1, 13.f / 6, 2.25f, 3, 4}, kTolerance = 0.3f;
  const int64_t area = PixelCountOf(blob);
  if (area < kSmallestArea / reduction || area > kLargestArea / reduction) return std::nullopt;
  std::array<float, 180> widths;
  for (int degrees = 0; degrees < 180; ++degrees) widths[degrees] = WidthAcross(blob, degrees);
  const auto narrowest = std::ranges::min_element(widths) - widths.begin();
  // Widths repeat after half a turn, hence the wrap at 180. As the divisor is the least width, the
  // aspect is never below 1.
  const float aspect = widths[(narrowest + 90) % 180] / widths[narrowest];
  const auto fits = [&](float known) { return std::abs(aspect - known) <= kTolerance * known; };
  // Aspects up to 1.3 and from about 1.52 to 5.2 pass. One of 1.4 is too long for a square and too
  // short for 13 : 6.
  if (std::ranges::none_of(kAspects, fits)) return std::nullopt;
  const RectBounds bounds = BoundsOfBlob(blob);
  return CandidateRegion{{bounds.left, bounds.top, bounds.right - 1, bounds.bottom - 1}, aspect};
}

}  // namespace

std::vector<CandidateRegion> FindCandidateRegions(GreyView image, bool rectangular) {
  const int firstReduction = int64_t{image.width} * image.height <= kLargestSmallImage ? 2 : 4;
  const int reduction = firstReduction * kSecondReduction;
  const GreyPicture texture =
      ReducedBoxMean(LaplacianMagnitude(SubsampleImage(image, firstReduction)));
  std::vector<CandidateRegion> regions;
  for (const Blob& blob : FindBlobs(TexturedRuns(texture))) {
    const auto region = rectangular ? AsRectangle(blob, reduction) : AsSquare(blob, reduction);
    if (!region) continue;
    const auto [left, top, right, bottom] = region->bounds;
    // With a reduction of 8, columns 10 to 30 of the blob become 48 to 272 of the image. Near a
    // side the margin can reach outside, so the result is clipped.
    const RectBounds widened{reduction * left - kMargin, reduction * top - kMargin,
                             reduction * right + kMargin, reduction * bottom + kMargin};
    regions.push_back({Intersection(widened, {0, 0, image.width, image.height}), region->aspect});
  }
  return regions;
}
