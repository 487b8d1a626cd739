/*
 * Reads the grid of codewords of one symbol from its picture. DecodeSymbol has the ends surveyed
 * and then lets ReadGrid learn the layout from the row indicators. A GridPass starts from the
 * indicators of one side, fits a ColumnModel to what it saw there, reads the next column where the
 * model expects it, and fits again to those readings. When all columns are read, the codewords are
 * corrected and decoded, and the corners are mapped back to the picture as it came. The pass from
 * the right is used where the one from the left is impossible or fails.
 */
#include "codes/matrix/pdf417/decoder.h"

#include "codes/matrix/pdf417/patterns.h"
#include "codes/matrix/pdf417/survey.h"
#include "platform/kernels/numbers.h"

namespace pdf417 {
namespace {

constexpr int kRowUnits = 64;  // to a pixel, for heights

enum Direction { kRightwards, kLeftwards };

// Rounds halves away from zero: 7 / 2 gives 4 and -7 / 2 gives -4. The divisor has to be positive.
int RoundedQuotient(int64_t value, int divisor) {
  return Saturate<int32_t>((value + (value < 0 ? -divisor : divisor) / 2) / divisor);
}

// Where the codewords of a column are expected to start.
struct ColumnModel {
  int rowHeight;  // in kRowUnits
  int top = 0;    // a pixel above the middle of row 0, likewise
  int moduleWidth = 0;
  int slope = 0;        // 1/256 pixel to the right for each pixel down
  int64_t offset = 0;   // the border to the column before, at y = 0
  int64_t toStart = 0;  // from that border
  int shift = 0;        // pixels by which a slanted row sinks from column to column

  // The shift by 6 divides by kRowUnits and has to change with it; half a unit more rounds to the
  // nearest pixel.
  int UnshiftedY(int row) const { return (top + row * rowHeight + kRowUnits / 2) >> 6; }
  int Y(int row) const { return UnshiftedY(row) + shift; }
  int X(int row) const { return RoundedQuotient(int64_t{slope} * Y(row) + offset + toStart, 256); }
};

// Visits each pair once, the earlier observation first. The work grows with the square of the
// list.
void ForEachPair(const Observations& list, auto visit) {
  for (auto later = list.begin(); later != list.end(); ++later) {
    for (auto earlier = list.begin(); earlier != later; ++earlier) visit(*earlier, *later);
  }
}

// Lets each pair of different rows vote for a height, so that a few wrong readings do not pull the
// result as they would a mean. With an estimate of 640, or 10 pixels, a pair 33 pixels and 3 rows
// apart gives 704 and votes in bin 704 - 320 = 384. Heights from half to two and a half times the
// estimate are counted.
int FitRowHeight(const Observations& list, int estimate) {
  std::vector<int> histogram(2 * estimate);
  ForEachPair(list, [&](const Observation& a, const Observation& b) {
    // Expects the rows in ascending order: pairs in the same row or in descending order have no
    // vote.
    if (b.row <= a.row) return;
    const int bin = std::abs(b.y - a.y) * kRowUnits / (b.row - a.row) - estimate / 2;
    if (bin > 0 && bin < 2 * estimate) ++histogram[bin];
  });
  return WindowPeak(histogram, kRowUnits) + estimate / 2;
}

// Also a vote of pairs, in 1/256 pixel to the right for each pixel down. Slopes beyond 64, a
// quarter of a pixel, are left out, and the bins are offset by 64 to hold negative ones.
int FitSlope(const Observations& list, int Observation::*border) {
  constexpr int kSteepest = 64;
  int histogram[2 * kSteepest + 1] = {};
  ForEachPair(list, [&](const Observation& a, const Observation& b) {
    const int dx = b.*border - a.*border, dy = b.y - a.y;
    if (dy == 0) return;
    const int slope = dx / dy + (dx % dy > dy / 2);
    if (std::abs(slope) <= kSteepest) ++histogram[slope + kSteepest];
  });
  return WindowPeak(histogram, 5) - kSteepest;
}

// The reading of a character that its two decodings agree on, or that is clearly the better one.
std::optional<Codeword> ChooseCodeword(Edges edges, int cluster, int leastWhenClustersDiffer) {
  const auto pairs = DecodeCodewordPairs(edges), widths = DecodeCodewordWidths(edges);
  std::optional<Codeword> choice = pairs ? pairs : widths;
  if (pairs && widths && pairs->cluster != widths->cluster) {
    // The row says which cluster to expect, so it settles which of the two is taken, but the
    // choice must then be of some quality.
    if (widths->cluster == cluster) choice = widths;
    if (choice->quality <= leastWhenClustersDiffer) return {};
  } else if (pairs && widths && pairs->value != widths->value) {
    // The pairs are favoured: against a quality of 100 for them the widths need more than 800,
    // while the pairs already lose their claim when the widths have 25.
    if (widths->quality > 8 * pairs->quality) {
      choice = widths;
    } else if (pairs->quality <= 4 * widths->quality) {
      return {};
    }
  }
  return choice && choice->cluster == cluster ? choice : std::nullopt;
}

// Votes and quality share one number, so comparing weights compares votes first and quality
// second. Readings of quality 300 and 500 add up to 2 * 65536 + 800.
struct Candidate {
  static constexpr int kVote = 65536;
  int value = kUnread;
  int64_t weight = 0;  // kVote and the quality for each reading
  int64_t moduleSum = 0;

