// Ranks in small windows by sorting networks, which need no branch.
#pragma once

#include "filters/window/window_filter.h"

inline bool HasMedianNetwork(Window window) {
  return window.width == window.height && (window.width == 3 || window.width == 5);
}

// Over the size of `out`, which is apart from `in`. T is a grey pixel.
template <class T>
void MedianByNetwork(Plane<const T> in, Plane<T> out, int side);

// The same for any rank and any window. The time grows a little faster than the window's area.
template <class T>
void RankByNetwork(Plane<const T> in, Plane<T> out, Window window, int rank);
