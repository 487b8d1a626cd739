/* Defect maps: where a matched part differs from its template. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Gives a map for each match of the last search in `image` (U8, I16 or U16) that was asked for
 * them, as far as there are images in defectMaps; spare ones stay as they are. The search leaves
 * what this needs on the image, where it stays until the pixels change. It goes with copies, but
 * not into files.
 *
 * A map has the template's size and should be a float image; any other is converted to its type.
 * Each pixel is the mean of (template - image)^2 over a square of windowSize, 1 to 4096, mirrored
 * at the edges. An even size reaches further right and down. Pixels that the template masks differ
 * by 0. If the template has weights s, a pixel is multiplied by 1 - (s - min s) / max s.
 *
 * The search region hides nothing, and beyond the image its edge goes on. So ground that reaches
 * there shows no defect, but a part that the edge cuts off does where it is not seen.
 *
 * ovraMatchPattern4, which needs its option 200 for this, first takes each side's mean off, so a
 * change of brightness does not show; one of contrast does.
 *
 * A search by edge points, which needs its option 28, also scales each side to a sum of squares of
 * 1. Contrast then does not show either, and the values are tiny: times the template's area they
 * count in its variance. It lays the template on whole pixels, so sharp edges show faintly in a
 * good part too, and at the template's own size: of a good part of 110 percent the whole outline
 * shows, stronger than a stain. So search without scale.
 *
 * The maps of a calibrated image are calibrated too: a pixel has the real-world position of the
 * place that it shows. Under a lens or a tilted plane that holds for an unturned match. A turned
 * one is exact at the map's pixel (0, 0) and drifts from there, by 10 % of the distance at a tilt
 * of 17 degrees: correct such an image before the search. */
OVRA_API int ovraCalculateDefectMap(const GRImage_struct* image, int32_t windowSize,
                                    GRImage_struct* const* defectMaps, int32_t numDefectMaps);

OVRA_END
