/*
 * Turns two crossing bands into the four corners of a symbol and the widths of the bright zone
 * beside its sides. OutlineFromBands lays a grid of samples over the bands and a margin around
 * them, reduces it to one brightness profile over the columns and one over the rows, and looks in
 * both halves of each profile for the edge where bright gives way to dark. The positions found are
 * carried back into the crop through the grid. If either profile yields no extent, the corners
 * come from the crossings of the bands themselves.
 */
#include "codes/matrix/datamatrix/first/outline.h"

#include <numeric>

#include "codes/matrix/datamatrix/first/pixels.h"
#include "platform/kernels/plane_pixels.h"

namespace {

// For each line of a grid, the share of its pixels that are brighter than the grid's mean.
using Profile = std::vector<double>;

struct ProfileEdge {
  int at, quietWidth;
};
struct ProfileExtent {
  ProfileEdge start, end;
};

// Where the brightness first falls at nine tenths of its steepest, going `inward` from the
// brightest sample of one half:
//
//         _________
//        |  quiet  \    __    __
//     ___|  zone    \__/  \__/  \_   symbol
//   outside       edge                 -> inward
ProfileEdge FindProfileEdge(const Profile& profile, int brightest, int inward) {
  // The steepest fall is sought at most 29 samples in from the brightest one and short of the
  // middle, so a contrast deeper in the symbol is not taken for its edge.
  constexpr int kReach = 30;
  const int count = int(profile.size());
  // Differences are taken along `inward`, so a fall towards the symbol is negative from either
  // end. The end samples lack a neighbour and count as flat.
  const auto slope = [&](int i) {
    return i < 1 || i > count - 2 ? 0 : profile[i + inward] - profile[i - inward];
  };
  int steepest = brightest;
  for (int i = 1; i < std::min(kReach, std::abs(count / 2 - brightest)); ++i) {
    if (slope(brightest + inward * i) < slope(steepest)) steepest = brightest + inward * i;
  }
  // Falls are negative: with a steepest slope of -0.5 the walk stops at the first slope of -0.45
  // or lower. The bound one past `steepest` ends it where no fall was found.
  int edge = brightest + inward;
  while (edge != steepest + inward && slope(edge) > 0.9 * slope(steepest)) edge += inward;

  const double mean = std::accumulate(profile.begin(), profile.end(), 0.) / count;
  const auto pass = [&](int at, bool bright) {
    while (at >= 0 && at < count && (profile[at] > mean) == bright) at -= inward;
    return at;
  };
  // Both walks go outwards: over the dark samples left beside the edge, then over the bright ones
  // of the quiet zone. `outside` becomes -1 or `count` where the zone reaches the end of the
  // profile.
  const int quietZone = pass(edge, /*bright=*/false), outside = pass(quietZone, /*bright=*/true);
  // Counts the samples strictly between the two, in either direction: edge 14 and outside 3 give
  // 10.
  return {edge, (edge - outside) * inward - 1};
}

std::optional<ProfileExtent> FindProfileExtent(const Profile& profile) {
  const int count = int(profile.size()), firstHalf = count / 2 + 1;
  // With fewer than three samples the second half is empty and its maximum could not be read.
  if (count <= firstHalf) return std::nullopt;
  // Of equally bright samples the innermost counts.
  const auto first = std::max_element(profile.rend() - firstHalf, profile.rend()).base() - 1;
  const auto second = std::max_element(profile.begin() + firstHalf, profile.end());
  if (*first == 0 || *second == 0) return std::nullopt;
  const ProfileExtent extent{FindProfileEdge(profile, int(first - profile.begin()), 1),
                             FindProfileEdge(profile, int(second - profile.begin()), -1)};
  return extent.start.quietWidth < 0 || extent.end.quietWidth < 0 ? std::nullopt
                                                                  : std::optional(extent);
}

// Samples a pixel apart; columns follow each other along `u`, rows along `v`.
struct Grid {
  Point_struct origin;
  PointDouble u, v;
  int columns, rows;

