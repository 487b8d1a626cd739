// Reading, and the cutting into characters that training and verification share with it. Of the
// session only the use counters change. Failures are thrown.
#pragma once

#include "ocr/reading/classification.h"
#include "ocr/reading/page.h"
#include "ocr/segmentation/pixel_strength.h"

namespace Ocr {

struct ReadRequest {
  const ValidCharacters& valid;
  int32_t limit;                 // of characters; 0 is as many as can be, of any value
  bool firstGeneration = false;  // classifies strictly
};

struct FoundCharacter : Segment {
  size_t line;
  GreyRange range{};
  Classification match{};
};

struct FoundText {
  std::vector<Line> lines;
  std::vector<FoundCharacter> characters;
  size_t lineCount = 1;  // of those that were kept

  GreyPlane PixelsOf(const FoundCharacter& character) const {
    return Within(lines[character.line].ink.pixels(), character.box);
  }
  // The space or line separator that goes before a character, if any.
  std::string_view Before(size_t index, const Settings& settings) const;
};

// Classifies only if asked to, or to choose among cuts or too many lines.
FoundText FindCharacters(const Session& session, Page& page, const ReadRequest& request,
                         bool classify);

struct ReadCharacter : FoundCharacter {
  OptionalLine frame;
};

struct Reading {
  std::string text;
  std::vector<ReadCharacter> characters;
  uint32_t lineCount;
};

// `thresholded` may be null.
Reading ReadText(const Session& session, const TextRegion& region, const ReadRequest& request,
                 GRImage_struct* thresholded = nullptr);

// With the session's own valid characters.
inline ReadRequest RequestOf(const Session& session, bool firstGeneration = false) {
  return {session.settings.valid, session.settings.valid.count(), firstGeneration};
}

}  // namespace Ocr
