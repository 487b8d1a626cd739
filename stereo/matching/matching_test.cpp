/*
 * Checks the stereo matchers against slow, plain versions of the same rules. A Pair makes two
 * synthetic images and runs either matcher on them; the Plain functions and PlainSemiGlobal work
 * out the expected disparities and scores in Grids, pixel by pixel, and the images must agree
 * exactly. Disparities are in sixteenths of a pixel, and a left column x matches the right column
 * x minus the disparity. Further tests cover refused options, large disparities, threads, speckle
 * removal and the filling of holes.
 */
#include <map>

#include "gw/stereo.h"
#include "ovra/filters.h"
#include "stereo/matching/speckles.h"
#include "testing/checks.h"
#include "testing/stereo_scene.h"

namespace {

// The odd height brings in the last row of the Sobel prefilter, which has no contrast.
constexpr int kWidth = 75, kHeight = 35;

// Two depths with some noise, and a flat patch for ties. Few greys make more ties.
struct Pair {
  explicit Pair(int greys = 256) {
    // The world is wider than the pair because the right image reads up to column 74 + 5 = 79 of
    // it.
    const TestImage world = RandomImage<PixelU8>(2 * kWidth, kHeight),
                    noise = RandomImage<PixelU8>(kWidth, kHeight, 2);
    const auto grey = [&](int x, int y) {
      return x > 45 && y < 12 ? 90 : world.at<PixelU8>(x, y) % greys;
    };
    left = GeneratedImage<PixelU8>(kWidth, kHeight, grey);
    // A right pixel copies the grey 15, 5 or 0 columns further on, so these are the true
    // disparities. The noise changes only the three lowest bits, and only below row 12.
    right = GeneratedImage<PixelU8>(kWidth, kHeight, [&](int x, int y) {
      return grey(x + (y > 28   ? 0
                       : x < 30 ? 15
                                : 5),
                  y) ^
             (y > 12 ? noise.at<PixelU8>(x, y) % 8 : 0);
    });
  }

  Status Match(const StereoOptions& o, bool semiGlobal, uint32_t keepLeftBand = 1) const {
    HostError error;
    // Semi-global matching receives the cap alone from the prefilter options, so the type and size
    // there have no effect on it.
    semiGlobal
        ? GW_BinocularStereoCorrespondenceUsingSGBM2(left.ref(), right.ref(), disparity.ref(),
                                                     confidence.ref(), 0, o.prefilter.prefilterCap,
                                                     &o.semiGlobal, &o.filter, keepLeftBand, &error)
        : GW_BinocularStereoCorrespondenceUsingBM2(left.ref(), right.ref(), disparity.ref(),
                                                   confidence.ref(), 0, &o.prefilter, &o.blocks,
                                                   &o.filter, keepLeftBand, &error);
    return error.Take();
  }

