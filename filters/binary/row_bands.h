// Fronts that spread from pixel to pixel, step by step, on all cores. The pixels that are due in a
// step change at once, by what their neighbourhoods were before it. Their neighbours may then be
// due in one of the next steps.
//
// A row can take a step once the rows beside it have taken the one before. So each core takes a
// band of rows through many steps, and with each step it leaves out one more row at either seam to
// the next band. The rows around the seams catch up afterwards. With rows from left to right:
//
//            upper band | lower band
//   step 0   b b b b a s|s a b b b b     b  taken by the bands
//   step 1   b b b a s s|s s a b b b     s  left out; taken by the seam once the bands are done
//   step 2   b b a s s s|s s s a b b     a  taken by the bands, but the seam tells the row beside
//                                           it, which is behind, what has changed
//
// Where little is due, one thread takes all rows through each step instead.
#pragma once

#include <algorithm>
#include <climits>
#include <span>
#include <vector>

#include "filters/padded_plane.h"
#include "frame/parallel.h"
#include "platform/services/runtime/large_lists.h"

class PlaceList {
 public:
  using Place = uint32_t;

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  const Place* begin() const { return places_.get(); }
  const Place* end() const { return begin() + size_; }
  Place operator[](size_t index) const { return places_[index]; }

  void Clear() { size_ = 0; }
  void Add(Place place) {
    MakeRoom(1);
    places_[size_++] = place;
  }

  // Leaves the other list empty.
  void TakeAll(PlaceList& other) {
    if (empty()) std::swap(*this, other);
    for (const Place place : other) Add(place);
    other.Clear();
  }

  // To add some of many places without branches that the processor would guess wrong, write each to
  // the end, and move that on only for those that count.
  Place* EndWithRoomFor(size_t more) {
    MakeRoom(more);
    return places_.get() + size_;
  }
  void SetEnd(const Place* end) { size_ = end - begin(); }

  template <class Predicate>
  void KeepIf(const Predicate& stays) {
    Place* kept = places_.get();
    for (const Place place : *this) {
      *kept = place;
      kept += bool(stays(place));
    }
    SetEnd(kept);
  }

 private:
  void MakeRoom(size_t more) {
    if (capacity_ - size_ < more) [[unlikely]] {
      capacity_ = 2 * (size_ + more);
      auto larger = NewLargeArray<Place>(capacity_);
      std::copy_n(begin(), size_, larger.get());
      places_ = std::move(larger);
    }
  }

  LargeArray<Place> places_;
  size_t size_ = 0, capacity_ = 0;
};

// What a front does is up to a rule:
//   Start(begin, end, part): makes pixels of these rows due in step 0 or later.
//   Decide(step, part, ahead): looks at part.places, which are due, before any of them changes. It
//     may drop some. The places in `ahead`, beside them, have taken this step already.
//   Change(part, i): changes part.places[i]. False if that has happened before.
//   Spread<first, last>(step, place, part): tells the neighbours in these rows, from -1 for the row
//     above to 1 for the one below, and makes them due.
// Scratch is what it keeps for each part. A pixel may be due up to kStepsAhead steps later.
template <class Scratch, int kStepsAhead>
class RowBands {
 public:
  using Place = PlaceList::Place;

  // What one core advances at a time. Its lists change all the time, so parts share no cache line.
  struct alignas(64) Part : Scratch {
    PlaceList& DueIn(int step) { return due[step % kStepsAhead]; }
    bool IsIdle() const {
      return std::ranges::all_of(due, [](const auto& list) { return list.empty(); });
    }

    PlaceList places, due[kStepsAhead];
  };

