// The edges of an 8-bit profile, each judged against the contrast around it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Keeps its memory from profile to profile.
class bcrCScanlineEdges {
 public:
  static constexpr int kUnitsPerSample = 256;

  // Later profiles are first smoothed with a Gaussian of `width` / 1024 samples, unless that is
  // below 0.51.
  void SetSmoothing(uint16_t width);

  // The ascending positions, sample k lying at k x kUnitsPerSample, valid until the next call.
  // Edges count from the first fall to the last rise. There are none in a profile of fewer than 32
  // samples or two valleys. If only the outermost ones matter, the others can be left out.
  std::span<const int32_t> FindEdges(std::span<const uint8_t> profile,
                                     size_t mostAtEitherEnd = SIZE_MAX);

  std::span<const int32_t> positions() const { return positions_; }
  // Whether that edge leads from light to dark.
  bool IsFalling(size_t edge) const { return falling_[edge]; }

 private:
  // Samples over which the profile only falls (those of even index) or only rises.
  struct Run {
    int start, end, score;
  };

  std::span<const uint8_t> Smooth(std::span<const uint8_t> profile);
  std::span<Run> FindRuns(std::span<const uint8_t> profile);
  int ScoreRuns(std::span<const uint8_t> profile, std::span<Run> runs);

  std::vector<int32_t> kernel_, sums_, steps_, positions_;
  std::vector<uint8_t> smoothed_, darkest_, brightest_, falling_;
  std::vector<Run> runs_;
};
