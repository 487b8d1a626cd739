// A character set: what a C caller holds by address and the host by number.
#pragma once

#include "frame/objects/thread_safe_object.h"
#include "ocr/session/characters.h"
#include "ocr/session/settings.h"

namespace Ocr {

// Of character-set files; each adds to the one before.
enum class FileVersion : uint32_t {
  kFirst = 0x10000,
  kMoreLimits = 0x10001,
  kRecordSize = 0x11000,
  kStrategies = 0x20000,
};

}  // namespace Ocr

struct CharSet_struct {
  Ocr::Settings settings;
  Ocr::CharacterList characters;
  uint32_t expectedLines = 0;  // 0 is any number
  Ocr::FileVersion versionToWrite = Ocr::FileVersion::kStrategies;
  bool olderClassifier = false;  // chosen by a file whose last character has no feature code
};

namespace Ocr {

using Session = CharSet_struct;
using SessionObject = ThreadSafeObject<Session, kNotAnOcrSession>;

}  // namespace Ocr
