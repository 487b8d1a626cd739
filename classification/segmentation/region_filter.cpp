/*
 * Joins touching pixels of equal number into regions, measures each region and overwrites its
 * pixels in place with a label. The plane is first cut into horizontal runs, then a disjoint set
 * over the run indices joins those that touch, and areas gather at the root of each set. All
 * comparisons of numbers must come before the last loop, which replaces them run by run.
 */
#include "classification/segmentation/region_filter.h"

#include "frame/regions/pixel_run.h"
#include "platform/disjoint_sets.h"

namespace Classification {
namespace {

std::vector<PixelRun> RunsOfEqualPixels(Plane<const uint16_t> numbers) {
  std::vector<PixelRun> runs;
  for (int y = 0; y < numbers.height; ++y) {
    for (int begin = 0, x = 1; x <= numbers.width; ++x) {
      if (x == numbers.width || numbers(x, y) != numbers(begin, y))
        runs.push_back({std::exchange(begin, x), x, y});
    }
  }
  return runs;
}

}  // namespace

FilteredRegions FilterRegions(Plane<uint16_t> numbers, const RegionRules& rules) {
  const std::vector<PixelRun> runs = RunsOfEqualPixels(numbers);
  const auto pixel = [&](size_t run) { return &numbers(runs[run].begin, runs[run].y); };
  DisjointSets regions(runs.size());
  ForEachContact(runs, /*diagonally=*/true, [&](uint32_t run, uint32_t first, uint32_t last) {
    for (uint32_t above = first; above <= last; ++above) {
      if (*pixel(above) == *pixel(run)) regions.Join(above, run);
    }
  });
  std::vector<uint32_t> areas(runs.size());
  for (size_t run = 0; run < runs.size(); ++run) areas[regions.Find(run)] += runs[run].length();

  FilteredRegions result{std::vector<bool>(rules.labels.size())};
  for (size_t run = 0; run < runs.size(); ++run) {
    const uint16_t number = *pixel(run);
    const uint32_t area = areas[regions.Find(run)];
    const std::optional<uint32_t> label = rules.labels[number];
    const bool keep = number == 0 || (label && area >= rules.minArea && area <= rules.maxArea);
    if (keep) result.kept[number] = true;
    result.anyRejected |= !keep;
    std::fill_n(pixel(run), runs[run].length(), keep ? label.value_or(0) : rules.rejectedLabel);
  }
  return result;
}

}  // namespace Classification
