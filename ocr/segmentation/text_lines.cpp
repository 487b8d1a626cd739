#include "ocr/segmentation/text_lines.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <optional>

#include "geometry/fits/line_fit.h"
#include "geometry/points.h"
#include "particles/reports/particle_info.h"
#include "platform/kernels/kernel.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"

namespace Ocr {
namespace {

constexpr float kLeastLineSide = 5;
constexpr float kSteepestDegrees = 20;
constexpr float kWorstMismatch = 750;  // of 1000: a quarter of the thinner band overlaps

using Particle = BasicParticleRecord;

bool IsSteep(float slope) {
  return std::abs(float(ToDegrees(std::atan(slope)))) > kSteepestDegrees;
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

void GroupParticlesIntoLines(std::vector<RectBounds>& particles, std::vector<TextLine>& lines,
                             std::optional<float> fixedSlope) {
  std::ranges::stable_sort(particles, {}, &RectBounds::left);
  for (const RectBounds& particle : particles) {
    TextLine* best = nullptr;
    float least = kWorstMismatch;
    for (TextLine& line : lines) {
      const float mismatch = line.Mismatch(particle);
      if (mismatch < least) {
        least = mismatch;
        best = &line;
      }
    }
    if (!best) {
      best = &lines.emplace_back();
      if (fixedSlope) best->LockSlope(*fixedSlope);
    }
    best->Add(particle);
  }
}

KERNEL void AddInk(const uint8_t* ink, std::span<uint8_t> row) {
  const int width = int(row.size());
  LANES for (int x = 0; x < width; ++x) row[x] |= ink[x];
}

// Ink that grows to the right and down until the parts of a character meet.
class GrowingInk {
 public:
  explicit GrowingInk(GRImage_struct* ink)
      : ink_(ink), pixels_(WritablePixelsOf<PixelU8>(ink)), row_(pixels_.width) {}

  // Parts that lie up to so many empty columns and rows apart become one particle.
  void Join(int columns, int rows) {
    Grow(columns_, std::min(columns, pixels_.width), [&](int by) {
      for (int y = 0; y < pixels_.height; ++y) {
        std::ranges::copy(pixels_.line(y), row_.begin());
        AddInk(row_.data(), pixels_.line(y).subspan(by));
      }
    });
    Grow(rows_, std::min(rows, pixels_.height), [&](int by) {
      for (int y = pixels_.height - 1; y >= by; --y) AddInk(pixels_.row(y - by), pixels_.line(y));
    });
  }

  // In the boxes that they had before, unless they have grown to the end of the picture.
  std::vector<Particle> Particles() const {
    TypedArray1D<Particle> grown;
    int32_t count = 0;
    ThrowIfError(BasicParticleInfoImpl(ink_, /*connectivity=*/8, &count, grown));
    std::vector<Particle> particles(grown.begin(), grown.end());
    for (Particle& particle : particles) {
      RectBounds& box = particle.bounds;
      if (box.right < ink_->width) box.right -= columns_;
      if (box.bottom < ink_->height) box.bottom -= rows_;
    }
    return particles;
  }

 private:
  // Ink that has grown by some pixels may move by one more without leaving a gap.
  static void Grow(int& size, int wanted, auto addMoved) {
    while (size < wanted) {
      const int by = std::min(size + 1, wanted - size);
      addMoved(by);
      size += by;
    }
  }

  GRImage_struct* ink_;
  Plane<uint8_t> pixels_;
  std::vector<uint8_t> row_;
  int columns_ = 0, rows_ = 0;
};

// The size of a dot, even where some touch, and little where solid characters are broken.
int ThicknessOfParts(std::span<const Particle> particles) {
  std::vector<int> sides;
  for (const Particle& particle : particles) {
    const auto [left, top, right, bottom] = particle.bounds;
    sides.push_back(std::min(right - left, bottom - top));
  }
  const auto thin = sides.begin() + std::ssize(sides) / 8;
  std::ranges::nth_element(sides, thin);
  return *thin;
}

std::vector<Particle> FindCharacters(GRImage_struct* image, const SpacingSettings& spacing) {
  GrowingInk ink(image);
  ink.Join(0, spacing.maxVerticalGap);
  std::vector<Particle> particles = ink.Particles();
  const int gap = std::min(spacing.maxHorizontalGap, image->width);
  if (particles.empty() || gap == 0) return particles;
  // Joined along their rows, dots make at least a sixth fewer particles, and solid print hardly
  // any. That stays as it is, for its lines may lie no further apart than its columns.
  ink.Join(gap, 0);
  if (8 * ink.Particles().size() > 7 * particles.size()) return particles;
  // Round dots that follow on a slant are nearly a third of their size further apart than their
  // boxes.
  const int slant = gap + (ThicknessOfParts(particles) + 2) / 3;
  ink.Join(slant, slant);
  return ink.Particles();
}

bool IsShapedAsCharacter(const Particle& particle) {
  const auto [left, top, right, bottom] = particle.bounds;
  const double ratio = float(right - left) / float(bottom - top);
  return ratio >= 0.2 && ratio <= 1.8;
}

// Half of the characters' ink lies in those up to this area. They share their sizes, and a logo
// stands alone.
int64_t TypicalArea(std::span<const Particle> particles, int smallestArea) {
  std::vector<int64_t> areas, shared;
  for (const Particle& particle : particles) {
    if (particle.area >= smallestArea && IsShapedAsCharacter(particle))
      areas.push_back(particle.area);
  }
  std::ranges::sort(areas);
  const auto isLikeNext = [&](size_t i) {
    return i + 1 < areas.size() && areas[i + 1] <= areas[i] + areas[i] / 2;
  };
  for (size_t i = 0; i < areas.size(); ++i)
    if (isLikeNext(i) || (i > 0 && isLikeNext(i - 1))) shared.push_back(areas[i]);
  if (shared.empty()) return 0;
  int64_t rest = std::reduce(shared.begin(), shared.end());
  return *std::ranges::find_if(shared, [&](int64_t area) { return (rest -= 2 * area) <= 0; });
}

bool IsTypical(const Particle& particle, int64_t typicalArea) {
  return IsShapedAsCharacter(particle) && particle.area >= typicalArea - typicalArea / 4 &&
         particle.area <= typicalArea + typicalArea / 2;
}

// Particles of a character's size lay the lines out; the others, but for specks, join them or start
// new ones. What passes several lines, as a logo or the table around a label, belongs to none.
std::vector<TextLine> GroupParticles(std::span<const Particle> particles, int smallestArea) {
  const int64_t typicalArea = TypicalArea(particles, smallestArea);
  std::vector<RectBounds> typical, others;
  for (const Particle& particle : particles) {
    if (IsTypical(particle, typicalArea)) {
      typical.push_back(particle.bounds);
    } else if (particle.area >= smallestArea) {
      others.push_back(particle.bounds);
    }
  }
  if (typical.size() < 2) return {};
  std::vector<TextLine> lines;
  GroupParticlesIntoLines(typical, lines, std::nullopt);
  const float slope = std::ranges::max_element(lines, {}, &TextLine::count)->slope();
  if (IsSteep(slope)) return {};
  if (typical.size() < particles.size()) {
    for (TextLine& line : lines) line.LockSlope(slope);
    std::erase_if(others, [&](const RectBounds& particle) {
      const auto isPassed = [&](const TextLine& line) { return line.IsPassedBy(particle); };
      return std::ranges::count_if(lines, isPassed) > 1;
    });
    GroupParticlesIntoLines(others, lines, slope);
  }
  return lines;
}

}  // namespace

std::vector<TextObject> FindTextObjectRegions(GRImage_struct* ink, const SpacingSettings& spacing) {
  const std::vector<Particle> particles = FindCharacters(ink, spacing);
  ThrowUnless(!particles.empty(), kNoPixels);

  std::vector<TextObject> objects;
  for (const TextLine& line : GroupParticles(particles, std::min(spacing.minSize / 2, 8))) {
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
