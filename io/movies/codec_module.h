// What the movie module does for the library. Failures are thrown.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

namespace Movies {

struct Description {
  int32_t width = 0, height = 0;
  uint32_t type = OVRA_IMAGE_U8, bitDepth = 0;  // of the images that were written, if known
  uint32_t frameCount = 0, rate = 0;
  std::string codec{};    // at most four characters
  uint32_t dataSize = 0;  // the most bytes of data that a frame may carry
};

// Pictures are images of the movie's size and of the type U8, U16, RGB32 or RGB-U64.
class Reader {
 public:
  virtual ~Reader() = default;
  virtual const Description& description() const = 0;
  virtual uint32_t PictureType() const = 0;
  // Decodes the frame that GetPicture then hands out.
  virtual void Seek(uint32_t frame) = 0;
  virtual void GetPicture(const ImageInfo& picture) = 0;
  virtual std::vector<uint8_t> DataOf(uint32_t frame) const = 0;
};

class Writer {
 public:
  virtual ~Writer() = default;
  // Once, before the first picture; `quality` runs from 0 to 1000.
  virtual void Begin(const Description& movie, uint32_t pictureType, uint32_t quality) = 0;
  virtual void Put(const ImageInfo& picture, std::span<const uint8_t> data) = 0;
  // Once; until then the file is incomplete.
  virtual void Finish() = 0;
};

// The caller owns the results.
extern "C" Reader* OpenMovie(const char* path);
extern "C" Writer* CreateMovie(const char* path);

}  // namespace Movies
