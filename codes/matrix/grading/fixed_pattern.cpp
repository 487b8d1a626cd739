/*
 * Grades the fixed modules of a symbol by comparing sampled modules with the colour they should
 * have. FixedPattern reads straight runs of modules into Segments, whose grades are 0 where the
 * colour is wrong and the modulation grade elsewhere. Solid sides and their quiet zones are graded
 * by their losses and by how wrong modules bunch. Clock tracks are graded region by region,
 * together with the solid side or quiet zone next to them, and the worst one counts.
 * GradeFixedPatternDamage then joins the five grades.
 */
#include "codes/matrix/grading/fixed_pattern.h"

#include "platform/function_ref.h"

namespace DataMatrixGrading {
namespace {

// Modules along a row or a column.
struct Segment {
  std::vector<uint32_t> grades;  // 0 for the wrong colour
  std::vector<int> wrong;        // the places of those
  int colourChanges = 0;

  int size() const { return int(grades.size()); }
};

// Wrong modules may stand three in a row, and such runs at least four places apart.
uint32_t GradeSolidSegment(const Segment& solid) {
  int run = 1;
  for (size_t i = 1; i < solid.wrong.size(); ++i) {
    const int distance = solid.wrong[i] - solid.wrong[i - 1];
    run = distance == 1 ? run + 1 : 1;
    // Wrong places 4, 5, 6 and 10 pass with distances 1, 1 and 4; places 4 to 7 make a run of 4
    // and fail, as do 4 and 6 at distance 2.
    if (run > 3 || distance == 2 || distance == 3) return 0;
  }
  return GradeFromModuleGrades(solid.grades, solid.size(), {1, 0.91f, 0.87f, 0.83f});
}

// `solid` is the quiet zone or the solid side beyond the clock track.
uint32_t GradeClockTrackSegment(const Segment& solid, const Segment& clock) {
  if (clock.colourChanges == 0) return 0;
  // One change along the solid part is free: 2 changes against 11 on the track give 1/11, about
  // 0.09, and grade 2.
  const float transitions = Fraction(std::max(solid.colourChanges - 1, 0), clock.colourChanges);
  const uint32_t damage = BestOverLevels([&](uint32_t level) {
    for (int first = 0; first + 5 <= clock.size(); ++first) {
      if (CountBelow(std::span(clock.grades).subspan(first, 5), level) > 2) return 0u;
    }
    const auto lost = [&](const Segment& part) {
      return Fraction(CountBelow(part.grades, level), part.size());
    };
    return GradeAtMost(std::max(lost(solid), lost(clock)), {0.1f, 0.15f, 0.2f, 0.25f});
  });
  return std::min(damage, GradeAtMost(transitions, {0.06f, 0.08f, 0.1f, 0.12f}));
}

class FixedPattern {
 public:
  FixedPattern(const LevelGrid& cells, const DataMatrixSymbolGeometry& size,
               const ModulationReference& reference, bool lightFinder)
      : cells_(cells),
        size_(size),
        regionHeight_(size.regionRows + 2),
        regionWidth_(size.regionCols + 2),
        reference_(reference),
        lightFinder_(lightFinder) {}

  std::array<uint32_t, 5> GradeParts() const {
    const int rows = size_.rows, columns = size_.cols;
    // The ring shifts the symbol by one module, so its left column is 1 and its bottom row is
    // `rows`. Each solid side is read one module past the corner of the L into the quiet zone,
    // which must be off: place `rows` of the left side, place 0 of the bottom one.
    return {GradeSolidSegment(Down(0, 0, rows + 2, kOff)),
            GradeSolidSegment(Down(1, 1, rows + 1, [&](int i) { return i < rows; })),
            GradeSolidSegment(Across(rows + 1, 0, columns + 2, kOff)),
            GradeSolidSegment(Across(rows, 0, columns + 1, [](int i) { return i > 0; })),
            GradeClockTracks()};
  }

 private:
  using IsOn = FunctionRef<bool(int)>;  // by the place in a segment
  static constexpr auto kOff = [](int) { return false; };

  uint32_t GradeClockTracks() const {
    uint32_t worst = kBestGrade;
    for (int top = 0; top < size_.rows; top += regionHeight_) {
      for (int left = 0; left < size_.cols; left += regionWidth_) {
        // Beside a track lies the quiet zone or the solid side of the next region. Both are
        // measured for a module beyond the track's upper right end, unless the side ends there.
        const int right = left + regionWidth_;
        const bool isSolidAbove = top > 0, isSolidBeside = right < size_.cols;
        // In the lower right one of 2 x 2 regions, the solid side above stops at the symbol's
        // right edge, so nothing more is read there, while the quiet zone beside is read from one
        // row higher.
        const int moreAbove = isSolidAbove && !isSolidBeside ? 0 : 1;
        const int moreBeside = isSolidBeside && !isSolidAbove ? 0 : 1;
        const Segment above =
            Across(top, left + 1, regionWidth_ + moreAbove, [&](int) { return isSolidAbove; });
        const Segment beside = Down(top + 1 - moreBeside, right + 1, regionHeight_ + moreBeside,
                                    [&](int) { return isSolidBeside; });
        const Segment upper =
            Across(top + 1, left + 1, regionWidth_, [](int i) { return i % 2 == 0; });
        // The two tracks meet in the upper right module, which is off in both: place 0 here and,
        // in a region 10 wide, place 9 above.
        const Segment side = Down(top + 1, right, regionHeight_, [](int i) { return i % 2 == 1; });
        worst = std::min(
            {worst, GradeClockTrackSegment(above, upper), GradeClockTrackSegment(beside, side)});
      }
    }
    return worst;
  }

  Segment Across(int row, int column, int count, IsOn isOn) const {
    return Read(&cells_.at(row, column), 1, count, isOn);
  }
  Segment Down(int row, int column, int count, IsOn isOn) const {
    return Read(&cells_.at(row, column), cells_.columns, count, isOn);
  }
  Segment Read(const uint16_t* values, int step, int count, IsOn isOn) const {
    Segment segment;
    for (int i = 0; i < count; ++i) {
      const bool light = reference_.IsLight(values[i * step]);
      // `light == lightFinder_` means that the module is on, so a dark module of a dark finder is
      // on.
      const bool right = (light == lightFinder_) == isOn(i);
      segment.grades.push_back(right ? reference_.ModuleModulationGrade(values[i * step]) : 0);
      if (!right) segment.wrong.push_back(i);
      segment.colourChanges += i > 0 && light != reference_.IsLight(values[(i - 1) * step]);
    }
    return segment;
  }

  const LevelGrid& cells_;
  const DataMatrixSymbolGeometry& size_;
  int regionHeight_, regionWidth_;
  const ModulationReference& reference_;
  bool lightFinder_;
};

}  // namespace

GradedValue GradeFixedPatternDamage(const LevelGrid& cells, const DataMatrixSymbolGeometry& size,
                                    const ModulationReference& reference, bool lightFinder) {
  const auto parts = FixedPattern(cells, size, reference, lightFinder).GradeParts();
  const float mean = Fraction(std::reduce(parts.begin(), parts.end()), parts.size());
  // Five parts at 3 have the mean 3 and give 2; four at 4 and one at 0 have the mean 3.2, but the
  // least part brings the grade down to 0.
  return {std::min(GradeAtLeast(mean, {4, 3.5f, 3, 2.5f}), std::ranges::min(parts)), mean};
}

}  // namespace DataMatrixGrading
