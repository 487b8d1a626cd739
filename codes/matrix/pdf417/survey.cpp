/*
 * Learns from a cut-out picture where a symbol begins and ends, which way up it lies, and how many
 * rows, columns and check codewords it has. ShowsEnds is a cheap test on a strip before any of
 * that. SurveyEnds comes first: it turns the picture so that the start is on the left, evens out
 * the ground outside the ends and tunes the scanner to the modules. SurveyIndicators builds on
 * this, reads the row indicators beside both ends and lets them vote on the layout. Both work
 * through the same view and scanner, which the caller can go on using afterwards.
 */
#include "codes/matrix/pdf417/survey.h"

#include <utility>

#include "codes/matrix/pdf417/patterns.h"
#include "frame/parallel.h"
#include "platform/kernels/numbers.h"

namespace pdf417 {
namespace {

// What an indicator tells besides its row. On the left that is its cluster's number.
enum Subject { kRowsInfo, kCorrectionInfo, kColumnsInfo };
enum Side { kLeft, kRight };
constexpr int kInfoValues = 30;

// Ends are looked for in the rows between these margins.
int SurveyMargin(int height) { return height / 10; }

// Weak matches count as none, so callers need not look at the quality again.
std::optional<RowEnds> FindEnds(bcrCScanlineEdges& scanner, std::span<const uint8_t> row) {
  constexpr int kLeastQuality = 50;
  const auto ends = FindStartStop(scanner.FindEdges(row, kEndEdges));
  return ends && ends->quality >= kLeastQuality ? ends : std::nullopt;
}

// The right side runs two subjects ahead of the left: row 0 tells the rows on the left, but the
// columns on the right.
int SubjectOf(Side side, int row) { return (row + 2 * side) % kClusters; }

// Where the rows of pixels say that the symbol ends on one side.
struct EndVotes {
  std::vector<int> histogram;   // by column
  int outward;                  // -1 or 1
  int levelSum = 0, count = 0;  // of the pixels just outside

  bool Holds(int column) const { return column >= 0 && column < std::ssize(histogram); }

  // Positions are in 1/256 pixel and are rounded to the nearest column: 2688, which is 10.5
  // pixels, goes to 11. A vote without a pixel outside it is dropped, as its level could not be
  // summed.
  void Add(std::optional<int> position, const uint8_t* pixels) {
    if (!position) return;
    const int column = (*position + 128) >> 8;
    if (!Holds(column) || !Holds(column + outward)) return;
    levelSum += pixels[column + outward];
    ++count;
    ++histogram[column];
  }