  // For places in planes of this size and margin.
  template <class T>
  explicit RowBands(const PaddedPlane<T>& plane)
      : rows_(plane.plane().height), line_(plane.Move(0, 1)), firstPlace_(plane.PlaceOf(0, 0)) {
    constexpr size_t kCostOfPixel = 8;
    const int cores = int(GetNumCores());
    if (cores > 1 && IsWorthSpreading(rows_, plane.plane().width * kCostOfPixel)) {
      // Two bands for each core even out what there is to do, but steps through few rows cost more.
      constexpr int kLeastRows = 32, kRowsWorthTwo = 200;
      const int wanted = rows_ >= kRowsWorthTwo * cores ? 2 * cores : cores;
      bands_.resize(std::clamp(rows_ / kLeastRows, 1, wanted));
    }
    seams_.resize(bands_.size() - 1);
  }

  // Takes steps until nothing is due, or as many as are given.
  template <class Rule>
  void Run(const Rule& rule, int steps = INT_MAX) {
    for (Part& seam : seams_) Clear(seam);
    Clear(whole_);
    ForEach(bands_, [&](size_t i) {
      Clear(bands_[i]);
      rule.Start(FirstRow(i), FirstRow(i + 1), bands_[i]);
    });
    // After more steps, what two seams work on would meet.
    const int together = seams_.empty() ? steps : rows_ / int(bands_.size()) / 2 - 1;
    constexpr size_t kCostOfPlace = 128 / kStepsAhead;  // in each step
    for (int step = 0, end; step < steps; step = end) {
      const size_t due = CountDue();
      if (due == 0) break;
      end = step + std::min(together, steps - step);
      if (seams_.empty() || !IsWorthSpreading(end - step, due * kCostOfPlace)) {
        AdvanceWhole(rule, step, end);
        continue;
      }
      ForEach(bands_, [&](size_t i) { AdvanceBand(rule, i, step, end); });
      Clear(whole_);
      ForEach(seams_, [&](size_t i) { AdvanceSeam(rule, i, step, end); });
    }
  }

 private:
  // Places in the order of their steps.
  class Schedule {
   public:
    void Clear() { entries_.clear(), next_ = 0; }
    bool IsDone() const { return next_ == entries_.size(); }
    void Add(int step, Place place) { entries_.push_back({step, place}); }
    void MoveTo(PlaceList& places, int step) {
      for (; next_ < entries_.size() && entries_[next_].step == step; ++next_)
        places.Add(entries_[next_].place);
    }

   private:
    struct Entry {
      int step;
      Place place;
    };
    LargeVector<Entry> entries_;
    size_t next_ = 0;
  };

  // What a band leaves to a seam: places that were due in the rows that it has left out, and those
  // of the row beside them, which have changed but not told these rows.
  struct Rest {
    Schedule leftOut, ahead;
    bool IsDone() const { return leftOut.IsDone() && ahead.IsDone(); }
  };
  struct Band : Part {
    Rest above, below;
  };
  struct Seam : Part {
    PlaceList ahead;
  };

  struct Rows {
    Place first, count;
    bool Contain(Place place) const { return place - first < count; }
  };

  size_t FirstRow(size_t band) const { return rows_ * band / bands_.size(); }

  // Those of a band but for `inset` rows at each seam.
  Rows RowsOf(size_t band, int inset) const {
    const int begin = int(FirstRow(band)) + (band > 0 ? inset : 0);
    const int end = int(FirstRow(band + 1)) - (band < seams_.size() ? inset : 0);
    return {firstPlace_ + begin * line_, (end - begin) * line_};
  }

  static void Clear(Part& part) {
    for (auto& list : part.due) list.Clear();
  }

  size_t CountDue() const {
    size_t count = 0;
    const auto add = [&](const Part& part) {
      for (const PlaceList& list : part.due) count += list.size();
    };
    std::ranges::for_each(bands_, add);
    std::ranges::for_each(seams_, add);
    add(whole_);
    return count;
  }

