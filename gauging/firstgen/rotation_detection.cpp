/*
 * Finds the turn between two images by reading a ring of pixels around each centre and sliding one
 * ring past the other until they agree best. The arguments are checked first, then two profiles of
 * equal length are taken and correlated at every shift. The shift with the largest sum becomes the
 * angle.
 */
#include "gauging/firstgen/rotation_detection.h"

#include "geometry/sampling/point_interpolation.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"

namespace {

// A NaN centre fails the comparisons, and a negative radius counts by its size.
bool HoldsCircle(const ImageInfo* image, PointFloat centre, int32_t radius) {
  const float reach = std::abs(float(radius));
  return centre.x - reach >= 0 && centre.x + reach < float(image->width) && centre.y - reach >= 0 &&
         centre.y + reach < float(image->height);
}

// Clockwise on the screen, as heights above the darkest sample.
std::vector<float> CircularProfile(const GRImage_struct* image, PointFloat centre, PointFloat shift,
                                   int32_t radius, int count) {
  std::vector<Point_struct> circle(count);
  for (int j = 0; j < count; ++j) {
    const double angle = j * (kTwoPi / count);
    circle[j] = {IndexAt(float(std::cos(angle) * radius + centre.x) + shift.x, image->width - 1),
                 IndexAt(float(std::sin(angle) * radius + centre.y) + shift.y, image->height - 1)};
  }
  std::vector<float> profile = PixelsAt(image, circle);
  const float darkest = std::ranges::min(profile);
  for (float& value : profile) value -= darkest;
  return profile;
}

// sums[k] takes a[j + k] * b[j] in the order of the index into `a`. `twice` is b, backwards, twice.
KERNEL void CircularCrossCorrelation(const float* a, const float* twice, int count, double* sums) {
  for (int i = 0; i < count; ++i) {
    // b[k] is sample i - k of the second ring, wrapped by the doubled copy: with count 4 and i =
    // 1, b starts at twice[2], so k = 0 gives sample 1 and k = 2 gives sample 3.
    const float* b = twice + count - 1 - i;
    for (int k = 0; k < count; ++k) sums[k] += a[i] * b[k];
  }
}

}  // namespace

DetectedRotation RotationDetectImpl(const GRImage_struct* first, const GRImage_struct* second,
                                    PointFloat firstCentre, PointFloat secondCentre, int32_t radius,
                                    int32_t precision) {
  ThrowUnless(IsGrey(first->type) && IsGrey(second->type), kTypeNotSupported);
  ThrowUnless(HoldsCircle(first, firstCentre, radius) && HoldsCircle(second, secondCentre, radius),
              kNoPixels);
  ThrowUnless(precision >= 1, kBadCirclePrecision);

  // The extra sample makes the step a little finer than asked for: precision 7 gives 51 + 1 = 52
  // samples, 6.92 degrees apart.
  const int count = 360 / precision + 1;
  const PointFloat shift{secondCentre.x - firstCentre.x, secondCentre.y - firstCentre.y};
  const std::vector<float> a = CircularProfile(first, firstCentre, {0, 0}, radius, count);
  const std::vector<float> b = CircularProfile(second, firstCentre, shift, radius, count);
  std::vector<float> twice(b.rbegin(), b.rend());
  twice.insert(twice.end(), b.rbegin(), b.rend());
  std::vector<double> sums(count);
  CircularCrossCorrelation(a.data(), twice.data(), count, sums.data());
  // Equal sums give the smallest turn, so flat rings give 0.
  const auto best = double(std::ranges::max_element(sums) - sums.begin());
  return {best * 360 / count, best * kTwoPi / count};
}
