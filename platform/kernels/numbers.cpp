/*
 * Gives LimitedTo its limits for the six type pairs instantiated below; a further pair needs a
 * line of its own here, or its use does not link.
 */
#include "platform/kernels/numbers.h"

template <std::integral T, std::floating_point From>
const From HiddenRange<T, From>::lowest = kLowest<T>;
template <std::integral T, std::floating_point From>
const From HiddenRange<T, From>::highest = kHighest<T>;

template struct HiddenRange<uint8_t, float>;
template struct HiddenRange<uint8_t, double>;
template struct HiddenRange<int16_t, float>;
template struct HiddenRange<int16_t, double>;
template struct HiddenRange<uint16_t, float>;
template struct HiddenRange<uint16_t, double>;
