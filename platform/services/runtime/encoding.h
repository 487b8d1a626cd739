// The encoding of the strings that the calling thread gives to, and takes from, file functions.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/services/runtime/arrays.h"

// Stored in files: the values are fixed.
enum class StringEncoding : uint32_t {
  kSingleByte = 1,  // code page 1252; every thread's default
  kUtf8 = 2,
};

void SetEncoding(StringEncoding encoding);
StringEncoding GetEncoding();

// Converts exactly the given bytes, zeros included. Throws kInternalError for an unknown encoding
// and, from UTF-8 to single bytes, for malformed text and for a character that those lack.
std::string ConvertEncoding(std::string_view text, StringEncoding from, StringEncoding to);
// The same into a byte array, which may hold the input and is unchanged after a failure.
Status StringEncodingConvert(const char* bytes, uint32_t length, Array1D* out, StringEncoding from,
                             StringEncoding to);
