// Bytes that callers keep with an image under keys of their own, and the encoding of the texts
// that an image carries. Callers hold a lock on the image.
#pragma once

#include <cstdint>

#include "ovra/types.h"
#include "platform/services/runtime/encoding.h"

// Copies the bytes; replaces what the key held.
Status WriteCustomData(GRImage_struct* image, const char* key, const void* data, uint32_t size);
// `*data` is a new AllocateMemory block. This and the next: kGeneralFailure for an unknown key.
Status ReadCustomData(const GRImage_struct* image, const char* key, void** data, uint32_t* size);
Status RemoveCustomData(GRImage_struct* image, const char* key);
// Sorted. The array and each key are AllocateMemory blocks.
Status EnumerateCustomKeys(const GRImage_struct* image, char*** keys, uint32_t* count);
Status HasCustomDataKey(const GRImage_struct* image, const char* key, int32_t* has);

// Notes that the image's texts have the calling thread's encoding, for a file to carry.
Status SetStringEncodingCustomKey(GRImage_struct* image);

using StringConversion = Status (*)(void* context, StringEncoding from, StringEncoding to);
// Calls `convert` if the noted encoding (kSingleByte when there is none) is not the thread's.
Status CheckAndApplyStringDataConversion(const GRImage_struct* image, StringConversion convert,
                                         void* context);
// Such a conversion, whose context is the image; it notes the new encoding. If one name cannot be
// converted, all stay as they are.
Status ModifyOverlayGroupNameStringEncoding(void* image, StringEncoding from, StringEncoding to);