  TestImage left, right, disparity{OVRA_IMAGE_I16, 0, 0, 1}, confidence{OVRA_IMAGE_I16};
};

struct Grid {
  explicit Grid(int value = 0) { std::fill_n(cells[0], kWidth * kHeight, value); }
  Grid(const TestImage& image) { std::ranges::copy(AllPixels<PixelU8>(image), cells[0]); }
  // The edges are repeated.
  int operator()(int x, int y) const {
    return cells[y < 0         ? 0
                 : y < kHeight ? y
                               : kHeight - 1][x < 0        ? 0
                                              : x < kWidth ? x
                                                           : kWidth - 1];
  }
  template <class P>
  TestImage Image() const {
    return GeneratedImage<P>(kWidth, kHeight, *this);
  }
  int cells[kHeight][kWidth];
};

// Visits row by row, each from left to right. AddPath relies on this order to find the previous
// pixel of a path already done.
void ForAll(auto body) {
  for (int i = 0; i < kWidth * kHeight; ++i) body(i % kWidth, i / kWidth);
}
// Sums `term` over a square of 2 * reach + 1 pixels a side. It may ask for positions outside the
// image, which a Grid answers with its nearest edge pixel.
int64_t Box(int x, int y, int reach, auto term) {
  int64_t sum = 0;
  for (int j = y - reach; j <= y + reach; ++j) {
    for (int i = x - reach; i <= x + reach; ++i) sum += term(i, j);
  }
  return sum;
}

// The grid starts at the cap and the limited gradient is added, so results run from 0 to twice the
// cap. If mirrored, row 1 stands above row 0, and the last row of the odd height keeps the cap;
// otherwise the edge rows are repeated.
Grid PlainSobel(const Grid& in, int cap, bool mirrored) {
  Grid out(cap);
  ForAll([&](int x, int y) {
    if (x == 0 || x == kWidth - 1 || (mirrored && y == kHeight - 1)) return;
    const auto step = [&](int row) { return in(x + 1, row) - in(x - 1, row); };
    out.cells[y][x] +=
        std::clamp(step(mirrored && y == 0 ? 1 : y - 1) + 2 * step(y) + step(y + 1), -cap, cap);
  });
  return out;
}

Grid PlainPrefilter(const Grid& in, PrefilterOptions_struct options) {
  const int type = options.prefilterType, size = options.prefilterSize, cap = options.prefilterCap;
  if (type != OVRA_PREFILTER_NORMALIZED_RESPONSE) return type ? PlainSobel(in, cap, true) : in;
  Grid out;
  // Integer division makes the weights inexact, and the results depend on it. Size 11 gives g =
  // 121 / 8 = 15 and s = 1039 / 30 = 34. A flat grey of 255 then has (255 * 8 * 510 - 255 * 121 *
  // 34) >> 10 = -9 instead of 0.
  const int g = size * size / 8, s = (1024 + g) / (2 * g);
  ForAll([&](int x, int y) {
    const int e = 4 * in(x, y) + in(x - 1, y) + in(x + 1, y) + in(x, y - 1) + in(x, y + 1);
    out.cells[y][x] =
        cap + std::clamp(int(e * g * s - Box(x, y, size / 2, in) * s) >> 10, -cap, cap);
  });
  return out;
}

// One row. Returns the values, and the margins in `margins`.
std::vector<int> PlainBlocks(const Grid& left, const Grid& right, const StereoOptions& o,
                             bool isFloat, int y, int* margins) {
  // Both ends of the range are included: a least of -16 with 32 disparities runs to 15.
  const int least = o.blocks.minDisparity, most = least + o.blocks.numberOfDisparities - 1;
  const int reach = o.blocks.windowSize / 2, cap = o.prefilter.prefilterCap,
            u = o.filter.uniquenessRatio;
  const int invalid = int(o.blocks.invalidDisparity);
  // Selects between two sets of rules, which differ in ties, in the rounding of the uniqueness
  // limit and in whether the highest disparity may win. With prefiltered values up to 62, a window
  // of 21 by 21 sums to 27342 at most, which fits 16 bits.
  const bool small = cap <= 31 && reach <= 10 && !isFloat;
  std::vector<int> values(kWidth, invalid);
  // For each right column, the lowest cost of a match that claims it and the value of that match.
  std::map<int, std::pair<int64_t, int>> owners;
  // The columns whose whole disparity range falls inside the right image. From -16 to 15 these are
  // 16 to 58. Only they claim right columns and are checked against them.
  const int begin = std::max(most + 1, 0), end = kWidth + std::min(least, 0);
  // Starting no lower than `least` leaves at least one disparity to try, so that order[0] exists
  // below.
  for (int x = std::max(least, 0); x < kWidth; ++x) {
    std::map<int, int64_t> costs;
    std::vector<std::array<int64_t, 3>> order;
    for (int d = least; d <= std::min(most, x); ++d) {
      // A window column left of d has no partner in the right image, and column most - d is read
      // instead. With most 15 and d 10, columns below 10 are compared with right column 5.
      costs[d] = Box(x, y, reach, [&](int i, int j) {
        return std::abs(left(i, j) - right(i < d ? most - d : i - d, j));
      });
      // Sorted by cost first, then by the tie rule. With most 15 and equal costs at 14 and 7, the
      // small rules choose 7, since (15 - 7) % 8 is 0; the others choose 14, the higher disparity.
      order.push_back({costs[d], small ? (most - d) % 8 : 0, most - d});
    }
    std::ranges::sort(order);
    // The two roundings differ: for a best cost of 1000 and a ratio of 10, the small rules allow
    // 1000 + (1000 * 25 >> 8) = 1097, the others 1100.
    const int64_t best = order[0][0],
                  limit = best + (small ? best * (u * 256 / 100) >> 8 : best * u / 100);
    const int d = most - int(order[0][2]);
    // The direct neighbours of the winner are expected to cost little more, so they don't count as
    // rivals.
    const auto rivals = [&](auto other) {
      return std::abs(other.first - d) > 1 && other.second <= limit;
    };
    // A refused pixel keeps the invalid value and a margin of 0. That happens with too little
    // texture around it, with a rival within the limit, or, outside the small rules, when the
    // highest disparity wins. A ratio of 0 or less switches the rivals off.
    if (Box(x, y, reach, [&](int i, int j) { return std::abs(left(i, j) - cap); }) <
            o.filter.textureThreshold ||
        (u > 0 && std::ranges::any_of(costs, rivals)) || (d == most && !small))
      continue;
    // This must come before the next line, where operator[] inserts a zero cost for a neighbour
    // that is missing.
    const bool inside = costs.contains(d - 1) && costs.contains(d + 1);
    // The fraction is in 1/256 pixel and leans to the cheaper neighbour, by half a pixel at most.
    // For costs 300, 100, 200, k is 400 and the fraction 64. At d = 5 the value is (1280 + 64 +
    // 15) >> 4 = 84, or 5.25 pixels. k is 0 only if all three costs are equal.
    const int64_t p = costs[d - 1], n = costs[d + 1], k = p + n - 2 * best + std::abs(p - n);
    values[x] = int(256 * d + (inside && k ? (p - n) * 256 / k : 0) + 15) >> 4;
    // How much more the second in order costs, even if it is a direct neighbour. The confidence is
    // built on this.
    margins[x] = order.size() > 1 ? int(order[1][0] - best) : 0;
    // Rounds to the nearest whole disparity. On equal costs the column stays with the match that
    // came first, from the left.
    const int column = x - ((values[x] + 8) >> 4);
    if (x >= begin && x < end && (!owners.contains(column) || best < owners[column].first))
      owners[column] = {best, values[x]};
  }
  for (int x = begin; x < end && o.blocks.leftRightMaxDifference > 0; ++x) {
    // A right column that nobody claimed doesn't object.
    const auto differs = [&](int column) {
      return owners.contains(column) &&
             std::abs(owners[column].second - values[x]) > 16 * o.blocks.leftRightMaxDifference;
    };
    // A fractional disparity lies between two right columns, and both must object before it is
    // dropped. A value of 84 asks columns x - 5 and x - 6.
    if (differs(x - (values[x] >> 4)) && differs(x - ((values[x] + 15) >> 4))) values[x] = invalid;
  }
  return values;
}

// Combines two factors: how clearly the best cost won, and how near the value is to the mean of
// the valid values around it.
int PlainConfidence(const Grid& values, int margin, int x, int y,
                    const BlockMatchingOptions_struct& o) {
  // The window ends at the pixel instead of being centred on it: for width 9 and x = 20 it covers
  // columns 12 to 20. Pixels before column 9 share columns 1 to 9.
  const int w = o.windowSize, cx = std::max(x, w) - w / 2, cy = std::max(y, w) - w / 2;
  const auto valid = [&](int i, int j) { return values(i, j) != o.invalidDisparity; };
  const double n = Box(cx, cy, w / 2, valid);
  const double sum = Box(cx, cy, w / 2, [&](int i, int j) { return valid(i, j) * values(i, j); });
  // Grows from 0 at no margin to about 0.9993 at a margin of 2 per window pixel, where it stops.
  const double a =
      2 / (1 + std::exp(-4 * std::min(2.0, std::min(margin, 32767) / double(w * w)))) - 1;
  // Without valid values the mean is 0 / 0, but then n < 2 below and this result isn't used.
  const double e = std::exp(-4 * std::abs(sum / n - values(x, y)) / (16 * o.numberOfDisparities));
  // The product is at most 0.9993, so the highest score is 999. A valid pixel with fewer than two
  // valid values in its window gets 9 at most.
  return valid(x, y) ? int(1000 * std::sqrt(a * (n < 2 ? 0.0001 : 2 * e / (e + 1)))) : 0;
}

TEST(BlockMatching, AgreesWithThePlainRule) {
  struct Case {
    const char* name;
    PrefilterOptions_struct prefilter;
    int window, least, count, leftRight, texture, uniqueness, greys;
    uint32_t type = OVRA_IMAGE_I16;
  };
  // Three cases use the small rules: "usual", "ties" and "all negative". The others leave them
  // through the float image, the cap of 40 and the reach of 14.
  for (const Case& c : {Case{"usual", {2, 0, 31}, 9, 0, 16, 1, 10, 10, 256},
                        Case{"ties", {0, 0, 1}, 5, -16, 32, 0, 0, 0, 2},
                        Case{"ties, float", {0, 0, 1}, 5, 0, 16, 2, 0, -5, 2, OVRA_IMAGE_FLOAT},
                        Case{"local mean", {1, 11, 40}, 7, 16, 16, 1, 900, 3, 256},
                        Case{"all negative", {2, 0, 9}, 5, -48, 16, 1, 0, 1, 256},
                        Case{"sums beyond 16 bits", {0, 0, 31}, 29, 0, 16, 1, 0, 0, 256}}) {
    Pair pair(c.greys);
    pair.disparity = TestImage(c.type);
    StereoOptions o(c.count, -1000);
    o.prefilter = c.prefilter;
    o.blocks = {0, c.window, c.least, c.count, c.leftRight, 0, -1000};
    o.filter = {c.texture, c.uniqueness, 0, 0};
    ASSERT_EQ(pair.Match(o, false), kSuccess) << c.name;

    const Grid left = PlainPrefilter(pair.left, c.prefilter),
               right = PlainPrefilter(pair.right, c.prefilter);
    // `scores` first takes the margins from PlainBlocks and then the confidence in their place.
    // This works because a pixel's confidence needs no margin but its own, while `values` is
    // already complete.
    Grid values(-1000), scores;
    const bool isFloat = c.type == OVRA_IMAGE_FLOAT;
    // Rows whose window would cross the top or bottom edge aren't matched. They stay at -1000 with
    // a margin of 0.
    for (int y = c.window / 2; y < kHeight - c.window / 2; ++y)
      std::ranges::copy(PlainBlocks(left, right, o, isFloat, y, scores.cells[y]), values.cells[y]);
    ForAll([&](int x, int y) {
      scores.cells[y][x] = PlainConfidence(values, scores(x, y), x, y, o.blocks);
    });
    EXPECT_TRUE(SamePixels(pair.disparity,
                           isFloat ? values.Image<PixelFloat32>() : values.Image<PixelI16>()))
        << c.name;
    EXPECT_TRUE(SamePixels(pair.confidence, scores.Image<PixelI16>())) << c.name;
  }
}

// Costs by disparity, over the matched columns alone.
class PlainSemiGlobal {
 public:
  // The order matters: costs first, then the paths that add to the sums, and the choice only once
  // the sums are complete.
  PlainSemiGlobal(const Pair& pair, const StereoOptions& options, bool keepLeftBand)
      : o_(options.semiGlobal),
        first_(keepLeftBand ? 0 : std::max(o_.minDisparity + o_.numberOfDisparities, 0)),
        end_(kWidth + std::min(o_.minDisparity, 0)),
        costs_(o_.numberOfDisparities),
        sums_(o_.numberOfDisparities) {
    // Makes the cap odd and at least 15, as the matcher does: 4 becomes 15 and 20 becomes 21.
    FindCosts(pair, std::max(options.prefilter.prefilterCap, 15) | 1);
    for (const Point_struct step : {Point_struct{1, 0}, {-1, 0}, {1, 1}, {0, 1}, {-1, 1}}) {
      AddPath(step);
      // The three paths that come from above get a counterpart from below, which makes eight of
      // five.
      if (o_.eightPaths && step.y) AddPath({step.x, -1});
    }
    for (int y = 0; y < kHeight; ++y) Choose(y, options.filter.uniquenessRatio);
  }

