// An image keeps the particles that were last found in it, for the calls that measure them by
// number, until its pixels are written. They are neither copied nor stored with it. An engine that
// only needs particles makes a ParticleEncoding of its own.
//
// Callers hold the write lock. Failures are thrown.
#pragma once

#include "particles/encoding/encoding.h"

// Always finds the particles anew: the pixels may have been written through their address.
const ParticleEncoding& GetParticleEncoding(GRImage_struct* image, bool eightConnected);

// Fails with kParticlesNotCounted.
const ParticleEncoding& KeptParticleEncoding(GRImage_struct* image);

// For an image whose pixels this call leaves as they are.
const ParticleEncoding& KeepParticleEncoding(GRImage_struct* image, ParticleEncoding encoding);

// For a destination that this call paints with these particles of the source, which is left without
// any.
void TransferParticleEncoding(GRImage_struct* source, GRImage_struct* destination,
                              ParticleEncoding encoding);

// The image forgets its particles.
void InvalidateParticleEncoding(GRImage_struct* image);
