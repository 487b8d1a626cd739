// Dials with a needle. Angles run clockwise on the screen here. Everything throws.
#pragma once

#include <span>
#include <vector>

#include "ovra/instruments.h"
#include "platform/services/images/images.h"

struct MeterScale {
  PointFloat base;
  std::vector<PointFloat> arc, circle;  // the arc is the part of the circle from start to end
};

// Each line is two points, the first at the needle's tip.
MeterScale GetMeterArcFromLinesImpl(std::span<const Point_struct> startLine,
                                    std::span<const Point_struct> endLine);
MeterScale GetMeterArcFromPointsImpl(PointFloat base, PointFloat start, PointFloat end);

// An empty arc is kTooFewPoints, a mode that is no NeedleMode_enum kMeterBadMode. `needleEnd` is
// written even when the arc turns out to have no angle.
void ReadMeterImpl(const GRImage_struct* image, PointFloat base, std::span<const PointFloat> arc,
                   uint32_t needleMode, PointFloat& needleEnd, double& percentage);
