// The option records of the C functions. Applying stops at the first field that is refused, which
// is thrown, and null resets the record's group. Filling skips a null record.
#pragma once

#include "ocr/session/settings.h"

namespace Ocr {

// Without the record's valid characters, which a read takes only for itself.
void Apply(const TextReadOptions* options, Settings& settings);
void Apply(const CharThresholdOptions* options, Settings& settings);
void Apply(const CharThresholdOptions2* options, Settings& settings);
void Apply(const CharSpacingOptions* options, Settings& settings);
void Apply(const CharSpacingOptions2* options, Settings& settings);

// The first `count` entries.
void ApplyValidCharacters(const TextReadOptions& options, uint32_t count, ValidCharacters& valid);

void Fill(TextReadOptions* options, const Settings& settings);
void Fill(CharThresholdOptions* options, const Settings& settings);
void Fill(CharThresholdOptions2* options, const Settings& settings);
void Fill(CharSpacingOptions* options, const Settings& settings);
void Fill(CharSpacingOptions2* options, const Settings& settings);

}  // namespace Ocr
