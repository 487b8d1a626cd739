// An image keeps the particles that were last found in it, for the calls that measure them by
// number, until its pixels are written or it is calibrated. They are neither copied nor stored with
// it. An engine that only needs particles makes a ParticleEncoding of its own.
//
// Callers hold the write lock. Failures are thrown.
#pragma once

#include <variant>

#include "particles/encoding/encoding.h"

// Who only counts or labels particles needs no encoding: it is made for the first measurement.
struct LabelledParticles {
  int width, height;  // of the image
  bool eightConnected;
  LabelledRuns runs;
};
using FoundParticles = std::variant<ParticleEncoding, LabelledParticles>;

// Always finds the particles anew: the pixels may have been written through their address.
const ParticleEncoding& GetParticleEncoding(GRImage_struct* image, bool eightConnected);

// Fails with kParticlesNotCounted.
const ParticleEncoding& KeptParticleEncoding(GRImage_struct* image);

// For an image whose pixels this call leaves as they are. Returns the particles where they are
// kept.
const FoundParticles& KeepParticles(GRImage_struct* image, FoundParticles particles);

// For a destination that this call paints with these particles of the source, which is left without
// any.
const FoundParticles& TransferParticles(GRImage_struct* source, GRImage_struct* destination,
                                        FoundParticles particles);

// The image forgets its particles.
void InvalidateParticleEncoding(GRImage_struct* image);
