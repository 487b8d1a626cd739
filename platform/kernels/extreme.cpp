// An element is a union of blocks. The extremes of all blocks of one size are a layer, made from a
// few shifted rows of a smaller layer; layer 0 is the source. Rows pass through all layers at once.
//
// A full element, 5 wide and 3 high, takes 3 + 4 + 2 comparisons a pixel in place of 15:
//
//   layer 1: 1 x 3      layer 2: 4 x 3          the element
//     0                   1111                    2222.    .2222
//     0  three rows       1111  four blocks       2222.  + .2222  two blocks,
//     0  of the source    1111  of layer 1        2222.    .2222  which overlap
#include "platform/kernels/extreme.h"

#include <map>
#include <memory>
#include <vector>

namespace {

constexpr int kLargestGrowth = 4;  // of a side, from one layer to the next

// The block of a layer whose top left corner lies this far from that of the whole.
struct Block {
  int layer, dx, dy;
};

struct Layer {
  int width = 1, height = 1;  // of its blocks
  std::vector<Block> parts;
  int rowsKept = 1;
};

bool IsFull(Plane<const int32_t> element) {
  for (int y = 0; y < element.height; ++y) {
    if (std::ranges::count(element.line(y), 0) > 0) return false;
  }
  return !element.empty();
}

// Calls body(dx, dy, length).
template <class Body>
void ForEachRun(Plane<const int32_t> element, Body body) {
  for (int y = 0; y < element.height; ++y) {
    for (int x = 0; x < element.width; ++x) {
      const int first = x;
      while (x < element.width && element(x, y)) ++x;
      if (x > first) body(first - (element.width - 1) / 2, y - (element.height - 1) / 2, x - first);
    }
  }
}

struct Plan {
  explicit Plan(const ElementByRow& element) {
    const auto [even, odd] = element;
    width = std::max({even.width, odd.width, 1});
    height = std::max({even.height, odd.height, 1});
    if (even.width == odd.width && even.height == odd.height && IsFull(even) && IsFull(odd)) {
      PlanRectangle();
    } else {
      PlanRuns(element);
    }
    for (const Layer& layer : layers) KeepRowsFor(layer.parts, layer.height);
    for (const auto& parts : result) KeepRowsFor(parts, height);
  }

  int width, height;  // of the window
  std::vector<Layer> layers{1};
  std::vector<Block> result[2];  // of even and odd rows, from the window's top left corner

  // The most blocks that are combined at once.
  size_t MostParts() const {
    size_t most = std::max(result[0].size(), result[1].size());
    for (const Layer& layer : layers) most = std::max(most, layer.parts.size());
    return most;
  }

 private:
  void PlanRectangle() {
    GrowTo(height, &Layer::height, &Block::dy);
    GrowTo(width, &Layer::width, &Block::dx);
    if (layers.size() == 1) layers.push_back({1, 1, {Block{}}});
    result[0] = result[1] = layers.back().parts;
    layers.pop_back();
  }

  void PlanRuns(const ElementByRow& element) {
    const Plane<const int32_t> shapes[] = {element.even, element.odd};
    std::map<int, int> layerOfLength;
    for (const auto shape : shapes) ForEachRun(shape, [&](int, int, int n) { layerOfLength[n]; });
    for (auto& [length, layer] : layerOfLength) layer = GrowTo(length, &Layer::width, &Block::dx);
    for (int parity : {0, 1}) {
      ForEachRun(shapes[parity], [&](int dx, int dy, int length) {
        result[parity].push_back(
            {layerOfLength[length], dx + (width - 1) / 2, dy + (height - 1) / 2});
      });
    }
  }

  // Adds layers until the last one, which is returned, has a side of this length.
  int GrowTo(int length, int Layer::*side, int Block::*shift) {
    for (int have; (have = layers.back().*side) < length;) {
      Layer next{layers.back().width, layers.back().height, {}};
      next.*side = int(std::min<int64_t>(length, int64_t{have} * kLargestGrowth));
      for (int covered = 0; covered < next.*side; covered += have) {
        next.parts.push_back({int(layers.size()) - 1, 0, 0});
        next.parts.back().*shift = std::min(covered, next.*side - have);
      }
      layers.push_back(std::move(next));
    }
    return int(layers.size()) - 1;
  }

