/* The simple gauges for the graphical environment; see ovra/path_edges.h. Paths are arrays of
 * Point_struct. */
#pragma once

#include "gw/types.h"
#include "ovra/path_edges.h"

OVRA_BEGIN

typedef struct GW_EdgeParameters {
  int32_t contrast, width, steepness;
} GW_EdgeParameters;

/* Both are one less than in EdgeOptions_v1. */
typedef struct GW_SubpixelSettings {
  int32_t interpolation; /* 1 quadratic, 2 cubic spline, 3 derivative peak */
  int32_t factor;        /* from 0 */
} GW_SubpixelSettings;

typedef struct GW_PathEdge {
  float position, contrast;
  int32_t polarity;
  float reserved;
} GW_PathEdge;

/* Fill an array of GW_PathEdge and one of PointFloat. A selection beyond its range means the
 * nearest one. */
OVRA_API void GW_EdgeTool(const GW_GRImage_struct* image, GWHandle path,
                          const GW_SubpixelSettings* subpixel, const GW_EdgeParameters* parameters,
                          GWHandle edges, GWHandle points, int32_t* count, GW_Error_struct* error);
OVRA_API void GW_EdgeTool_v2(const GW_GRImage_struct* image, GWHandle path,
                             const GW_SubpixelSettings* subpixel, int32_t selection,
                             const GW_EdgeParameters* parameters, GWHandle edges, GWHandle points,
                             int32_t* count, GW_Error_struct* error);

typedef struct GW_SimpleEdgeThreshold {
  int32_t type, threshold, hysteresis;
} GW_SimpleEdgeThreshold;

/* Fills an array of PointFloat; without an edge it stays as it was. */
OVRA_API void GW_SimpleEdge(const GW_GRImage_struct* image, GWHandle path,
                            const GW_SimpleEdgeThreshold* threshold, int32_t subpixel,
                            int32_t process, GWHandle edges, int32_t* count,
                            GW_Error_struct* error);

/* In the opposite order to GW_SubpixelSettings, and a factor other than 0 counts 2 more. */
typedef struct GW_CaliperSubpixel {
  int32_t factor, interpolation;
} GW_CaliperSubpixel;

typedef struct GW_CaliperPair {
  float firstIndex, firstContrast; /* the index counts all edges of the path, from 0 */
  float secondIndex, secondContrast;
  float distance, score;
} GW_CaliperPair;

/* Fills an array of GW_CaliperPair, and one with two PointFloat for each pair. */
OVRA_API void GW_CaliperTool(const GW_GRImage_struct* image, GWHandle path,
                             const GW_CaliperSubpixel* subpixel,
                             const GW_EdgeParameters* parameters, const CaliperOptions* options,
                             GWHandle pairs, GWHandle points, int32_t* count,
                             GW_Error_struct* error);

/* `line` is two points. Each two Point_struct of `offsets`, added to them, give a further line.
 * `lengths` gets a float for each line; from the first that misses the image on they are 0. */
OVRA_API void GW_LineGauge(const GW_GRImage_struct* image, const Point_struct* line,
                           const GW_SubpixelSettings* subpixel, const GW_EdgeParameters* parameters,
                           uint32_t mode, GWHandle offsets, const PixelCoordinateSystem* reference,
                           const PixelCoordinateSystem* measurement, GWHandle lengths,
                           GW_Error_struct* error);
OVRA_API void GW_LineGauge_v2(const GW_GRImage_struct* image, const Point_struct* line,
                              const GW_SubpixelSettings* subpixel,
                              const GW_EdgeParameters* parameters, uint32_t mode, GWHandle offsets,
                              const CoordinateSystem* reference,
                              const CoordinateSystem* measurement, GWHandle lengths,
                              GW_Error_struct* error);

/* Either result may be NULL. */
OVRA_API void GW_RotationDetect(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                const PointFloat* firstCentre, const PointFloat* secondCentre,
                                int32_t radius, int32_t precision, double* degrees, double* radians,
                                GW_Error_struct* error);

OVRA_END
