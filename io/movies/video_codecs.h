// The codecs with which movies can be written.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "ovra/types.h"

struct VideoCodec {
  std::string_view description;  // callers choose a codec by this text
  char fourCC[5];
  uint32_t imageTypes;  // a bit for each ImageType_enum

  constexpr bool Accepts(uint32_t type) const { return type < 32 && (imageTypes >> type & 1); }
};

inline constexpr uint32_t kGreyVideoTypes =
    1 << OVRA_IMAGE_U8 | 1 << OVRA_IMAGE_I16 | 1 << OVRA_IMAGE_U16;
inline constexpr uint32_t kColourVideoTypes =
    1 << OVRA_IMAGE_RGB32 | 1 << OVRA_IMAGE_HSL32 | 1 << OVRA_IMAGE_RGBU64;

// In the order in which they are listed to callers.
inline constexpr VideoCodec kVideoCodecs[] = {
    {"FF Video Codec 1 (FFV1) (ZR Lumeno)", "FFV1", kGreyVideoTypes | kColourVideoTypes},
    {"Motion JPEG (ZR Lumeno)", "MJPG", kGreyVideoTypes | kColourVideoTypes},
    {"VP8 (ZR Lumeno)", "VP80", kGreyVideoTypes | kColourVideoTypes},
    {"VP9 (ZR Lumeno)", "VP90", kGreyVideoTypes | kColourVideoTypes},
    {"Y800 Uncompressed Grey Scale (ZR Lumeno)", "Y800", kGreyVideoTypes},
    {"YUV 4:2:0 Planar (ZR Lumeno)", "I420", kColourVideoTypes},
};
static_assert(std::ranges::is_sorted(kVideoCodecs, {}, &VideoCodec::description));

// The only one that keeps more than 8 bits to a channel.
inline constexpr const VideoCodec* kDefaultVideoCodec = &kVideoCodecs[0];

// The module that holds them; it is loaded with the first movie.
inline constexpr const char* kCodecLibraryNames[] = {"libgwcod64.so"};

// Null for an unknown text.
constexpr const VideoCodec* FindVideoCodec(std::string_view description) {
  const VideoCodec* found = std::ranges::find(kVideoCodecs, description, &VideoCodec::description);
  return found == std::end(kVideoCodecs) ? nullptr : found;
}
