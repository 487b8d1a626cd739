/*
 * Offers creating, inspecting, editing, loading and storing a character set as C functions. An
 * export passes its steps and a lambda to a call wrapper, which reports the outcome under the
 * given number and name. Inspection holds the set for reading and edits hold it for writing; where
 * a null set is refused, Given precedes the hold. The file functions with option structures also
 * work without a set, whereas the ordinals for files require one.
 */
#include <algorithm>

#include "frame/calls/image_result.h"
#include "ocr/interface/calls.h"
#include "ocr/interface/options.h"
#include "ocr/session/character_file.h"
#include "private/ocr.h"

using namespace Ocr;

namespace {

// Serves both record layouts. The default argument for name is evaluated at the call, so errors
// carry the name of the export and not of this helper.
template <class Info>
Info* CharacterInfo(uint32_t id, const Session* set, int32_t index,
                    const char* name = __builtin_FUNCTION()) {
  const auto describe = [&] {
    // The lookup comes first, so a bad index is refused before a result is allocated.
    const TrainedCharacter& character = set->characters.At(index);
    auto info = NewResult<Info, &Info::value, &Info::characterImage, &Info::internalImage>();
    // The buffer has the full size of OcrText however short the value is. Here and below, each
    // part goes into its field as soon as it is made, so info holds it if a later part fails.
    CopyToField(character.value, info->value = NewResult<char>(sizeof(OcrText)).release());
    character.DrawPixels(info->characterImage =
                             NewImageForCaller(OVRA_IMAGE_U8, /*border=*/2).release());
    character.DrawMasks(info->internalImage =
                            NewImageForCaller(OVRA_IMAGE_U8, /*border=*/2).release());
    // Compiled only for a layout that has the field.
    if constexpr (requires { info->isReference; })
      info->isReference = character.reference != nullptr;
    return info;
  };
  return CCallReturning(id, {Given(set), Using(set)}, describe, name);
}

// Without a set, the work is done on a new one.
int FileCall(uint32_t id, Session* set, FunctionRef<void(Session&)> work, const char* name) {
  const auto run = [&] {
    // Lives for this one call. After a read without a set, the description and the options reach
    // the caller through the pointers, but the characters are gone with the spare.
    Session spare;
    work(set ? *set : spare);
  };
  // Without a set there is no shared object to hold, hence the empty list of steps.
  return set ? CCall(id, {Changing(set)}, run, name) : CCall(id, {}, run, name);
}

int ReadFile(const char* path, Session* set, OcrText description, TextReadOptions* read,
             auto* threshold, auto* spacing, const char* name = __builtin_FUNCTION()) {
  const auto load = [&](Session& session) {
    // Reading comes before the three Fill calls, so they report the settings as they stand after
    // the file was read, and a failed read leaves the option structures untouched. Mode and
    // keepCharacters are fixed here; Ord_2052 and Ord_2087 leave them to the caller.
    ReadCharacterSetFile(session, path, description, OVRA_OCR_FILE_ALL, /*keepCharacters=*/true);
    Fill(read, session.settings);
    Fill(threshold, session.settings);
    Fill(spacing, session.settings);
  };
  return FileCall(1076, set, load, name);
}

int WriteFile(const char* path, Session* set, const char* description, const TextReadOptions* read,
              const auto* threshold, const auto* spacing, const char* name = __builtin_FUNCTION()) {
  const auto store = [&](Session& session) {
    // The options are put into the set's own settings and stay there after the call. This is why
    // storing through here needs the hold for writing, while Ord_2053 manages with the one for
    // reading.
    Apply(read, session.settings);
    // The valid characters are applied apart from the rest of the read options, and need a
    // structure to take the count from.
    if (read) ApplyValidCharacters(*read, read->validCount, session.settings.valid);
    Apply(threshold, session.settings);
    Apply(spacing, session.settings);
    WriteCharacterSetFile(session, path, description);
  };
  return FileCall(1077, set, store, name);
}

// Draws a character's pixels or its masks, as the member pointer says. The record is compared by
// address and never read through, so a pointer that isn't one of the set's own characters is
// refused, even a CharSetEntryInfo made from this set.
int DrawRecord(const Session* set, const void* record, GRImage_struct* image,
               void (TrainedCharacter::*draw)(GRImage_struct*) const,
               const char* name = __builtin_FUNCTION()) {
  const auto run = [&] {
    const auto all = set->characters.all();
    const auto character =
        std::ranges::find_if(all, [&](const TrainedCharacter& own) { return &own == record; });
    ThrowUnless(character != all.end(), kOcrBadCharacterIndex);
    // The image takes on the character's size and 8 bits before drawing, whatever it held before.
    ThrowIfError(ResizeAndCastImage(image, character->width, character->height, OVRA_IMAGE_U8));
    (*character.*draw)(image);
  };
  return OrdinalCall({Given(set), Write(image), Using(set)}, run, name);
}

}  // namespace