  // 32767 marks a pixel without a match in the one, and is the highest cost in the other.
  Grid values{32767}, matchCosts{32767};

 private:
  // A pixel's cost adds the differences of the Sobel images and of the plain ones. It is then
  // summed over the window, first along the rows and then down the columns.
  void FindCosts(const Pair& pair, int cap) {
    Grid channels[] = {PlainSobel(pair.left, cap, false), PlainSobel(pair.right, cap, false),
                       pair.left, pair.right};
    // The edge columns get the cap in the plain images too, not just in the filtered ones.
    for (int i = 0; i < 4 * kHeight; ++i)
      channels[i % 4].cells[i / 4][0] = channels[i % 4].cells[i / 4][kWidth - 1] = cap;
    // How far `value` lies outside the range that the pixel spans with the halfway points to its
    // two row neighbours. For a pixel of 10 between 20 and 10 the range is 10 to 15, so 12 costs
    // nothing and 18 costs 3.
    const auto outside = [](int value, const Grid& in, int x, int y) {
      const int v = in(x, y), a = (v + in(x - 1, y)) / 2, b = (v + in(x + 1, y)) / 2;
      return std::abs(value - std::clamp(value, std::min({v, a, b}), std::max({v, a, b})));
    };
    const int reach = o_.windowSize / 2;
    for (size_t k = 0; k < costs_.size(); ++k) {
      Grid pixel, along;
      ForAll([&](int x, int y) {
        // Columns that aren't matched repeat the cost of the nearest matched one. A right column
        // beyond the edge wraps round: column 3 at disparity 10 reads column 68.
        const int own = std::clamp(x, first_, end_ - 1),
                  other = (own - o_.minDisparity - int(k) + kWidth) % kWidth;
        // c is both the first channel of a pair and the shift of its cost: Sobel differences count
        // in full, plain ones a quarter.
        for (const int c : {0, 2}) {
          pixel.cells[y][x] += std::min(outside(channels[c](own, y), channels[c + 1], other, y),
                                        outside(channels[c + 1](other, y), channels[c], own, y)) >>
                               c;
        }
      });
      ForAll([&](int x, int y) {
        for (int i = -reach; i <= reach; ++i) along.cells[y][x] += pixel(x + i, y);
      });
      // The window is treated differently at the two edges. At the top, row 0 is repeated; near
      // the bottom, the last window that fits is used again. With a reach of 2, row 34 sums rows
      // 30 to 34.
      ForAll([&](int x, int y) {
        for (int i = -reach; i <= reach; ++i)
          costs_[k].cells[y][x] += along(x, std::min(y, kHeight - 1 - reach) + i);
      });
    }
  }

