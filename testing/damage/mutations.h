// Damage to stored bytes, aimed at what looks like a count or a number.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <set>
#include <vector>

class Mutator {
 public:
  using Bytes = std::vector<uint8_t>;

  explicit Mutator(Bytes bytes) : sound_(std::move(bytes)) {
    std::set<int32_t> values;
    const uint8_t* const data = sound_.data();
    for (size_t at = 0, size = sound_.size(); at < size; ++at) {
      if (data[at] == 0) continue;
      used_.push_back(at);
      if (at + 4 <= size && std::abs(int64_t{Read<int32_t>(sound_, at)}) <= 0x10000) {
        counts_.push_back(at);
        if (values.insert(Read<int32_t>(sound_, at)).second) firstCounts_.push_back(at);
      }
      if (at >= 3 && IsEveryday(Read<float>(sound_, at - 3))) floats_.push_back(at - 3);
      if (at >= 7 && IsEveryday(Read<double>(sound_, at - 7))) doubles_.push_back(at - 7);
    }
  }

  const Bytes& sound() const { return sound_; }

  // With a few changes, the same for the same seed. Valid until the next call.
  const Bytes& Damaged(uint64_t seed) {
    Random random(seed);
    damaged_ = sound_;
    const bool resizes = random() % 4 == 0;
    for (int changes = OneOf(random, {1, 1, 1, 2, 2, 3}) - resizes; changes > 0; --changes)
      Change(damaged_, random);
    if (resizes) ResizeList(damaged_, random);
    while (damaged_ == sound_) Change(damaged_, random);
    if (random() % 50 == 0) damaged_.resize(Place(used_, random));
    return damaged_;
  }

 private:
  using Random = std::mt19937_64;

  template <class T>
  static T Read(const Bytes& bytes, size_t at) {
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
  }
  static void Write(Bytes& bytes, size_t at, auto value) {
    std::memcpy(&bytes[at], &value, sizeof value);
  }
  template <class T>
  static T OneOf(Random& random, std::initializer_list<T> values) {
    return values.begin()[random() % values.size()];
  }
  static bool IsEveryday(double value) { return std::abs(value) > 1e-4 && std::abs(value) < 1e5; }

  // Favours both ends and what follows a gap, or long tables would take nearly all the hits.
  size_t Place(const std::vector<size_t>& places, Random& random) const {
    if (places.empty()) return random() % sound_.size();
    const size_t near = random() % std::min(places.size(), size_t{16} << random() % 6);
    const size_t afterGap =
        std::lower_bound(places.data(), &places.back(), random() % sound_.size()) - places.data();
    return places[OneOf(random, {near, places.size() - 1 - near, random() % places.size(),
                                 (afterGap + near / 8) % places.size()})];
  }

  static int32_t Forged(int32_t count, Random& random) {
    const uint32_t old = count, small = random() % 12, power = 1u << random() % 32;
    return OneOf(random, {0u, ~0u, small, small, old + 1, old - 1, old + small, old * 2, old / 2,
                          -old, power, power - 1, 30'000u, 0x7FFFFFFFu, 0x80000000u});
  }
  template <std::floating_point T>
  static T Forged(T old, Random& random) {
    using Limits = std::numeric_limits<T>;
    const T factor = std::ldexp(T{1}, int(random() % 80) - 40);
    return OneOf<T>(random, {0, -old, old * factor, old * factor, old * 10, old + 1, NAN, INFINITY,
                             -INFINITY, Limits::max(), Limits::lowest(), Limits::denorm_min()});
  }

  // Now and then it takes a field beside the place, which finds those that hold 0. Or it changes
  // the next field too, or every copy of the value, which gets past checks of one against another.
  template <class T>
  void Forge(Bytes& bytes, const std::vector<size_t>& places, size_t at, Random& random) const {
    if (random() % 4 == 0) at += sizeof(T) * (random() % 7 - 2);
    const bool everywhere = random() % 4 == 0;
    for (int fields = OneOf(random, {1, 1, 1, 2}); fields > 0; --fields, at += sizeof(T)) {
      if (at >= bytes.size() || at + sizeof(T) > bytes.size()) return;
      Random alike = random;
      const T old = Read<T>(sound_, at), forged = Forged(old, alike);
      Write(bytes, at, forged);
      if (!everywhere) continue;
      for (const size_t copy : places) {
        if (Read<T>(sound_, copy) == old) Write(bytes, copy, forged);
      }
    }
  }

  // Guesses at a list by its count and by another one behind it, and gives it fewer or more
  // elements, so that what follows still loads.
  void ResizeList(Bytes& bytes, Random& random) const {
    for (int attempt = 0; attempt < 50 && !counts_.empty(); ++attempt) {
      const size_t at = Place(random() % 2 ? counts_ : firstCounts_, random), first = at + 4;
      const int count = Read<int32_t>(sound_, at);
      const size_t size = OneOf<size_t>(random, {1, 2, 4, 8, 16, 4 * (1 + random() % 16)});
      const size_t end = first + count * size;
      const bool guessed = std::ranges::binary_search(counts_, end) || attempt > 20;
      if (count <= 0 || end > bytes.size() || !guessed) continue;
      const int forged = OneOf(random, {0, 1, count / 2, count - 1, count + 1, 2 * count});
      Write(bytes, at, forged);
      if (forged < count) bytes.erase(bytes.begin() + first + forged * size, bytes.begin() + end);
      if (forged > count)
        bytes.insert(bytes.begin() + end, &sound_[first], &sound_[first] + (forged - count) * size);
      return MendLengths(bytes, at);
    }
  }

  // Those near the start that count the bytes from there to the end.
  void MendLengths(Bytes& bytes, size_t before) const {
    for (size_t at = 0; at + 4 <= std::min<size_t>(before, 64); ++at) {
      if (Read<uint32_t>(sound_, at) == sound_.size() - at)
        Write(bytes, at, uint32_t(bytes.size() - at));
    }
  }

  void Change(Bytes& bytes, Random& random) const {
    const uint64_t choice = random() % 10;
    if (choice < 4)
      return Forge<int32_t>(bytes, counts_, Place(choice < 2 ? counts_ : firstCounts_, random),
                            random);
    if (choice < 6) return Forge<double>(bytes, doubles_, Place(doubles_, random), random);
    if (choice < 8) return Forge<float>(bytes, floats_, Place(floats_, random), random);
    uint8_t& byte = bytes[(Place(used_, random) + random() % 8) % bytes.size()];
    byte = uint8_t(OneOf<uint64_t>(random, {byte ^ (1u << random() % 8), random(), !byte}));
  }

  Bytes sound_, damaged_;
  std::vector<size_t> used_, counts_, floats_, doubles_;
  std::vector<size_t> firstCounts_;  // one for each value
};