extern "C" CharSet_struct* ovraCreateCharSet() {
  return CCallReturning(
      1075, {}, [] { return AdoptForCaller<DestroyThreadSafeObject>(SessionObject::Create()); });
}

extern "C" int32_t ovraGetCharCount(const CharSet_struct* set) {
  int32_t count = 0;
  // An empty set gives 0 and a refused call -1, so the two can be told apart.
  return CCall(1083, {Given(set), Using(set)},
               [&] { count = int32_t(set->characters.all().size()); })
             ? count
             : -1;
}

// Unlike ovraGetCharCount, this keeps the count apart from the outcome; on a refusal the caller's
// variable isn't written.
extern "C" int Ord_2034(const CharSet_struct* set, uint32_t* count) {
  return OrdinalCall({Given(set), NotNull(count), Using(set)},
                     [&] { *count = uint32_t(set->characters.all().size()); });
}

extern "C" CharSetEntryInfo* ovraGetCharInfo(const CharSet_struct* set, int32_t index) {
  return CharacterInfo<CharSetEntryInfo>(1078, set, index);
}

extern "C" CharSetEntryInfo2* ovraGetCharInfo2(const CharSet_struct* set, int32_t index) {
  return CharacterInfo<CharSetEntryInfo2>(1084, set, index);
}

extern "C" int Ord_2084(const CharSet_struct* set, const void* record, GRImage_struct* image) {
  return DrawRecord(set, record, image, &TrainedCharacter::DrawPixels);
}

extern "C" int Ord_2085(const CharSet_struct* set, const void* record, GRImage_struct* image) {
  return DrawRecord(set, record, image, &TrainedCharacter::DrawMasks);
}

extern "C" int ovraDeleteChar(CharSet_struct* set, int32_t index) {
  return CCall(1082, {Given(set), Changing(set)}, [&] {
    // The special index is tested first, since Delete would take it for a position.
    index == OVRA_ALL_CHARACTERS ? set->characters.Clear() : set->characters.Delete(index);
  });
}

extern "C" int ovraRenameChar(CharSet_struct* set, int32_t index, const char* value) {
  return CCall(1081, {Given(set), Changing(set)}, [&] { set->characters.Rename(index, value); });
}

extern "C" int ovraSetReferenceChar(CharSet_struct* set, int32_t index, uint32_t isReference) {
  return CCall(580, {Given(set), Changing(set)},
               [&] { set->characters.SetReference(index, isReference); });
}

extern "C" int ovraReadOCRFile(const char* fileName, CharSet_struct* set, OcrText description,
                               TextReadOptions* read, CharThresholdOptions* threshold,
                               CharSpacingOptions* spacing) {
  return ReadFile(fileName, set, description, read, threshold, spacing);
}

extern "C" int ovraReadOCRFile2(const char* fileName, CharSet_struct* set, OcrText description,
                                TextReadOptions* read, CharThresholdOptions2* threshold,
                                CharSpacingOptions2* spacing) {
  return ReadFile(fileName, set, description, read, threshold, spacing);
}

extern "C" int ovraWriteOCRFile(const char* fileName, CharSet_struct* set, const char* description,
                                const TextReadOptions* read, const CharThresholdOptions* threshold,
                                const CharSpacingOptions* spacing) {
  // The option types given here choose the instance of WriteFile; ovraWriteOCRFile2 differs in the
  // threshold and spacing structures alone.
  return WriteFile(fileName, set, description, read, threshold, spacing);
}

extern "C" int ovraWriteOCRFile2(const char* fileName, CharSet_struct* set, const char* description,
                                 const TextReadOptions* read,
                                 const CharThresholdOptions2* threshold,
                                 const CharSpacingOptions2* spacing) {
  return WriteFile(fileName, set, description, read, threshold, spacing);
}

extern "C" int Ord_2052(CharSet_struct* set, const char* path, uint32_t mode,
                        uint32_t keepCharacters, OcrText description) {
  // The same work as in Ord_2087. The two differ in reporting: this one leaves the thread's tag as
  // it is, while the other goes through CCall under the common ordinal number.
  return OrdinalCall({Given(set), Changing(set)},
                     [&] { ReadCharacterSetFile(*set, path, description, mode, keepCharacters); });
}

extern "C" int Ord_2087(CharSet_struct* set, const char* path, uint32_t mode,
                        uint32_t keepCharacters, OcrText description) {
  return CCall(kOrdinalId, {Given(set), Changing(set)},
               [&] { ReadCharacterSetFile(*set, path, description, mode, keepCharacters); });
}

extern "C" int Ord_2053(const CharSet_struct* set, const char* path, const char* description) {
  // Holding for reading is enough, as no options are applied to the set. Ord_2088 does the same
  // through CCall.
  return OrdinalCall({Given(set), Using(set)},
                     [&] { WriteCharacterSetFile(*set, path, description); });
}

extern "C" int Ord_2088(const CharSet_struct* set, const char* path, const char* description) {
  return CCall(kOrdinalId, {Given(set), Using(set)},
               [&] { WriteCharacterSetFile(*set, path, description); });
}
