/*
 * Offers the character set functions to the graphical host, which knows a session by its number
 * and passes an error cluster along. A number is first turned into a pointer, null if it names
 * none; the Using or Changing step refuses null, so the lambdas may dereference it. Outcomes go
 * into the error cluster, and text goes into host handles.
 */
#include "frame/objects/host_array.h"
#include "ocr/interface/calls.h"
#include "ocr/session/character_file.h"

using namespace Ocr;

namespace {

void CharacterInfo(uint32_t id, const uint32_t* session, int32_t index,
                   GW_GRImage_struct* characterImage, GW_GRImage_struct* internalImage,
                   GWHandle value, uint32_t* isReference, GW_Error_struct* error,
                   const char* name = __builtin_FUNCTION()) {
  const Session* set = SessionOf(session);
  // The two image steps supply these arguments, which are null for an image the caller left out.
  // The character is looked up before anything is drawn, so a bad index leaves the outputs alone.
  const auto describe = [&](auto* pixels, auto* masks) {
    const TrainedCharacter& character = set->characters.At(index);
    if (pixels) character.DrawPixels(pixels);
    if (masks) character.DrawMasks(masks);
    CZRGWArray<char>(value)->Assign(character.value);
    // GW_GetCharacterInfo passes null here, as it has no such output.
    SetIfGiven(isReference, character.reference != nullptr);
  };
  GWCall(id, error, {WriteIfGiven(characterImage), WriteIfGiven(internalImage), Using(set)},
         describe, name);
}

void ReadFile(StringEncoding encoding, const uint32_t* session, const char* path, uint32_t mode,
              bool keepCharacters, GWHandle description, GW_Error_struct* error,
              const char* name = __builtin_FUNCTION()) {
  Session* set = SessionOf(session);
  const auto load = [&] {
    // The description is read into a local buffer first, so the host's handle changes only after
    // the file was read successfully.
    OcrText text;
    ReadCharacterSetFile(*set, path, text, mode, keepCharacters, encoding);
    CZRGWArray<char>(description)->Assign(FieldText(text));
  };
  GWCall(1062, error, {Changing(set)}, load, name);
}

void WriteFile(StringEncoding encoding, const uint32_t* session, const char* path,
               const char* description, GW_Error_struct* error,
               const char* name = __builtin_FUNCTION()) {
  const Session* set = SessionOf(session);
  // A read hold is enough here because no options are applied first, unlike in the WriteFile
  // behind ovraWriteOCRFile.
  GWCall(
      1061, error, {Using(set)}, [&] { WriteCharacterSetFile(*set, path, description, encoding); },
      name);
}

}  // namespace

extern "C" void GW_CreateSession(uint32_t* session, GW_Error_struct* error) {
  // The number is cleared before a session is asked for. If Create fails, for instance with too
  // many sessions, the caller is left with 0 and not with an old number that might name another
  // session.
  GWCall(1068, error, {NotNull(session)}, [&] {
    *session = 0;
    *session = hostSessions.Create();
  });
}

extern "C" void GW_DisposeSession(uint32_t* session, GW_Error_struct* error) {
  // Runs even if the cluster already carries an error, so a host program that failed midway still
  // gives its session back. Destroy receives the address because it also resets the number to 0.
  GWCall(1069, error, {EvenAfterError()}, [&] { hostSessions.Destroy(session); });
}

extern "C" void GW_GetCharacterInfo(const uint32_t* session, int32_t index,
                                    GW_GRImage_struct* characterImage,
                                    GW_GRImage_struct* internalImage, GWHandle value,
                                    GW_Error_struct* error) {
  CharacterInfo(1065, session, index, characterImage, internalImage, value, nullptr, error);
}

extern "C" void GW_GetCharacterInfo2(const uint32_t* session, int32_t index,
                                     GW_GRImage_struct* characterImage,
                                     GW_GRImage_struct* internalImage, GWHandle value,
                                     uint32_t* isReference, GW_Error_struct* error) {
  CharacterInfo(1064, session, index, characterImage, internalImage, value, isReference, error);
}

extern "C" void GW_SetReferenceChar(const uint32_t* session, int32_t index, uint32_t isReference,
                                    GW_Error_struct* error) {
  // Looking up the number can't fail by itself; an unknown one is reported through the cluster
  // once GWCall runs the Changing step.
  Session* set = SessionOf(session);
  GWCall(1070, error, {Changing(set)}, [&] { set->characters.SetReference(index, isReference); });
}

extern "C" void GW_RenameCharacter(const uint32_t* session, int32_t index, const char* value,
                                   GW_Error_struct* error) {
  Session* set = SessionOf(session);
  GWCall(1059, error, {Changing(set)}, [&] { set->characters.Rename(index, value); });
}

extern "C" void GW_DeleteCharacter(const uint32_t* session, int32_t index, uint32_t all,
                                   GW_Error_struct* error) {
  Session* set = SessionOf(session);
  // A flag asks for clearing, and the index is then ignored. Without the flag -1 is an ordinary
  // bad index, whereas ovraDeleteChar reserves a special index for this.
  GWCall(1060, error, {Changing(set)},
         [&] { all ? set->characters.Clear() : set->characters.Delete(index); });
}

extern "C" void GW_ReadOCRFile(const uint32_t* session, const char* path, uint32_t mode,
                               uint32_t keepCharacters, GWHandle description,
                               GW_Error_struct* error) {
  // Read and write variants may be mixed: a description stored as the single byte E9 by
  // GW_WriteOCRFile comes back from GW_ReadOCRFileNG as the two bytes C3 A9.
  ReadFile(StringEncoding::kSingleByte, session, path, mode, keepCharacters, description, error);
}

extern "C" void GW_ReadOCRFileNG(const uint32_t* session, const char* path, uint32_t mode,
                                 uint32_t keepCharacters, GWHandle description,
                                 GW_Error_struct* error) {
  ReadFile(StringEncoding::kUtf8, session, path, mode, keepCharacters, description, error);
}

extern "C" void GW_WriteOCRFile(const uint32_t* session, const char* path, const char* description,
                                GW_Error_struct* error) {
  WriteFile(StringEncoding::kSingleByte, session, path, description, error);
}

extern "C" void GW_WriteOCRFileNG(const uint32_t* session, const char* path,
                                  const char* description, GW_Error_struct* error) {
  WriteFile(StringEncoding::kUtf8, session, path, description, error);
}
