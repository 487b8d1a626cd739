// An image's attachments as byte strings, for a container to keep beside the pixels.
#pragma once

#include <cstdint>
#include <vector>

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

// Each string is at most 2^31 - 1 bytes long. Numbers in them are little-endian.
struct StoredAttachments {
  using Bytes = std::vector<uint8_t>;

  std::vector<Bytes> objects;        // class identifier, u32 version, the object's block
  Bytes overlay;                     // empty when there is none
  std::vector<Bytes> customEntries;  // u32 length of the key, key, data
  uint32_t stringEncoding = 0;       // 0 when none is noted
};

// Objects of classes that are never stored are left out.
Status SaveAttachments(const GRImage_struct* image, StoredAttachments* stored);

// Replaces all that the image carries. Call it when the image has its pixels, which some objects
// read. The bytes may be damaged in any way: a bad overlay or entry changes nothing, an object that
// fails is detached and ends the load with its code, and one of an unknown class is skipped.
Status LoadAttachments(GRImage_struct* image, const StoredAttachments& stored);
