#include "ocr/segmentation/text_lines.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <optional>

#include "geometry/fits/line_fit.h"
#include "geometry/points.h"
#include "particles/reports/particle_info.h"
#include "platform/disjoint_sets.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace Ocr {
namespace {

constexpr float kLeastLineSide = 5;
constexpr float kSteepestDegrees = 20;
constexpr float kWorstMismatch = 750;  // of 1000: a quarter of the thinner band overlaps
// What has fewer pixels is a speck, unless it has half of `minSize`.
constexpr int kSmallestMark = 8;
constexpr int kSmallestDot = 3;  // of characters that consist of dots
// From left to right, fewer dots begin between two neighbours, even on a page of a hundred lines.
// Noise has more, and would take seconds if all were compared.
constexpr size_t kFurthestNeighbour = 500;

using Particle = BasicParticleRecord;

bool IsSteep(float slope) {
  return std::abs(float(ToDegrees(std::atan(slope)))) > kSteepestDegrees;
}

// As on an i, an umlaut or in a colon. Letters fill less of the square around them, bold ones too.
bool IsDot(const Particle& particle) {
  const auto [left, top, right, bottom] = particle.bounds;
  const int side = std::max(right - left, bottom - top);
  return float(particle.area) >= 0.6f * float(side) * float(side);
}

// A band of rows at the line's left end, carried along its slope.
class TextLine {
 public:
  size_t count() const { return particles_.size(); }
  float slope() const { return slope_; }

  // A line of few particles has not learnt its own.
  void LockSlope(float dominant) {
    if (count() <= 2) slope_ = dominant;
    locked_ = true;
  }

  // 0 when one band holds the other, 1000 when they do not meet.
  float Mismatch(const RectBounds& particle) const {
    const float shift = (left_ - float(particle.right)) * slope_;
    const float top = float(particle.top) + shift, bottom = float(particle.bottom) + shift;
    const float height = bottom - top, band = bottom_ - top_;
    const float both = std::max(bottom_, bottom) - std::min(top_, top);
    return std::min(1000.f, 1000 * (both - std::max(height, band)) / std::min(height, band));
  }

  bool IsPassedBy(const RectBounds& particle) const {
    return float(particle.bottom - particle.top) > bottom_ - top_ &&
           Mismatch(particle) < kWorstMismatch;
  }

  // By a dot that lies less than twice its height above the letters.
  bool IsMarkedBy(const Particle& particle) const {
    const auto [left, top, right, bottom] = particle.bounds;
    const int height = bottom - top;
    return IsDot(particle) && float(2 * height) < bottom_ - top_ &&
           Mismatch({left, top + 2 * height, right, bottom + 2 * height}) < kWorstMismatch;
  }

  void Add(const RectBounds& particle) {
    if (particles_.empty()) left_ = float(particle.right);
    const float shift = (left_ - float(particle.right)) * slope_;
    top_ = std::min(top_, float(particle.top) + shift);
    bottom_ = std::max(bottom_, float(particle.bottom) + shift);
    if (!locked_ && !particles_.empty()) LearnSlope(particle);
    right_ = std::max(right_, float(particle.right));
    left_ = std::min(left_, float(particle.left));
    particles_.push_back(particle);
  }

  bool IsLargeEnough(const SpacingSettings& spacing) const {
    return bottom_ - top_ >= std::max(kLeastLineSide, float(spacing.minHeight)) &&
           right_ - float(particles_[0].left) >= std::max(kLeastLineSide, float(spacing.minWidth));
  }

  // The flattest of the learnt slope and those of the two edges.
  float RefinedSlope() const {
    if (count() <= 4 || std::abs(slope_) <= 0.001) return slope_;
    const auto top = FittedSlope(&RectBounds::left, &RectBounds::top);
    const auto bottom = top ? FittedSlope(&RectBounds::right, &RectBounds::bottom) : std::nullopt;
    if (!bottom) return slope_;
    return std::ranges::min({slope_, *top, *bottom}, {},
                            [](float slope) { return std::abs(slope); });
  }

  TextObject ToObject(float slope) const {
    float top = FLT_MAX, bottom = 0;
    for (const RectBounds& particle : particles_) {
      top = std::min(top, (left_ - float(particle.left)) * slope + float(particle.top));
      bottom = std::max(bottom, (left_ - float(particle.right)) * slope + float(particle.bottom));
    }
    const float rise = (right_ - left_) * slope;
    std::array<PointFloat, 4> corners{
        {{left_, top}, {right_, top + rise}, {right_, bottom + rise}, {left_, bottom}}};
    // The upright ends swing outwards until they are square to the line.
    const double tilt = std::atan(double{slope});
    const PointDouble down = (bottom - top) * PointDouble{-std::sin(tilt), std::cos(tilt)};
    const auto [topLeft, topRight, bottomRight, bottomLeft] = corners;
    if (slope >= 0) {
      corners[3] = ToFloat(ToDouble(topLeft) + down);
      corners[1] = ToFloat(ToDouble(bottomRight) - down);
    } else {
      corners[0] = ToFloat(ToDouble(bottomLeft) - down);
      corners[2] = ToFloat(ToDouble(topRight) + down);
    }
    return {corners, particles_};
  }

