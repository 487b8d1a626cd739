/*
 * Convolves planes in whichever way suits the kernel, divisor and pixel type: in integers, with
 * sums in single or double precision divided at the end, or with sliding box sums for large flat
 * kernels. ConvolveImpl checks the rounding mode and prepares the border, then builds a
 * Convolution for each record and runs it over the bands. The constructor classifies the kernel
 * once, and the call operators choose their path from what it stored.
 */
#include "filters/window/convolution.h"

#include <cmath>
#include <numeric>

#include "filters/cells.h"
#include "filters/window/box_sums.h"
#include "platform/kernels/convolve.h"
#include "platform/kernels/window.h"

namespace {

constexpr size_t kFewestWeights = 3;
constexpr size_t kFewestFlatWeights = 40;  // from here on a flat kernel always truncates
constexpr size_t kFewestWeightsForBoxSums = 100;

// NaN fails the first comparison and infinity the range. 2^31 itself is excluded because int32_t
// cannot hold it.
bool IsWhole(float value) {
  return value == std::trunc(value) && value >= -0x1p31f && value < 0x1p31f;
}

// The test is on the divisor per weight: 1e-9 over five weights counts as 0 and gives 1, as does a
// gradient whose weights cancel out.
float EffectiveDivisor(std::span<const float> weights, float given) {
  const float divisor = given != 0 ? given : std::accumulate(weights.begin(), weights.end(), 0.f);
  const bool vanishes =
      std::abs(divisor / float(weights.size())) <= std::numeric_limits<float>::epsilon();
  return vanishes ? 1 : divisor;
}

// The sum is formed in Sum, the quotient in single precision.
template <class Sum, class T>
void SumThenDivide(Plane<const T> in, Plane<T> out, Plane<const float> weights, float divisor) {
  FoldWindows(
      in, out, TapsOf<Sum>(weights, in.step, ZeroWeights::kKeep), Sum{0},
      [](Sum sum, T pixel, Sum weight) { return sum + Sum(pixel) * weight; },
      [=](Sum sum) { return Saturate<T>(float(sum) / divisor); });
}

class Convolution {
 public:
  Convolution(const ConvolutionKernel& kernel, float divisor, bool masked, bool truncates)
      : table_(TableOf(kernel.weights.data(), kernel.columns, kernel.rows)),
        weights_(table_.first, size_t(table_.width) * table_.height),
        divisor_(EffectiveDivisor(weights_, divisor)),
        masked_(masked),
        flat_(IsFlatButForCentre()),
        truncates_(truncates || masked || flat_) {
    if (std::ranges::all_of(weights_, IsWhole)) whole_.assign(weights_.begin(), weights_.end());
  }

  void operator()(Plane<const float> in, Plane<float> out) const {
    if (masked_) return SumThenDivide<float>(in, out, table_, divisor_);
    Convolve(in, out, table_, divisor_);
  }

  template <class T>
  void operator()(Plane<const T> in, Plane<T> out) const {
    // The order matters: box sums cope with a fractional divisor themselves, so they are tried
    // before the divisor is tested. The last path needs whole weights and a whole divisor, which
    // EffectiveDivisor has kept from being 0.
    if (whole_.empty()) return SumThenDivide<float>(in, out, table_, divisor_);
    if (PaysToSumBoxes()) return SumBoxes(in, out);
    if (!IsWhole(divisor_)) return SumThenDivide<double>(in, out, table_, divisor_);
    const bool truncates = truncates_ || std::is_same_v<T, uint16_t>;
    Convolve(in, out, TableOf(whole_.data(), table_.width, table_.height), int32_t(divisor_),
             truncates ? QuotientRounding::kTowardZero : QuotientRounding::kNearestEven);
  }

 private:
  float centre() const { return weights_[weights_.size() / 2]; }

  bool IsFlatButForCentre() const {
    const size_t count = weights_.size();
    // An odd count means both sides are odd, so there is a true centre. In 11 x 11 weights of -3
    // around 400, 120 equal the first, which is 121 - 1; a second odd one out would break the
    // equality.
    return count >= kFewestFlatWeights && count % 2 == 1 &&
           size_t(std::ranges::count(weights_, weights_[0])) == count - (centre() != weights_[0]);
  }

  // Sums and whole quotients must stay exact in double precision.
  bool PaysToSumBoxes() const {
    // With pixels of 16 bits, a product below 2^35 keeps the weighted box below 2^51, within the
    // 53 bits of a double.
    const double largest = std::max(std::abs(weights_[0]), std::abs(centre()));
    return flat_ && weights_.size() >= kFewestWeightsForBoxSums &&
           largest * double(weights_.size()) < 0x1p35;
  }

  template <class T>
  void SumBoxes(Plane<const T> in, Plane<T> out) const {
    // The box already counts the centre pixel once at the common weight, so only the difference is
    // added. For -3 around 400 and pixels of 1, that is -3 * 121 + 403 * 1 = 40.
    const double weight = weights_[0], extra = centre() - weight, divisor = divisor_;
    const bool exact = IsWhole(divisor_);
    MapBoxSums(in, out, {table_.width, table_.height}, [=](double box, T pixel) {
      // For a fractional divisor the sum and the quotient are rounded to single precision, to
      // agree with SumThenDivide.
      const double sum = weight * box + extra * pixel,
                   quotient = (exact ? sum : float(sum)) / divisor;
      return Saturate<T>(exact ? quotient : float(quotient));
    });
  }

  // Both view the caller's kernel, which must outlive this object. Members are initialised in the
  // order declared here, and several are computed from earlier ones.
  Plane<const float> table_;
  std::span<const float> weights_;
  std::vector<int32_t> whole_;  // the same if all are IsWhole, else empty
  float divisor_;
  bool masked_, flat_, truncates_;
};

}  // namespace

Status ConvolveImpl(GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
                    const ConvolutionKernel& kernel, float divisor, BorderMethod borderMethod,
                    uint32_t rounding) {
  return StatusOf([&] {
    ThrowUnless(rounding <= OVRA_ROUND_TRUNCATE, kBadRoundingMode);
    PrepareWindowSource(source, Window(kernel.columns, kernel.rows).reach(), borderMethod);
    // Clamped one by one, since two negative sides would multiply to a positive count.
    const size_t count = size_t(std::max(kernel.columns, 0)) * std::max(kernel.rows, 0);
    FilterUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      if (count < kFewestWeights || count > kernel.weights.size()) return CopyRecord(record);
      const Convolution convolution(kernel, divisor, mask, rounding == OVRA_ROUND_TRUNCATE);
      FilterBands(record, count / 2, std::cref(convolution));
    });
  });
}
