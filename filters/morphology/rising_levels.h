// Reconstruction by dilation on unsigned levels: uint8_t, uint16_t or uint32_t.
#pragma once

#include <vector>

#include "filters/padded_plane.h"
#include "ovra/types.h"

template <class Level>
class RisingLevels {
 public:
  // A pixel passes its level to those under the element's entries that are not 0.
  RisingLevels(int width, int height, Plane<const int32_t> element);

  // The caller fills both; no level is above its ceiling.
  Plane<Level> ceiling() const { return ceiling_.plane(); }
  Plane<Level> levels() const { return levels_.plane(); }

  // Passes levels on, never above a ceiling, until nothing changes. The time is linear.
  void Solve();

 private:
  void Sweep(int direction);

  std::vector<Point_struct> moves_;
  PaddedPlane<Level> ceiling_, levels_;
};
