// Print under known light, and plain rules, for the tests and comparisons of thresholds.
#pragma once

#include <cmath>
#include <random>

#include "testing/images.h"

// Lines of letters with strokes 3 pixels wide, on a sixth of the page and clear of its edges.
inline bool IsPrint(int x, int y, int width, int height) {
  if (x < 6 || y < 6 || x >= width - 6 || y >= height - 6) return false;
  const int column = x % 16, row = y % 24, letter = x / 16 * 7 + y / 24 * 3;
  if (row < 6 || row >= 21 || column < 6) return false;
  return column < 9 || (row - 6) / 3 == letter % 5;
}

inline TestImage PrintTruth(int width, int height) {
  return GeneratedImage<PixelU8>(width, height,
                                 [=](int x, int y) { return IsPrint(x, y, width, height); });
}

// level(x, y) plus Gaussian noise, rounded and limited to the type.
template <class P, class Level>
TestImage NoisyImage(int width, int height, double noise, Level level, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  return GeneratedImage<P>(width, height, [&](int x, int y) {
    return Saturate<ValueOf<P>>(std::round(level(x, y) + noise * normal(random)));
  });
}

// A level of 8 bits, spread over the range of the type.
template <class P>
double OverWholeRange(double level) {
  return sizeof(ValueOf<P>) == 1 ? level : level * 257 + kLowest<ValueOf<P>>;
}

template <class P>
TestImage EvenlyLitPrint(int width, int height, bool dark, double noise) {
  return NoisyImage<P>(width, height, noise * (sizeof(ValueOf<P>) == 1 ? 1 : 257),
                       [=](int x, int y) {
                         return OverWholeRange<P>(IsPrint(x, y, width, height) == dark ? 70 : 180);
                       });
}

// The paper runs from 50 to 240. The ink is 40 levels darker or, if it `fades` with the light,
// returns 40 % of it.
inline TestImage UnevenlyLitPrint(int width, int height, bool fades = false) {
  return NoisyImage<PixelU8>(width, height, 2, [=](int x, int y) {
    const double paper = 50 + 190.0 * x / (width - 1);
    return !IsPrint(x, y, width, height) ? paper : fades ? 0.4 * paper : paper - 40;
  });
}

// From 60 to 200 at the most, with all terms of the order, which is 2 or more.
inline double PolynomialLight(double x, double y, int width, int height, int order) {
  const double u = 2 * x / (width - 1) - 1, v = 2 * y / (height - 1) - 1;
  return 130 + 50 * std::cos(order * std::acos(0.6 * u + 0.35 * v)) + 20 * u * v;
}

struct PrintScore {
  double wrongPercent, fScore;  // both in percent
};

// Pixels other than 0 are taken for print.
template <class P>
PrintScore ScorePrint(const GRImage_struct* found) {
  double hits = 0, wrong = 0;
  for (int y = 0; y < found->height; ++y) {
    for (int x = 0; x < found->width; ++x) {
      const bool truth = IsPrint(x, y, found->width, found->height);
      const bool marked = PixelsOf<P>(found)(x, y) != 0;
      hits += truth && marked;
      wrong += truth != marked;
    }
  }
  return {100 * wrong / found->width / found->height, 200 * hits / (2 * hits + wrong)};
}

struct PlainLocalRule {
  int width, height, method;
  double factor, range;
  bool dark;
};

// Local methods 0, 2 and 3 by their formulas, with objects of 1.
template <class P>
TestImage PlainLocalThreshold(const GRImage_struct* source, const PlainLocalRule& rule) {
  const auto in = PixelsOf<P>(source);
  const int hw = (rule.width + 1) / 2, hh = (rule.height + 1) / 2;
  const long double area = rule.width * rule.height, k = rule.dark ? -rule.factor : rule.factor;
  TestImage result(P::kType, in.width, in.height);
  const auto out = WritablePixelsOf<P>(result);
  for (int y = 0; y < in.height; ++y) {
    for (int x = 0; x < in.width; ++x) {
      const int left = 2 * hw < in.width ? std::clamp(x, hw, in.width - hw - 1) - hw : 0;
      const int top = 2 * hh < in.height ? std::clamp(y, hh - 1, in.height - hh - 1) - hh + 1 : 0;
      int64_t sum = 0, squares = 0;
      for (int row = top; row < top + rule.height; ++row) {
        for (const int64_t p : in.line(row).subspan(left, rule.width)) sum += p, squares += p * p;
      }
      const long double p = in(x, y), m = sum / area, s = std::sqrt(squares / area - m * m);
      const long double threshold = k == 0             ? m
                                    : rule.method == 0 ? m + k * s
                                    : rule.method == 2 ? m * (1 + k * (1 - s / rule.range))
                                                       : m * (1 + k * (1 - (p - m) / rule.range));
      const bool flat = k != 0 && (s == 0 || (rule.method != 0 && m == 0));
      out(x, y) = !flat ? (p >= threshold) != rule.dark : y > 0 && out(x, y - 1);
    }
  }
  return result;
}
