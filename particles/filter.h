// Keeps or removes particles by their measurements.
#pragma once

#include <span>

#include "gw/particles.h"
#include "particles/encoding/encoding.h"

// A particle matches when it meets any criterion. Those that match stay, or with `rejectMatches`
// the others; without criteria all stay. One whose calibrated measurement is not valid goes.
//
// `destination` is grey and may be the source. It takes the source's size and attributes, and shows
// the remaining particles with the value 1; with nothing to do, it is a copy. It keeps them for
// measuring. A failure of the arguments leaves it alone; after any, `count` is 0.
Status ParticleFilter4Impl(GRImage_struct* source, GRImage_struct* destination,
                           const ParticleEncodingOptions& options,
                           std::span<const ParticleFilterCriterion> criteria, bool rejectMatches,
                           int32_t& count);