  int64_t votes() const { return weight / kVote; }
  int64_t quality() const { return weight % kVote; }
};

// The readings are of one cell. kUnread unless a value is clearly ahead.
Candidate Elect(std::span<const Observation> readings) {
  Candidate best, second;
  for (auto first = readings.begin(); first != readings.end(); ++first) {
    // Each value is counted once, at its first reading.
    if (std::ranges::find(readings, first->value, &Observation::value) != first) continue;
    Candidate candidate{first->value};
    for (const Observation& seen : readings) {
      if (seen.value != candidate.value) continue;
      candidate.weight += Candidate::kVote + seen.quality;
      candidate.moduleSum += (seen.end - seen.start) / kCharacterModules;
    }
    // A value with as many votes as the best but hardly any quality is not even a rival.
    if (candidate.votes() == best.votes() && candidate.quality() < 10) continue;
    // After the swap `candidate` holds the former best, which the next line may make the second.
    if (candidate.weight > best.weight) std::swap(candidate, best);
    if (candidate.weight > second.weight) second = candidate;
  }
  // With equal votes the best needs more than four times the quality: 900 wins over 200, as 900 /
  // 4 = 225. Without readings neither test holds, and the value stays kUnread.
  return best.votes() > second.votes() || best.quality() / 4 > second.quality() ? best
                                                                                : Candidate{};
}

// Reads the columns one after another, each from where the one before was seen.
class GridPass {
 public:
  GridPass(SymbolSurvey& survey, const Layout& layout, Direction direction, int rowHeight,
           bool followSlant)
      : survey_(survey),
        layout_(layout),
        direction_(direction),
        followSlant_(followSlant),
        tries_(2 * (rowHeight / kRowUnits)),
        seen_(direction == kRightwards ? layout.left : layout.right),
        model_{rowHeight},
        codewords_(layout.rows * layout.columns) {}

  const ColumnModel& model() const { return model_; }

  // For the next column. False when the track is lost.
  bool FitColumn() {
    // Taken before the next line removes readings, so it counts those not usable, too.
    const bool slanted = followSlant_ && seen_.size() > 10;
    std::erase_if(seen_, [](const Observation& seen) { return !seen.usable; });
    if (columnsRead_ > 0 && 2 * rowsRead_ < layout_.rows) {
      // A scratch along the bars may take a column. What is still read there is mostly wrong.
      const int pitch = kCharacterModules * model_.moduleWidth;
      // The model of the column before is kept and only moved on by the width of a character.
      model_.offset += direction_ == kRightwards ? pitch : -pitch;
      return true;
    }
    if (seen_.empty() || model_.rowHeight < kRowUnits / 2 ||
        model_.rowHeight / kRowUnits > survey_.view().height) {
      return false;
    }
    // Needs a list that is not empty, which the check above ensures.
    const auto mean = [&](auto valueOf) {
      int64_t sum = 0;
      for (const Observation& seen : seen_) sum += valueOf(seen);
      return sum / std::ssize(seen_);
    };
    const auto border = direction_ == kRightwards ? &Observation::end : &Observation::start;
    const int height = FitRowHeight(seen_, model_.rowHeight), slope = FitSlope(seen_, border);
    const auto top = mean([&](auto& seen) { return kRowUnits * seen.y - height * seen.row; });
    const auto width = mean([](auto& seen) { return seen.end - seen.start; });
    // `toStart` and `shift` go back to 0 here and are set again below.
    model_ = {height, int(top) - kRowUnits, int(width) / kCharacterModules, slope,
              mean([&](auto& seen) { return seen.*border - seen.y * slope; })};

    const int64_t pitch = kCharacterModules * model_.moduleWidth;
    // Slope and pitch are both in 1/256, hence 65536. A slope of 32 and modules of 3 pixels give
    // 32 * 17 * 768 / 65536, rounded to 6 pixels for each column.
    const int rise = slanted ? RoundedQuotient(slope * pitch, 65536) : 0;
    if (direction_ == kLeftwards) {
      // The border is the start of the character to the right, so this column begins a whole
      // character before it.
      model_.toStart = -pitch;
      model_.shift = rise;
    } else if (columnsRead_ > 0) {
      model_.shift = -rise;
    }
    return true;
  }