  // Slanted or blurred ends spread over several columns. From the peak this walks outward while
  // the next column has at least an eighth of the votes: from 8 votes it steps to a column with 1,
  // from 9 it does not.
  int OutermostColumn() const {
    int column = WindowPeak(histogram, 3);
    while (Holds(column + outward) && 8 * histogram[column + outward] >= histogram[column])
      column += outward;
    return column;
  }
};

std::optional<Observation> ReadIndicator(Edges edges, int y) {
  constexpr int kLeastQuality = 5;
  auto codeword = DecodeCodewordWidths(edges);
  if (!codeword) codeword = DecodeCodewordPairs(edges);
  if (!codeword || codeword->quality < kLeastQuality) return {};
  // A value of 67 in cluster 1 gives row 3 x 2 + 1 = 7, and tells 67 % 30 = 7 about the symbol.
  const int row = kClusters * (codeword->value / kInfoValues) + codeword->cluster;
  if (row > y / 2) return {};  // rows are two pixels high or more
  return Observation{row, y, edges[0], edges[8], codeword->value, codeword->quality};
}

// The value with the most votes, unless another has more than half as many.
std::optional<int> AgreedValue(std::span<const int> votes) {
  const auto winner = std::ranges::max_element(votes);
  // With a winner of 10 votes, a rival with 5 is tolerated and one with 6 is not. If nobody voted,
  // no count exceeds 0 and there is no winner either.
  if (std::ranges::count_if(votes, [&](int count) { return count > *winner / 2; }) != 1) return {};
  return int(winner - votes.begin());
}

// Drops a side with too few observations, for 20 rows five or fewer. Otherwise the weakest quarter
// loses its trust, except for qualities of 100 and more, and so do rows beyond the last and
// indicators that contradict the agreed number of rows.
void MarkUntrusted(Observations& observations, Side side, int rows) {
  constexpr int kAlwaysTrusted = 100;
  if (std::ssize(observations) <= rows / 4) return observations.clear();
  Observations ranked = observations;
  const auto quartile = ranked.begin() + std::ssize(ranked) / 4;
  std::ranges::nth_element(ranked, quartile, {}, &Observation::quality);
  for (Observation& seen : observations) {
    const bool dissents =
        SubjectOf(side, seen.row) == kRowsInfo && seen.value % kInfoValues != (rows - 1) / 3;
    seen.usable =
        seen.quality >= std::min(quartile->quality, kAlwaysTrusted) && seen.row < rows && !dissents;
  }
}

}  // namespace

bool ShowsEnds(const StripSampler& strip) {
  constexpr int kMostRows = 384, kRowsPerSmoothed = 12;
  constexpr uint16_t kSmoothing = 1000;  // leaves modules of two pixels
  const int margin = SurveyMargin(strip.height()), rows = strip.height() - 2 * margin;
  const int count = std::min(rows, kMostRows);
  bcrCScanlineEdges plain, smoothing;
  smoothing.SetSmoothing(kSmoothing);
  std::vector<uint8_t> row(strip.width());
  for (int i = 0; i < count; ++i) {
    // Spreads the samples evenly: a strip of 1000 rows has 800 between its margins, of which 384
    // are read, about every second one.
    strip.SampleRow(margin + i * rows / count, row);
    if (FindEnds(plain, row)) return true;
    // The smoothed attempt costs a second scan, so it is made for every twelfth sample, and just
    // in strips with more rows than are sampled.
    const bool smooths = count < rows && i % kRowsPerSmoothed == 0;
    if (smooths && FindEnds(smoothing, row)) return true;
  }
  return false;
}

// Replaces what differs from the level by more than an eighth, so dirt goes while the ground's
// slight shading stays.
void SymbolSurvey::FillQuietZone(int begin, int end, int level) {
  for (int y = 0; y < picture_.height(); ++y) {
    for (int x = begin; x < end; ++x) {
      if (std::abs(picture_(x, y) - level) > level / 8) picture_(x, y) = uint8_t(level);
    }
  }
}

// The ends that each row of pixels shows. Once a symbol has taken many rows, the next are read
// ahead on all cores.
class SymbolSurvey::RowEndsReader {
 public:
  RowEndsReader(SymbolSurvey& survey, int first, int last)
      : survey_(survey), first_(first), last_(last) {}

  // Rows must be asked for in rising order, since blocks that were passed are gone. Each block
  // doubles the rows covered: at 32 rows past the first it reads 32 ahead, at 64 another 64.
  // Little is wasted if the votes suffice early.
  std::optional<RowEnds> operator()(int y) {
    constexpr int kRowsReadAlone = 32;
    if (y - first_ < kRowsReadAlone || GetNumCores() == 1) return Read(survey_.scanner_, y);
    if (y >= aheadFrom_ + std::ssize(ahead_)) ReadAhead(y, std::min(2 * y - first_, last_));
    return ahead_[y - aheadFrom_];
  }

 private:
  std::optional<RowEnds> Read(bcrCScanlineEdges& scanner, int y) const {
    return FindEnds(scanner, survey_.view_.line(y));
  }

  void ReadAhead(int first, int last) {
    constexpr size_t kCostPerPixel = 64;  // as many bytes could be moved meanwhile
    aheadFrom_ = first;
    ahead_.assign(last - first, {});
    ParallelRows(last - first, survey_.view_.width * kCostPerPixel, [&](int begin, int end) {
      // Threads cannot share the survey's scanner. A fresh one gives the same edges, because
      // SurveyEnds sets the smoothing after its loop.
      bcrCScanlineEdges scanner;
      for (int i = begin; i < end; ++i) ahead_[i] = Read(scanner, first + i);
    });
  }

