/* Rakes for the graphical environment; ovra/rakes.h describes them. `firstEdges` and `lastEdges`
 * are arrays of EdgeInfo; OVRA_PROCESS_FIRST leaves the latter alone. A failure empties all three.
 */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/rakes.h"

OVRA_BEGIN

/* The elements of `lines` and of `arcs`, with an array of EdgeInfo and one of double. */
typedef struct GW_SearchLineReport {
  SearchLine line;
  GWHandle edges, profile;
  uint32_t conversionOk;
} GW_SearchLineReport;

typedef struct GW_SearchArcReport {
  SearchArc arc;
  GWHandle edges, profile;
  uint32_t conversionOk;
} GW_SearchArcReport;

/* As ovraRake2 and ovraRake3. */
OVRA_API void GW_Rake2(const GW_GRImage_struct* image, const GW_ROI* roi,
                       const EdgeOptions* options, uint32_t process, uint32_t direction,
                       int32_t step, GWHandle firstEdges, GWHandle lastEdges, GWHandle lines,
                       GW_Error_struct* error);
OVRA_API void GW_Rake3(const GW_GRImage_struct* image, const GW_ROI* roi,
                       const EdgeOptions* options, uint32_t process, uint32_t direction,
                       int32_t noProfile, int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                       GWHandle lines, GW_Error_struct* error);

/* As ovraSpoke2 and ovraSpoke3; the last takes fractions of a degree. */
OVRA_API void GW_Spoke2(const GW_GRImage_struct* image, const GW_ROI* roi,
                        const EdgeOptions* options, uint32_t process, uint32_t direction,
                        int32_t step, GWHandle firstEdges, GWHandle lastEdges, GWHandle lines,
                        GW_Error_struct* error);
OVRA_API void GW_Spoke3(const GW_GRImage_struct* image, const GW_ROI* roi,
                        const EdgeOptions* options, uint32_t process, uint32_t direction,
                        int32_t noProfile, int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                        GWHandle lines, GW_Error_struct* error);
OVRA_API void GW_Spoke4(const GW_GRImage_struct* image, const GW_ROI* roi,
                        const EdgeOptions* options, uint32_t process, uint32_t direction,
                        int32_t noProfile, double step, GWHandle firstEdges, GWHandle lastEdges,
                        GWHandle lines, GW_Error_struct* error);

/* As ovraConcentricRake2 and ovraConcentricRake3. */
OVRA_API void GW_ConcentricRake2(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const EdgeOptions* options, uint32_t process, uint32_t direction,
                                 int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                                 GWHandle arcs, GW_Error_struct* error);
OVRA_API void GW_ConcentricRake3(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const EdgeOptions* options, uint32_t process, uint32_t direction,
                                 int32_t noProfile, int32_t step, GWHandle firstEdges,
                                 GWHandle lastEdges, GWHandle arcs, GW_Error_struct* error);

OVRA_END
