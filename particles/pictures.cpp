#include "particles/pictures.h"

#include "particles/encoding/cache.h"
#include "particles/encoding/paint.h"
#include "particles/measurement/hull.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Up to which a grey type can count.
uint32_t LargestLabel(uint32_t type) {
  uint32_t largest = 0;
  ForGreyType(type, [&]<class P>(P) {
    largest = (1u << std::numeric_limits<ValueOf<P>>::digits) - std::is_integral_v<ValueOf<P>>;
  });
  return largest;
}

}  // namespace

Status Label2Impl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected,
                  int32_t& count) {
  count = 0;
  return StatusOf([&] {
    const uint32_t largest = LargestLabel(destination->type);
    const LabelledRuns labelled(source, eightConnected);
    ParticleEncoding encoding(source, labelled, eightConnected);
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    TransferParticleEncoding(source, destination, std::move(encoding));
    // Last, as it cannot fail: the source may be painted over.
    labelled.Paint(destination, largest);
    count = labelled.count();
  });
}

Status ConvexHullImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected) {
  return StatusOf([&] {
    ThrowUnless(IsGrey(destination->type), kTypeNotSupported);
    const ParticleRuns& particles = GetParticleEncoding(source, eightConnected).particles();
    HullFinder hulls(source->height);
    ThrowIfError(ResizeImage(destination, source->width, source->height));
    // Nothing fails from here on: the source may be painted over.
    ThrowIfError(ClearImage(destination));
    for (int32_t i = 0; i < particles.count(); ++i)
      PaintRuns(hulls.HullParticle(particles[i]), destination, 1);
    InvalidateParticleEncoding(destination);
  });
}
