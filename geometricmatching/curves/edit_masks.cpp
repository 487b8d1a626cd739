/*
 * Applies a user's edit image to curves that were already found. Removal cuts the marked points
 * out of the curves and rebuilds what is left between them. Addition draws the open curves and the
 * outlines of the painted areas into one EditMap, then traces that map anew: first the rims of
 * enclosed holes as closed curves, then the edges left over as open ones. The cells of the map
 * carry the state between these passes, so their order matters.
 */
#include "geometricmatching/curves/edit_masks.h"

#include <algorithm>
#include <functional>
#include <tuple>

#include "geometricmatching/curves/compass.h"

namespace GeometricMatching {
namespace {

using Pixels = std::vector<Point_struct>;

// A sub-pixel point may lie just outside the image.
Point_struct TruncatedInto(GreyPlane image, PointDouble p) {
  // The cast alone would not do: a point may be cut to -1 or to the width of the image.
  return {std::clamp(int(p.x), 0, image.width - 1), std::clamp(int(p.y), 0, image.height - 1)};
}
Point_struct RoundedInto(GreyPlane image, PointDouble p) {
  return TruncatedInto(image, p + PointDouble{0.5, 0.5});
}

// Appends a curve for each run of points that is not removed, or for the closed ones alone. The new
// curves are made of truncated points, so these decide here, although the nearest pixels decide
// which curves are cut.
void AppendRemains(const ModelCurve& curve, GreyPlane pixels, GreyPlane edit,
                   const CurveOptions& options, std::vector<ModelCurve>& remains) {
  Pixels chain;
  for (const PointDouble p : curve.points) chain.push_back(TruncatedInto(edit, p));
  const auto removed = [&](Point_struct p) { return edit(p.x, p.y) & kEditRemoves; };
  // A closed curve is turned to begin at a removed point, or a run across its seam would come out
  // as two. With point 4 of 10 removed, the order becomes 4 to 9, 0 to 3, and one run of nine
  // remains. If no truncated point is removed, nothing moves.
  if (curve.closed) std::ranges::rotate(chain, std::ranges::find_if(chain, removed));
  for (auto end = chain.begin(); end != chain.end();) {
    const auto begin = std::find_if_not(end, chain.end(), removed);
    end = std::find_if(begin, chain.end(), removed);
    if (begin == end) break;
    // Decided anew for each run by the distance of its ends, whether or not the curve was closed.
    const bool closed = AreWithin(*begin, end[-1], options.maximumEndGap);
    if (closed || !options.closedOnly)
      remains.push_back(CurveOfPixels(pixels, {begin, end}, closed, options.subpixel));
  }
}

// The edge pixels of the addition pass, inside a frame of one pixel.
class EditMap {
 public:
  // An empty cell turns into kOutside, or into kOpenHole and then kFinishedHole; an edge cell
  // turns into kTraced once a curve has taken it.
  enum Cell : uint8_t { kEmpty, kEdge, kOutside, kOpenHole, kTraced, kFinishedHole };

  explicit EditMap(GreyPlane edit)
      : width_(edit.width),
        height_(edit.height),
        cells_((width_ + size_t{2}) * (height_ + 2), kOutside) {
    // Beyond the image counts as painted, so an area that touches the border has no outline along
    // it.
    const auto isSet = [&](Point_struct p) { return !IsInside(p) || (edit(p.x, p.y) & kEditAdds); };
    // Of a painted area only the outline counts.
    ForEachPixel([&](Point_struct p) {
      const bool outline = isSet(p) && AnyNeighbour(p, std::not_fn(isSet));
      (*this)[p] = outline ? kEdge : kEmpty;
    });
    // Needs the finished outlines of the first pass. It works in place: a corner that is cleared
    // counts as empty for the pixels after it, which keeps neighbours from relying on each other.
    ForEachPixel([&](Point_struct p) {
      if ((*this)[p] == kEdge && IsSpareCorner(p)) (*this)[p] = kEmpty;
    });
  }

