#include "particles/pictures.h"

#include <algorithm>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "particles/encoding/cache.h"
#include "particles/encoding/paint.h"
#include "particles/measurement/hull.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Up to which a grey type can count.
uint32_t LargestLabel(uint32_t type) {
  uint32_t largest = 0;
  ForGreyType(type, [&]<class P>(P) {
    largest = (1u << std::numeric_limits<ValueOf<P>>::digits) - std::is_integral_v<ValueOf<P>>;
  });
  return largest;
}

class ParticleHulls {
 public:
  explicit ParticleHulls(const ParticleRuns& particles) : particles_(particles) {
    if (particles.count() == 0) return;
    const PixelRuns last = particles[particles.count() - 1];
    hulls_ = NewLargeArray<PixelRun>(PlaceOf(last) + last.size());
    constexpr size_t kCostOfRun = 128;
    particles.InParallel(kCostOfRun, [&](int32_t begin, int32_t end) {
      HullFinder finder;
      for (int32_t i = begin; i < end; ++i)
        std::ranges::copy(finder.HullParticle(particles[i]), &hulls_[PlaceOf(particles[i])]);
    });
  }

  // With the value 1. Hulls may overlap, so it is the rows that are shared out.
  void Paint(GRImage_struct* image) const {
    ParallelRows(image->height, image->width, [&](int begin, int end) {
      for (int32_t i = 0; i < particles_.count(); ++i) {
        const PixelRuns particle = particles_[i];
        const int top = particle.front().y, bottom = particle.back().y + 1;
        if (top >= end) break;  // as are all further ones
        if (bottom <= begin) continue;
        const PixelRun* const hull = &hulls_[PlaceOf(particle)];
        PaintRuns({hull + std::max(begin, top) - top, hull + std::min(end, bottom) - top}, image,
                  1);
      }
    });
  }

 private:
  // A hull has a run for each row, so it finds room where the particle has its own runs.
  size_t PlaceOf(PixelRuns particle) const { return particle.data() - particles_[0].data(); }

  const ParticleRuns& particles_;
  LargeArray<PixelRun> hulls_;
};

}  // namespace

Status Label2Impl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected,
                  int32_t& count) {
  count = 0;
  return StatusOf([&] {
    const uint32_t largest = LargestLabel(destination->type);
    LabelledParticles labelled{source->width, source->height, eightConnected,
                               LabelledRuns(source, eightConnected)};
    const int32_t found = labelled.runs.count();
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    const FoundParticles& kept = TransferParticles(source, destination, std::move(labelled));
    // Last, as it cannot fail: the source may be painted over.
    std::get<LabelledParticles>(kept).runs.Paint(destination, largest);
    ForgetDeepGreys(destination);
    count = found;
  });
}

Status ConvexHullImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected) {
  return StatusOf([&] {
    ThrowUnless(IsGrey(destination->type), kTypeNotSupported);
    const ParticleHulls hulls(GetParticleEncoding(source, eightConnected).particles());
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    // Nothing fails from here on: the source may be painted over.
    ThrowIfError(ClearImage(destination));
    hulls.Paint(destination);
    ForgetDeepGreys(destination);
    InvalidateParticleEncoding(destination);
  });
}
