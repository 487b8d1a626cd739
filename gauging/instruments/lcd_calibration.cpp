#include <numeric>

#include "frame/regions/roi_rectangle.h"
#include "gauging/instruments/lcd.h"
#include "gauging/instruments/segment_profile.h"
#include "gauging/profiles/trend_line.h"
#include "platform/services/images/pixel_types.h"

namespace {

using Runs = std::vector<int32_t>;  // where each run of lit samples begins

// The rows at which a digit's top and bottom segments begin.
struct DigitRows {
  int32_t top, bottom;
};

// Whether the first runs of the upper line lie over those of the lower one.
bool StandOver(const Runs& upper, const Runs& lower) {
  const int32_t width = lower.back() - lower[lower.size() - 2];
  return std::ranges::equal(lower, std::span(upper).first(lower.size()),
                            [&](int32_t a, int32_t b) { return std::abs(a - b) <= width / 2; });
}

// kLcdNotFound is thrown where the rectangle holds no display.
class DisplaySearch {
 public:
  DisplaySearch(const GRImage_struct* image, const RectBounds& rect, const LCDOptions& options)
      : image_(image), options_(options) {
    area_.left = std::clamp(rect.left, 0, image->width);
    area_.right = std::clamp(rect.right, area_.left, image->width);
    area_.top = std::clamp(rect.top, 0, image->height);
    area_.bottom = std::clamp(rect.bottom, area_.top, image->height);
  }

  AutoROI FindDigits() const {
    const Runs upper = RunsAcross(/*thirds=*/1), lower = RunsAcross(/*thirds=*/2);
    ThrowUnless(lower.size() >= 2 && upper.size() >= lower.size(), kLcdNotFound);
    const size_t first = lower.size() % 2;  // a run without a partner is a leading 1
    int32_t width = 0, height = 0;
    for (size_t i = first; i < lower.size(); i += 2)
      width = std::max(width, lower[i + 1] - upper[i]);
    std::vector<DigitRows> rows;
    for (size_t i = first; i < lower.size(); i += 2) {
      rows.push_back(RowsOfDigit(upper[i], lower[i], width));
      height = std::max(height, rows.back().bottom - rows.back().top);
    }
    // A mark behind the digits may reach the upper line alone; elsewhere it shifts the pairs.
    ThrowUnless(StandOver(upper, lower), kLcdSegmentsNotFound);
    if (first) rows.insert(rows.begin(), rows.front());

    const int32_t margin = height / 4;
    AutoROI digits;
    SetROIBoundingRect(
        digits, {lower.front(), rows[0].top, width / 2 + upper.back(), rows[0].bottom + margin});
    for (size_t i = 0; i < rows.size(); ++i) {
      const int32_t right = lower[2 * i + 1 - first];
      const int32_t box[] = {right - width, rows[i].top, right + margin, rows[i].bottom + margin};
      ThrowIfError(AddROIContour(digits, OVRA_CONTOUR_RECT, box));
    }
    return digits;
  }

 private:
  // Lit is judged against the trend of the line, which follows uneven light.
  Runs FindSegmentRuns(WidePoint from, WidePoint to, int32_t offset) const {
    constexpr size_t kMostRuns = 100;
    SegmentProfile profile(image_, from, to);
    profile.SmoothCircular(5);
    ThrowUnless(profile.HasContrast(options_.threshold), kLcdNotFound);
    const std::vector<double>& values = profile.values();
    std::vector<double> places(values.size());
    std::iota(places.begin(), places.end(), 0);
    const TrendLine trend = FitLineToEdgePoints(places, values);

    Runs runs;
    bool inRun = false;
    for (size_t i = 0; i < values.size(); ++i) {
      const bool lit = IsLit(values[i], trend(places[i]), options_.mode != 0);
      if (lit && !inRun) runs.push_back(offset + int32_t(i));
      inRun = lit;
    }
    ThrowUnless(runs.size() <= kMostRuns, kLcdNotFound);
    return runs;
  }

  Runs RunsAcross(int64_t thirds) const {
    const int64_t y = area_.top + thirds * (area_.bottom - area_.top) / 3;
    return FindSegmentRuns({area_.left, y}, {area_.right, y}, area_.left);
  }

  // The columns are those of the digit's left side on the two lines across; they give its slant.
  DigitRows RowsOfDigit(int64_t upper, int64_t lower, int64_t width) const {
    const auto runsDown = [&](int64_t shift) {
      return FindSegmentRuns({2 * upper - lower + shift, area_.top},
                             {2 * lower - upper + shift, area_.bottom}, area_.top);
    };
    Runs rows = runsDown(2 * width / 3);
    if (rows.size() > 3) rows = RunsOfBoth(rows, runsDown(2 * width / 3 - width / 6));
    ThrowUnless(rows.size() >= 3, kLcdSegmentsNotFound);
    return {rows[0], rows[2]};
  }

  Runs RunsOfBoth(const Runs& runs, const Runs& others) const {
    const double tolerance = 0.02 * (area_.bottom - area_.top);
    Runs common;
    auto unused = others.begin();
    for (const int32_t row : runs) {
      const auto match = std::find_if(
          unused, others.end(), [&](int32_t other) { return std::abs(row - other) < tolerance; });
      if (match == others.end()) continue;
      common.push_back(row);
      unused = match + 1;
    }
    return common;
  }

  const GRImage_struct* image_;
  LCDOptions options_;
  RectBounds area_;
};

}  // namespace

AutoROI CalibrateLCDImpl(const GRImage_struct* image, const ROI_struct* roi,
                         const LCDOptions& options) {
  ThrowUnless(IsGrey(image->type), kTypeNotSupported);
  RectBounds rect;
  ThrowIfError(GetRectFromROI(roi, &rect));
  try {
    return DisplaySearch(image, rect, options).FindDigits();
  } catch (Status status) {
    if (status != kLcdNotFound) throw;
    return {};
  }
}