  // Takes positions from -1 to the width or height. The frame lets the neighbours of any image
  // pixel be read without a check.
  Cell& operator[](Point_struct p) { return cells_[(p.y + 1) * (width_ + size_t{2}) + p.x + 1]; }

  void ForEachPixel(auto visit) {
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) visit(Point_struct{x, y});
    }
  }

  // What stays empty is enclosed by edges.
  void FillOutside() {
    // Starting on a cell that is not empty does nothing, so all border pixels can be tried. The
    // fill does not slip between edge pixels that touch at a corner.
    const auto fill = [&](int x, int y) { Fill({x, y}, kEmpty, kOutside, [](Point_struct) {}); };
    for (int x = 0; x < width_; ++x) fill(x, 0), fill(x, height_ - 1);
    for (int y = 0; y < height_; ++y) fill(0, y), fill(width_ - 1, y);
  }

  // The edge pixels round the hole of that empty pixel, traced from the first in row order.
  Pixels TraceHoleRim(Point_struct inside) {
    // This place lies below the last row, so any edge pixel comes before it in row order. If none
    // is found, because earlier rims took them all, it is still outside the image and the rim
    // stays empty.
    Point_struct start{0, height_};
    Fill(inside, kEmpty, kOpenHole, [&](Point_struct p) {
      for (Heading h = 0; h < kHeadings; ++h) {
        const Point_struct q = Stepped(p, h);
        if ((*this)[q] == kEdge && std::tie(q.y, q.x) < std::tie(start.y, start.x)) start = q;
      }
    });
    const auto isRim = [&](Point_struct p) {
      // kOpenHole sets this hole apart from those already finished, so the trace keeps to its own
      // rim. That is why the hole is marked as finished only after the trace.
      return (*this)[p] == kEdge &&
             AnyNeighbour(p, [&](Point_struct q) { return (*this)[q] == kOpenHole; });
    };
    const Pixels rim = IsInside(start) ? Trace(start, isRim) : Pixels{};
    Fill(inside, kOpenHole, kFinishedHole, [](Point_struct) {});
    return rim;
  }

  Pixels TraceEdge(Point_struct start) {
    return Trace(start, [&](Point_struct p) { return (*this)[p] == kEdge; });
  }

 private:
  bool IsInside(Point_struct p) const {
    return p.x >= 0 && p.x < width_ && p.y >= 0 && p.y < height_;
  }

  static bool AnyNeighbour(Point_struct p, auto holds) {
    for (Heading h = 0; h < kHeadings; ++h) {
      if (holds(Stepped(p, h))) return true;
    }
    return false;
  }

  // One diagonal neighbour is empty, and the three pixels opposite to it are not: the edge holds
  // together without the pixel.
  bool IsSpareCorner(Point_struct p) {
    // Odd headings are the diagonals. For heading 1, the cells opposite are 4, 5 and 6.
    for (Heading diagonal = 1; diagonal < kHeadings; diagonal += 2) {
      const auto isSet = [&](int turn) {
        return (*this)[Stepped(p, Turned(diagonal, turn))] != kEmpty;
      };
      if (!isSet(0) && isSet(3) && isSet(4) && isSet(5)) return true;
    }
    return false;
  }

  // Over the 4-connected cells of the value `from`, run by run.
  void Fill(Point_struct start, Cell from, Cell to, auto visit) {
    // Takes a cell, goes to the left end of its run and fills to the right, noting one cell for
    // each run that begins above or below. Runs noted twice are skipped once filled. `from` and
    // `to` must differ, and `visit` must not start another fill, because `pending_` is shared.
    for (pending_.assign(1, start); !pending_.empty();) {
      auto [x, y] = pending_.back();
      pending_.pop_back();
      if ((*this)[{x, y}] != from) continue;
      while ((*this)[{x - 1, y}] == from) --x;
      for (const int first = x; (*this)[{x, y}] == from; ++x) {
        (*this)[{x, y}] = to;
        visit(Point_struct{x, y});
        for (const int row : {y - 1, y + 1}) {
          if ((*this)[{x, row}] == from && (x == first || (*this)[{x - 1, row}] != from))
            pending_.push_back({x, row});
        }
      }
    }
  }

