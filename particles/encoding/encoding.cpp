#include "particles/encoding/encoding.h"

#include <algorithm>
#include <cstring>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/run_graph.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/roi_pixels.h"

namespace {

bool ReachesEdge(const PixelRun& run, const GRImage_struct* image) {
  return run.begin == 0 || run.end == image->width || run.y == 0 || run.y == image->height - 1;
}

void RemoveParticlesWith(ParticleRuns& particles, auto isRejected) {
  particles.Rewrite([&](int32_t, std::span<PixelRun> runs) {
    return std::ranges::any_of(runs, isRejected) ? 0 : runs.size();
  });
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

// Is given the particles in their order, so each after those that enclose it.
class HoleFiller {
 public:
  HoleFiller(int width, int height) : width_(width), inHole_(size_t(width) * height) {}

  bool IsEnclosed(PixelRuns particle) const {
    return inHole_[IndexOf(particle[0].begin, particle[0].y)];
  }

  // Joins the runs on both sides of each hole, and returns how many remain.
  size_t Fill(std::span<PixelRun> runs, bool eightConnected) {
    if (HasOneRunPerRow(runs)) return runs.size();
    graph_.Link(runs, eightConnected);
    if (graph_.holeCount() == 0) return runs.size();
    onOutline_.assign(2 * runs.size(), false);
    graph_.Walk(RunGraph::kStartOfOutline,
                [&](RunEnd place, RunEnd) { onOutline_[place.index()] = true; });
    size_t last = 0;
    for (uint32_t i = 1; i < runs.size(); ++i) {
      const PixelRun run = runs[i];
      if (onOutline_[RunEnd::Left(i).index()]) {
        runs[++last] = run;
      } else {
        const auto row = inHole_.begin() + IndexOf(0, run.y);
        std::fill(row + runs[last].end, row + run.begin, true);
        runs[last].end = run.end;
      }
    }
    return last + 1;
  }

 private:
  int64_t IndexOf(int x, int y) const { return y * width_ + x; }

  int64_t width_;
  std::vector<bool> inHole_;  // by pixel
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
  if (options.rejectBorder)
    RemoveParticlesWith(particles_, [&](const PixelRun& run) { return ReachesEdge(run, image); });
  if (options.fillHoles) FillHoles();
}

ParticleEncoding::ParticleEncoding(int width, int height, const LabelledRuns& labelled,
                                   bool eightConnected)
    : particles_(labelled), width_(width), height_(height), eightConnected_(eightConnected) {}

void ParticleEncoding::KeepOnly(std::span<const uint8_t> flags) {
  particles_.Rewrite([&](int32_t particle, std::span<PixelRun> runs) {
    return flags[particle] ? runs.size() : 0;
  });
  filled_.clear();
}

void ParticleEncoding::FillHoles() {
  HoleFiller filler(width_, height_);
  particles_.Rewrite([&](int32_t, std::span<PixelRun> runs) -> size_t {
    if (filler.IsEnclosed(runs)) return 0;
    const size_t remaining = filler.Fill(runs, eightConnected_);
    filled_.push_back(remaining < runs.size());
    return remaining;
  });
}