  // Carries costs along one direction and adds them to the sums. Turning the visiting order round
  // for negative steps ensures that the previous pixel is done before it is read.
  void AddPath(Point_struct step) {
    const int count = int(costs_.size());
    std::vector<Grid> path(count);
    ForAll([&](int column, int row) {
      const int x = step.x < 0 ? kWidth - 1 - column : column,
                y = step.y < 0 ? kHeight - 1 - row : row;
      const int px = x - step.x, py = y - step.y;
      // A path starts with zero costs where its previous pixel is outside the image or the matched
      // columns.
      const bool starts = px < first_ || px >= end_ || py < 0 || py >= kHeight;
      // `before` has room for 64 disparities, so a new case may not use more.
      int before[64] = {}, least = INT32_MAX;
      for (int k = 0; k < count; ++k)
        least = std::min(least, before[k] = starts ? 0 : path[k](px, py));
      for (int k = 0; k < count; ++k) {
        // At the ends of the range the pixel's own disparity stands in for the missing neighbour;
        // with P1 added it can't win.
        const int beside = std::min(before[std::max(k - 1, 0)], before[std::min(k + 1, count - 1)]);
        const int way = std::min({before[k], beside + o_.P1, least + o_.P2});
        // Taking `least` off keeps the costs from growing along the path: a pixel adds P2 at most
        // to its own cost. With P1 8, P2 32 and previous costs 40, 10, 90, 95, the additions are
        // 8, 0, 8 and 32.
        path[k].cells[y][x] = std::min(costs_[k](x, y) + way - least, 32767);
        sums_[k].cells[y][x] = std::min(sums_[k](x, y) + path[k](x, y), 32767);
      }
    });
  }

