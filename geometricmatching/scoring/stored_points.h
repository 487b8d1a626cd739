// The checks with which both kinds of template are loaded.
#pragma once

#include "frame/objects/property_exchange.h"
#include "geometricmatching/scoring/match.h"

namespace GeometricMatching {

inline void RequireSound(bool holds) { ThrowUnless(holds, kDataEndEarly); }

inline void ExchangeFields(PropertyExchange& exchange, PolarPoint& point) {
  exchange(point.radius, point.angle);
  RequireSound(IsNear(point.radius) && std::isfinite(point.angle));
}

}  // namespace GeometricMatching