  // From the column that was fitted to the last. False when the track is lost.
  bool ReadColumns() {
    // Needs a successful FitColumn before the first column. After the last one there is nothing
    // more to fit.
    do {
      const int column =
          direction_ == kRightwards ? columnsRead_ : layout_.columns - 1 - columnsRead_;
      seen_.clear();
      rowsRead_ = 0;
      for (int row = 0; row < layout_.rows; ++row) ReadCell(row, column);
    } while (++columnsRead_ < layout_.columns && FitColumn());
    return columnsRead_ == layout_.columns;
  }

  std::optional<DecodedSymbol> Decode() {
    constexpr int kLongestByDescriptor = 512;
    const int total = int(codewords_.size());
    uint16_t& length = codewords_[0];
    // This goes into the codewords through the reference, so a wrong guess costs the correction an
    // error instead of an erasure.
    if (length == kUnread) length = uint16_t(total - layout_.checkCount());
    // Indicators that say 0 are not believed.
    const bool byDescriptor = layout_.correctionInfo == 0 && length <= kLongestByDescriptor;
    auto message =
        CorrectAndDecode(codewords_, byDescriptor ? total - length : layout_.checkCount());
    if (!message) return {};
    const int right = survey_.view().width - 1, bottom = survey_.view().height - 1;
    if (survey_.flipped()) {
      // Mirroring exchanges top and bottom. Reversing the list puts the top left corner first
      // again, as the rotation by two does for a half turn.
      std::ranges::reverse(corners_);
      for (Point_struct& corner : corners_) corner.y = bottom - corner.y;
    }
    if (survey_.turned()) {
      std::ranges::rotate(corners_, corners_.begin() + 2);
      for (Point_struct& corner : corners_) corner = {right - corner.x, bottom - corner.y};
    }
    return DecodedSymbol{std::move(*message), layout_.rows, layout_.columns, corners_};
  }

 private:
  void ReadCell(int row, int column) {
    constexpr int kConvincing = 3000;
    const size_t first = seen_.size();
    const int x = model_.X(row), y = model_.Y(row);
    for (int i = 0; i < tries_; ++i) {
      // Tries the expected line first and then moves outwards: y, y + 1, y - 1, y + 2 and so on.
      // With rows 10 pixels high the 20 tries reach from y - 9 to y + 10, into the neighbouring
      // rows, whose readings ChooseCodeword rejects by their cluster.
      const auto reading = ReadCharacter(row, x, i % 2 ? y + (i + 1) / 2 : y - i / 2);
      if (reading && seen_.emplace_back(*reading).quality > kConvincing) break;
    }
    // Taken only now, because adding to `seen_` may move its contents.
    const auto readings = std::span(seen_).subspan(first);
    const Candidate elected = Elect(readings);
    // If no value was elected none of the readings is usable, and the next fit ignores them.
    for (Observation& reading : readings) reading.usable = reading.value == elected.value;
    codewords_[row * layout_.columns + column] = uint16_t(elected.value);
    rowsRead_ += elected.value != kUnread;
    if (row == 0 || row == layout_.rows - 1) NoteCorners(row, column, elected);
  }

  std::optional<Observation> ReadCharacter(int row, int x, int y) {
    constexpr int kLeadIn = 10, kShortestScan = 32;
    const GreyView image = survey_.view();
    const int64_t module = model_.moduleWidth;
    const int from = std::max(x, kLeadIn) - kLeadIn;
    if (y < 0 || y >= image.height || image.width - from < kShortestScan) return {};
    // Twice the width of a character, so that it fits in spite of the lead-in: modules of 3 pixels
    // give 2 * 17 * 768 >> 8 = 102 pixels.
    const auto length =
        Limited<int64_t>(2 * kCharacterModules * module >> 8, kShortestScan, image.width - from);
    bcrCScanlineEdges& scanner = survey_.scanner();
    const Edges edges = scanner.FindEdges(image.line(y).subspan(from, length));
    for (size_t k = 0; k + kCharacterEdges <= edges.size(); ++k) {
      // The first edge into dark within a module of the expected start decides. If what follows
      // has the wrong width or cannot be decoded, this line gives no reading.
      if (!scanner.IsFalling(k) || std::abs(int64_t{x - from} * 256 - edges[k]) >= module) continue;
      const int start = edges[k], end = edges[k + 8];
      if (std::abs(end - start - kCharacterModules * module) > 2 * module) break;
      const auto codeword =
          ChooseCodeword(edges.subspan(k), row % kClusters, direction_ == kRightwards ? 100 : 1000);
      if (!codeword) break;
      // The edges count from the start of the scan, and the observation from that of the image
      // line.
      return Observation{
          row, y, start + 256 * from, end + 256 * from, codeword->value, codeword->quality};
    }
    return {};
  }

