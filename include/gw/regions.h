/* Regions of interest as the graphical environment holds them. */
#pragma once

#include "gw/types.h"
#include "ovra/regions.h"

typedef struct GW_ROIContour {
  uint32_t excluded; /* 0: the contour adds its inside to the region; 1: it takes it away */
  uint32_t kind;     /* ContourKind_enum */
  GWHandle words;    /* int32_t, as the kind describes them */
} GW_ROIContour;

typedef struct GW_ROI {
  GWHandle bounds;   /* four int32_t: left, top, right, bottom. Written, but never relied on */
  GWHandle contours; /* GW_ROIContour */
} GW_ROI;

/* An upright rectangle, right and bottom outside, turned about its centre by `angle` degrees. */
typedef struct GW_RotatedRect {
  int32_t left, top, right, bottom;
  double angle;
} GW_RotatedRect;
