// The reader of PDF417 symbols. Its thresholds decide which symbols are read, so they are fixed
// wherever no reason is given.
#pragma once

#include "codes/matrix/entry/read_codes.h"

// Locates, cuts out and decodes PDF417 symbols of dark bars.
Code2DReadResults ReadPDF417AtLevel(GreyView image, int level, const Code2DReadOptions& options);

// Those that the bars of other codes outshine.
Code2DReadResults ReadHiddenPDF417AtLevel(GreyView image, int level,
                                          const Code2DReadOptions& options);

inline constexpr Code2DReader kPDF417Reader{ReadPDF417AtLevel, /*hasWholeImagePasses=*/false,
                                            ReadHiddenPDF417AtLevel};
