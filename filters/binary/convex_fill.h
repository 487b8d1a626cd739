// Fills the convex hull of each label; ovra/binary.h has the rules.
#pragma once

#include "platform/services/images/images.h"

Status ConvexImpl(const GRImage_struct* source, GRImage_struct* destination);
