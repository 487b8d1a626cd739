/*
 * Supplies convolution kernels from three sources: a catalogue computed at compile time, a table
 * of floats, and text. The catalogue grows from a few base kernels by quarter turns and by
 * variants with a heavier centre, and a lookup finds an entry by its rank among those of the same
 * family and size. The order in which the constructor adds kernels is therefore part of the
 * interface. Text is cut into lines, then values, and short rows are padded with zeros.
 */
#include "filters/window/convolution_kernel.h"

#include <locale.h>

#include <cstdlib>
#include <numeric>
#include <string>

#include "filters/cells.h"
#include "platform/services/runtime/status.h"

namespace {

using Weights = std::array<float, 49>;

// clang-format off
constexpr Weights kPrewittEast = {-1, 0, 1,  -1, 0, 1,  -1, 0, 1};
// Each gradient base yields eight entries, four turns with two centres each, so a change here
// alters all eight.
constexpr Weights kPrewittNorthEast = {0, 1, 1,  -1, 0, 1,  -1, -1, 0};
constexpr Weights kSobelEast = {-1, 0, 1,  -2, 0, 2,  -1, 0, 1};
constexpr Weights kSobelNorthEast = {0, 1, 2,  -1, 0, 1,  -2, -1, 0};
constexpr Weights kEast5 = { 0, -1,  0,  1,  0,
                            -1, -2,  0,  2,  1,
                            -1, -2,  0,  2,  1,
                            -1, -2,  0,  2,  1,
                             0, -1,  0,  1,  0};
constexpr Weights kNorthEast5 = { 0,  0,  1,  1,  1,
                                  0,  0,  2,  2,  1,
                                 -1, -2,  0,  2,  1,
                                 -1, -2, -2,  0,  0,
                                 -1, -1, -1,  0,  0};
constexpr Weights kEast7 = { 0, -1, -1,  0,  1,  1,  0,
                            -1, -2, -2,  0,  2,  2,  1,
                            -1, -2, -3,  0,  3,  2,  1,
                            -1, -2, -3,  0,  3,  2,  1,
                            -1, -2, -3,  0,  3,  2,  1,
                            -1, -2, -2,  0,  2,  2,  1,
                             0, -1, -1,  0,  1,  1,  0};
constexpr Weights kGaussian5 = {1, 2,  4, 2, 1,
                                2, 4,  8, 4, 2,
                                4, 8, 16, 8, 4,
                                2, 4,  8, 4, 2,
                                1, 2,  4, 2, 1};
constexpr Weights kGaussian7 = {1, 1, 2,  2, 2, 1, 1,
                                1, 2, 2,  4, 2, 2, 1,
                                2, 2, 4,  8, 4, 2, 2,
                                2, 4, 8, 16, 8, 4, 2,
                                2, 2, 4,  8, 4, 2, 2,
                                1, 2, 2,  4, 2, 2, 1,
                                1, 1, 2,  2, 2, 1, 1};

// The 3 x 3 kernels that look the same from all sides.
struct Round { float corner, side, centre; };
// The sums are 0, 1 or 2, so the divisor Add stores is 1 or 2.
constexpr Round kLaplacians[] = {{0, -1, 4}, {0, -1, 5}, {0, -1, 6}, {-1, -1, 8}, {-1, -1, 9},
                                 {-1, -1, 10}, {-1, -2, 12}, {-1, -2, 13}};
constexpr Round kSmoothers[] = {{0, 1, 0}, {0, 1, 1}, {0, 2, 1}, {0, 4, 1}, {1, 1, 0}, {1, 1, 1},
                                {2, 2, 1}, {4, 4, 1}};
constexpr Round kGaussians[] = {{0, 1, 2}, {0, 1, 4}, {1, 1, 2}, {1, 1, 4}, {1, 2, 4}, {1, 4, 16}};
// clang-format on

// Counter-clockwise.
constexpr Weights QuarterTurned(const Weights& weights, int size) {
  // The cell at column x, row y comes from column size - 1 - y, row x. The right column, read
  // downwards, thus becomes the top row: {-1, 0, 1} in three rows turns into 1 1 1, 0 0 0, -1 -1
  // -1.
  Weights turned{};
  for (int i = 0; i < size * size; ++i) turned[i] = weights[i % size * size + size - 1 - i / size];
  return turned;
}

struct Catalogue {
  constexpr Catalogue() {
    AddGradients(3, {kPrewittEast, kPrewittNorthEast});
    AddGradients(3, {kSobelEast, kSobelNorthEast});
    AddGradients(5, {kEast5, kNorthEast5});
    AddGradients(7, {kEast7});
    AddRound(kLaplacianKernels, kLaplacians);
    AddRound(kSmoothingKernels, kSmoothers);
    AddRound(kGaussianKernels, kGaussians);
    // Each size gives -1 around 24 or 48, which sums to 0, and 1 around an empty centre; AddPair
    // then adds the variants that sum to 1 and to 25 or 49.
    for (int size : {5, 7}) {
      AddFlat(kLaplacianKernels, size, -1, float(size * size - 1));
      AddFlat(kSmoothingKernels, size, 1, 0);
    }
    Add(kGaussianKernels, 5, kGaussian5);
    Add(kGaussianKernels, 7, kGaussian7);
  }