  void KeepRowsFor(std::span<const Block> parts, int wholeHeight) {
    for (const Block& part : parts) {
      Layer& layer = layers[part.layer];
      layer.rowsKept = std::max(layer.rowsKept, wholeHeight - layer.height - part.dy + 1);
    }
  }
};

template <Extreme kExtreme, class T>
constexpr T kNeutral = kExtreme == Extreme::kMaximum ? kBottom<T> : kTop<T>;

// The last block may overlap the one before it.
template <int kLanes, Extreme kExtreme, class T>
KERNEL_INLINE void FoldRowsInBlocks(std::span<const T* const> rows, std::span<T> out, T ceiling) {
  for (size_t next = 0; next < out.size(); next += kLanes) {
    const size_t left = std::min(next, out.size() - kLanes);
    T best[kLanes];
    LANES for (int x = 0; x < kLanes; ++x) best[x] = kNeutral<kExtreme, T>;
    size_t i = 0;
    do {  // a loop that might not run would take `best` out of the registers
      const T* const row = rows[i];
      LANES for (int x = 0; x < kLanes; ++x) {
        const T pixel = row[left + x], soFar = best[x];
        best[x] = (kExtreme == Extreme::kMaximum ? pixel > soFar : pixel < soFar) ? pixel : soFar;
      }
    } while (++i < rows.size());
    LANES for (int x = 0; x < kLanes; ++x) out.data()[left + x] = std::min(best[x], ceiling);
  }
}

template <Extreme kExtreme, class T>
KERNEL void FoldRows(std::span<const T* const> rows, std::span<T> out, T ceiling) {
  constexpr int kLanes = 256 / sizeof(T);
  if (rows.empty())
    return std::fill(out.begin(), out.end(), std::min(kNeutral<kExtreme, T>, ceiling));
  if (out.size() >= kLanes) return FoldRowsInBlocks<kLanes, kExtreme>(rows, out, ceiling);
  if (out.size() >= 32) return FoldRowsInBlocks<32, kExtreme>(rows, out, ceiling);
  FoldRowsInBlocks<1, kExtreme>(rows, out, ceiling);
}

// The latest rows of every layer but the source.
template <class T>
class LayerRows {
 public:
  // `covered` holds all windows.
  LayerRows(const Plan& plan, Plane<const T> covered, Extreme extreme)
      : layers_(plan.layers),
        covered_(covered),
        fold_(extreme == Extreme::kMaximum ? FoldRows<Extreme::kMaximum, T>
                                           : FoldRows<Extreme::kMinimum, T>),
        step_(DivideRoundingUp<size_t>(covered.width, kLine) * kLine),
        firstRows_(layers_.size() + 1) {
    for (size_t i = 1; i < layers_.size(); ++i)
      firstRows_[i + 1] = firstRows_[i] + layers_[i].rowsKept;
    storage_ = std::make_unique_for_overwrite<T[]>(firstRows_.back() * step_ + kLine);
    aligned_ = storage_.get() + -uintptr_t(storage_.get()) / sizeof(T) % kLine;
    inputs_.reserve(plan.MostParts());  // now, before any row of the result is written
  }

  // Works out the blocks that end in row `bottom`.
  void Advance(int bottom) {
    for (size_t i = 1; i < layers_.size(); ++i) {
      const int top = bottom - layers_[i].height + 1;
      const size_t count = covered_.width - layers_[i].width + 1;
      if (top >= 0) Combine(layers_[i].parts, top, {Row(int(i), top), count}, kTop<T>);
    }
  }

  void Combine(std::span<const Block> parts, int top, std::span<T> out, T ceiling) {
    inputs_.clear();
    for (const auto [layer, dx, dy] : parts)
      inputs_.push_back((layer ? Row(layer, top + dy) : covered_.row(top + dy)) + dx);
    fold_(inputs_, out, ceiling);
  }

 private:
  static constexpr size_t kLine = 64 / sizeof(T);

  T* Row(int layer, int y) const {
    return aligned_ + (firstRows_[layer] + y % layers_[layer].rowsKept) * step_;
  }

  std::span<const Layer> layers_;
  Plane<const T> covered_;
  void (*fold_)(std::span<const T* const>, std::span<T>, T);
  size_t step_;
  std::vector<size_t> firstRows_;
  std::unique_ptr<T[]> storage_;
  T* aligned_;
  std::vector<const T*> inputs_;
};

}  // namespace

template <class T>
void WindowExtreme(Plane<const T> in, Plane<T> out, const ElementByRow& element, Extreme extreme,
                   std::type_identity_t<T> ceiling) {
  if (out.empty()) return;
  const Plan plan(element);
  const Plane<const T> covered = in.part(-(plan.width - 1) / 2, -(plan.height - 1) / 2,
                                         out.width + plan.width - 1, out.height + plan.height - 1);
  LayerRows<T> rows(plan, covered, extreme);
  for (int bottom = 0; bottom < covered.height; ++bottom) {
    rows.Advance(bottom);
    const int y = bottom - plan.height + 1;
    if (y >= 0) rows.Combine(plan.result[y % 2], y, out.line(y), ceiling);
  }
}
template void WindowExtreme(Plane<const uint8_t>, Plane<uint8_t>, const ElementByRow&, Extreme,
                            uint8_t);
template void WindowExtreme(Plane<const int16_t>, Plane<int16_t>, const ElementByRow&, Extreme,
                            int16_t);
template void WindowExtreme(Plane<const uint16_t>, Plane<uint16_t>, const ElementByRow&, Extreme,
                            uint16_t);
template void WindowExtreme(Plane<const float>, Plane<float>, const ElementByRow&, Extreme, float);
