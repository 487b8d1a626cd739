// The text of any code.
#pragma once

#include <string>

#include "platform/services/runtime/status.h"

// The library's own text, else the acquisition driver's for a code in its ranges, else the text of
// kUnknownError.
std::string ErrorText(Status code);
