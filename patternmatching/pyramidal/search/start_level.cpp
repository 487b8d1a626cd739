/*
 * Scores all patterns at the positions of the start level and keeps, for each position, the best
 * score and its angle. ScanStartLevel divides the rows into bands and shares them out among
 * threads, where a BandScanner takes each band tile by tile. Scores above the threshold go into
 * maps that all threads share, each writing rows of its own. If a capacity is given, every scanner
 * also collects the best poses, and these lists are merged at the end.
 */
#include "patternmatching/pyramidal/search/start_level.h"

#include "frame/parallel.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {
namespace {

// The scores of a tile at all angles stay in the cache.
constexpr int kTileColumns = 64, kTileRows = 10;
// So that the neighbouring angles of one position cannot fill the list.
constexpr size_t kPosesPerPosition = 4;

KERNEL void KeepLarger(const double* scores, size_t count, double pattern, double* best,
                       double* bestPattern) {
  LANES for (size_t i = 0; i < count; ++i) {
    // Must come before `best` changes. Of equal scores the earlier pattern stays. The pattern's
    // index is a double so that it fills a lane as wide as the score's.
    bestPattern[i] = scores[i] > best[i] ? pattern : bestPattern[i];
    best[i] = std::max(best[i], scores[i]);
  }
}

// For one thread, which gives it bands of rows from the top down.
class BandScanner {
 public:
  BandScanner(const SearchLevel& level, LevelScorer& scorer, const LevelPatterns& patterns,
              double threshold, size_t capacity, StartLevelScores& scores)
      : area_(level.area),
        patterns_(patterns),
        threshold_(threshold),
        wantsPoses_(capacity > 0),
        scores_(scores),
        scorer_(scorer),
        poses_(capacity) {}

  // Takes at most kTileRows rows, since `seeds_` has no more entries.
  void Scan(int top, int bottom) {
    int left = INT32_MAX, right = 0;
    for (int y = top; y < bottom; ++y) {
      const auto [first, last] = seeds_[y - top] = area_.SeedColumns(y);
      // Both columns are inclusive, and a row without seeds has first > last. If no row has any,
      // `left` stays above `right` and no tile is scanned.
      if (first <= last) left = std::min(left, first), right = std::max(right, last + 1);
    }
    // Seeds in columns 10 to 149 give tiles from 10, 74 and 138, the last 12 columns wide.
    for (int x = left; x < right; x += kTileColumns)
      ScanTile({x, top, std::min(x + kTileColumns, right), bottom});
    // The sort is stable, so within a row the poses stay in order from left to right, and those of
    // one position stay best first.
    std::ranges::stable_sort(band_, {}, &Candidate::y);  // they came tile by tile
    poses_.Insert(band_);
    band_.clear();
  }

  // Empties the scanner's list, so it comes after the last band.
  Candidates TakePoses() { return std::move(poses_).Take(); }

 private:
  void ScanTile(const RectBounds& tile) {
    scorer_.Score(patterns_, tile);
    const std::ptrdiff_t step = scorer_.scores(0).step;
    // `best` starts at 0, so a position without a positive score keeps 0 and pattern 0. The rows
    // lie `step` apart, padding included, so `step` must not exceed kTileColumns.
    double best[kTileRows * kTileColumns] = {}, bestPattern[kTileRows * kTileColumns] = {};
    for (size_t i = 0; i < patterns_.size(); ++i)
      KeepLarger(scorer_.scores(i).first, step * (tile.bottom - tile.top), double(i), best,
                 bestPattern);

    for (int y = tile.top; y < tile.bottom; ++y) {
      const auto [first, last] = seeds_[y - tile.top];
      for (int x = std::max(first, tile.left); x < std::min(last + 1, tile.right); ++x) {
        const std::ptrdiff_t inTile = (y - tile.top) * step + x - tile.left;
        const double score = best[inTile];
        if (score < threshold_) continue;
        // A score equal to the threshold leaves the map at 0 but may still give poses.
        if (score > threshold_) {
          const size_t position = size_t(y) * scores_.width + x;
          scores_.best[position] = uint16_t(score * kFullMapScore);
          scores_.degrees[position] = uint16_t(patterns_.degrees()[size_t(bestPattern[inTile])]);
        }
        if (wantsPoses_ && score > poses_.cut()) AddBestPoses({x, y});
      }
    }
  }

  // Inserts the angles of one position behind those already in the band, sorted by score, with the
  // earlier angle first among equals. Scores of 0.5, 0.7, 0.6 and 0.9 fill the four places and
  // raise the cut to 0.5. A following 0.65 then pushes out the 0.5, and the cut becomes 0.6.
  void AddBestPoses(Point_struct position) {
    const size_t first = band_.size();
    double cut = poses_.cut();
    for (size_t i = 0; i < patterns_.size(); ++i) {
      const double score = scorer_.at(i, position);
      if (score <= cut || score < threshold_) continue;
      const auto place = std::find_if(band_.begin() + first, band_.end(),
                                      [=](const Candidate& other) { return other.score < score; });
      band_.insert(place,
                   {float(position.x), float(position.y), score, double(patterns_.degrees()[i])});
      if (band_.size() - first > kPosesPerPosition) band_.pop_back();
      if (band_.size() - first == kPosesPerPosition) cut = band_.back().score;
    }
  }

  const SearchArea& area_;
  const LevelPatterns& patterns_;
  double threshold_;
  bool wantsPoses_;
  StartLevelScores& scores_;  // but for the poses; each thread has rows of its own
  LevelScorer& scorer_;
  RotatedRectangularRegion::Columns seeds_[kTileRows];
  Candidates band_;
  BestCandidates poses_;
};

}  // namespace

StartLevelScores ScanStartLevel(const SearchLevel& level, const LevelPatterns& patterns,
                                double threshold, size_t capacity) {
  const int width = level.image->width, height = level.image->height;
  const size_t positions = size_t(width) * height;
  StartLevelScores scores{
      width, height, std::vector<uint16_t>(positions), std::vector<uint16_t>(positions), {}};
  // The maps stay all 0. The return also keeps `patterns[0]` below from being read when there is
  // none.
  if (patterns.size() == 0) return scores;

  const RectBounds& bounds = level.area.bounds();
  // 25 rows make three bands, the last with 5 rows.
  const int bands = DivideRoundingUp(bounds.bottom - bounds.top, kTileRows);
  std::vector<Candidates> found(bands);
  const auto scan = [&](LevelScorer& scorer, int begin, int end) {
    BandScanner scanner(level, scorer, patterns, threshold, capacity, scores);
    for (int band = begin; band < end; ++band) {
      const int top = bounds.top + band * kTileRows;
      scanner.Scan(top, std::min(top + kTileRows, bounds.bottom));
    }
    // The first band of a range belongs to no other range, so each thread has its own slot. The
    // lists are thus merged from top to bottom, whichever thread ends first.
    found[begin] = scanner.TakePoses();
  };
  const size_t productsPerBand = size_t(bounds.right - bounds.left) * kTileRows * patterns.size() *
                                 patterns[0].level->sampleCount;
  ParallelRowsIn([&] { return LevelScorer(level); }, bands, productsPerBand / 2, scan,
                 WorkClass::kMatching);

  // Each part holds the best poses of its own rows only, so the capacity is applied once more to
  // all of them together.
  BestCandidates poses(capacity);
  for (const Candidates& part : found) poses.Insert(part);
  scores.poses = std::move(poses).Take();
  return scores;
}

}  // namespace PatternMatching
