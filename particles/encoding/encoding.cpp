/*
 * Finds the particles of a grey image as runs, and optionally cuts them to a region, rejects those
 * at the border and fills holes. The constructor labels first, then rejects, then fills. Each of
 * these steps, like KeepOnly, works out how many leading runs of every particle remain and passes
 * the list to ParticleRuns::Keep, where 0 drops the particle. Particle numbers therefore change
 * with each step.
 */
#include "particles/encoding/encoding.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/run_graph.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/roi_pixels.h"

namespace {

bool ReachesEdge(const PixelRun& run, const GRImage_struct* image) {
  return run.begin == 0 || run.end == image->width || run.y == 0 || run.y == image->height - 1;
}

// Only particles without a rejected run get an entry, so `remaining` has to start out as zeros.
// Each index is written by one thread alone.
void RemoveParticlesWith(ParticleRuns& particles, auto isRejected) {
  LargeVector<uint32_t> remaining(particles.count());  // runs of each
  particles.InParallel(/*costOfRun=*/32, [&](int32_t begin, int32_t end) {
    for (int32_t i = begin; i < end; ++i) {
      const PixelRuns runs = particles[i];
      if (std::ranges::none_of(runs, isRejected)) remaining[i] = uint32_t(runs.size());
    }
  });
  particles.Keep(remaining);
}

// To reject what touches the outside, that counts as object pixels and so joins such particles.
ParticleRuns ParticlesInRegion(const GRImage_struct* image,
                               const ParticleEncodingOptions& options) {
  constexpr uint8_t kInside = 1, kRejected = 2;
  const AutoGRImage objects(OVRA_IMAGE_U8);
  ThrowIfError(ROIToMaskImpl2(objects, image->width, image->height, options.roi, kInside,
                              options.rejectBorder ? kRejected : 0));
  const auto marks = WritablePixelsOf<PixelU8>(objects);
  ForGreyType(image->type, [&]<class P>(P) {
    // Inside the region a mark of 1 stays for an object pixel and becomes 0 for background, as 1 &
    // 2 is 0. Outside, a mark of 2 stays 2 whatever the pixel is, so the outside is labelled as
    // object.
    const auto clip = [](uint8_t mark, ValueOf<P> pixel) {
      return uint8_t(pixel != 0 ? mark : mark & kRejected);
    };
    ParallelMapPixels(marks, clip, marks, PixelsOf<P>(image));
  });

  ParticleRuns particles(LabelledRuns(objects, options.eightConnected));
  if (options.rejectBorder) {
    RemoveParticlesWith(particles, [&](const PixelRun& run) {
      return std::memchr(&marks(run.begin, run.y), kRejected, run.length()) != nullptr;
    });
  }
  return particles;
}

ParticleRuns FindParticles(const GRImage_struct* image, const ParticleEncodingOptions& options) {
  ThrowUnless(IsGrey(image->type), kTypeNotSupported);
  if (options.HasRegion() && HasPixels(image)) return ParticlesInRegion(image, options);
  return ParticleRuns(LabelledRuns(image, options.eightConnected));
}

// Keeps its working storage from one particle to the next.
class HoleFiller {
 public:
  // Joins the runs on both sides of each hole, and returns how many remain. Behind them it leaves
  // the gaps that it has closed, in any order.
  size_t Fill(std::span<PixelRun> runs, bool eightConnected) {
    // With a single run in each row there is no gap that could belong to a hole, which spares most
    // of the work for simple shapes.
    if (HasOneRunPerRow(runs)) return runs.size();
    graph_.Link(runs, eightConnected);
    if (graph_.holeCount() == 0) return runs.size();
    // Each run has two places, its left and its right end.
    onOutline_.assign(2 * runs.size(), false);
    graph_.Walk(RunGraph::kStartOfOutline,
                [&](RunEnd place, RunEnd) { onOutline_[place.index()] = true; });
    size_t last = 0;
    for (uint32_t i = 1; i < runs.size(); ++i) {
      PixelRun& run = runs[i];
      // A left end that is off the outer outline borders a hole, so the run is joined to the one
      // before it and its slot takes the gap. In a 3 by 3 ring the middle row has [0, 1) and [2,
      // 3): the first becomes [0, 3) and the second slot holds the gap [1, 2). The swap then moves
      // later runs ahead of such gaps, leaving 3 runs and 1 gap.
      if (onOutline_[RunEnd::Left(i).index()]) {
        std::swap(runs[++last], run);
      } else {
        run = {std::exchange(runs[last].end, run.end), run.begin, run.y};
      }
    }
    return last + 1;
  }

 private:
  RunGraph graph_;
  std::vector<uint8_t> onOutline_;  // by place
};

}  // namespace

bool ParticleEncodingOptions::HasRegion() const { return roi && roi->contourCount > 0; }

ParticleEncoding::ParticleEncoding(const GRImage_struct* image,
                                   const ParticleEncodingOptions& options)
    : particles_(FindParticles(image, options)),
      width_(image->width),
      height_(image->height),
      eightConnected_(options.eightConnected) {
  // Rejecting comes before filling, so a particle within the hole of a rejected one is not
  // swallowed and stays on its own.
  if (options.rejectBorder)
    RemoveParticlesWith(particles_, [&](const PixelRun& run) { return ReachesEdge(run, image); });
  if (options.fillHoles) FillHoles();
}

ParticleEncoding::ParticleEncoding(int width, int height, const LabelledRuns& labelled,
                                   bool eightConnected)
    : particles_(labelled), width_(width), height_(height), eightConnected_(eightConnected) {}

// `flags` needs an entry for every particle. The marks of filled holes go by the old numbers, so
// they are cleared and HadHolesFilled returns false from here on.
void ParticleEncoding::KeepOnly(std::span<const uint8_t> flags) {
  LargeVector<uint32_t> remaining(count());  // runs of each
  for (int32_t i = 0; i < count(); ++i) {
    if (flags[i]) remaining[i] = uint32_t(particles_[i].size());
  }
  particles_.Keep(remaining);
  filled_.clear();
}

void ParticleEncoding::FillHoles() {
  LargeVector<uint32_t> remaining(count());  // runs of each
  particles_.InParallel(/*costOfRun=*/256, [&](int32_t begin, int32_t end) {
    HoleFiller filler;
    for (int32_t i = begin; i < end; ++i)
      remaining[i] = uint32_t(filler.Fill(particles_[i], eightConnected_));
  });

  // Particles come in their order, so each after those that enclose it.
  std::vector<bool> inHole(size_t(width_) * height_);  // by pixel
  const auto at = [&](int x, int y) { return inHole.begin() + int64_t{y} * width_ + x; };
  for (int32_t i = 0; i < count(); ++i) {
    const PixelRuns runs = particles_[i], gaps = runs.subspan(remaining[i]);
    // One pixel decides, because a connected particle lies either wholly within a hole or wholly
    // outside it. Its own gaps need no marking, as the enclosing gaps cover them already.
    if (*at(runs[0].begin, runs[0].y)) {
      remaining[i] = 0;
      continue;
    }
    for (const PixelRun& gap : gaps) std::fill(at(gap.begin, gap.y), at(gap.end, gap.y), true);
    // Pushed for the remaining particles only, so that the positions match the numbers after Keep.
    filled_.push_back(!gaps.empty());
  }
  particles_.Keep(remaining);
}
