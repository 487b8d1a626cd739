// Chains of hypotheses, and the lists that keep the best of them.
#pragma once

#include <algorithm>
#include <utility>

#include "geometricmatching/matching/hypothesis.h"

namespace GeometricMatching {

struct HypothesisNode {
  MatchHypothesis hypothesis;
  size_t feature;  // among the template's sorted ones
  const Feature* target;
  HypothesisNode* parent = nullptr;

  // Of a root, during one step: the last of its children in the open list, and the candidates that
  // they took.
  const HypothesisNode* lastChild = nullptr;
  std::vector<size_t> tried = {};
};

struct HypothesisSlot {
  HypothesisNode *leaf, *root;
  uint32_t depth = 0;  // nodes after the root
  bool removed = false;
  PointDouble centre = leaf->hypothesis.centre;  // at hand while hypotheses grow

  double Score() const { return leaf->hypothesis.score; }
};

// While it is full the slots are a heap with the lowest score first. Before that they lie as they
// came, though the last one takes the place of an erased one.
class HypothesisHeap {
 public:
  explicit HypothesisHeap(size_t capacity) : capacity_(capacity) {}

  std::vector<HypothesisSlot>& slots() { return slots_; }

  // A full list gives up its lowest score for a higher one.
  bool Takes(double score) const {
    return slots_.size() < capacity_ || (capacity_ > 0 && score > slots_[0].Score());
  }
  void Push(HypothesisSlot slot) {
    if (slots_.size() < capacity_) {
      slots_.push_back(slot);
      if (slots_.size() == capacity_) Reorder();
    } else if (Takes(slot.Score())) {
      std::ranges::pop_heap(slots_, std::greater(), &HypothesisSlot::Score);
      slots_.back() = slot;
      std::ranges::push_heap(slots_, std::greater(), &HypothesisSlot::Score);
    }
  }
  void Erase(HypothesisSlot& slot) {
    slot = slots_.back();
    slots_.pop_back();
  }
  // After scores have changed.
  void Reorder() {
    if (slots_.size() == capacity_)
      std::ranges::make_heap(slots_, std::greater(), &HypothesisSlot::Score);
  }
  // Empties the list; removed slots are left out.
  std::vector<HypothesisSlot> TakeBestFirst() {
    std::erase_if(slots_, [](const HypothesisSlot& slot) { return slot.removed; });
    std::ranges::stable_sort(slots_, std::greater(), &HypothesisSlot::Score);
    return std::exchange(slots_, {});
  }

 private:
  size_t capacity_;
  std::vector<HypothesisSlot> slots_;
};

}  // namespace GeometricMatching