  Pixels Trace(Point_struct start, auto mayEnter) {
    Pixels chain{start};
    (*this)[start] = kTraced;
    // The first half marks its pixels as traced, which keeps the second half off them. Reversing
    // in between puts the start in the middle of one continuous chain.
    TraceHalf(start, mayEnter, chain);
    std::ranges::reverse(chain);
    TraceHalf(start, mayEnter, chain);
    return chain;
  }

  // Straight on where it can, and else by the least turn.
  void TraceHalf(Point_struct at, auto mayEnter, Pixels& chain) {
    Heading heading = 0;
    // The first heading that can be entered wins; a lone pixel has none and stays a chain of one.
    while (!mayEnter(Stepped(at, heading))) {
      if (++heading == kHeadings) return;
    }
    for (Heading previous = heading;;) {
      at = Stepped(at, heading);
      (*this)[at] = kTraced;
      chain.push_back(at);
      static constexpr int kTurns[] = {0, -1, 1, 2, -2};
      const int* turn = std::ranges::find_if(kTurns, [&](int eighths) {
        return (std::abs(eighths) < 2 || MayTurn(heading, previous, eighths)) &&
               mayEnter(Stepped(at, Turned(heading, eighths)));
      });
      if (turn == std::end(kTurns)) return;
      previous = heading;
      heading = Turned(heading, *turn);
    }
  }

  int width_, height_;
  std::vector<Cell> cells_;
  Pixels pending_;
};

}  // namespace

bool HasAdditions(GreyPlane edit) {
  uint8_t bits = 0;
  for (int y = 0; y < edit.height; ++y) {
    for (const uint8_t pixel : edit.line(y)) bits |= pixel;
  }
  return bits & kEditAdds;
}

void ApplyRemovalMask(std::vector<ModelCurve>& curves, GreyPlane pixels, GreyPlane edit,
                      const CurveOptions& options) {
  std::vector<ModelCurve> remains;
  // Without a removed point a curve stays as it is, with its sub-pixel places; with all points
  // removed it goes entirely. Anything between is replaced by its remains.
  std::erase_if(curves, [&](const ModelCurve& curve) {
    const auto removed = std::ranges::count_if(curve.points, [&](PointDouble point) {
      const auto [x, y] = RoundedInto(edit, point);
      return edit(x, y) & kEditRemoves;
    });
    if (removed > 0 && removed < std::ssize(curve.points))
      AppendRemains(curve, pixels, edit, options, remains);
    return removed > 0;
  });
  // Added after the pass, because the vector must not grow while erase_if walks through it.
  std::ranges::move(remains, std::back_inserter(curves));
}

void RetraceWithAdditionMask(std::vector<ModelCurve>& curves, GreyPlane pixels, GreyPlane edit,
                             bool closedOnly) {
  EditMap map(edit);
  // Closed curves are kept and not drawn. Open ones become edge pixels, so that additions can join
  // them or close their gaps, and are traced again below.
  std::erase_if(curves, [&](const ModelCurve& curve) {
    if (curve.closed) return false;
    for (const PointDouble p : curve.points) map[RoundedInto(edit, p)] = EditMap::kEdge;
    return true;
  });
  const auto append = [&](const Pixels& chain, bool closed) {
    // A single pixel makes no curve.
    if (chain.size() > 1)
      curves.push_back(CurveOfPixels(pixels, chain, closed, /*subpixel=*/false));
  };
  // Must come first, or the ground outside would be traced as a hole.
  map.FillOutside();
  map.ForEachPixel([&](Point_struct p) {
    // The call changes the cells of the whole hole, so the later pixels of the same hole are
    // passed over.
    if (map[p] == EditMap::kEmpty) append(map.TraceHoleRim(p), /*closed=*/true);
  });
  if (closedOnly) return;
  map.ForEachPixel([&](Point_struct p) {
    // What no rim has used is traced as open, even if it happens to run in a ring.
    if (map[p] == EditMap::kEdge) append(map.TraceEdge(p), /*closed=*/false);
  });
}

}  // namespace GeometricMatching
