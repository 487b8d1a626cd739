#include "keypoints/description/description.h"

#include <cstring>
#include <numeric>

#include "frame/parallel.h"
#include "keypoints/description/sampling_pattern.h"
#include "platform/kernels/integral.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"

namespace Description {
namespace {

// The running sums of the rows around a keypoint. They roll down the image, so they stay in the
// cache, and rows that no keypoint needs are never summed.
class RollingSums {
 public:
  explicit RollingSums(const GRImage_struct* image)
      : image_(image), step_(size_t(image->width) + 1), entries_(kRows * step_) {}

  // Makes the entries of rows `top` to `bottom` valid; neither may be less than before. After a gap
  // row `top` starts from what lies there, as only the differences between rows count.
  void RollTo(int top, int bottom) {
    ForIntegerType(image_->type, [&]<class P>(P) {
      for (last_ = std::max(last_, top); last_ < bottom; ++last_)
        IntegrateRow(PixelsOf<P>(image_).line(last_), row(last_), &entries_[StartOf(last_ + 1)]);
    });
  }

  KERNEL_INLINE const uint32_t* row(int y) const { return &entries_[StartOf(y)]; }
  KERNEL_INLINE int width() const { return image_->width; }

 private:
  static constexpr unsigned kRows = 64;
  static_assert(kRows > 2 * kWidestBorder + 1);

  KERNEL_INLINE size_t StartOf(unsigned y) const { return y % kRows * step_; }

  const GRImage_struct* image_;
  size_t step_;
  std::vector<uint32_t> entries_;
  int last_ = 0;
};

// The first and the last pixel of a box along one axis, and how much of each it covers.
struct BoxSpan {
  int32_t first, last;
  float firstShare, lastShare;

