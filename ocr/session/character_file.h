// Character-set files. `encoding` is that of the caller's texts, and becomes the thread's. Failures
// are thrown.
#pragma once

#include "ocr/session/session.h"
#include "platform/services/runtime/encoding.h"

namespace Ocr {

// The description may be null.
void WriteCharacterSetFile(const Session& session, const char* path, const char* description,
                           StringEncoding encoding = StringEncoding::kSingleByte);

// `mode` is an OcrFileMode_enum, and `description` may be null. A text that cannot be converted
// stays as it is, and fails the call at its end.
void ReadCharacterSetFile(Session& session, const char* path, OcrText description, uint32_t mode,
                          bool keepCharacters,
                          StringEncoding encoding = StringEncoding::kSingleByte);

}  // namespace Ocr
