#include "codes/matrix/qr/location.h"

#include "codes/matrix/qr/alignment.h"
#include "codes/matrix/qr/layout.h"
#include "codes/matrix/qr/refusal.h"
#include "frame/parallel.h"
#include "geometry/lines/lines.h"
#include "geometry/sampling/sampling.h"

namespace qr {
namespace {

using Finder = QRFinderCandidate;

// To measure the surroundings of a symbol: as many bytes could be moved meanwhile, if it is large.
constexpr size_t kCostOfSymbol = 3'000'000;

float SquaredDistance(PointFloat a, PointFloat b) { return float(SquaredLength(ToDouble(a - b))); }

// The points of the `most` strongest edges, the strongest first. Sorts them all.
std::vector<PointFloat> StrongestEdgePoints(std::vector<EdgeRecord>& edges, size_t most) {
  EdgeSearch::SortEdgesByStrengthFrom(edges);
  std::vector<PointFloat> points(std::min(most, edges.size()));
  for (size_t i = 0; i < points.size(); ++i) points[i] = edges[i].point;
  return points;
}

// Of the form 21 + 4 k. From 21 on, one module is added, or up to two are taken off.
int NearestSymbolSize(float modules) {
  const int count = Saturate<int16_t>(std::round(modules)), excess = (count - 21) % 4;
  return excess == 3 ? count + 1 : count - excess;
}

// How strongly the modules of both timing patterns alternate if the symbol has `size` on each side:
// hardly at all if it has others.
int TimingContrast(const GRImage_struct* image, const Hypothesis& place, int size) {
  constexpr int kLine = 6, kFirst = 8;
  const PointFloat corner = place.corners[0];
  const PointFloat right = (place.corners[1] - corner) / float(size);
  const PointFloat down = (place.corners[3] - corner) / float(size);
  std::vector<uint8_t> levels(size - 2 * kFirst);
  int lightOverDark = 0;
  for (const auto& [along, aside] : {std::pair(right, down), std::pair(down, right)}) {
    const PointFloat first = corner + (kFirst + 0.5f) * along + (kLine + 0.5f) * aside;
    const auto centreOf = [=](int i) { return first + float(i) * along; };
    SamplePoints(PixelsOf<PixelU8>(image), kBilinear, centreOf, 0, int(levels.size()),
                 levels.data());
    for (size_t i = 0; i < levels.size(); ++i) lightOverDark += i % 2 ? levels[i] : -levels[i];
  }
  return place.polarity == OVRA_CODE_DARK_ON_LIGHT ? lightOverDark : -lightOverDark;
}

// The finder patterns tell how many modules a side has, but only to 5 in 100.
bool MayHaveSize(float modules, int size) {
  return std::abs(float(size) - modules) <= 0.05f * modules;
}

// Where `modules` leaves several sizes, the timing patterns decide. No size of a symbol if none is
// near.
int SizeByTimingPatterns(const GRImage_struct* image, const Hypothesis& place, float modules) {
  const int nearest = NearestSymbolSize(modules);
  int best = nearest, mostContrast = kLowest<int>;
  for (const int size : {nearest - 4, nearest, nearest + 4}) {
    if (VersionOfSize(size) == 0 || !MayHaveSize(modules, size)) continue;
    const int contrast = TimingContrast(image, place, size);
    if (contrast > mostContrast) best = size, mostContrast = contrast;
  }
  return best;
}

// A finder's width runs along its own first side, which may lie along either side of a symbol.
float ExtentAlong(const Finder& finder, PointFloat direction) {
  const PointDouble first = ToDouble(finder.corners[1] - finder.corners[0]);
  const PointDouble wanted = ToDouble(direction);
  const bool runsAlong = std::abs(Dot(first, wanted)) >= std::abs(Cross(first, wanted));
  return runsAlong ? finder.width : finder.height;
}

// `corner` is the finder between the other two. The far corner, opposite to it, completes a
// parallelogram. Nothing when no symbol has the size they suggest.
std::optional<SymbolGeometry> EstimateSymbolGeometry(const QRReadState& state, const Finder& corner,
                                                     const Finder& second, const Finder& third) {
  const PointFloat centroid = (corner.centre + second.centre + third.centre) / 3;
  const auto outerCornerOf = [&](const Finder& finder) {
    return std::ranges::max(finder.corners, {},
                            [&](PointFloat point) { return SquaredDistance(point, centroid); });
  };
  const PointFloat a = outerCornerOf(corner);
  PointFloat b = outerCornerOf(second), c = outerCornerOf(third);
  if (Cross(ToDouble(second.centre - corner.centre), ToDouble(third.centre - corner.centre)) < 0)
    std::swap(b, c);

  Hypothesis place{state.options.model,
                   corner.polarity,
                   state.options.symbolSize,
                   {a, b, b + c - a, c},
                   std::min({corner.contrast, second.contrast, third.contrast})};
  const float width = SegmentLength(a, b), height = SegmentLength(a, c);
  const float growth = (corner.growth + second.growth + third.growth) / 3;
  const auto modulesAlong = [&](PointFloat side, float length) {
    const float extent =
        (ExtentAlong(corner, side) + ExtentAlong(second, side) + ExtentAlong(third, side)) / 3;
    const float spread = growth * extent, module = (extent - spread) / kFinderModules;
    return (length - spread) / module;
  };
  int rows = place.size;
  if (place.size == 0) {
    place.size = SizeByTimingPatterns(state.image, place, modulesAlong(b - a, width));
    // Finders of no symbol often form no square. Such places are given up sooner if the height of
    // a module is that of the finders' own.
    const float down = modulesAlong(c - a, height);
    rows = MayHaveSize(down, place.size) ? place.size : NearestSymbolSize(down);
  }
  if (VersionOfSize(place.size) == 0 || rows <= 0) return {};
  return SymbolGeometry{place, UnitDirection(a, b), UnitDirection(a, c), width / float(place.size),
                        height / float(rows)};
}

// The place with other far corners: the two sides that meet there may run along any of several
// edges. Nothing where the place looks empty.
std::vector<Hypothesis> WithOtherFarCorners(const QRReadState& state, Hypothesis place) {
  if (LooksEmpty(state.image, place)) return {};
  constexpr size_t kMostPoints = 5;
  const auto [a, b, d, c] = place.corners;
  EdgeSearch search =
      MakeFineSearch(OutwardEdges(place.polarity), state.options.finders.edgeThreshold / 2);
  search.pairs = state.pairs;
  const auto pointsOnSide = [&](PointFloat from, PointFloat otherSideFrom, PointFloat to) {
    const float otherSide = SegmentLength(otherSideFrom, to);
    const float module = otherSide / float(place.size);
    const PointFloat outward = UnitDirection(otherSideFrom, to);
    const PointFloat start = (3 * to + from) / 4 - 2.5f * module * outward;
    search.width = OddWidth(otherSide / 2);
    if (FindEdgesAlong(search, state.image, start, outward, 5 * std::trunc(module)).empty())
      return std::vector{start};
    return StrongestEdgePoints(search.edges, kMostPoints);
  };
  const auto onBottom = pointsOnSide(c, b, d), onRight = pointsOnSide(b, c, d);
  std::vector<Hypothesis> places;
  for (const PointFloat bottom : onBottom) {
    for (const PointFloat right : onRight) {
      place.corners[2] = IntersectLines({c, bottom}, {b, right}).point;
      places.push_back(place);
    }
  }
  return places;
}

// The lines through an edge a quarter along a side and one three quarters along it.
std::vector<LineFloat> LinesAlongSide(const QRReadState& state, EdgeSearch& search,
                                      const LineFloat& side, PointFloat outward, float module,
                                      int size) {
  constexpr size_t kMostEdges = 3;
  search.width = OddWidth(float(size / 2) * module);
  const auto probe = [&](PointFloat near, PointFloat far) {
    FindEdgesAlong(search, state.image, (3 * near + far) / 4 - 2 * module * outward, outward,
                   std::trunc(4 * module), state.roi);
    return StrongestEdgePoints(search.edges, kMostEdges);
  };
  const auto starts = probe(side.start, side.end), ends = probe(side.end, side.start);
  std::vector<LineFloat> lines;
  for (const PointFloat start : starts) {
    for (const PointFloat end : ends) lines.push_back({start, end});
  }
  return lines;
}

using SideLines = std::array<std::vector<LineFloat>, 4>;  // top, bottom, left, right

// Through edges within two modules of each side.
SideLines FindSideLines(const QRReadState& state, const SymbolGeometry& symbol) {
  EdgeSearch search =
      MakeFineSearch(OutwardEdges(symbol.polarity), state.options.finders.edgeThreshold / 3);
  search.pairs = state.pairs;
  const auto [a, b, d, c] = symbol.corners;
  const struct {
    LineFloat side;
    PointFloat outward;
    float module;
  } sides[] = {{{a, b}, -symbol.down, symbol.moduleWidth},
               {{c, d}, symbol.down, symbol.moduleWidth},
               {{c, a}, -symbol.right, symbol.moduleHeight},
               {{d, b}, symbol.right, symbol.moduleHeight}};
  SideLines lines;
  for (int i = 0; i < 4; ++i) {
    lines[i] = LinesAlongSide(state, search, sides[i].side, sides[i].outward, sides[i].module,
                              symbol.size);
    if (lines[i].empty()) break;
  }
  return lines;
}

// Tries the near-rectangles that the lines form.
void TryRectangles(QRReadState& state, Hypothesis place, const SideLines& lines) {
  const auto meet = [&](const LineFloat& first, const LineFloat& second) {
    return SquareCorner(first, second, state.options.maxAngleDeviation);
  };
  for (const LineFloat& top : lines[0]) {
    for (const LineFloat& bottom : lines[1]) {
      for (const LineFloat& left : lines[2]) {
        const auto topLeft = meet(top, left), bottomLeft = meet(bottom, left);
        if (!topLeft || !bottomLeft) continue;
        for (const LineFloat& right : lines[3]) {
          const auto topRight = meet(top, right), bottomRight = meet(bottom, right);
          if (!topRight || !bottomRight) continue;
          place.corners = {*topLeft, *topRight, *bottomRight, *bottomLeft};
          if (state.SampleAndDecode(place)) return;
        }
      }
    }
  }
}

void SearchSymbolSides(QRReadState& state, std::span<const SymbolGeometry> symbols) {
  if (state.IsOver()) return;
  std::vector<SideLines> lines(symbols.size());
  ParallelRows(int(symbols.size()), kCostOfSymbol, [&](int begin, int end) {
    for (int i = begin; i < end; ++i) lines[i] = FindSideLines(state, symbols[i]);
  });
  for (size_t i = 0; i < symbols.size(); ++i) TryRectangles(state, symbols[i], lines[i]);
}

bool AreAlike(const Finder& first, const Finder& second) {
  const auto isNearOne = [](float ratio) { return ratio >= 0.7f && ratio <= 1.3f; };
  return isNearOne(first.width / second.width) && isNearOne(first.height / second.height);
}

// The symbol that three finder patterns suggest.
std::optional<SymbolGeometry> CombineFinders(const QRReadState& state, const Finder& i,
                                             const Finder& j, const Finder& k) {
  constexpr float kMostSquaredAspect = 2.25f;
  const float ij = SquaredDistance(i.centre, j.centre), ik = SquaredDistance(i.centre, k.centre);
  const float jk = SquaredDistance(j.centre, k.centre);
  const float width = std::min({i.width, j.width, k.width});
  if (width * width > std::min({ij, ik, jk})) return {};

  const auto [a, b, c] = ij > ik && ij > jk   ? std::tie(k, i, j)
                         : ik > ij && ik > jk ? std::tie(j, i, k)
                                              : std::tie(i, k, j);
  const float ab = SquaredDistance(a.centre, b.centre), ac = SquaredDistance(a.centre, c.centre);
  if (std::max(ab, ac) > kMostSquaredAspect * std::min(ab, ac) ||
      !SquareCorner({a.centre, b.centre}, {a.centre, c.centre}, state.options.maxAngleDeviation)) {
    return {};
  }
  return EstimateSymbolGeometry(state, a, b, c);
}

// Tries each symbol, and then with other far corners.
void TrySymbols(QRReadState& state, std::span<SymbolGeometry> symbols) {
  if (state.IsOver()) return;
  const auto tryAll = [&](const std::vector<Hypothesis>& places) {
    return std::ranges::any_of(
        places, [&](const Hypothesis& place) { return state.SampleAndDecode(place); });
  };
  if (state.TriesAlone()) {
    for (SymbolGeometry& symbol : symbols) {
      CorrectCornerByAlignment(state, symbol);
      if (state.SampleAndDecode(symbol) || tryAll(WithOtherFarCorners(state, symbol))) return;
    }
    return;
  }
  std::vector<std::vector<Hypothesis>> others(symbols.size());
  ParallelRows(int(symbols.size()), kCostOfSymbol, [&](int begin, int end) {
    for (int i = begin; i < end; ++i) {
      CorrectCornerByAlignment(state, symbols[i]);
      others[i] = WithOtherFarCorners(state, symbols[i]);
    }
  });
  for (size_t i = 0; i < symbols.size(); ++i) {
    if (state.SampleAndDecode(symbols[i]) || tryAll(others[i])) return;
  }
}

SymbolGeometry SetUpMicroQRGeometry(const Finder& finder, int size) {
  const auto [origin, second, third, fourth] = finder.corners;
  const PointFloat right = (third - fourth) / kFinderModules;
  const PointFloat down = (third - second) / kFinderModules;
  const PointFloat b = origin + float(size) * right, c = origin + float(size) * down;
  return {{OVRA_QR_MICRO, finder.polarity, size, {origin, b, b + c - origin, c}, finder.contrast},
          UnitDirection({}, right),
          UnitDirection({}, down),
          SegmentLength({}, right),
          SegmentLength({}, down)};
}

}  // namespace

void LocateWithThreeFinders(QRReadState& state, std::span<const Finder> finders) {
  std::vector<SymbolGeometry> symbols;  // that wait to be tried together
  const auto tryWaiting = [&] {
    TrySymbols(state, symbols);
    symbols.clear();
  };
  for (auto i = finders.begin(); i != finders.end(); ++i) {
    for (auto j = i + 1; j != finders.end(); ++j) {
      if (!AreAlike(*i, *j)) continue;
      for (auto k = j + 1; k != finders.end() && !state.IsOver(); ++k) {
        if (!AreAlike(*i, *k) || !AreAlike(*j, *k)) continue;
        const auto symbol = CombineFinders(state, *i, *j, *k);
        if (!symbol) continue;
        symbols.push_back(*symbol);
        if (symbols.size() >= state.SymbolsTogether()) tryWaiting();
      }
    }
  }
  tryWaiting();
}

void LocateWithTwoFinders(QRReadState& state, const Finder& first, const Finder& second) {
  if (state.IsOver()) return;
  const PointFloat apart = first.centre - second.centre;
  const PointFloat along = UnitDirection(second.centre, first.centre), normal{-along.y, along.x};
  const float distance = SegmentLength(first.centre, second.centre);
  const float width = (first.width + second.width) / 2, height = (first.height + second.height) / 2;
  // `u` and `v` lead from its centre to two neighbouring corners.
  const auto missing = [&](PointFloat centre, PointFloat u, PointFloat v) {
    const SymbolCorners corners{centre + u, centre + v, centre - u, centre - v};
    return Finder{centre,         width,          height, 0,
                  first.polarity, first.contrast, 0,      (first.growth + second.growth) / 2,
                  corners};
  };
  const auto attempt = [&](const Finder& a, const Finder& b, const Finder& c) {
    auto symbol = EstimateSymbolGeometry(state, a, b, c);
    if (!symbol) return;
    CorrectCornerByAlignment(state, *symbol);
    SearchSymbolSides(state, {&*symbol, 1});
  };

  const PointFloat side = first.corners[2] - first.corners[3];
  const float turn = std::atan2(apart.y, apart.x) - std::atan2(side.y, side.x);
  if (std::abs(WithoutQuarterTurns(turn)) <= kAngleTolerance) {
    const PointFloat u = width / 2 * normal, v = height / 2 * along;
    for (const auto& [a, c] : {std::tie(first, second), std::tie(second, first)}) {
      for (const float sign : {1.f, -1.f})
        attempt(a, missing(a.centre + sign * distance * normal, u + v, v - u), c);
    }
  } else {
    const float radius = std::hypot(width, height) / 2;
    for (const float sign : {1.f, -1.f}) {
      const PointFloat centre =
          MidpointF32(first.centre, second.centre) + sign * distance / 2 * normal;
      attempt(missing(centre, radius * normal, radius * along), first, second);
    }
  }
}

void LocateMicroQR(QRReadState& state, std::span<const Finder> finders) {
  const int wanted = state.options.symbolSize;
  std::vector<SymbolGeometry> symbols;  // that wait to be tried together
  const auto tryWaiting = [&] {
    SearchSymbolSides(state, symbols);
    symbols.clear();
  };
  for (Finder finder : finders) {
    if (state.IsOver()) return;
    if (FinderContrast(state.image, finder.corners, finder.polarity) == 0) continue;
    for (int turn = 0; turn < 4; ++turn, RotateSymbolCorners(finder.corners, 1)) {
      for (int version = kLastMicroVersion; version > 0; --version) {
        const int size = SizeOfMicroVersion(version);
        if (wanted != 0 && wanted != size) continue;
        symbols.push_back(SetUpMicroQRGeometry(finder, size));
        if (symbols.size() >= state.SymbolsTogether()) tryWaiting();
      }
    }
  }
  tryWaiting();
}

}  // namespace qr
