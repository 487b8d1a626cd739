// A flat field estimated from the picture itself; ovra/flat_field.h has the rules.
#pragma once

#include <vector>

#include "ovra/flat_field.h"
#include "platform/services/runtime/status.h"

// `mask`, `samplesOut` and `roi` may be null. With rejection `samplesOut` becomes 1 on the pixels
// that were left for the fit and 0 on the others.
Status EstimateFlatFieldModelImage(const GRImage_struct* source, const GRImage_struct* mask,
                                   GRImage_struct* destination, GRImage_struct* samplesOut,
                                   const ROI_struct* roi,
                                   const FlatFieldModelParameters_struct& parameters,
                                   const FlatFieldRejectionOptions_struct& rejection);

// The model as PolynomialFit::Coefficients gives it. `median`, if given, receives the middle one of
// the distinct values of its image.
Status EstimateFlatFieldModelCoefficients(const GRImage_struct* source, const GRImage_struct* mask,
                                          const FlatFieldModelParameters_struct& parameters,
                                          const FlatFieldRejectionOptions_struct& rejection,
                                          std::vector<double>& coefficients, int32_t* median);