  // The 35 modules before are the start pattern and the indicator of 17 each and one to spare. The
  // 53 after are the codeword itself and the indicator, 17 each, the stop pattern of 18 and one to
  // spare.
  void NoteCorners(int row, int column, const Candidate& elected) {
    // From the start of the outer codeword, with a module to spare.
    constexpr int kModulesBefore = 35, kModulesAfter = 53;
    const int64_t expected = model_.moduleWidth;
    int64_t module = elected.value == kUnread ? expected : elected.moduleSum / elected.votes();
    // A width far from the model's is taken for a misreading: with 768 expected, 500 is below 70 *
    // 768 / 100 = 537 and is replaced.
    if (std::min(module, expected) < 70 * std::max(module, expected) / 100) module = expected;
    const int halfRow = RoundedQuotient(model_.rowHeight / 2, kRowUnits);
    const int x = model_.X(row), y = model_.Y(row) + (row == 0 ? -halfRow : halfRow);
    if (column == 0)
      corners_[row == 0 ? 0 : 3] = {x - RoundedQuotient(kModulesBefore * module, 256), y};
    if (column == layout_.columns - 1)
      corners_[row == 0 ? 1 : 2] = {x + RoundedQuotient(kModulesAfter * module, 256), y};
  }

  SymbolSurvey& survey_;
  // Only referred to, like the survey, so both have to outlive the pass.
  const Layout& layout_;
  Direction direction_;
  bool followSlant_;
  int tries_;          // pixel rows for each cell
  Observations seen_;  // in the column before, or in the one being read
  ColumnModel model_;
  int columnsRead_ = 0;
  int rowsRead_ = 0;  // of the last column
  // Row after row. Each cell is written only by a complete ReadColumns, so Decode must not be
  // called after one that returned false.
  std::vector<uint16_t> codewords_;
  std::array<Point_struct, 4> corners_{};
};

// Whether the first row, followed across by the slant of either side, misses the other side.
bool SidesDisagree(const ColumnModel& left, const ColumnModel& right) {
  constexpr int kMostPixels = 6;
  const int64_t width = (right.offset >> 8) - left.X(0), drop = right.UnshiftedY(0) - left.Y(0);
  const auto misses = [&](int slope) {
    return std::abs((slope * width >> 8) - drop) > kMostPixels;
  };
  return misses(left.slope) && misses(right.slope);
}

// From the left and, if that fails, from the right.
std::optional<DecodedSymbol> ReadGrid(SymbolSurvey& survey, bool followSlant) {
  const auto layout = survey.SurveyIndicators();
  if (!layout) return {};
  // A first estimate, as if the rows filled the height of the view. The fit replaces it.
  int rowHeight = survey.view().height * kRowUnits / layout->rows;
  std::optional<ColumnModel> leftmost;
  if (!layout->left.empty()) {
    GridPass pass(survey, *layout, kRightwards, rowHeight, followSlant);
    if (pass.FitColumn()) {
      // Copied now, because reading the columns fits the model anew for each.
      leftmost = pass.model();
      if (pass.ReadColumns()) {
        if (auto symbol = pass.Decode()) return symbol;
        // The height fitted at the last column is a better start for the pass from the right than
        // the estimate.
        rowHeight = pass.model().rowHeight;
      }
    }
  }
  GridPass pass(survey, *layout, kLeftwards, rowHeight, followSlant);
  // Also ends here if no indicator was seen on the right.
  if (!pass.FitColumn()) return {};
  // Starts over with level rows. As `followSlant` is then false, this happens once at most.
  if (followSlant && leftmost && SidesDisagree(*leftmost, pass.model()))
    return ReadGrid(survey, /*followSlant=*/false);
  return pass.ReadColumns() ? pass.Decode() : std::nullopt;
}

}  // namespace

std::optional<DecodedSymbol> DecodeSymbol(GreyPicture picture, bool& hasSureEnds) {
  SymbolSurvey survey(std::move(picture));
  const bool hasEnds = survey.SurveyEnds();
  // Set after SurveyEnds and before any reading, so the caller gets it even when nothing is
  // decoded.
  hasSureEnds = survey.hasSureEnds();
  return hasEnds ? ReadGrid(survey, /*followSlant=*/true) : std::nullopt;
}

}  // namespace pdf417
