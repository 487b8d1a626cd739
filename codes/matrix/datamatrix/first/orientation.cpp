/*
 * Turns a rectified symbol so that its clock tracks lie at the top and on the right, and counts
 * its modules along them. The liveliest sides of the picture and of its transposed copy give the
 * point where the tracks cross, which decides the turn. The edges along both tracks then give rows
 * and columns, and counts or module sizes that do not fit yield nothing.
 */
#include "codes/matrix/datamatrix/first/orientation.h"

#include <numeric>
#include <utility>

#include "codes/matrix/datamatrix/first/rectify.h"
#include "codes/matrix/datamatrix/first/scatter_threshold.h"
#include "codes/matrix/support/line_filter.h"
#include "codes/matrix/support/scanline_edges.h"

namespace {

// The height leaves room for two separate groups of kLinesPerSide lines.
constexpr int kNarrowestPicture = 24, kLowestPicture = 20;
constexpr int kLinesPerSide = 10;
constexpr int kFewestColumns = 10, kFewestRows = 8, kMostModules = 144;

// The sum of all rises and falls that end between the margins.
int Variation(std::span<const uint8_t> line) {
  int total = 0, pending = 0;
  for (size_t i = kRectifiedMargin; i + 1 < line.size() - kRectifiedMargin; ++i) {
    const int change = line[i + 1] - line[i];
    // A stretch counts in full once the direction changes. For 10, 50, 90, 20, 60 the total is 80
    // + 70; the last rise has not ended and is left out.
    if (change * pending < 0) total += std::abs(std::exchange(pending, 0));
    pending += change;
  }
  return total;
}

struct Track {
  int line;       // the one most like a clock track
  int variation;  // of all lines of that side
};

Track FindTrack(GreyView picture, int firstRow) {
  std::array<int, kLinesPerSide> variations;
  for (int i = 0; i < kLinesPerSide; ++i) variations[i] = Variation(picture.line(firstRow + i));
  const int best = int(std::ranges::max_element(variations) - variations.begin());
  const auto isWeak = [&](int i) {
    return i >= 0 && i < kLinesPerSide && variations[i] < 80 * variations[best] / 100;
  };
  // A track is several lines wide: away from its weaker end.
  int line = firstRow + best;
  // If both neighbours are weak, the two steps cancel out and the best line stays.
  if (isWeak(best - 1) && line + 1 < picture.height) ++line;
  if (isWeak(best + 1) && line > 0) --line;
  return {line, std::accumulate(variations.begin(), variations.end(), 0)};
}

// At the top or at the bottom.
int FindClockRow(GreyView picture) {
  const Track top = FindTrack(picture, 0);
  const Track bottom = FindTrack(picture, picture.height - kLinesPerSide);
  // A clock track alternates while the finder opposite is solid, so the side that varies more has
  // the track.
  return top.variation <= bottom.variation ? bottom.line : top.line;
}

GreyPicture Transposed(GreyView in) {
  GreyPicture out(in.height, in.width);
  for (int y = 0; y < in.width; ++y) {
    uint8_t* row = out.row(y);
    for (int x = 0; x < in.height; ++x) row[x] = in(y, x);
  }
  return out;
}

// Mirrors the picture so that the point where its tracks cross comes to the top right.
void MirrorIntoPlace(GreyPicture& picture, Point_struct& crossing) {
  const int width = picture.width(), height = picture.height();
  if (crossing.x < width / 2) {
    for (int y = 0; y < height; ++y) std::reverse(picture.row(y), picture.row(y) + width);
    crossing.x = width - 1 - crossing.x;
  }
  if (crossing.y >= height / 2) {
    for (int y = 0; y < height / 2; ++y)
      std::swap_ranges(picture.row(y), picture.row(y) + width, picture.row(height - 1 - y));
    crossing.y = height - 1 - crossing.y;
  }
}

// The bottom of the valley between the outermost humps of the histogram; 0 if there is none.
int ValleyThreshold(GreyView picture) {
  constexpr int kWindow = 17;
  std::array<int32_t, kWindow> box;
  box.fill(1);
  GreyCounts smoothed;
  FilterLine<int32_t>(CountGreyValues(picture), box, smoothed);
  const auto first = smoothed.begin() + kWindow, end = smoothed.end() - kWindow;
  const int highest = *std::max_element(first, end);
  const auto isHump = [&](int count) { return count > highest / 2; };
  const auto dark = std::find_if(first, end, isHump);
  const auto brightEnd =
      std::find_if(std::reverse_iterator(end + 1), std::reverse_iterator(dark), isHump).base();
  const auto valley = std::min_element(dark, brightEnd);
  return valley != brightEnd && *valley < highest ? int(valley - smoothed.begin()) : 0;
}

}  // namespace

std::optional<UprightSymbol> FindSymbolOrientationAndGrid(GreyPicture rectified,
                                                          float& moduleSize) {
  if (rectified.width() < kNarrowestPicture || rectified.height() < kLowestPicture)
    return std::nullopt;
  GreyPicture transposed = Transposed(rectified);
  // A row of the transposed picture is a column of the rectified one, hence the x.
  Point_struct crossing{FindClockRow(transposed), FindClockRow(rectified)};
  const bool atTop = crossing.y < rectified.height() / 2;
  const bool atLeft = crossing.x < rectified.width() / 2;
  // Corners are numbered clockwise from the bottom left. The finder's is opposite the crossing, so
  // a crossing at the top right gives 0 and needs no turn.
  constexpr int kOppositeCorner[2][2] = {{1, 2}, {0, 3}};
  const int finderCorner = kOppositeCorner[atTop][atLeft];
  const bool quarterTurn = finderCorner % 2 == 1;
  GreyPicture& picture = quarterTurn ? transposed : rectified;
  if (quarterTurn) std::swap(crossing.x, crossing.y);
  // An odd corner needs the transposed picture and one mirroring, corner 2 needs two mirrorings.
  // Reflections thus come in pairs, and the symbol is turned but never mirrored.
  MirrorIntoPlace(picture, crossing);

  bcrCScanlineEdges scanner;
  const auto edges = scanner.FindEdges(picture.view().line(crossing.y));
  // Ten modules that start dark and end light have one outer edge and nine inner ones, so edges
  // count modules.
  int cols = int(edges.size());
  if (cols < kFewestColumns || cols > kMostModules) return std::nullopt;
  // The mean distance between edges, in pixels. It is set even if a later check gives nothing.
  moduleSize = float((edges.back() - edges.front()) / (cols - 1)) / scanner.kUnitsPerSample;
  // A copy one pixel wide, as the scanner takes samples that lie side by side.
  const GreyPicture clockColumn(picture.view().part(crossing.x, 0, 1, picture.height()));
  int rows = int(scanner.FindEdges({clockColumn.view().first, size_t(picture.height())}).size());
  if (rows < kFewestRows || rows > kMostModules) return std::nullopt;

  // Counts of 24 and 22 are taken for a square of 22. Rectangular symbols differ by more, 8 x 18
  // by 10.
  if (std::abs(rows - cols) <= 5) rows = cols = std::min(rows, cols);
  if (int(moduleSize) > std::min(picture.width() / (cols - 3), picture.height() / 6))
    return std::nullopt;
  // The dark corner of an odd size adds an edge to both tracks.
  if (picture(crossing.x, crossing.y) < ValleyThreshold(picture)) --rows, --cols;
  return UprightSymbol{std::move(picture), finderCorner, rows, cols};
}
