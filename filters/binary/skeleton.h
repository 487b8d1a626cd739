// Thinning of binary images to lines; ovra/binary.h has the rules.
#pragma once

#include "ovra/binary.h"
#include "platform/services/images/images.h"

Status SkeletonImpl(const GRImage_struct* source, GRImage_struct* destination, int method);
