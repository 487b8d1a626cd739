// Regions for the levels of an image pyramid.
#pragma once

#include "platform/services/regions/roi.h"

// Every coordinate and radius times `factor`, rounded; angles stay, and so does a pixel of every
// box and ring. A failure changes nothing.
Status ScaleROI(const ROI_struct* source, double factor, ROI_struct* destination);