  // Picks the disparities of one row from the sums, then drops those that the right columns
  // contradict.
  void Choose(int y, int u) {
    const int count = int(sums_.size());
    std::vector<std::pair<int, int>> owners(kWidth, {32767, 32767});
    int* const row = values.cells[y];
    // Going from right to left decides ties for a right column: the rightmost match keeps it, as
    // only a lower cost replaces it.
    for (int x = end_ - 1; x >= first_; --x) {
      const auto sum = [&](int k) { return sums_[k](x, y); };
      // The factor 8 leaves room for the tie rule below the sum. With five paths, k = 8 beats k =
      // 1 at equal sums, because 8 % 8 is 0; with eight paths the least k wins.
      const auto key = [&](int k) { return sum(k) * 8 + (o_.eightPaths ? 0 : k % 8); };
      int k = 0;
      for (int i = 0; i < count; ++i) k = key(i) < key(k) ? i : k;
      const int d = o_.minDisparity + k;
      // Beyond column x the disparity would point left of the right image, and owners[x - d] would
      // be out of range.
      bool refused = x < d;
      for (int i = 0; i < count; ++i)
        refused |= std::abs(i - k) > 1 && sum(i) * (100 - u) < sum(k) * 100;
      if (refused) continue;
      if (sum(k) < owners[x - d].first) owners[x - d] = {sum(k), d};
      row[x] = 16 * d;
      if (k > 0 && k < count - 1) {
        // The minimum of a parabola through the three sums, rounded to a sixteenth. For 160, 100,
        // 120 the curve is 80 and the step (640 + 80) / 160 = 4, a quarter of a pixel. The lower
        // bound of 1 avoids dividing by zero when the sums are equal.
        const int curve = std::max(sum(k - 1) + sum(k + 1) - 2 * sum(k), 1);
        row[x] += ((sum(k - 1) - sum(k + 1)) * 16 + curve) / (2 * curve);
      }
      // A value of exactly 0 counts as no match, and the right column loses its owner's disparity
      // but keeps the cost.
      if (row[x] == 0) row[x] = owners[x - d].second = 32767;
    }
    for (int x = first_; x < end_; ++x) {
      // Pixels without a match pass through unchanged: 32767 >> 4 is 2047, which points outside
      // the row.
      const auto differs = [&](int d) {
        return size_t(x - d) < kWidth && owners[x - d].second != 32767 &&
               std::abs(owners[x - d].second - d) > 1;
      };
      if (differs(row[x] >> 4) && differs((row[x] + 15) >> 4)) row[x] = 32767;
      // The conversion cuts towards zero, so -20 gives 0, where a shift as in PlainBlocks would
      // give -1. The cost is that of the right column's owner, which may be another left pixel.
      const size_t column = x - int(row[x] / 16.0 + 0.5);
      if (column < kWidth) matchCosts.cells[y][x] = owners[column].first;
    }
  }

