/*
 * Grades the print of a decoded label by taking ten scans across its upright view, grading each
 * profile by itself and averaging the grades. A profile is scaled until its brightest sample is
 * 100, then cut halfway between its extremes into light and dark elements, which yield the edge
 * contrast and the defects. Decodability comes from the decoded widths and is the same for all
 * scans. The quiet zones are judged once, at the end, and have no part in the overall grade.
 */
#include "codes/linear/grading/grading.h"

#include "codes/linear/scan/profiles.h"
#include "gauging/profiles/extremes.h"
#include "platform/kernels/numbers.h"

namespace barcode {
namespace {

constexpr int kScans = 10;

// From where on a value earns D, C, B and A: ISO/IEC 15416 has these, but not for decodability.
using Limits = std::array<double, 4>;
constexpr Limits kContrastLimits{20, 40, 55, 70}, kRatioLimits{0.4, 0.5, 0.6, 0.7};
constexpr Limits kNegatedDefectLimits{-0.3, -0.25, -0.2, -0.15};

// The grade is the number of limits reached, from 0 for F to 4 for A. A contrast of 60 reaches 20,
// 40 and 55, so 3. NaN reaches none and gets an F.
int GradeOf(double value, const Limits& limits) {
  return int(std::ranges::count_if(limits, [=](double limit) { return value >= limit; }));
}
int PassOrFail(bool passes) { return passes ? kGradeA : kGradeF; }

using Element = std::span<const double>;

// Light, dark, light, ...; the first is empty if the profile begins dark. The last is left out.
std::vector<Element> ClosedElements(std::span<const double> profile, double threshold) {
  std::vector<Element> elements;
  for (size_t i = 0, start = 0; i < profile.size(); ++i) {
    // An odd number of closed elements means that a dark one is open. The sample joins it while it
    // is of the same kind; otherwise it closes that element and begins the next.
    if ((profile[i] <= threshold) == (elements.size() % 2 == 1)) continue;
    elements.push_back(profile.subspan(start, i - start));
    start = i;
  }
  return elements;
}

double LeastEdgeContrast(std::span<const Element> elements) {
  // An empty first element has no maximum to take, so a profile that begins dark gets no edge
  // contrast.
  if (elements.size() < 2 || elements[0].empty()) return 0;
  double least = kTop<double>;
  for (size_t i = 1; i < elements.size(); ++i) {
    // Light elements have even indices and dark ones odd. For i = 3 these are 2 and 3, for i = 4
    // they are 4 and 3.
    const Element light = elements[i - i % 2], dark = elements[i - 1 + i % 2];
    least = std::min(least, std::ranges::max(light) - std::ranges::min(dark));
  }
  return least;
}

// From the highest peak to the deepest valley within one element.
double LargestNonUniformity(std::span<const Element> elements) {
  TypedArray1D<ExtremeReport> peaks, valleys;
  double largest = 0;
  for (size_t i = 0; i < elements.size(); ++i) {
    // Every element but the first begins with the sample that crossed the threshold. It belongs to
    // the edge and is left out.
    const Element inner = elements[i].subspan(i > 0);
    if (inner.size() < 3) continue;
    ThrowIfError(DetectExtremesImpl(inner, 0, /*width=*/3, /*valleys=*/false, peaks));
    ThrowIfError(DetectExtremesImpl(inner, INT32_MAX, /*width=*/3, /*valleys=*/true, valleys));
    if (peaks.empty() || valleys.empty()) continue;
    largest =
        std::max(largest, std::ranges::max(peaks, {}, &ExtremeReport::amplitude).amplitude -
                              std::ranges::min(valleys, {}, &ExtremeReport::amplitude).amplitude);
  }
  return largest;
}

// All but the quiet zone. `profile` becomes reflectances.
BarcodeGrades GradeScan(std::span<double> profile, int leastEdges, int decodability) {
  BarcodeGrades grades{};
  grades[OVRA_BARCODE_GRADE_DECODE] = kGradeA;
  grades[OVRA_BARCODE_GRADE_DECODABILITY] = decodability;
  const double brightest = std::ranges::max(profile);
  // Nothing can be scaled by a maximum of 0. Such a scan keeps its two grades for decoding, and F
  // for the rest, overall included.
  if (!(brightest > 0)) return grades;
  for (double& level : profile) level = level * 100 / brightest;

  const auto [darkest, lightest] = std::ranges::minmax(profile);
  const std::vector<Element> elements = ClosedElements(profile, (darkest + lightest) / 2);
  const double contrast = lightest - darkest, edgeContrast = LeastEdgeContrast(elements);
  const auto ofContrast = [&](double value) { return contrast > 0 ? value / contrast : 0; };
  grades[OVRA_BARCODE_GRADE_EDGE_COUNT] = PassOrFail(std::ssize(elements) >= leastEdges);
  grades[OVRA_BARCODE_GRADE_MIN_REFLECTANCE] = PassOrFail(darkest <= lightest / 2);
  grades[OVRA_BARCODE_GRADE_EDGE_CONTRAST] = PassOrFail(edgeContrast >= 15);
  grades[OVRA_BARCODE_GRADE_SYMBOL_CONTRAST] = GradeOf(contrast, kContrastLimits);
  grades[OVRA_BARCODE_GRADE_MODULATION] = GradeOf(ofContrast(edgeContrast), kRatioLimits);
  grades[OVRA_BARCODE_GRADE_DEFECTS] =
      GradeOf(-ofContrast(LargestNonUniformity(elements)), kNegatedDefectLimits);
  // The lowest grade from the edge count up to, but without, the quiet zone. This depends on the
  // order of the enumerators.
  grades[OVRA_BARCODE_GRADE_OVERALL] = *std::min_element(&grades[OVRA_BARCODE_GRADE_EDGE_COUNT],
                                                         &grades[OVRA_BARCODE_GRADE_QUIET_ZONE]);
  return grades;
}

}  // namespace

BarcodeGrades GradeBarcode(const GRImage_struct* image, const DecodedBarcode& barcode,
                           const BarcodeReadOptions& options, int lineCount) {
  UprightView view(image, WhiteLevel(image));
  view.Aim(barcode.box);
  BarcodeGrades grades{};
  if (view.width() == 0 || view.height() == 0) return grades;

  // With a height of 101 the scans start at rows 10, 20, up to 100. Below 11 rows the spacing is 0
  // and all scans read row 0.
  const int spacing = (view.height() - 1) / kScans;
  const int decodability = GradeOf(ComputeDecodability(barcode), kRatioLimits);
  std::vector<double> profile;
  for (int scan = 1; scan <= kScans; ++scan) {
    const int row = scan * spacing;
    // The averaged rows neither run into the next scan nor past the bottom, but there is at least
    // one.
    view.Average({row, 1, std::max(1, std::min({lineCount, spacing, view.height() - row}))},
                 profile);
    std::ranges::transform(grades, GradeScan(profile, options.minimumBarCount, decodability),
                           grades.begin(), std::plus{});
  }
  // The sums become means, rounded up: 31 gives 4, 30 gives 3. The overall grade is thus a mean of
  // each scan's lowest.
  for (int& grade : grades) grade = DivideRoundingUp(grade, kScans);
  // Each scan gave 4 or 0 here, so three passes of ten suffice: 12 rounds up to 2, while two
  // passes make 8, which gives 1 and fails.
  for (const int which : {OVRA_BARCODE_GRADE_MIN_REFLECTANCE, OVRA_BARCODE_GRADE_EDGE_CONTRAST})
    grades[which] = PassOrFail(grades[which] >= 2);
  grades[OVRA_BARCODE_GRADE_QUIET_ZONE] =
      PassOrFail(CheckQuietZones(image, barcode, options.edgeThreshold));
  return grades;
}

}  // namespace barcode
