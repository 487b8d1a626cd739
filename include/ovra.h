/* The C interface. Start with ovra/types.h, ovra/images.h and ovra/errors.h.
 *
 * Every function may be called from any thread: a call locks its images, shared for reading and
 * alone for writing. A function that fails returns 0 or NULL, and ovraGetLastError tells why.
 * Whatever a function hands out is released with ovraDispose. */
#pragma once

#include "ovra/arithmetic.h"
#include "ovra/borders.h"
#include "ovra/cast.h"
#include "ovra/comparison.h"
#include "ovra/copy.h"
#include "ovra/cores.h"
#include "ovra/curves.h"
#include "ovra/edge_tool.h"
#include "ovra/errors.h"
#include "ovra/files.h"
#include "ovra/fits.h"
#include "ovra/frequency.h"
#include "ovra/images.h"
#include "ovra/label.h"
#include "ovra/lines.h"
#include "ovra/logic.h"
#include "ovra/lookup.h"
#include "ovra/measurements.h"
#include "ovra/morphology.h"
#include "ovra/particle_reports.h"
#include "ovra/pixels.h"
#include "ovra/profiles.h"
#include "ovra/rakes.h"
#include "ovra/regions.h"
#include "ovra/scaling.h"
#include "ovra/similarity.h"
#include "ovra/statistics.h"
#include "ovra/threshold.h"
#include "ovra/transforms.h"
#include "ovra/types.h"
