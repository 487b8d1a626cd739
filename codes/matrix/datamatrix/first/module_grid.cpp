#include "codes/matrix/datamatrix/first/module_grid.h"

#include <cmath>
#include <utility>

#include "codes/matrix/datamatrix/first/scatter_threshold.h"

namespace {

// The rows or the columns of a picture.
struct Lines {
  const uint8_t* first;
  ptrdiff_t lineStep, step;
  int count, length;

  int At(int line, int i) const { return first[line * lineStep + i * step]; }
};

// The height of all transitions: the differences between samples after which the line does not
// rise.
int Activity(const Lines& lines, int line) {
  int activity = 0, reference = lines.At(line, 0);
  for (int i = 1; i < lines.length; ++i) {
    const int previous = lines.At(line, i - 1);
    if (previous >= lines.At(line, i))
      activity += std::abs(std::exchange(reference, previous) - previous);
  }
  return activity;
}

// Both are least on the line that is sought.
int ClockCost(const Lines& lines, int line) { return -Activity(lines, line); }
int FinderCost(const Lines& lines, int line) {
  int sum = lines.At(line, 0);  // which counts twice, in place of the last
  for (int i = 0; i < lines.length - 1; ++i) sum += lines.At(line, i);
  return sum / 8 + Activity(lines, line);
}

// The costs of the lines along one side of the picture. At the end the very last takes no part.
class Border {
 public:
  Border(const Lines& lines, int (*cost)(const Lines&, int), int window, bool atEnd)
      : atEnd_(atEnd) {
    window = std::min(window, lines.count);
    first_ = atEnd ? lines.count - window : 0;
    for (int i = 0; i < window - atEnd; ++i) {
      costs_.push_back(cost(lines, first_ + i));
      if (costs_[i] <= costs_[best_]) best_ = i;
    }
  }

  // The vertex of the parabola through the best line and its neighbours.
  float Position() const {
    const float whole = float(first_ + best_);
    if (best_ == 0 || best_ + 1 == std::ssize(costs_)) return whole;
    const int fall = costs_[best_ - 1] - costs_[best_],
              bend = fall + costs_[best_ + 1] - costs_[best_];
    return bend == 0 ? whole : whole + float(fall) / float(bend) - 0.5f;
  }

  // The data of a small symbol can be livelier than its track, which is the outermost strong peak.
  float TrackPosition(int modules) const {
    const float position = Position();
    const int count = int(costs_.size()), inward = atEnd_ ? -1 : 1;
    if (modules >= 12 || best_ == 0 || (best_ == count - 1 && !atEnd_)) return position;
    for (int i = atEnd_ ? count - 1 : 0; i + inward >= 0 && i + inward < count; i += inward) {
      if (costs_[i] >= 0.8 * costs_[best_] || costs_[i + inward] <= costs_[i]) continue;
      return std::abs(float(first_ + i) - position) > 1.5f ? float(first_ + i) : position;
    }
    return position;
  }

 private:
  bool atEnd_;
  int first_, best_ = 0;
  std::vector<int> costs_;
};

// A position between a pixel and the next.
struct Tap {
  int index;
  float fraction;
};

std::vector<Tap> EvenTaps(float position, float step, int count, int size) {
  std::vector<Tap> taps(count);
  for (Tap& tap : taps) {
    const float within = std::clamp(position, 0.f, float(size - 1));
    tap.index = std::min(int(within), size - 2);
    tap.fraction = within - float(tap.index);
    position += step;
  }
  return taps;
}

GreyPicture SampleAtTaps(GreyView picture, const std::vector<Tap>& columns,
                         const std::vector<Tap>& rows) {
  GreyPicture samples(int(columns.size()), int(rows.size()));
  uint8_t* out = samples.row(0);
  for (const auto [y, down] : rows) {
    const uint8_t *above = picture.row(y), *below = picture.row(y + 1);
    for (const auto [x, right] : columns) {
      const float top = above[x] + right * float(above[x + 1] - above[x]);
      const float bottom = below[x] + right * float(below[x + 1] - below[x]);
      *out++ = uint8_t(top + down * (bottom - top) + 0.5f);
    }
  }
  return samples;
}

}  // namespace

std::vector<uint8_t> SampleModuleGrid(GreyView picture, int rows, int cols, int window) {
  const Lines across{picture.first, picture.step, 1, picture.height, picture.width};
  const Lines down{picture.first, 1, picture.step, picture.width, picture.height};
  const float top = Border(across, ClockCost, window, /*atEnd=*/false).TrackPosition(cols);
  const float bottom = Border(across, FinderCost, window, /*atEnd=*/true).Position();
  const float left = Border(down, FinderCost, window, /*atEnd=*/false).Position();
  const float right = Border(down, ClockCost, window, /*atEnd=*/true).TrackPosition(rows);
  GreyPicture samples =
      SampleAtTaps(picture, EvenTaps(left, (right - left) / float(cols - 1), cols, picture.width),
                   EvenTaps(top, (bottom - top) / float(rows - 1), rows, picture.height));
  const int threshold = MinScatterThreshold(CountGreyValues(picture));
  std::vector<uint8_t> modules(samples.pixels().size());
  std::ranges::transform(samples.pixels(), modules.begin(),
                         [&](int value) { return value <= threshold; });
  return modules;
}

GreyPicture ScaleImageBilinear(GreyView picture, float factor) {
  const auto taps = [&](int size) {
    const int count = int(float(size) * factor + 0.5f);
    return EvenTaps(0, float(size - 1) / float(count - 1), count, size);
  };
  return SampleAtTaps(picture, taps(picture.width), taps(picture.height));
}
