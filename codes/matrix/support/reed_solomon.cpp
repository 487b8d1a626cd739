#include "codes/matrix/support/reed_solomon.h"

#include <algorithm>
#include <bit>

namespace {

using Field = bcrCGaloisField;

// Element i is the coefficient of x^i. Only those in use are ever touched.
using Polynomial = std::array<uint16_t, Field::kLargestSize + 1>;

int Evaluate(const Field& field, const Polynomial& polynomial, int terms, int x) {
  int sum = 0;
  while (terms-- > 0) sum = field.Add(field.Multiply(sum, x), polynomial[terms]);
  return sum;
}

// Coefficient `k` of the product of `a`, of `degree`, and `b`.
int ProductTerm(const Field& field, const Polynomial& a, int degree, const Polynomial& b, int k) {
  int sum = 0;
  for (int i = 0; i <= std::min(degree, k); ++i) {
    sum = field.Add(sum, field.Multiply(a[i], b[k - i]));
  }
  return sum;
}

// All syndromes advance together, so that no look-up waits for the one before it.
void FindSyndromes(const Field& field, std::span<const uint16_t> word, int firstRoot, int count,
                   Polynomial& syndromes) {
  std::fill_n(syndromes.begin(), count, 0);
  for (const int symbol : word) {
    for (int k = 0; k < count; ++k) {
      const int shifted = field.Multiply(syndromes[k], field.Power(firstRoot + k));
      syndromes[k] = uint16_t(field.Add(shifted, symbol));
    }
  }
}

// Multiplies `locator`, which is 1, by a factor for each erasure. Returns its degree.
int LocateErasures(const Field& field, std::span<const uint8_t> erased, Polynomial& locator) {
  int degree = 0;
  for (size_t at = 0; at < erased.size(); ++at) {
    if (!erased[at]) continue;
    const int place = field.Power(int(erased.size() - 1 - at));
    for (int i = ++degree; i > 0; --i) {
      locator[i] = uint16_t(field.Subtract(locator[i], field.Multiply(place, locator[i - 1])));
    }
  }
  return degree;
}

// Berlekamp and Massey: extends the locator of the erasures to the errors. Returns its degree.
int LocateErrors(const Field& field, const Polynomial& syndromes, int count, int erasures,
                 Polynomial& locator) {
  Polynomial earlier, saved;  // the locator before it last grew
  std::copy_n(locator.begin(), erasures + 1, earlier.begin());
  int degree = erasures, earlierDegree = erasures, earlierMiss = 1;
  for (int k = erasures, shift = 1; k < count; ++k, ++shift) {
    const int miss = ProductTerm(field, locator, degree, syndromes, k);
    if (miss == 0) continue;
    const bool grows = earlierDegree + shift > degree;
    if (grows) std::copy_n(locator.begin(), degree + 1, saved.begin());
    const int factor = field.Divide(miss, earlierMiss);
    for (int i = 0; i <= earlierDegree; ++i) {
      uint16_t& term = locator[i + shift];
      term = uint16_t(field.Subtract(term, field.Multiply(factor, earlier[i])));
    }
    if (!grows) continue;
    std::copy_n(saved.begin(), degree + 1, earlier.begin());
    const int grownDegree = earlierDegree + shift;
    earlierDegree = degree;
    degree = grownDegree;
    earlierMiss = miss;
    shift = 0;
  }
  return degree;
}

}  // namespace

std::optional<CodewordCorrections> bcrCReedSolomon::Decode(std::span<uint16_t> word,
                                                           std::span<const uint8_t> erased) const {
  const int length = int(word.size()), order = field_.size() - 1;
  if (checkCount_ < 0 || length <= checkCount_ || length > order) return std::nullopt;
  if (std::ranges::max(word) > order) return std::nullopt;

  Polynomial syndromes, locator;
  FindSyndromes(field_, word, firstRoot_, checkCount_, syndromes);
  std::fill_n(locator.begin(), length + 1, 0);
  locator[0] = 1;
  const int erasures = LocateErasures(field_, erased, locator);
  if (erasures > checkCount_) return std::nullopt;
  const int degree = LocateErrors(field_, syndromes, checkCount_, erasures, locator);
  if (2 * degree - erasures > checkCount_) return std::nullopt;

  // The result is a codeword exactly if all roots of the locator are places of the word.
  Polynomial places;
  int found = 0;
  for (int place = 0; place < length && found < degree; ++place) {
    if (Evaluate(field_, locator, degree + 1, field_.Power(order - place)) == 0) {
      places[found++] = uint16_t(place);
    }
  }
  if (found < degree) return std::nullopt;

  // Forney's formula.
  Polynomial evaluator, derivative;
  for (int i = 0; i < degree; ++i) {
    evaluator[i] = uint16_t(ProductTerm(field_, locator, degree, syndromes, i));
    derivative[i] = uint16_t(field_.Times(i + 1, locator[i + 1]));
  }
  CodewordCorrections corrections;
  for (const int place : std::span(places).first(found)) {
    const int root = field_.Power(order - place), at = length - 1 - place;
    int amendment = field_.Divide(Evaluate(field_, evaluator, degree, root),
                                  Evaluate(field_, derivative, degree, root));
    if (firstRoot_ == 0) amendment = field_.Divide(amendment, root);
    if (amendment == 0) continue;
    word[at] = uint16_t(field_.Add(word[at], amendment));
    if (!erased.empty() && erased[at]) {
      ++corrections.erasures;
    } else {
      ++corrections.errors;
      corrections.errorBits += std::popcount(unsigned(field_.Subtract(0, amendment)));
    }
  }
  return corrections;
}
