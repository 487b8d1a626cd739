/*
 * Reads the number on a seven-segment display from a grey image and a region with one contour per
 * digit, the most significant first. DisplayReader takes the sign, if asked for, and then the
 * digits, adding each to the text, the segment masks and the running value; Finish places the
 * decimal point and applies the sign. Segments are sought along three lines across each box, the
 * minus and the point on short upright lines beside it.
 */
#include <bit>

#include "gauging/instruments/lcd.h"
#include "gauging/instruments/segment_profile.h"
#include "platform/function_ref.h"
#include "platform/services/images/pixel_types.h"

namespace {

// One bit per segment, so a mask is a sum: 2 is 0x5B = 1 + 2 + 8 + 16 + 64.
constexpr uint32_t kTopBar = 1, kUpperRight = 2, kLowerRight = 4, kBottomBar = 8, kLowerLeft = 16,
                   kUpperLeft = 32, kMiddleBar = 64;
// Of 0 to 9.
constexpr uint32_t kDigitSegments[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};

// Of an upright digit: top left, top right, bottom right, bottom left. Unless a-d and b-c are the
// longer sides, the corners are taken to run the other way round, with b and d exchanged.
struct DigitBox {
  WidePoint a, b, c, d;
};

DigitBox BoxOf(const ROIContour_struct* contour) {
  ThrowUnless(contour, kBadRegion);
  const auto p = ContourPoints(contour);
  if (contour->kind == OVRA_CONTOUR_RECT && p.size() >= 2)
    return {{p[0].x, p[0].y}, {p[1].x, p[0].y}, {p[1].x, p[1].y}, {p[0].x, p[1].y}};
  ThrowUnless(contour->kind == OVRA_CONTOUR_POLYGON && p.size() >= 4, kBadRegion);
  return {{p[0].x, p[0].y}, {p[1].x, p[1].y}, {p[2].x, p[2].y}, {p[3].x, p[3].y}};
}

int64_t WholeDistance(WidePoint p, WidePoint q) {
  const auto dx = double(q.x - p.x), dy = double(q.y - p.y);
  return int64_t(std::sqrt(dx * dx + dy * dy));
}
WidePoint ThirdsAlong(WidePoint from, WidePoint to, int thirds) {
  return {from.x + thirds * (to.x - from.x) / 3, from.y + thirds * (to.y - from.y) / 3};
}
// Rows round down whichever end comes first, so between 0 and 5 it is 2 both ways; x rounds
// towards `from`.
WidePoint Halfway(WidePoint from, WidePoint to) {
  return {from.x + (to.x - from.x) / 2, std::min(from.y, to.y) + std::abs(to.y - from.y) / 2};
}

class DisplayReader {
 public:
  DisplayReader(const GRImage_struct* image, const LCDOptions& options)
      : image_(image), options_(options) {
    ThrowUnless(IsGrey(image->type), kTypeNotSupported);
  }

  // Looks in the middle of the place before the first digit.
  void AddSign(const DigitBox& firstDigit) {
    const auto [left, top] = firstDigit.a;
    // The right-hand corner is b or d, depending on the order. A box from (36, 11) to (64, 59) is
    // searched at columns 17 to 26, rows 27 to 43.
    const int64_t width = std::max(firstDigit.b.x, firstDigit.d.x) - left,
                  margin = (firstDigit.c.y - top) / 3;
    negative_ = HasMark(top + margin, firstDigit.c.y - margin, [&](int k) {
      return std::max<int64_t>(left - width + width / 3 + k * width / 12, 0);
    });
    reading_.text += negative_ ? '-' : ' ';
    reading_.segments.push_back(negative_ ? kMiddleBar : 0);
  }

  void AddDigit(const DigitBox& box) {
    const uint32_t lit = LitSegments(box);
    // The first minimum wins, so a tie goes to the smaller digit: an 8 without its upper left,
    // 0x5F, is one segment from 2, 3 and 8 and becomes 2.
    const auto mismatches = [&](uint32_t pattern) { return std::popcount(pattern ^ lit); };
    const int digit =
        lit ? int(std::ranges::min_element(kDigitSegments, {}, mismatches) - kDigitSegments) : 0;
    reading_.text += lit ? char('0' + digit) : ' ';
    reading_.segments.push_back(lit);
    reading_.value = 10 * reading_.value + digit;
    // Counted before this digit's own point is looked for, since a digit stands before its point.
    // In 5.67.8 three digits follow the first point, so 5678 becomes 5.678.
    decimals_ += afterPoint_;
    if (options_.decimalPointOption && HasDecimalPoint(box)) {
      reading_.text += '.';
      afterPoint_ = true;
    }
  }

