/*
 * Stores the characters and settings of a session in a file and reads them back. The file is an
 * image: a COCRSessionExtraInfo block is attached to a carrier, 1 x 1 pixel when written, so the
 * image writer and reader do the file work. Reading converts the texts inside the block that it
 * found, before they reach the session, and then applies characters and settings as the mode asks.
 */
#include "ocr/session/character_file.h"

#include "ocr/session/extra_info.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/scratch_image.h"

namespace Ocr {
namespace {

// The parts of a file that the caller has asked for.
struct WantedParts {
  COCRSessionExtraInfo& file;
  bool characters, description;
};

// Runs as a callback, so `context` carries the WantedParts. A text is assigned only once its
// conversion has succeeded, so a failing one keeps its bytes while the rest are still converted.
// The first failure is returned, but a lack of memory is thrown at once.
Status ConvertTexts(void* context, StringEncoding from, StringEncoding to) {
  const WantedParts& wanted = *static_cast<WantedParts*>(context);
  Status first = kSuccess;
  const auto convert = [&](std::string& text) {
    const Status status =
        StatusOf([&] { text = ConvertEncoding(text, from, to).substr(0, kLongestText); });
    ThrowUnless(status != kOutOfMemory, status);
    if (first == kSuccess) first = status;
  };
  int32_t& substitution = wanted.file.settings.values.substitution;
  // A byte above 127 is no whole character in UTF-8, so it could not stand alone as the
  // substitute.
  if (to == StringEncoding::kUtf8 && substitution > 127) substitution = '?';
  if (wanted.characters) {
    for (TrainedCharacter& character : wanted.file.characters) convert(character.value);
  }
  if (wanted.description) convert(wanted.file.description);
  return first;
}

// A reference from the file takes the place of a kept one with the same value, because it is
// appended later. Without characters in the file the choice of classifier stays.
void AddCharacters(Session& session, std::vector<TrainedCharacter>& characters,
                   bool keepCharacters) {
  // A failure leaves the session as it was.
  CharacterList all = keepCharacters ? session.characters : CharacterList();
  bool olderClassifier = session.olderClassifier;
  for (TrainedCharacter& character : characters) {
    olderClassifier = (character.featureCode & kBitmapFeatures) == 0;  // the last one decides
    all.Append(std::move(character));
  }
  session.characters = std::move(all);
  session.olderClassifier = olderClassifier;
}

}  // namespace

void WriteCharacterSetFile(const Session& session, const char* path, const char* description,
                           StringEncoding encoding) {
  SetEncoding(encoding);
  const auto file = NewComObject<COCRSessionExtraInfo>();
  file->version = session.versionToWrite;
  file->description = description ? description : "";
  ThrowUnless(file->description.size() <= kLongestText, kOcrDescriptionTooLong);
  file->characters.assign(session.characters.all().begin(), session.characters.all().end());
  file->settings = StoredSettings(session.settings);

  const AutoGRImage carrier(OVRA_IMAGE_U8, 1, 1);
  ThrowIfError(SetExtraInfo(carrier, COCRSessionExtraInfo::kClassId, file.get()));
  ThrowIfError(SetStringEncodingCustomKey(carrier));
  ThrowIfError(Common_WriteImageAndLumenoInfo(carrier, path));
}

void ReadCharacterSetFile(Session& session, const char* path, OcrText description, uint32_t mode,
                          bool keepCharacters, StringEncoding encoding) {
  SetEncoding(encoding);
  const AutoGRImage carrier(OVRA_IMAGE_U8);
  ThrowIfError(ReadImageAndLumenoInfo(carrier, path));
  // A bad mode is reported only once the file could be read; the session has not changed by then.
  ThrowUnless(mode <= OVRA_OCR_FILE_SETTINGS, kOcrBadReadMode);
  auto* file =
      dynamic_cast<COCRSessionExtraInfo*>(FindExtraInfo(carrier, COCRSessionExtraInfo::kClassId));
  ThrowUnless(file, kOcrNotACharacterSetFile);

  WantedParts wanted{*file, mode != OVRA_OCR_FILE_SETTINGS, description != nullptr};
  const Status converted = CheckAndApplyStringDataConversion(carrier, ConvertTexts, &wanted);
  ThrowUnless(converted != kOutOfMemory, converted);
  if (description) CopyToField(file->description, description);
  if (wanted.characters) AddCharacters(session, file->characters, keepCharacters);
  if (mode != OVRA_OCR_FILE_CHARACTERS) file->settings.ApplyTo(session.settings);
  ThrowIfError(converted);
}

}  // namespace Ocr