  // Must stay ahead of the other members here, whose initializers read it.
  SGBMOptions_struct o_;
  int first_, end_;
  std::vector<Grid> costs_, sums_;
};

TEST(SemiGlobalMatching, AgreesWithThePlainRule) {
  struct Case {
    const char* name;
    int window, least, count, p1, p2, cap, uniqueness, greys;
    int16_t eightPaths;
    bool keepLeftBand;
  };
  for (const Case& c : {Case{"usual", 5, 0, 16, 200, 800, 31, 10, 256, 0, false},
                        Case{"eight paths, left band", 7, 0, 16, 50, 300, 4, 5, 256, 1, true},
                        Case{"ties", 5, -16, 32, 2, 5, 20, 0, 1, 0, true},
                        Case{"sums beyond 16 bits", 33, 0, 16, 8, 32, 63, 0, 256, 0, false}}) {
    const Pair pair(c.greys);
    StereoOptions o(c.count);
    o.prefilter.prefilterCap = c.cap;
    o.semiGlobal = {0, c.window, c.least, c.count, c.p1, c.p2, c.eightPaths, 0, 0, -1000.5};
    o.filter = {0, c.uniqueness, 0, 0};
    ASSERT_EQ(pair.Match(o, true, c.keepLeftBand), kSuccess) << c.name;

    const PlainSemiGlobal plain(pair, o, c.keepLeftBand);
    // The matcher's result is expected after this filter, which still sees 32767 for pixels
    // without a match. They become -1000 only afterwards.
    const TestImage values = WithBorder(plain.values.Image<PixelI16>());
    ovraNthOrderFilter(values, values, 3, 3, 4, nullptr);
    Grid scores;
    // The scale follows the window's area and the number of paths: 1300 for 7 by 7 with five
    // paths, and 8 / 5 of that with eight.
    const double scale = c.window * c.window * 1300.0 / 49 * (c.eightPaths ? 1.6 : 1);
    ForAll([&](int x, int y) {
      int16_t& value = values.at<PixelI16>(x, y);
      // Scores run from 1000 at no cost down to 5, where the exponent stops at 6. The costs are
      // those from before the filter, but the filtered value decides whether there is a score.
      const double e = std::exp(-std::min(6.0, plain.matchCosts(x, y) / scale));
      // The option asks for -1000.5, which is stored as -1000 in a 16-bit image.
      if (value == 32767) value = -1000;
      if (value != -1000) scores.cells[y][x] = int(2000 * e / (e + 1) + 0.5);
    });
    EXPECT_TRUE(SamePixels(pair.disparity, values)) << c.name;
    EXPECT_TRUE(SamePixels(pair.confidence, scores.Image<PixelI16>())) << c.name;
  }
}

TEST(Matching, ChecksItsOptions) {
  struct Case {
    const char* name;
    int window, least, count, cap;
    float invalid;
    Status expected;
  };
  const Pair pair;
  // The value for invalid pixels may not look like a disparity: for 0 to 15, 256 is still refused
  // and 257 accepted. In the last case the end of the range exceeds an int, and the call must
  // still succeed.
  for (const Case& c :
       {Case{"even window", 8, 0, 16, 31, 0, kStereoBadWindowSize},
        Case{"window as high as the image", kHeight, 0, 16, 31, 0, kStereoBadWindowSize},
        Case{"negative count", 5, 0, -16, 31, 0, kStereoBadDisparityRange},
        Case{"odd start", 5, 8, 16, 31, 0, kStereoBadDisparityRange},
        Case{"cap", 5, 0, 16, 64, 0, kStereoBadPrefilterCap},
        Case{"invalid inside", 5, 0, 16, 31, 256, kStereoBadInvalidDisparity},
        Case{"invalid just outside", 5, 0, 16, 31, 257, kSuccess},
        Case{"invalid is no number", 5, 0, 16, 31, NAN, kSuccess},
        Case{"range beyond the image", 5, INT32_MAX - 15, 32, 31, -1, kSuccess}}) {
    // Both matchers have their own window and range, so each case sets them twice.
    StereoOptions o(c.count, c.invalid);
    o.blocks.windowSize = o.semiGlobal.windowSize = c.window;
    o.blocks.minDisparity = o.semiGlobal.minDisparity = c.least;
    o.prefilter.prefilterCap = c.cap;
    for (const bool semiGlobal : {false, true})
      EXPECT_EQ(pair.Match(o, semiGlobal, 0), c.expected) << c.name;
  }
}

TEST(Matching, DisparitiesBeyondSixteenBitsNeedAFloatImage) {
  Pair pair;
  pair.left = RandomImage<PixelU8>(4200, 18);
  // The true disparity is 2056, stored as 32896, which is more than a 16-bit pixel holds.
  pair.right = GeneratedImage<PixelU8>(
      4200, 18, [&](int x, int y) { return pair.left.at<PixelU8>((x + 2056) % 4200, y); });
  StereoOptions o(16);
  o.blocks.minDisparity = o.semiGlobal.minDisparity = 2048;
  for (const bool semiGlobal : {false, true}) {
    // A new image is needed in each round, since the previous one left a float image here.
    pair.disparity = TestImage(OVRA_IMAGE_I16, 0, 0, 1);
    EXPECT_EQ(pair.Match(o, semiGlobal), kStereoBadDisparityRange);
    pair.disparity = TestImage(OVRA_IMAGE_FLOAT, 0, 0, 1);
    ASSERT_EQ(pair.Match(o, semiGlobal, 0), kSuccess);
    EXPECT_NEAR(pair.disparity.at<PixelFloat32>(2100, 9), 16 * 2056, 2);
    // The range ends at 2063, so this is the last column of the band that is left out when
    // keepLeftBand is 0.
    EXPECT_EQ(pair.disparity.at<PixelFloat32>(2063, 9), -16) << "the left band";
  }
}

TEST(MatchingThreads, BandsOfRowsGiveTheSameResult) {
  Pair one;
  one.left = RandomImage<PixelU8>(400, 300);
  // The disparity grows by one every nine rows, up to 33, so the rows differ and a band that
  // starts wrongly would show.
  one.right = GeneratedImage<PixelU8>(
      400, 300, [&](int x, int y) { return one.left.at<PixelU8>((x + y / 9) % 400, y); });
  const Pair all = one;
  StereoOptions o(48);
  // This prefilter keeps running sums from row to row, which every band has to build up anew.
  o.prefilter.prefilterType = OVRA_PREFILTER_NORMALIZED_RESPONSE;
  ASSERT_EQ(all.Match(o, false), kSuccess);
  // The cores are limited only after the first match, which may thus split its rows.
  const ScopedCores cores(1);
  ASSERT_EQ(one.Match(o, false), kSuccess);
  EXPECT_TRUE(SamePixels(all.disparity, one.disparity));
  EXPECT_TRUE(SamePixels(all.confidence, one.confidence));
}

TEST(Speckles, SmallAreasOfLikeNeighboursGo) {
  // A U of five joins by steps of 16; the four 99s touch the fifth only at a corner; -15 is a hole.
  const TestImage image = ImageOf<PixelI16>(
      {{10, -16, 74, 99, 99, -15}, {26, 42, 58, 99, 99, -16}, {-16, 59, -16, -16, -16, 99}});
  // Steps of up to 16 join, and areas of up to four pixels go. The 59 is 17 away from the 42 above
  // it, so it is alone and goes too.
  Stereo::FilterSpeckles<int16_t>(WritablePixelsOf<PixelI16>(image), -16, {0, 0, 1, 4});
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelI16>({{10, -16, 74, -16, -16, -15},
                                                   {26, 42, 58, -16, -16, -16},
                                                   {-16, -16, -16, -16, -16, -16}})));
}