  // Summing all 49 cells is right for smaller kernels too, since the unused tail is 0. The weights
  // are small whole numbers, so the sum is exact and the comparison with 0 reliable.
  constexpr void Add(KernelFamily family, int size, const Weights& weights) {
    const float sum = std::accumulate(weights.begin(), weights.end(), 0.f);
    entries[count++] = {family, {size, sum == 0 ? 1 : sum, weights}};
  }
  // As it is, and with 1 more in the centre.
  constexpr void AddPair(KernelFamily family, int size, Weights weights) {
    Add(family, size, weights);
    weights[size * size / 2] += 1;
    Add(family, size, weights);
  }
  // Turns are the outer loop, so numbers run by direction: for the first 3 x 3 bases, 0 and 1 are
  // the first base, 2 and 3 the second, 4 and 5 the first after one turn.
  constexpr void AddGradients(int size, std::initializer_list<Weights> bases) {
    for (int turns = 0; turns < 4; ++turns) {
      for (Weights weights : bases) {
        for (int i = 0; i < turns; ++i) weights = QuarterTurned(weights, size);
        AddPair(kGradientKernels, size, weights);
      }
    }
  }
  constexpr void AddRound(KernelFamily family, std::span<const Round> kernels) {
    for (const auto [corner, side, centre] : kernels)
      Add(family, 3, {corner, side, corner, side, centre, side, corner, side, corner});
  }
  constexpr void AddFlat(KernelFamily family, int size, float weight, float centre) {
    Weights weights{};
    std::fill_n(weights.begin(), size * size, weight);
    weights[size * size / 2] = centre;
    AddPair(family, size, weights);
  }

  struct Entry {
    int family;
    PredefinedKernel kernel;
  };
  // Exactly as many as the constructor adds: 56 gradients, 22 round kernels, 8 flat ones and 2
  // large Gaussians. One more would index past the end and fail to compile.
  std::array<Entry, 88> entries{};
  int count = 0;
};
constexpr Catalogue kCatalogue;

float ValueOfWord(std::string_view word) {
  // The process may run in a locale with a decimal comma; this one is made once and kept.
  static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr);
  // The copy supplies the terminating zero that strtod_l needs. It reads the longest numeric
  // prefix, so "abc" gives 0.
  return float(strtod_l(std::string(word).c_str(), nullptr, neutral));
}

// Takes the text before the next separator, and that separator, off the front of `text`.
std::string_view TakeUntil(std::string_view& text, std::string_view separators) {
  const std::string_view taken = text.substr(0, text.find_first_of(separators));
  // Without a separator the whole text is taken, and the minimum keeps the removal from going past
  // its end.
  text.remove_prefix(std::min(taken.size() + 1, text.size()));
  return taken;
}

std::vector<float> ValuesOfLine(std::string_view line) {
  std::vector<float> values;
  // Only leading blanks and tabs are skipped, so a separator met first ends an empty word, which
  // reads as 0: "1 , 2" gives 1, 0, 2. Trailing blanks add nothing.
  for (size_t start; (start = line.find_first_not_of(" \t")) != line.npos;) {
    line.remove_prefix(start);
    values.push_back(ValueOfWord(TakeUntil(line, "\t,; \r")));
  }
  return values;
}

}  // namespace

ConvolutionKernel ConvolutionKernel::OfTable(Plane<const float> table) {
  const auto block = OddBlockOf(table);
  return {block.width, block.height, CellsOf(block)};
}

const PredefinedKernel& LookupPredefinedKernel(int family, int size, int number) {
  int passed = 0;
  for (const auto& entry : kCatalogue.entries) {
    // The rank advances only on entries that match family and size. A negative or too large number
    // never equals it, and the lookup throws.
    if (entry.family == family && entry.kernel.size == size && passed++ == number)
      return entry.kernel;
  }
  throw kUnknownKernel;
}

ConvolutionKernel ParseKernelText(std::string_view text) {
  // Bounds the counts of rows and columns, so that they fit int32_t.
  ThrowUnless(text.size() <= INT32_MAX, kCountTooLarge);
  std::vector<std::vector<float>> lines;
  while (!text.empty()) lines.push_back(ValuesOfLine(TakeUntil(text, "\n")));
  // A final newline opens no line of its own; this drops one last line that is empty or blank.
  // Empty lines further up stay, as rows of zeros.
  if (!lines.empty() && lines.back().empty()) lines.pop_back();

  ConvolutionKernel kernel{0, int32_t(lines.size()), {}};
  for (const auto& line : lines) kernel.columns = std::max(kernel.columns, int32_t(line.size()));
  // The new cells are 0, which pads the rows that the copy below leaves short.
  kernel.weights.resize(lines.size() * kernel.columns);
  for (size_t y = 0; y < lines.size(); ++y)
    std::ranges::copy(lines[y], kernel.weights.begin() + y * kernel.columns);
  return kernel;
}
