/* What the libraries that ship with this one call. Applications use ovra.h. */
#pragma once

#include "private/calibration.h"
#include "private/contour_details.h"
#include "private/contours.h"
#include "private/conversions.h"
#include "private/curves.h"
#include "private/dialogs.h"
#include "private/display.h"
#include "private/errors.h"
#include "private/filters.h"
#include "private/flat_field.h"
#include "private/host.h"
#include "private/lines.h"
#include "private/measurements.h"
#include "private/movies.h"
#include "private/particles.h"
#include "private/process.h"