 private:
  // Takes the step of the steadier edge. The mean has its full weight from the sixth particle on.
  void LearnSlope(const RectBounds& particle) {
    const float up = float(particles_.back().top - particle.top);
    const float down = float(particle.bottom - particles_.back().bottom);
    const float band = std::trunc(std::abs(bottom_ - top_)),
                run = std::abs(right_ - float(particle.right));
    const float weight =
        up < 0 && down < 0 && band != 0 ? float(particle.bottom - particle.top) / band : 1;
    if (run != 0) slopeSum_ += weight * (std::abs(down) > std::abs(up) ? -up : down) / run;
    const float steps = float(int(count()));
    slope_ = std::min(1.f, 20 * steps / 100) * slopeSum_ / steps;
  }

  std::optional<float> FittedSlope(int32_t RectBounds::*x, int32_t RectBounds::*y) const {
    std::vector<PointFloat> points;
    for (const RectBounds& particle : particles_)
      points.push_back({float(particle.*x), float(particle.*y)});
    const float radius = std::max(3.f, std::trunc(std::abs(bottom_ - top_) / 10));
    const bool few = count() < 6;
    LineFit fit;
    const Status status = FitLineToAllPoints(points, few ? 0 : 750, few ? 1 : 25,
                                             radius * radius * float(int(count())), fit);
    if (!HasFoundLine(status) || !fit.valid) return std::nullopt;
    return (fit.segment.end.y - fit.segment.start.y) / (fit.segment.end.x - fit.segment.start.x);
  }