  // Rounds once, on the sum, so rounding errors do not pile up along a line.
  Point_struct At(int column, int row) const { return MovedBy(origin, column * u + row * v); }
};

std::pair<Profile, Profile> ColumnAndRowProfiles(GreyView crop, const Grid& grid) {
  // Lower than the mean can be, so a sample off the crop does not count as bright.
  constexpr int16_t kOutside = -1;
  std::vector<int16_t> samples(size_t(grid.columns) * grid.rows);
  int64_t sum = 0, count = 0;
  int16_t* sample = samples.data();
  for (int row = 0; row < grid.rows; ++row) {
    for (int column = 0; column < grid.columns; ++column, ++sample) {
      const Point_struct p = grid.At(column, row);
      *sample = IsInside(crop, p) ? crop(p.x, p.y) : kOutside;
      if (*sample != kOutside) sum += *sample, ++count;
    }
  }
  const int mean = count ? int(sum / count) : 0;
  // Serves both directions: columns begin 1 apart and step by a whole row, rows the reverse.
  // Dividing by the samples inside the crop keeps lines that are partly outside comparable: 30
  // bright of 40 inside give 0.75, however long the line is.
  const auto profile = [&](int lines, size_t lineStep, int length, size_t step) {
    Profile shares(lines);
    for (int line = 0; line < lines; ++line) {
      int bright = 0, inside = 0;
      for (int i = 0; i < length; ++i) {
        const int value = samples[line * lineStep + i * step];
        bright += value > mean;
        inside += value != kOutside;
      }
      shares[line] = inside ? double(bright) / inside : 0;
    }
    return shares;
  };
  return {profile(grid.columns, 1, grid.rows, grid.columns),
          profile(grid.rows, grid.columns, grid.columns, 1)};
}

}  // namespace

SymbolOutline OutlineFromBands(GreyView crop, const SymbolBands& bands) {
  constexpr int kMarginPixels = 20, kAssumedQuietWidth = 10;
  const SymbolBand &a = bands.a, &b = bands.b;
  const HoughLines lines(crop);
  const auto crossing = [&](int binA, int binB) {
    return lines.Intersect(binA, a.angle, binB, b.angle);
  };
  // The grid's columns follow each other along the distances of b, its rows along those of a.
  const int margin = RoundHalfAway(lines.binsPerPixel() * kMarginPixels);
  const Point_struct origin = crossing(a.Low(margin), b.Low(margin));
  const Point_struct endU = crossing(a.Low(margin), b.High(margin));
  const Point_struct endV = crossing(a.High(margin), b.Low(margin));
  const Grid grid{origin, DirectionBetween(origin, endU), DirectionBetween(origin, endV),
                  RoundedDistance(origin, endU), RoundedDistance(origin, endV)};
  const auto [columnProfile, rowProfile] = ColumnAndRowProfiles(crop, grid);
  auto alongB = FindProfileExtent(columnProfile), alongA = FindProfileExtent(rowProfile);

  SymbolOutline outline;
  if (alongA && alongB) {
    // The grid runs from Low to High, but a band may run the other way. The swap makes `start`
    // mean the band's own start again, on which the order of corners and widths rests.
    if (a.end <= a.start) std::swap(alongA->start, alongA->end);
    if (b.end <= b.start) std::swap(alongB->start, alongB->end);
    const auto [startA, endA] = *alongA;
    const auto [startB, endB] = *alongB;
    outline = {{grid.At(startB.at, startA.at), grid.At(endB.at, startA.at),
                grid.At(endB.at, endA.at), grid.At(startB.at, endA.at)},
               {startA.quietWidth, endB.quietWidth, endA.quietWidth, startB.quietWidth}};
  } else {
    outline.corners = {crossing(a.start, b.start), crossing(a.start, b.end), crossing(a.end, b.end),
                       crossing(a.end, b.start)};
    outline.quietWidths.fill(kAssumedQuietWidth);
  }
  // The grid reaches past the bands by a margin, so corners can lie outside the crop.
  for (Point_struct& corner : outline.corners) corner = ClampedInto(crop, corner);
  return outline;
}
