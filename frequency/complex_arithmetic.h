// Arithmetic on complex images.
//
// `first` and `destination` are complex, and either operand may be the destination. `second` is a
// grey or complex image; when it is null, `constant` takes its place. If one of two operands is
// empty, the destination becomes a copy of the other. Adding and multiplying take the operands in
// either order. Division by zero gives NaN in both parts.
#pragma once

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

Status ComplexAddImpl(const GRImage_struct* first, const GRImage_struct* second,
                      GRImage_struct* destination, const Complex_struct* constant);
Status ComplexSubtractImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, const Complex_struct* constant);
Status ComplexMultiplyImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, const Complex_struct* constant);
Status ComplexDivideImpl(const GRImage_struct* first, const GRImage_struct* second,
                         GRImage_struct* destination, const Complex_struct* constant);
