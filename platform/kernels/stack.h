// One image from a stack of them, pixel by pixel. T is uint8_t, int16_t or uint16_t. The stack is
// not empty. `out`, whose size counts, begins at row `top` of the planes and may lie in one of
// them.
#pragma once

#include <span>

#include "platform/kernels/kernel.h"

// The exact mean, truncated toward zero.
template <class T>
void StackMean(std::span<const Plane<const T>> stack, Plane<T> out, int top);

// The middle value, or the upper of the two.
template <class T>
void StackMedian(std::span<const Plane<const T>> stack, Plane<T> out, int top);
