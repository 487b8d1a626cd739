// Learning and finding patterns through the C functions, and a part to find.
#pragma once

#include <cmath>
#include <random>

#include "ovra.h"
#include "platform/services/regions/angles.h"
#include "testing/images.h"

// For both the grey-value and the gradient matcher. A failure is thrown.
inline void LearnPattern(GRImage_struct* pattern, RotationAngleRange angles,
                         const GRImage_struct* mask = nullptr,
                         const std::vector<AdvancedSetupDataOption_struct>& options = {}) {
  for (const uint32_t mode : {OVRA_LEARN_GREY_VALUES, OVRA_LEARN_GRADIENTS}) {
    LearnPattern4Results results;
    if (!ovraLearnPattern6(pattern, nullptr, mask, mode, &angles, options.data(),
                           int32_t(options.size()), &results))
      throw Status(ovraGetLastError());
  }
}

struct PatternQuery {
  uint32_t algorithm = 2;  // by grey values
  int32_t count = 1;
  float minimumScore = 800;
  std::vector<RotationAngleRange> ranges = {};
  const ROI_struct* roi = nullptr;
  std::vector<AdvancedSetupDataOption_struct> options = {{103, 1}};  // refines to parts of a pixel
};

// A failure is thrown.
inline std::vector<PatternMatchRecord4> FindPattern(const GRImage_struct* image,
                                                    const GRImage_struct* pattern,
                                                    const PatternQuery& query) {
  const RotationAngleRange none{};
  int32_t count = -1;
  PatternMatchRecord4* found = ovraMatchPattern4(
      image, pattern, query.algorithm, query.count, query.minimumScore,
      query.ranges.empty() ? &none : query.ranges.data(), int32_t(query.ranges.size()), query.roi,
      query.options.data(), int32_t(query.options.size()), &count);
  if (!found) throw Status(ovraGetLastError());
  std::vector<PatternMatchRecord4> matches(found, found + count);
  ovraDispose(found);
  return matches;
}

struct PartPose {
  double x, y, degrees;
  bool mirrored = false;
};

// From 0 to 1: an F with a hole, within 24 pixels of its centre along either axis.
inline double PartCoverage(double u, double v) {
  const auto bar = [&](double x, double y, double halfWidth, double halfHeight) {
    return std::max(std::abs(u - x) - halfWidth, std::abs(v - y) - halfHeight);
  };
  const double body = std::min({bar(-11, 0, 8, 22), bar(1, -17, 19, 5), bar(-2, 2, 12, 4)});
  const double distance = std::max(body, 3.5 - std::hypot(u + 11, v - 13));
  return 0.5 - 0.5 * std::tanh(distance / 0.8);
}

// Bright parts on a dark ground; `noise` is in grey levels of 8 bits. 16-bit types use all bits.
inline TestImage TrayOfParts(int width, int height, const std::vector<PartPose>& parts,
                             double noise = 0, uint32_t type = OVRA_IMAGE_U8) {
  std::mt19937 random(5);
  std::normal_distribution<double> normal;
  const auto greyAt = [&](int x, int y) {
    double grey = 50 + noise * normal(random);
    for (const PartPose& part : parts) {
      const double dx = x - part.x, dy = y - part.y, radians = ToRadians(part.degrees);
      if (dx * dx + dy * dy > 36 * 36) continue;
      const double u = dx * std::cos(radians) - dy * std::sin(radians);
      grey += 150 *
              PartCoverage(part.mirrored ? -u : u, dx * std::sin(radians) + dy * std::cos(radians));
    }
    return grey;
  };
  TestImage tray;
  ForIntegerType(type, [&]<class P>(P) {
    using T = ValueOf<P>;
    tray = GeneratedImage<P>(width, height, [&](int x, int y) {
      return Saturate<T>(std::round(greyAt(x, y) * (sizeof(T) == 1 ? 1 : 256) + kLowest<T>));
    });
  });
  return WithBorder(std::move(tray), 3);
}

inline TestImage PartTemplate(int width, int height, uint32_t type = OVRA_IMAGE_U8) {
  return TrayOfParts(width, height, {{(width - 1) / 2.0, (height - 1) / 2.0, 0}}, 0, type);
}