TEST(DisparityInterpolation, FillsHolesFromASurface) {
  // A polynomial of degree 2, so a fit of that degree can restore the holes. The first eight
  // columns are holes that the first call must leave alone.
  const auto surface = [](int x, int y) { return x < 8 ? -1 : 100 + 2 * x + y * y; };
  // Both stored forms of -1.5 are holes.
  const auto holed = [&](int x, int y) {
    return x >= 16 && (x + y) % 3 == 0 ? -1 - y % 2 : surface(x, y);
  };
  const TestImage source = GeneratedImage<PixelI16>(40, 20, holed), filled(OVRA_IMAGE_I16);
  ASSERT_TRUE(ovraInterpolateDisparityImage2(source, filled, 7, 2, 0, 16, -1.5, 0));
  EXPECT_TRUE(NearPixels(filled, GeneratedImage<PixelI16>(40, 20, surface), 1));  // truncated

  HostError error;
  // With an empty target the result is written to the source. The last argument is now 1, and the
  // left band is filled as well: 100 + 2 * 0 + 3 * 3 = 109.
  GW_GRImage_struct inPlace = {};
  GW_InterpolateDisparityImage2(source.ref(), &inPlace, 1, 2, 0, 16, -1.5, 1, &error);
  EXPECT_NEAR(source.at<PixelI16>(0, 3), 109, 1);

  const TestImage empty(OVRA_IMAGE_I16, 40, 20);
  // The call reports an error here and yet delivers an image, equal to its source.
  EXPECT_EQ(Outcome(ovraInterpolateDisparityImage2(empty, filled, 1, 0, -64, 16, 0, 0)),
            kStereoBadSampling);
  EXPECT_TRUE(SamePixels(filled, empty));
  EXPECT_EQ(Outcome(ovraInterpolateDisparityImage2(source, filled, 1, 16, 0, 16, 0, 0)),
            kStereoBadPolynomialDegree);
}

}  // namespace
