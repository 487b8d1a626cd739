// Codes of other layers as the library's, and the text of any code.
#pragma once

#include <string>

#include "platform/services/runtime/status.h"

// For the statuses of pixel kernels. Results of component objects have StatusOfResult.
Status ConvertIppStatus(int32_t kernelStatus);

// The library's own text, else the acquisition driver's for a code in its ranges, else the text of
// kUnknownError.
std::string ErrorText(Status code);
