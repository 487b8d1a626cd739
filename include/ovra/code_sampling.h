/* What the Data Matrix and the QR reader have in common: how a symbol that was found becomes a
 * matrix of modules. It is resampled upright at a cell sample size of 1 to 7 pixels a module, a
 * cell filter makes one level of the pixels of each module, and the demodulation tells dark from
 * light. Of the settings that are left automatic, the reader keeps those that need the fewest
 * corrections; sample sizes are tried in the order 3, 1, 5, 7. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* For an option that the reader is to find out. The report tells what it found. */
enum { OVRA_CODE_AUTO = -2 };

typedef enum CodePolarity_enum {
  OVRA_CODE_DARK_ON_LIGHT = 0,
  OVRA_CODE_LIGHT_ON_DARK = 1
} CodePolarity_enum;

typedef enum CellFilterMode_enum {
  OVRA_CELL_FILTER_AVERAGE = 0,
  OVRA_CELL_FILTER_MEDIAN = 1,            /* the level just below the middle */
  OVRA_CELL_FILTER_CENTRAL_AVERAGE = 2,   /* of the middle 1 x 1 to 3 x 3 pixels */
  OVRA_CELL_FILTER_HIGH_AVERAGE = 3,      /* of the lighter half */
  OVRA_CELL_FILTER_LOW_AVERAGE = 4,       /* of the darker half */
  OVRA_CELL_FILTER_VERY_HIGH_AVERAGE = 5, /* of the lightest ninth */
  OVRA_CELL_FILTER_VERY_LOW_AVERAGE = 6,  /* of the darkest ninth */
  OVRA_CELL_FILTER_ALL = 8                /* each in turn; the report does not tell which read */
} CellFilterMode_enum;

typedef enum DemodulationMode_enum {
  OVRA_DEMODULATE_HISTOGRAM = 0,      /* by one threshold for the whole symbol */
  OVRA_DEMODULATE_LOCAL_CONTRAST = 1, /* each module against its neighbours */
  OVRA_DEMODULATE_COMBINED = 2,       /* by the threshold, and near it against the neighbours */
  OVRA_DEMODULATE_ALL = 3             /* the first, and the other two if that fails */
} DemodulationMode_enum;

OVRA_END