  KERNEL_INLINE BoxSpan(float centre, float sigma) {
    const float low = centre - sigma, high = centre + sigma;
    first = int32_t(low + 0.5);
    last = int32_t(high + 0.5);
    firstShare = 0.5f - low + float(first);
    lastShare = high + 0.5f - float(last);
  }
};

// Each box has 3 x 3 parts: its corner pixels, its edges and its inside.
struct Boxes {
  PerPoint<int32_t> left, right, top, bottom;
  PerPoint<int32_t> weights[3][3];
};

KERNEL_INLINE void PlaceBoxes(const SamplingPattern& pattern, int orientation, PointFloat keypoint,
                              int width, Boxes& boxes) {
  const SamplingPattern::Offsets& offsets = pattern.turned[orientation];
  LANES_ROLLED for (int i = 0; i < kMostPoints; ++i) {
    const BoxSpan across(offsets.x[i] + keypoint.x, pattern.sigma[i]);
    const BoxSpan down(offsets.y[i] + keypoint.y, pattern.sigma[i]);
    // Only beyond 2^24 pixels can the rounding of floats use up the border.
    boxes.left[i] = std::min(across.first, width - 1);
    boxes.right[i] = std::min(across.last, width - 1);
    boxes.top[i] = down.first;
    boxes.bottom[i] = down.last;
    const float whole = pattern.scaling[i];
    const float left = across.firstShare * whole, right = across.lastShare * whole;
    const float top = down.firstShare * whole, bottom = down.lastShare * whole;
    const float weights[3][3] = {{down.firstShare * left, top, across.lastShare * top},
                                 {left, whole, right},
                                 {down.lastShare * left, bottom, down.lastShare * right}};
#pragma GCC unroll 9
    for (int part = 0; part < 9; ++part)
      boxes.weights[part / 3][part % 3][i] = int32_t(weights[part / 3][part % 3]);
  }
}

// 1024 times the mean of each box.
KERNEL void SmoothedIntensities(const RollingSums& sums, const SamplingPattern& pattern,
                                int orientation, PointFloat keypoint, PerPoint<int32_t>& means) {
  Boxes boxes;
  PlaceBoxes(pattern, orientation, keypoint, sums.width(), boxes);
  // The entries at the four by four corners of the parts; neighbours are fetched together.
  uint32_t entries[4][2][kMostPoints][2];
  const int points = pattern.points, lanes = DivideRoundingUp(points, 16) * 16;
  for (int i = 0; i < lanes; ++i) {
    const int rows[] = {boxes.top[i], boxes.top[i] + 1, boxes.bottom[i], boxes.bottom[i] + 1};
#pragma GCC unroll 4
    for (int y = 0; y < 4; ++y) {
      const uint32_t* row = sums.row(rows[y]);
      std::memcpy(entries[y][0][i], row + boxes.left[i], sizeof entries[y][0][i]);
      std::memcpy(entries[y][1][i], row + boxes.right[i], sizeof entries[y][1][i]);
    }
  }
  LANES_ROLLED for (int i = 0; i < lanes; ++i) {
    double sum = pattern.scaling2[i] / 2;  // all terms are whole and below 2^40: it is exact
#pragma GCC unroll 9
    for (int part = 0; part < 9; ++part) {
      const int x = part % 3, y = part / 3;
      const auto leftOf = [&](int at) {
        return entries[y + 1][at / 2][i][at % 2] - entries[y][at / 2][i][at % 2];
      };
      sum += double(boxes.weights[y][x][i]) * int32_t(leftOf(x + 1) - leftOf(x));
    }
    means[i] = int32_t(sum / pattern.scaling2[i]);
  }
}

// `differences` has room for all orientation pairs.
KERNEL int OrientationOf(const SamplingPattern& pattern, const PerPoint<int32_t>& means,
                         int32_t* differences) {
  const size_t count = pattern.orientationPairs.size();
  const PointPair* pairs = pattern.orientationPairs.data();
#pragma GCC unroll 4
  for (size_t i = 0; i < count; ++i)
    differences[i] = means[pairs[i].first] - means[pairs[i].second];
  int64_t x = 0, y = 0;
  for (size_t i = 0; i < count; ++i) {
    x += int32_t(differences[i] * pattern.weightsX[i]);
    y += int32_t(differences[i] * pattern.weightsY[i]);
  }
  const double degrees = WithinOneTurn(ToDegrees(std::atan2(double(y), double(x))));
  return int(degrees / 360 * kOrientations + pattern.orientationRounding) % kOrientations;
}

BinaryDescriptor Compare(std::span<const PointPair> pairs, const PerPoint<int32_t>& means) {
  BinaryDescriptor descriptor{};
  for (size_t byte = 0; 8 * byte < pairs.size(); ++byte) {
    unsigned bits = 0;
    for (size_t i = std::min(8 * byte + 8, pairs.size()); i-- > 8 * byte;)
      bits = 2 * bits + (means[pairs[i].first] > means[pairs[i].second]);
    descriptor[byte] = uint8_t(bits);
  }
  return descriptor;
}

// `order` lists keypoints from the top down.
void DescribeInOrder(const GRImage_struct* image, const SamplingPattern& pattern,
                     std::span<const int> order, FeatureSet& set) {
  RollingSums sums(image);
  std::vector<int32_t> differences(pattern.orientationPairs.size());
  PerPoint<int32_t> means;
  for (const int index : order) {
    const PointFloat keypoint = set.keypoints[index];
    sums.RollTo(int(keypoint.y) - pattern.border, int(keypoint.y) + pattern.border + 1);
    SmoothedIntensities(sums, pattern, 0, keypoint, means);
    const int orientation = OrientationOf(pattern, means, differences.data());
    SmoothedIntensities(sums, pattern, orientation, keypoint, means);
    set.descriptors[index] = Compare(pattern.descriptionPairs, means);
  }
}

}  // namespace

FeatureSet DescribeKeypoints(const GRImage_struct* image, std::span<const PointFloat> keypoints,
                             int32_t descriptorType) {
  constexpr size_t kWorkPerKeypoint = 8192;
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  const SamplingPattern& pattern =
      descriptorType == OVRA_DESCRIPTOR_FREAK ? FreakPattern() : BriskPattern();
  const double border = pattern.border;
  FeatureSet set;
  std::ranges::copy_if(keypoints, std::back_inserter(set.keypoints), [&](PointFloat p) {
    return p.x > border && p.y > border && p.x + border < image->width &&
           p.y + border < image->height;
  });
  ThrowUnless(!set.keypoints.empty(), kNoKeypoints);

  std::vector<int> order(set.keypoints.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int index) { return set.keypoints[index].y; });
  set.descriptors.resize(order.size());
  ParallelRows(int(order.size()), kWorkPerKeypoint, [&](int begin, int end) {
    DescribeInOrder(image, pattern, std::span(order).subspan(begin, end - begin), set);
  });
  return set;
}

}  // namespace Description
