// A movie file that is being read or written; ovra/movies.h has the rules. Failures are thrown, and
// callers hold the locks of the movie and of the image.
#pragma once

#include <memory>

#include "io/movies/codec_module.h"
#include "io/movies/video_codecs.h"
#include "ovra/movies.h"

struct Movie_struct {
 public:
  explicit Movie_struct(const char* path);
  struct Options {
    std::string_view filterName;
    uint32_t quality, rate, dataSize;
  };
  Movie_struct(const char* path, const Options& options);
  ~Movie_struct();

  AVIFileInfo_struct Info() const;
  // Returns the frame's data, of which there may be `*dataRoom` bytes; null reads none.
  std::vector<uint8_t> Read(uint32_t frame, GRImage_struct* image,
                            const uint32_t* dataRoom = nullptr);
  void Write(const GRImage_struct* image, std::span<const uint8_t> data = {});
  // Also when it fails, the movie is closed.
  void Close();

 private:
  void CheckFrame(const GRImage_struct* image, size_t dataSize) const;

  std::unique_ptr<Movies::Reader> reader_;
  std::unique_ptr<Movies::Writer> writer_;
  Movies::Description description_;
  std::string filterName_;
  const VideoCodec* codec_ = nullptr;
  uint32_t quality_ = 0;
  Status writeFailure_ = kSuccess;  // the first; no frame is written after it
};
