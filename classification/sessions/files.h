// Classifier files. After a failure, which is thrown, the session is as it was.
#pragma once

#include "classification/sessions/session.h"

namespace Classification {

// `mode` is a WriteClassifierFileMode_enum. The session becomes what was written, and so may end
// up classify-only.
void WriteClassifierFile(std::unique_ptr<Session>& session, const char* path, uint32_t mode,
                         std::string_view description);

// `mode` is a ReadClassifierFileMode_enum. A null session becomes one of the file's kind.
void ReadClassifierFile(std::unique_ptr<Session>& session, const char* path, uint32_t mode);

}  // namespace Classification
