/*
 * Offers writing and reading of classifier files to C callers and to the host. The host functions
 * come in pairs that differ only in the string encoding and share WriteForHost and ReadForHost. A
 * read works on the caller's session or, if there is none, on a local pointer. That new session
 * becomes a handle or a number only after the file has been read in full.
 */
#include "classification/sessions/files.h"
#include "classification/sessions/handles.h"
#include "frame/objects/host_array.h"
#include "gw/classification.h"

using namespace Classification;

namespace {

// A caller's session is held, and a missing one is made by the read.
Step HoldIfGiven(const ClassificationSessionHandle* handle) {
  // The second step always passes. It lets the callers keep one fixed list of steps whether or not
  // there is a session to hold.
  return handle ? HoldSession(handle, Access::kWrite) : Require(true, kSuccess);
}

void WriteForHost(StringEncoding encoding, const uint32_t* number, GWHandle path, uint32_t mode,
                  GWHandle description, GW_Error_struct* error,
                  const char* name = __builtin_FUNCTION()) {
  ClassificationSessionHandle* handle = FindSession(number);
  const auto write = [&] {
    // Must come before the write, which records the string encoding in the file.
    SetEncoding(encoding);
    // The path is copied into a std::string to get the terminating zero that a C path needs. The
    // temporary lives until WriteClassifierFile returns.
    WriteClassifierFile(handle->session, std::string(HostString(path)).c_str(), mode,
                        HostString(description));
  };
  GWCall(40328, error, {HoldSession(handle, Access::kWrite)}, write, name);
}

void ReadForHost(StringEncoding encoding, uint32_t* number, GWHandle path, uint32_t mode,
                 GWHandle description, uint32_t* sessionType, uint32_t* engineType,
                 GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  ClassificationSessionHandle* handle = FindSession(number);
  const auto read = [&] {
    SetEncoding(encoding);
    // The outputs are cleared before the file is opened, so a failed read leaves zeros and an
    // empty description and not values from an earlier call. The number of a given session is
    // kept, as that session stays valid.
    if (!handle) *number = 0;
    SetIfGiven(sessionType, 0);
    SetIfGiven(engineType, 0);
    const CZRGWArray<char> text(description);
    text->Reset();
    std::unique_ptr<Session> created;
    // One reference covers both cases, so ReadClassifierFile replaces either the held session or
    // the empty local pointer.
    std::unique_ptr<Session>& session = handle ? handle->session : created;
    ReadClassifierFile(session, std::string(HostString(path)).c_str(), mode);
    text->Assign(session->description);
    SetIfGiven(sessionType, session->type());
    SetIfGiven(engineType, session->engineType());
    // Has to come last: moving `created` away leaves `session` null, and the description and types
    // are read through it above.
    if (!handle) *number = SessionForHost(std::move(created));
  };
  GWCall(40325, error, {NotNull(number), HoldIfGiven(handle)}, read, name);
}

}  // namespace

extern "C" int ovraWriteClassifierFile(ClassificationSessionHandle* handle, const char* path,
                                       uint32_t mode, const char* description) {
  return CCall(40306, {NotNull(path), HoldSession(handle, Access::kWrite)}, [&] {
    // A null description is stored as an empty one.
    WriteClassifierFile(handle->session, path, mode, description ? description : "");
  });
}

extern "C" ClassificationSessionHandle* ovraReadClassifierFile(ClassificationSessionHandle* handle,
                                                               const char* path, uint32_t mode,
                                                               uint32_t* sessionType,
                                                               uint32_t* engineType,
                                                               char* description) {
  const int succeeded = CCall(40307, {NotNull(path), HoldIfGiven(handle)}, [&] {
    std::unique_ptr<Session> created;
    std::unique_ptr<Session>& session = handle ? handle->session : created;
    ReadClassifierFile(session, path, mode);
    SetIfGiven(sessionType, session->type());
    SetIfGiven(engineType, session->engineType());
    // `copy` returns the number of characters written, which is where the terminating zero goes:
    // "gears" fills 0 to 4 and the zero lands at 5. The caller's buffer needs room for
    // kLongestDescription characters and the zero.
    if (description)
      description[session->description.copy(description, Session::kLongestDescription)] = 0;
    // Reuses the parameter, so that the return below serves new and given sessions alike.
    if (!handle) handle = SessionForCaller(std::move(created)).release();
  });
  // A failure returns null even when the caller passed a handle. That handle still belongs to the
  // caller and must not be taken as released.
  return succeeded ? handle : nullptr;
}

extern "C" void GW_ClassificationWriteClassifierFile(const uint32_t* number, GWHandle path,
                                                     uint32_t mode, GWHandle description,
                                                     GW_Error_struct* error) {
  // Differs from the NG function below only in the encoding. The export's name reaches
  // WriteForHost through its default argument.
  WriteForHost(StringEncoding::kSingleByte, number, path, mode, description, error);
}

extern "C" void GW_ClassificationWriteClassifierFileNG(const uint32_t* number, GWHandle path,
                                                       uint32_t mode, GWHandle description,
                                                       GW_Error_struct* error) {
  WriteForHost(StringEncoding::kUtf8, number, path, mode, description, error);
}

extern "C" void GW_ClassificationReadClassifierFile(uint32_t* number, GWHandle path, uint32_t mode,
                                                    GWHandle description, uint32_t* sessionType,
                                                    uint32_t* engineType, GW_Error_struct* error) {
  ReadForHost(StringEncoding::kSingleByte, number, path, mode, description, sessionType, engineType,
              error);
}

extern "C" void GW_ClassificationReadClassifierFileNG(uint32_t* number, GWHandle path,
                                                      uint32_t mode, GWHandle description,
                                                      uint32_t* sessionType, uint32_t* engineType,
                                                      GW_Error_struct* error) {
  ReadForHost(StringEncoding::kUtf8, number, path, mode, description, sessionType, engineType,
              error);
}
