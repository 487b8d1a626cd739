// The options of curve extraction; ovra/curves.h gives their meanings and ranges.
#pragma once

#include "ovra/curves.h"
#include "platform/services/runtime/status.h"

inline constexpr CurveOptions kDefaultCurveOptions{.mode = OVRA_CURVES_EDGE,
                                                   .edgeThreshold = 75,
                                                   .filterSize = OVRA_CURVE_FILTER_NORMAL,
                                                   .minimumLength = 25,
                                                   .rowStep = 15,
                                                   .columnStep = 15,
                                                   .maximumEndGap = 10,
                                                   .closedOnly = false,
                                                   .subpixel = false};

// In an option list, the fields of CurveOptions have the ids from 0 in their order.
inline constexpr int kCurveOptionCount = 9;

// The lists of feature-based matching swap the filter sizes 0 and 1.
enum class FilterCoding { kPlain, kSwapped };

// False for an id that is no curve option. A refused value throws the field's code and changes
// nothing. Mode and filter size must be whole; other numbers lose their fraction.
bool SetCurveOption(CurveOptions& options, uint16_t id, double value, FilterCoding coding);

// The code of the first field that is out of range.
Status ValidateCurveOptions(const CurveOptions& options);