  SymbolSurvey& survey_;
  int first_, last_, aheadFrom_ = 0;
  std::vector<std::optional<RowEnds>> ahead_;
};

bool SymbolSurvey::SurveyEnds() {
  constexpr int kVotesToSettle = 5, kEnoughVotes = 15;
  const int width = view_.width, margin = SurveyMargin(view_.height);
  EndVotes left{std::vector<int>(width), -1}, right{std::vector<int>(width), 1};
  int accepted = 0;
  int64_t moduleSum = 0;
  RowEndsReader endsOf(*this, margin, view_.height - margin);
  for (int y = margin; y < view_.height - margin && accepted < kEnoughVotes; ++y) {
    const auto ends = endsOf(y);
    if (!ends) continue;
    // A row votes twice, but only once if its first vote turns the symbol.
    for (int vote = 0; vote < 2 && accepted < kEnoughVotes; ++vote) {
      // Up to four votes can be overturned by one row that reads the other way; from five on the
      // direction stands.
      if (ends->reversed != turned_ && accepted < kVotesToSettle) {
        turned_ = ends->reversed;
        moduleSum = accepted = left.levelSum = left.count = right.levelSum = right.count = 0;
        continue;
      }
      left.Add(ends->left, view_.row(y));
      right.Add(ends->right, view_.row(y));
      moduleSum += ends->moduleWidth;
      ++accepted;
    }
  }
  hasSureEnds_ = accepted == kEnoughVotes;
  // One row is enough if it did not turn the symbol, as it votes twice.
  if (accepted < 2) return false;

  // Leaves two columns beside the outermost end untouched, on either side, so that the edge keeps
  // its slope.
  if (left.count > 0) FillQuietZone(0, left.OutermostColumn() - 2, left.levelSum / left.count);
  if (right.count > 0)
    FillQuietZone(right.OutermostColumn() + 3, width, right.levelSum / right.count);
  scanner_.SetSmoothing(Saturate<uint16_t>(moduleSum / accepted));
  // Reversing all pixels turns the picture by 180 degrees in place, so `view_` stays valid.
  if (turned_) std::ranges::reverse(picture_.pixels());
  return true;
}

// False when the row numbers fall from top to bottom.
bool SymbolSurvey::ReadIndicators(Layout& layout) {
  int rising = 0, falling = 0;
  const auto observe = [&](Side side, Edges edges, int y) {
    const auto seen = ReadIndicator(edges, y);
    if (!seen) return;
    Observations& list = side == kLeft ? layout.left : layout.right;
    const int previous = list.empty() ? 0 : list.back().row;
    rising += seen->row > previous;
    falling += seen->row < previous;
    // The votes do not depend on the order of the rows, so those cast before a flip still count
    // after it.
    ++tallies_[SubjectOf(side, seen->row)][seen->value % kInfoValues];
    list.push_back(*seen);
  };
  // Neighbouring patterns share an edge, which is why one is taken off here and why the left
  // indicator starts at the start pattern's last edge.
  constexpr int kIndicatorAndStop = kCharacterEdges - 1 + kStopEdges;
  for (int y = 0; y < view_.height; ++y) {
    const Edges edges = scanner_.FindEdges(view_.line(y));
    if (edges.size() < kIndicatorAndStop) continue;
    if (MatchStart(edges)) observe(kLeft, edges.subspan(kCharacterEdges - 1), y);
    if (MatchStop(edges.last(kStopEdges))) observe(kRight, edges.last(kIndicatorAndStop), y);
  }
  return falling <= 2 * rising;
}

std::optional<Layout> SymbolSurvey::SurveyIndicators() {
  Layout layout{};
  if (!ReadIndicators(layout)) {
    // The second pass reads the rows from the bottom up, by a negative step. If the numbers still
    // fall, the survey gives up instead of flipping for ever.
    if (std::exchange(flipped_, true)) return {};
    view_ = {view_.row(view_.height - 1), -view_.step, view_.width, view_.height};
    return SurveyIndicators();
  }
  const auto rowsInfo = AgreedValue(tallies_[kRowsInfo]);
  const auto correctionInfo = AgreedValue(tallies_[kCorrectionInfo]);
  const auto columnsInfo = AgreedValue(tallies_[kColumnsInfo]);
  if (!rowsInfo || !correctionInfo || !columnsInfo) return {};
  // With 3 for the rows and 7 for the correction, there are 3 x 3 + 7 % 3 + 1 = 11 rows, at level
  // 7 / 3 = 2, which has 8 check codewords.
  layout.rows = 3 * *rowsInfo + *correctionInfo % 3 + 1;
  layout.columns = *columnsInfo + 1;
  layout.correctionInfo = *correctionInfo;
  const int total = layout.rows * layout.columns;
  // At least two codewords must remain beside the check codewords.
  if (layout.rows < 3 || total >= kCodewordValues || layout.checkCount() + 2 > total) return {};
  MarkUntrusted(layout.left, kLeft, layout.rows);
  MarkUntrusted(layout.right, kRight, layout.rows);
  return layout;
}

}  // namespace pdf417
