// Adds characters of an image to a set.
#pragma once

#include <optional>

#include "ocr/reading/text_region.h"
#include "ocr/session/session.h"

namespace Ocr {

// The character at `index` gets the whole text as its value; without an index, each character gets
// a byte of it. Throws.
void TrainFromImage(Session& session, const GRImage_struct* image, const ROI_struct* roi,
                    Orientation orientation, const char* text, std::optional<int32_t> index);

inline std::optional<int32_t> OneOrAll(int32_t index) {
  return index == OVRA_ALL_CHARACTERS ? std::nullopt : std::optional(index);
}

}  // namespace Ocr
