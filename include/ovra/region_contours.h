/* What one contour of a region is made of. */
#pragma once

#include "ovra/regions.h"

/* Not the numbers of ContourKind_enum. */
typedef enum ContourShape_enum {
  OVRA_SHAPE_OF_UNKNOWN_KIND = 0,
  OVRA_SHAPE_OF_POINT = 1,       /* Point_struct */
  OVRA_SHAPE_OF_LINE = 2,        /* two Point_struct */
  OVRA_SHAPE_OF_RECT = 3,        /* Rect_struct */
  OVRA_SHAPE_OF_OVAL = 4,        /* Rect_struct, the box around it */
  OVRA_SHAPE_OF_CLOSED_LIST = 5, /* ContourPointList_struct, the last point equal to the first */
  OVRA_SHAPE_OF_OPEN_LIST = 6,   /* ContourPointList_struct */
  OVRA_SHAPE_OF_ANNULUS = 7,     /* Annulus */
  OVRA_SHAPE_OF_ROTATED_RECT = 8 /* RotatedRect */
} ContourShape_enum;

typedef struct ContourPointList_struct {
  Point_struct* points;
  uint32_t pointCount;
} ContourPointList_struct;

typedef struct ROIContourInfo_struct {
  uint32_t kind; /* ContourShape_enum */
  uint32_t pointCount;
  /* The words of ContourKind_enum in pairs, whatever they mean. The angle of a rotated rectangle,
   * its fifth, is left out. */
  Point_struct* points;
  RGB_struct colour;
} ROIContourInfo_struct;

typedef struct ROIContourInfo2_struct {
  uint32_t kind; /* ContourShape_enum, which tells the type of `shape` */
  RGB_struct colour;
  void* shape;
} ROIContourInfo2_struct;

OVRA_BEGIN

/* `id` is the identifier of a contour, not its index. One ovraDispose releases all of a result. */
OVRA_API ROIContourInfo_struct* ovraGetContourInfo(const ROI_struct* roi, uint32_t id);
OVRA_API ROIContourInfo2_struct* ovraGetContourInfo2(const ROI_struct* roi, uint32_t id);

OVRA_END
