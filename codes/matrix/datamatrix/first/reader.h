// The first generation of the Data Matrix reader. Its thresholds decide which symbols are read, so
// they are fixed wherever no reason is given.
#pragma once

#include "codes/matrix/entry/read_codes.h"

// A Code2DReader's function.
Code2DReadResults ReadDataMatrixAtLevel(GreyView image, int level,
                                        const Code2DReadOptions& options);