  std::vector<RectBounds> particles_;
  float top_ = FLT_MAX, bottom_ = 0, left_ = 0, right_ = 0;
  float slope_ = 0, slopeSum_ = 0;  // rows a column
  bool locked_ = false;
};

// The particles run from left to right.
void GroupParticlesIntoLines(std::span<const Particle> particles, std::vector<TextLine>& lines,
                             std::optional<float> fixedSlope) {
  for (const Particle& particle : particles) {
    const RectBounds& box = particle.bounds;
    TextLine* best = nullptr;
    float least = kWorstMismatch;
    for (TextLine& line : lines) {
      const float mismatch = line.Mismatch(box);
      if (mismatch < least) {
        least = mismatch;
        best = &line;
      }
    }
    if (!best) {
      const auto isMarked = [&](const TextLine& line) { return line.IsMarkedBy(particle); };
      const auto marked = std::ranges::find_if(lines, isMarked);
      if (marked != lines.end()) best = &*marked;
    }
    if (!best) {
      best = &lines.emplace_back();
      if (fixedSlope) best->LockSlope(*fixedSlope);
    }
    best->Add(box);
  }
}

bool IsShapedAsCharacter(const Particle& particle) {
  const auto [left, top, right, bottom] = particle.bounds;
  const double ratio = float(right - left) / float(bottom - top);
  return ratio >= 0.2 && ratio <= 1.8;
}

// Whether two boxes lie apart, with no more than so many empty columns and rows between them.
bool AreNear(const RectBounds& a, const RectBounds& b, int columns, int rows) {
  const int across = std::max(a.left, b.left) - std::min(a.right, b.right);
  const int down = std::max(a.top, b.top) - std::min(a.bottom, b.bottom);
  return across <= columns && down <= rows && std::max(across, down) >= 0;
}

// Near parts become one particle if together they have a character's shape. Both lists run from
// left to right.
std::vector<Particle> JoinParts(std::span<const Particle> parts, int columns, int rows) {
  DisjointSets sets(parts.size());
  std::vector<Particle> wholes(parts.begin(), parts.end()), joined;
  for (size_t i = 0; i < parts.size(); ++i) {
    const RectBounds& box = parts[i].bounds;
    const size_t end = std::min(parts.size(), i + kFurthestNeighbour);
    for (size_t k = i + 1; k < end && parts[k].bounds.left - box.right <= columns; ++k) {
      if (!AreNear(box, parts[k].bounds, columns, rows)) continue;
      const auto [kept, absorbed] = sets.Join(i, k);
      if (kept == absorbed) continue;
      wholes[kept].bounds = BoxAroundBoth(wholes[kept].bounds, wholes[absorbed].bounds);
      wholes[kept].area += wholes[absorbed].area;
    }
  }
  for (size_t i = 0; i < parts.size(); ++i) {
    const size_t first = sets.Find(i);
    if (!IsShapedAsCharacter(wholes[first])) {
      joined.push_back(parts[i]);
    } else if (first == i) {
      joined.push_back(wholes[i]);
    }
  }
  return joined;
}

// From left to right, without specks that are too small for a dot.
std::vector<Particle> FindCharacters(GRImage_struct* ink, const SpacingSettings& spacing) {
  TypedArray1D<Particle> found;
  int32_t count = 0;
  ThrowIfError(BasicParticleInfoImpl(ink, /*connectivity=*/8, &count, found));
  ThrowUnless(count > 0, kNoPixels);
  std::vector<Particle> parts(found.begin(), found.end());
  const int smallestArea = std::min(spacing.minSize / 2, kSmallestDot);
  std::erase_if(parts, [&](const Particle& part) { return part.area < smallestArea; });
  std::ranges::stable_sort(parts, {}, [](const Particle& part) { return part.bounds.left; });

  const int columns = spacing.maxHorizontalGap, rows = spacing.maxVerticalGap;
  if (rows > 0) parts = JoinParts(parts, 0, rows);
  if (columns > 0) {
    // Dots and the halves of stencilled letters nearly all join. Solid letters, of which some do,
    // stay as they are.
    std::vector<Particle> joined = JoinParts(parts, columns, std::max(columns, rows));
    if (2 * joined.size() <= parts.size()) parts = std::move(joined);
  }
  return parts;
}

// Half of the characters' ink lies in those up to this area. They share their sizes, and a logo
// stands alone. So do short texts beside the two dots of an umlaut or a colon.
int64_t TypicalArea(std::span<const Particle> particles, int smallestArea) {
  std::vector<Particle> characters, shared;
  for (const Particle& particle : particles) {
    if (particle.area >= smallestArea && IsShapedAsCharacter(particle))
      characters.push_back(particle);
  }
  std::ranges::sort(characters, {}, &Particle::area);
  const auto isLikeNext = [&](size_t i) {
    return i + 1 < characters.size() &&
           characters[i + 1].area <= characters[i].area + characters[i].area / 2;
  };
  for (size_t i = 0; i < characters.size(); ++i)
    if (isLikeNext(i) || (i > 0 && isLikeNext(i - 1))) shared.push_back(characters[i]);
  if (shared.size() <= 2 && std::ranges::all_of(shared, IsDot)) shared = characters;
  int64_t rest = 0;
  for (const Particle& particle : shared) rest += particle.area;
  for (const Particle& particle : shared)
    if ((rest -= 2 * int64_t{particle.area}) <= 0) return particle.area;
  return 0;
}

bool IsTypical(const Particle& particle, int64_t typicalArea) {
  return IsShapedAsCharacter(particle) && particle.area >= typicalArea - typicalArea / 4 &&
         particle.area <= typicalArea + typicalArea / 2;
}

// Particles of a character's size lay the lines out; the others, but for specks, join them or start
// new ones. What passes several lines, as a logo or the table around a label, belongs to none.
std::vector<TextLine> GroupParticles(std::span<const Particle> particles, int smallestArea) {
  const int64_t typicalArea = TypicalArea(particles, smallestArea);
  std::vector<Particle> typical, others;
  for (const Particle& particle : particles) {
    if (IsTypical(particle, typicalArea)) {
      typical.push_back(particle);
    } else if (particle.area >= smallestArea) {
      others.push_back(particle);
    }
  }
  if (typical.size() < 2) return {};
  std::vector<TextLine> lines;
  GroupParticlesIntoLines(typical, lines, std::nullopt);
  const float slope = std::ranges::max_element(lines, {}, &TextLine::count)->slope();
  if (IsSteep(slope)) return {};
  if (typical.size() < particles.size()) {
    for (TextLine& line : lines) line.LockSlope(slope);
    std::erase_if(others, [&](const Particle& particle) {
      const auto isPassed = [&](const TextLine& line) { return line.IsPassedBy(particle.bounds); };
      return std::ranges::count_if(lines, isPassed) > 1;
    });
    GroupParticlesIntoLines(others, lines, slope);
  }
  return lines;
}

}  // namespace

std::vector<TextObject> FindTextObjectRegions(GRImage_struct* ink, const SpacingSettings& spacing) {
  const std::vector<Particle> particles = FindCharacters(ink, spacing);
  const int smallestArea = std::min(spacing.minSize / 2, kSmallestMark);

  std::vector<TextObject> objects;
  for (const TextLine& line : GroupParticles(particles, smallestArea)) {
    if (!line.IsLargeEnough(spacing)) continue;
    // Specks join to nearly upright lines, and to straighten one takes a picture of its length.
    const float slope = line.RefinedSlope();
    if (!IsSteep(slope)) objects.push_back(line.ToObject(slope));
  }
  std::ranges::stable_sort(objects, {},
                           [](const TextObject& object) { return object.corners[0].y; });
  return objects;
}

}  // namespace Ocr
