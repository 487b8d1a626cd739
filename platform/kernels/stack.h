// One image from a stack of them, pixel by pixel. T is uint8_t, int16_t or uint16_t. The stack is
// not empty, and `out`, whose size counts, may be one of its planes.
#pragma once

#include <span>

#include "platform/kernels/kernel.h"

// The exact mean, truncated toward zero.
template <class T>
void StackMean(std::span<const Plane<const T>> stack, Plane<T> out);

// The middle value, or the upper of the two.
template <class T>
void StackMedian(std::span<const Plane<const T>> stack, Plane<T> out);
