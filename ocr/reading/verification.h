// Grades print against the references of the values that are expected in it.
#pragma once

#include "ocr/reading/text_region.h"
#include "ocr/session/session.h"

namespace Ocr {

// A value for each position of the text, its spaces and separators included.
using ExpectedValues = std::vector<std::string_view>;

// A byte for each position; null has none.
ExpectedValues BytesOf(const char* text);

// A score for each character; ovra/ocr.h has the rules. `thresholded` may be null. Throws.
std::vector<int32_t> VerifyText(const Session& session, const GRImage_struct* image,
                                const ROI_struct* roi, Orientation orientation,
                                const ExpectedValues& expected,
                                GRImage_struct* thresholded = nullptr);

}  // namespace Ocr
