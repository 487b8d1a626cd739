// Finds the trained character that a shape is nearest to.
#pragma once

#include "ocr/session/session.h"

namespace Ocr {

// All numbers are 0 for the substitution character.
struct Classification {
  std::string text;
  int distance = 0;
  int score = 0;  // the lead over the next best value, to 1000
  int verificationScore = 0;
  bool referenceFound = false;
};

// `valid` holds the values that may be read; empty is all. Under the `strict` rule a later
// character wins only if it is no worse by any measure, and none comes second.
Classification ClassifyCharacter(const Session& session, GreyPlane character, GreyRange range,
                                 std::string_view valid, bool strict);

// Of the characters that the session trains and compares.
uint32_t FeatureCodeOf(const Session& session);

// The acceptance level in 1024ths.
inline int AcceptanceOf(const ReadSettings& settings) {
  return int(settings.acceptanceLevel / 1000.0 * 1024);
}

}  // namespace Ocr
