/*
 * Decides how far a template can be shrunk and fills the pose tables of its pyramid.
 * ChooseSubsamplingFactor extracts curves at full size, repeats that on ever less reduced images,
 * and counts how many of the original points still have a counterpart. From this come the start
 * factors, the edge points and the coarsest level. BuildGHTPyramidLevels then goes from that level
 * down to full size and records, for each learnt scale and angle, the offsets by which edge points
 * vote for the centre. Points, directions, tables and marks are parallel lists matched by index.
 */
#include "geometricmatching/edgepoints/learning/levels.h"

#include "geometricmatching/edgepoints/level_image.h"
#include "geometry/scatter.h"
#include "operators/geometric/scaling.h"
#include "platform/services/images/resample.h"

namespace GeometricMatching::GHT {
namespace {

using Model = ImageTemplateModelGHTData;
using Curves = std::vector<ModelCurve>;
using Points = std::vector<PointDouble>;

// Applies to the shorter side after reduction: 480 pixels pass at factor 8 with 60, but not at 16
// with 30.
constexpr int kSmallestTestedSide = 41;
constexpr size_t kPointStep = 3;

// Extracts the curves of one level. The mask has the size of the full image, so it is thinned to
// the level's size by taking single pixels; averaging would produce values that the mask does not
// contain.
Curves CurvesAtFactor(const LevelImage& level, uint32_t factor, const CurveOptions& options,
                      const GRImage_struct* mask) {
  const AutoImage reduced(OVRA_IMAGE_U8);
  if (factor > 1 && HasPixels(mask)) {
    // The level's size is rounded up, yet the reads below stay inside: a side of 101 at factor 4
    // gives 26 pixels, and the last one reads pixel 100.
    ThrowIfError(ResizeImage(reduced, level.get()->width, level.get()->height));
    const auto out = WritablePixelsOf<PixelU8>(reduced);
    for (int y = 0; y < out.height; ++y) {
      for (int x = 0; x < out.width; ++x)
        out(x, y) = PixelsOf<PixelU8>(mask)(x * factor, y * factor);
    }
    mask = reduced;
  }
  return ExtractEdgeCurves(level.get(), options, {.pad = true, .editImage = mask});
}

// Joins the curves in their order. Tables and marks refer to points by their index in this list.
Points PointsOf(const Curves& curves) {
  Points points;
  for (const ModelCurve& curve : curves)
    points.insert(points.end(), curve.points.begin(), curve.points.end());
  return points;
}

// The table of each point. Sectors of 30 degrees round the centroid take turns, from the fullest.
std::vector<int> AssignTables(const Points& points) {
  constexpr int kSectors = 12;
  const PointDouble centroid = Centroid(points);
  std::vector<int> tables;
  std::array<size_t, kSectors> inSector{};
  for (const PointDouble point : points) {
    // The remainder by kSectors sends an angle that comes out as 360 to sector 0, not to a
    // thirteenth one.
    const double degrees = WithinOneTurn(ToDegrees(FeatureAngle(point - centroid)));
    // For now `tables` holds sectors; the next loop turns them into tables.
    ++inSector[tables.emplace_back(int(degrees / 30) % kSectors)];
  }
  const int fullest = int(std::ranges::max_element(inSector) - inSector.begin());
  // Makes the fullest sector table 0 and counts backwards from it. With three tables and sector 5
  // fullest, sectors 5, 4 and 3 get 0, 1 and 2, and sector 6 gets 2.
  for (int& table : tables) table = int(PositiveRemainder(fullest - table, kTableCount));
  // Swaps tables 1 and 2 if the second is the fuller, so that a search with two tables uses the
  // better pair. Table 0 maps to itself.
  if (std::ranges::count(tables, 1) < std::ranges::count(tables, 2)) {
    for (int& table : tables) table = (kTableCount - table) % kTableCount;
  }
  return tables;
}

// Draws the points of a level with their marks, enlarges that, and tells for each of `points` the
// greatest value within a pixel.
std::vector<uint8_t> MarksUnder(const Points& points, TemplateSize size, const LevelImage& level,
                                const Points& levelPoints, auto markOf) {
  const int width = level.get()->width, height = level.get()->height;
  const AutoImage drawn(OVRA_IMAGE_U8, width, height), enlarged(OVRA_IMAGE_U8);
  const auto canvas = WritablePixelsOf<PixelU8>(drawn);
  for (int y = 0; y < height; ++y) std::ranges::fill(canvas.line(y), 0);
  // Points are clamped to the image before drawing. Where two fall on one pixel, the later mark
  // replaces the earlier.
  for (size_t i = 0; const auto [x, y] : levelPoints)
    canvas(Limited(int(x), 0, width - 1), Limited(int(y), 0, height - 1)) = markOf(i++);
  // Bilinear enlarging blends marks with the zeros around them, so a 3 may reach a neighbour as 2
  // or 1. The counts made from the marks are therefore estimates.
  ThrowIfError(ResampleImageWithOverlays(drawn, enlarged, {0, 0, width, height}, size.width,
                                         size.height, kResampleBilinear, /*keepOverlays=*/false));
  const GreyPlane pixels = PixelsOf<PixelU8>(enlarged);
  std::vector<uint8_t> marks;
  for (const PointDouble point : points) {
    uint8_t& mark = marks.emplace_back();
    // The window is the point's pixel and its neighbours, cut at the borders. A mark that stays 0
    // means the level has nothing near this point.
    for (int y = std::max(int(point.y) - 1, 0); y < std::min(int(point.y) + 2, size.height); ++y) {
      for (int x = std::max(int(point.x) - 1, 0); x < std::min(int(point.x) + 2, size.width); ++x)
        mark = std::max(mark, pixels(x, y));
    }
  }
  return marks;
}

// Keeps the points whose mark is not zero, in their order. Both lists must come from the same
// points.
Points Marked(const Points& points, std::span<const uint8_t> marks) {
  Points marked;
  for (size_t i = 0; i < points.size(); ++i) {
    if (marks[i]) marked.push_back(points[i]);
  }
  return marked;
}

// Searches with one, two and three tables may start at the factor if few enough of their points are
// lost at it; each keeps the first, coarsest one. Returns the points that survive.
Points TestSubsamplingFactor(const GRImage_struct* image, const CurveOptions& options,
                             const Points& points, std::span<const int> tables, uint32_t factor,
                             Model& model) {
  // The share of points that may be missing for searches with one, two and three tables; the last
  // tolerates none.
  constexpr double kLargestLoss[kTableCount] = {0.7, 0.5, 0};
  const LevelImage level(image, factor);
  const Points coarse = PointsOf(CurvesAtFactor(level, factor, options, model.maskImage));
  const std::vector<int> coarseTables = AssignTables(coarse);
  // Marks run opposite to the tables, 3 for table 0 down to 1 for table 2. This keeps 0 free for
  // empty pixels and lets the fullest table win where marks meet.
  const auto marks = MarksUnder(points, model.size, level, coarse,
                                [&](size_t i) { return kTableCount - coarseTables[i]; });
  uint64_t all = 0, found = 0;  // more found than there are wraps round, and counts as a loss
  for (int table = 0; table < kTableCount; ++table) {
    // Both sums run on across tables, so the second test covers tables 0 and 1 together. With 100
    // points in table 0 and 39 of them found, `found` is 40 and the loss 0.6, which passes the
    // limit of 0.7.
    all += std::ranges::count(tables, table);
    found += std::ranges::count(marks, kTableCount - table) + 1;
    if (double(all - found) / double(all) <= kLargestLoss[table] && !model.startFactors[table])
      model.startFactors[table] = int32_t(factor);
  }
  return Marked(points, marks);
}

std::vector<AngleRange> LearntAngleRanges(const GHTLearnOptions& options) {
  const double span = options.maximumAngle - options.minimumAngle;
  // A range that ends at 360 has always served searches of the whole circle.
  if (span >= 360 || (span > 0 && options.maximumAngle == 360)) return {{0, 360}};
  // Negating the angles swaps the ends, so the maximum gives the start. Limits of 10 and 50 become
  // 310 to 350; limits of -20 and 30 give 330 and 20, which the next line splits at 0.
  const int start = int(WithinOneTurn(-options.maximumAngle)) % 360;
  const int end = int(WithinOneTurn(-options.minimumAngle)) % 360;
  if (start > end) return {{0, end}, {start, 360}};
  if (start == end && options.minimumAngle != options.maximumAngle) return {{0, 360}};
  return {{start, end}};
}

// Three lists of equal length, one entry in each for a kept point.
struct LevelPoints {
  Points points;
  std::vector<int> directions, tables;
};

LevelPoints CollectGradientEdgePoints(GreyPlane pixels, const Curves& curves, bool allCurves) {
  size_t longest = 0;
  for (const ModelCurve& curve : curves) longest = std::max(longest, curve.points.size());
  LevelPoints edge;
  for (const ModelCurve& curve : curves) {
    // Drops short curves relative to the longest, with whole-number division: if that has 95
    // points, curves of 8 or fewer go; below 10 points nothing does.
    if (!allCurves && curve.points.size() < longest / 10) continue;
    for (size_t i = 0; i < curve.points.size(); i += kPointStep) {
      // A point without a direction enters neither list, which keeps them in step. The tables are
      // assigned from what remains.
      if (const auto direction = SobelGradientAtPoint(pixels, curve.points[i]))
        edge.points.push_back(curve.points[i]), edge.directions.push_back(*direction);
    }
  }
  edge.tables = AssignTables(edge.points);
  return edge;
}

// Of a run of points of about one direction, every fourth is entered.
void EnterPose(const LevelPoints& edge, PointDouble centre, int scaleUnits, int angle,
               std::vector<GHTTemplateLevel::Entry>& entries) {
  constexpr int kLongestSkip = 3;
  const Placement place(centre, angle, scaleUnits * 0.1 / kScaleStep);
  entries.clear();
  // `previous` starts one bin below zero, so the first point cannot count as alike and is entered.
  for (int i = 0, previous = -kBinWidth, skipped = 0; i < std::ssize(edge.points); ++i) {
    const int position = BinPosition(edge.directions[i] + angle), bin = position / kBinWidth;
    // Sharing a bin is not enough: the positions must also lie within half a bin of each other.
    const bool alike =
        bin == previous / kBinWidth && std::abs(position - previous) <= kBinWidth / 2;
    previous = position;
    // Counts to three and starts over, so of nine alike points the first, fifth and ninth are
    // entered. Any point that differs restarts the run.
    skipped = alike && skipped < kLongestSkip ? skipped + 1 : 0;
    if (skipped) continue;
    // The offset leads from the turned and scaled point back to the centre, so that adding it to
    // an edge pixel gives the voted cell.
    const PointDouble offset = centre - place(edge.points[i] - centre);
    // The tables of one direction bin lie side by side: with three tables, bin 5 and table 2 give
    // index 17.
    entries.push_back({bin * kTableCount + edge.tables[i], {int(offset.x), int(offset.y)}});
  }
}

GHTTemplateLevel BuildLevel(const GRImage_struct* image, const CurveOptions& options,
                            uint32_t factor, const Model& model) {
  const GHTLearnOptions& learn = model.learnOptions;
  const LevelImage reduced(image, factor);
  const LevelPoints edge = CollectGradientEdgePoints(
      reduced.pixels(),
      CurvesAtFactor(reduced, factor, OptionsAtFactor(options, factor), model.maskImage),
      learn.useAllEdgePoints);
  const AngleMask angles = AngleMaskOf(model.angleRanges);
  const PointDouble reference = model.size.ReferencePoint();
  GHTTemplateLevel level;
  level.factor = factor;
  level.centre = {int(reference.x / factor), int(reference.y / factor)};
  // What cutting the centre to a whole pixel loses, in full-size pixels. The search adds it back
  // when it turns a cell into a position.
  level.centreRemainder = reference - factor * PixelCentre(level.centre);
  level.pointCount = uint32_t(edge.points.size());
  level.angleCount = int(angles.count());
  // In percent, the minimum is rounded down to a tenth and the maximum to the nearest: 75 gives 7
  // steps, 114 gives 11 and 115 gives 12.
  level.minimumScaleUnits = kScaleStep * (int(learn.minimumScale) / 10);
  level.maximumScaleUnits = kScaleStep * int((learn.maximumScale + 5) / 10);
  std::vector<GHTTemplateLevel::Entry> entries;
  // Poses are added scale by scale, and within a scale by rising learnt angle. PoseGrid::At
  // computes its index from this order, so the two must change together.
  for (int units = level.minimumScaleUnits; units <= level.maximumScaleUnits; units += kScaleStep) {
    ++level.scaleCount;
    for (int angle = 0; angle < 360; ++angle) {
      if (!angles[angle]) continue;
      EnterPose(edge, PixelCentre(level.centre), units, angle, entries);
      level.AddPose({units, angle}, entries);
    }
  }
  return level;
}

}  // namespace

// No points give the origin, which spares callers a check before averaging.
PointDouble Centroid(std::span<const PointDouble> points) {
  return points.empty() ? PointDouble{} : CentroidOf(points);
}

// Tests factors from the coarsest down and returns the one for the top of the pyramid. Throws if
// no curve has a length of at least 1.
uint32_t ChooseSubsamplingFactor(const GRImage_struct* image, const CurveOptions& options,
                                 Model& model) {
  Curves curves = ExtractEdgeCurves(image, options, {.pad = true, .editImage = model.maskImage});
  ThrowUnless(std::ranges::any_of(curves, [](auto& c) { return SampledCurveLength(c) >= 1; }),
              kGeometricNoFeatures);
  const Points points = PointsOf(curves);
  const std::vector<int> tables = AssignTables(points);
  // Learnt scales above 100 percent count as 1, for which the loop tries 64, 32, 16, 8, 4 and 2.
  const double scale = std::min(model.learnOptions.maximumScale / 100, 1.0);
  auto& starts = model.startFactors = {};
  uint32_t chosen = 1;
  CurveOptions shrinking = options;  // each test divides what the one before has left
  for (int halvings = 6; halvings >= 1; --halvings) {
    const uint32_t factor = NearestPowerOfTwo((1 << halvings) / scale);
    // With a shorter side of 81 even factor 2 is passed over, since 81 / 2 is 40; the result is
    // then 1.
    if (std::min(image->width, image->height) / factor < kSmallestTestedSide) continue;
    // Reached by tested factors only. If the first is 8, a minimum length of 200 becomes 25, then
    // 6 at factor 4 and 3 at factor 2.
    shrinking = OptionsAtFactor(shrinking, factor);
    Points survivors = TestSubsamplingFactor(image, shrinking, points, tables, factor, model);
    if (factor != 2) continue;
    // Detail that half the size loses more than half of can only be searched for at the full size.
    if (points.size() > 2 * (survivors.size() + kTableCount)) {
      // Also discards what coarser factors had set, and `chosen` stays 1. Of 1000 points with
      // three tables, 497 survivors are just enough to avoid this.
      starts = {};
      break;
    }
    for (int table = 0; table < kTableCount; ++table) {
      // Tables that passed no test still get a start, 4 for the first and 2 for the others, so
      // `chosen` is often above 2 without any coarse factor having passed.
      if (!starts[table]) starts[table] = table == 0 ? 4 : 2;
    }
    chosen = std::max(starts[0], starts[1]);
    model.learnEdgePoints = std::move(survivors);
  }
  // Starts left at zero, by the reset above or because no test ran, become full size.
  for (int32_t& start : starts) start = std::max(start, 1);
  // A search with two tables may not start coarser than one with a single table.
  starts[1] = std::min(starts[1], starts[0]);

  // The edge points are those that a level of half the size has, or else all of long enough curves.
  if (chosen > 2) {
    const LevelImage half(image, 2);
    const Points coarse =
        PointsOf(CurvesAtFactor(half, 2, OptionsAtFactor(options, 2), model.maskImage));
    // Which table a point belongs to does not matter here, so one constant mark is drawn.
    model.learnEdgePoints =
        Marked(points, MarksUnder(points, model.size, half, coarse, [](size_t) { return 255; }));
  } else if (chosen == 1) {
    const double tooShort = model.learnOptions.useAllEdgePoints ? 0 : 5;
    // Curves of length 5 or less are dropped, or just those of length 0 if all edge points are
    // wanted.
    std::erase_if(curves, [&](auto& curve) { return SampledCurveLength(curve) <= tooShort; });
    model.learnEdgePoints = PointsOf(curves);
  }
  return chosen;
}

void BuildGHTPyramidLevels(const GRImage_struct* image, const CurveOptions& options,
                           uint32_t coarsest, Model& model) {
  // Must come before the loop, since BuildLevel takes its angles from the model.
  model.angleRanges = LearntAngleRanges(model.learnOptions);
  // Coarsest first, down to full size; halving 1 gives 0 and ends the loop.
  for (uint32_t factor = coarsest; factor >= 1; factor /= 2) {
    model.pyramidLevels.push_back(BuildLevel(image, options, factor, model));
    // Names the next coarser level, with 1 for the top one: a coarsest factor of 8 gives parents
    // 1, 8, 4 and 2.
    model.pyramidLevels.back().parentFactor = factor == coarsest ? 1 : 2 * factor;
  }
}

}  // namespace GeometricMatching::GHT