  template <class Items, class Body>
  static void ForEach(const Items& items, const Body& body) {
    if (items.size() == 1) return body(0);
    const auto part = [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) body(i);
    };
    ThrowIfError(ParallelFor(items.size(), part, items.size()));
  }

  static void EnterStep(int step, Part& part) {
    part.places.Clear();
    std::swap(part.places, part.DueIn(step));
  }

  // But for the places in `ahead`, which have taken it.
  template <class Rule>
  static void TakeStep(const Rule& rule, int step, Part& part, std::span<const Place> ahead) {
    rule.Decide(step, part, ahead);
    for (size_t i = 0; i < part.places.size(); ++i) {
      if (rule.Change(part, i)) rule.template Spread<-1, 1>(step, part.places[i], part);
    }
  }

  template <class Rule>
  void AdvanceWhole(const Rule& rule, int firstStep, int endStep) {
    const auto takeFrom = [&](Part& part) {
      for (int i = 0; i < kStepsAhead; ++i) whole_.due[i].TakeAll(part.due[i]);
    };
    std::ranges::for_each(bands_, takeFrom);
    std::ranges::for_each(seams_, takeFrom);
    for (int step = firstStep; step < endStep && !whole_.IsIdle(); ++step) {
      EnterStep(step, whole_);
      TakeStep(rule, step, whole_, /*ahead=*/{});
    }
  }

  template <class Rule>
  void AdvanceBand(const Rule& rule, size_t index, int firstStep, int endStep) {
    Band& band = bands_[index];
    TakeFrom(whole_, index);
    if (index > 0) TakeFrom(seams_[index - 1], index);
    if (index < seams_.size()) TakeFrom(seams_[index], index);
    for (Rest* const rest : {&band.above, &band.below}) rest->leftOut.Clear(), rest->ahead.Clear();

    for (int step = firstStep; step < endStep && !band.IsIdle(); ++step) {
      const int leftOut = step - firstStep + 1;
      const Rows rows = RowsOf(index, leftOut), inner = RowsOf(index, leftOut + 1);
      EnterStep(step, band);
      band.places.KeepIf([&](Place place) {
        const bool stays = rows.Contain(place);
        if (!stays) (place < rows.first ? band.above : band.below).leftOut.Add(step, place);
        return stays;
      });
      rule.Decide(step, band, /*ahead=*/{});
      for (size_t i = 0; i < band.places.size(); ++i) {
        const Place place = band.places[i];
        if (!rule.Change(band, i)) continue;
        if (inner.Contain(place)) {
          rule.template Spread<-1, 1>(step, place, band);
        } else if (place < inner.first) {
          rule.template Spread<0, 1>(step, place, band);
          band.above.ahead.Add(step, place);
        } else {
          rule.template Spread<-1, 0>(step, place, band);
          band.below.ahead.Add(step, place);
        }
      }
    }
  }

  // Takes what a seam, or the whole, has left due in the band's rows.
  void TakeFrom(const Part& part, size_t index) {
    const Rows rows = RowsOf(index, 0);
    for (int i = 0; i < kStepsAhead; ++i) {
      for (const Place place : part.due[i]) {
        if (rows.Contain(place)) bands_[index].due[i].Add(place);
      }
    }
  }

  template <class Rule>
  void AdvanceSeam(const Rule& rule, size_t index, int firstStep, int endStep) {
    Seam& seam = seams_[index];
    Rest &above = bands_[index].below, &below = bands_[index + 1].above;
    const Place middle = RowsOf(index + 1, 0).first;
    Clear(seam);
    for (int step = firstStep; step < endStep; ++step) {
      if (seam.IsIdle() && above.IsDone() && below.IsDone()) break;
      EnterStep(step, seam);
      seam.ahead.Clear();
      for (Rest* const rest : {&above, &below}) {
        rest->leftOut.MoveTo(seam.places, step);
        rest->ahead.MoveTo(seam.ahead, step);
      }
      TakeStep(rule, step, seam, seam.ahead);
      for (const Place place : seam.ahead) {
        if (place < middle) {
          rule.template Spread<1, 1>(step, place, seam);
        } else {
          rule.template Spread<-1, -1>(step, place, seam);
        }
      }
    }
  }

  int rows_;
  Place line_, firstPlace_;
  std::vector<Band> bands_{1};
  std::vector<Seam> seams_;  // between each band and the next
  Part whole_;               // all rows, while one thread takes the steps
};
