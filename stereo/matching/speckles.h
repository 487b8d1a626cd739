#pragma once

#include "ovra/stereo.h"
#include "platform/kernels/kernel.h"

namespace Stereo {

// Sets small areas of like disparities to `invalid`. Pixels within 1 of that belong to no area.
template <class T>
void FilterSpeckles(Plane<T> disparity, T invalid,
                    const CorrespondenceFilterOptions_struct& filter);

}  // namespace Stereo