  LCDReading Finish() && {
    for (int i = 0; i < decimals_; ++i) reading_.value /= 10;
    if (negative_) reading_.value = -reading_.value;
    return std::move(reading_);
  }

 private:
  // The line is cut into as many equal parts as it crosses segments.
  uint32_t LitAlong(WidePoint from, WidePoint to, std::initializer_list<uint32_t> segments) const {
    SegmentProfile profile(image_, from, to);
    profile.Smooth();
    // Also stops an empty profile, which has no minimum or maximum.
    if (!profile.HasContrast(options_.threshold)) return 0;
    const std::vector<double>& values = profile.values();
    const double level = (std::ranges::min(values) + std::ranges::max(values)) * 0.5;
    uint32_t lit = 0;
    size_t i = 0, parts = 0;
    for (const uint32_t segment : segments) {
      // With 49 samples and three segments the parts end at 16, 32 and 49. One lit sample is
      // enough for its segment.
      for (const size_t end = ++parts * values.size() / segments.size(); i < end; ++i) {
        if (IsLit(values[i], level, options_.mode != 0)) lit |= segment;
      }
    }
    return lit;
  }

  uint32_t LitSegments(DigitBox box) const {
    auto& [a, b, c, d] = box;
    // The side from a to d must be the upright one, because the first two lines start at its
    // thirds.
    if (WholeDistance(a, d) <= WholeDistance(d, c)) std::swap(b, d);
    return LitAlong(ThirdsAlong(a, d, 1), ThirdsAlong(b, c, 1), {kUpperLeft, kUpperRight}) |
           LitAlong(ThirdsAlong(a, d, 2), ThirdsAlong(b, c, 2), {kLowerLeft, kLowerRight}) |
           LitAlong(Halfway(a, b), Halfway(d, c), {kTopBar, kMiddleBar, kBottomBar});
  }

  // Whether any of five upright lines, line k in columnOf(k), crosses something.
  bool HasMark(int64_t fromRow, int64_t toRow, FunctionRef<int64_t(int)> columnOf) const {
    bool found = false;
    for (int k = 0; k < 5; ++k) {
      SegmentProfile profile(image_, {columnOf(k), fromRow}, {columnOf(k), toRow});
      // A line outside the image holds no mark. One or two samples are too few for SmoothCircular,
      // which throws.
      if (profile.values().empty()) continue;
      profile.SmoothCircular(3);
      found |= profile.HasContrast(options_.threshold);
    }
    return found;
  }

  bool HasDecimalPoint(const DigitBox& box) const {
    const WidePoint corner = box.c;
    const bool clockwise = WholeDistance(box.b, corner) > WholeDistance(box.d, corner);
    const int64_t width = std::abs(corner.x - (clockwise ? box.d : box.b).x);
    const int64_t height = std::abs(corner.y - (clockwise ? box.b : box.d).y);
    // Runs a quarter of the height upwards. For a box from (36, 11) to (64, 59) these are columns
    // 66 to 71, rows 59 to 47.
    return HasMark(corner.y, corner.y - height / 4,
                   [&](int k) { return corner.x + 2 + width * k / 20; });
  }

  const GRImage_struct* image_;
  LCDOptions options_;
  LCDReading reading_;
  bool negative_ = false, afterPoint_ = false;
  int decimals_ = 0;
};

}  // namespace

LCDReading ReadLCDImpl(const GRImage_struct* image, const ROI_struct* roi,
                       const LCDOptions& options) {
  DisplayReader reader(image, options);
  const DigitBox first = BoxOf(GetROIContour(roi, 0));
  if (options.signOption) reader.AddSign(first);
  for (const ROIContour_struct& contour : ContoursOf(roi)) reader.AddDigit(BoxOf(&contour));
  return std::move(reader).Finish();
}

LCDReading ReadSingleDigitImpl(const GRImage_struct* image, const ROI_struct* roi,
                               const LCDOptions& options) {
  DisplayReader reader(image, options);
  reader.AddDigit(BoxOf(GetROIContour(roi, 0)));
  return std::move(reader).Finish();
}
