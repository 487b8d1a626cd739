// What the reader and the writer of the movie module share.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include "io/movies/codec_module.h"
#include "platform/host/modules.h"
#include "platform/kernels/kernel.h"
#include "platform/unique_handle.h"

namespace Movies {

using Codec = UniqueHandle<AVCodecContext, avcodec_free_context>;
using Frame = UniqueHandle<AVFrame, av_frame_free>;
using Packet = UniqueHandle<AVPacket, av_packet_free>;
using Scaler = UniqueHandle<SwsContext, sws_freeContext>;

// The file's comment holds what AVI has no field for.
inline constexpr char kNoteKey[] = "comment";
inline constexpr char kNoteFormat[] = "image type %u, bit depth %u, frame data %u";

// Where memory is short, FFmpeg may give another reason, or go on without a part of the picture,
// and only errno tells. What calls FFmpeg for the library sets it to 0 first.
inline void CheckMemory() { ThrowUnless(errno != ENOMEM, kOutOfMemory); }

inline int Checked(int result, Status failure) {
  if (result < 0) CheckMemory();
  ThrowUnless(result >= 0, result == AVERROR(ENOMEM) ? kOutOfMemory : failure);
  return result;
}

template <class T>
T* Allocated(T* object) {
  ThrowUnless(object, kOutOfMemory);
  return object;
}

inline Frame NewFrame(AVPixelFormat format, int width, int height) {
  Frame frame(Allocated(av_frame_alloc()));
  frame->format = format;
  frame->width = width;
  frame->height = height;
  Checked(av_frame_get_buffer(frame.get(), 0), kSizesDiffer);
  return frame;
}

inline AVPixelFormat PixelFormatOf(uint32_t pictureType) {
  if (pictureType == OVRA_IMAGE_U8) return AV_PIX_FMT_GRAY8;
  if (pictureType == OVRA_IMAGE_U16) return AV_PIX_FMT_GRAY16LE;
  return pictureType == OVRA_IMAGE_RGB32 ? AV_PIX_FMT_BGR0 : AV_PIX_FMT_RGBA64LE;
}

// Between an image and a frame of its PixelFormatOf, in either direction. Our alpha of 0 is opaque.
inline void CopyPicture(const ImageInfo& picture, const AVFrame& frame, bool toFrame) {
  const auto copy = [&]<class T>(T, auto rule) {
    const Plane<T> ours{static_cast<T*>(picture.pixels), picture.pixelsPerLine, picture.width,
                        picture.height};
    const Plane<T> theirs{reinterpret_cast<T*>(frame.data[0]), frame.linesize[0] / int(sizeof(T)),
                          picture.width, picture.height};
    MapPixels(toFrame ? theirs : ours, rule, toFrame ? ours : theirs);
  };
  if (picture.type == OVRA_IMAGE_U8) return copy(uint8_t{}, [](uint8_t grey) { return grey; });
  if (picture.type == OVRA_IMAGE_U16) return copy(uint16_t{}, [](uint16_t grey) { return grey; });
  if (picture.type == OVRA_IMAGE_RGB32)
    return copy(uint32_t{}, [](uint32_t colour) { return colour & 0xFFFFFF; });
  copy(RGBU64_struct{}, [](RGBU64_struct p) {
    return RGBU64_struct{p.red, p.green, p.blue, uint16_t(~p.alpha)};
  });
}

inline void Scale(Scaler& scaler, const AVFrame& from, const AVFrame& to, int flags,
                  Status failure) {
  scaler.reset(sws_getCachedContext(scaler.release(), from.width, from.height,
                                    AVPixelFormat(from.format), to.width, to.height,
                                    AVPixelFormat(to.format), flags, nullptr, nullptr, nullptr));
  ThrowUnless(scaler != nullptr, failure);
  Checked(sws_scale(scaler.get(), from.data, from.linesize, 0, from.height, to.data, to.linesize),
          failure);
}

// FFmpeg never sees a name, which it would take for an address. A pipe is refused, and O_NONBLOCK
// keeps open() from waiting for its other end.
class File {
 public:
  File(const char* path, bool forWriting)
      : descriptor_(open(
            path, O_CLOEXEC | O_NONBLOCK | (forWriting ? O_WRONLY | O_CREAT | O_TRUNC : O_RDONLY),
            0666)) {
    constexpr int kBufferSize = 1 << 16;
    av_log_set_level(AV_LOG_QUIET);
    if (auto* buffer = static_cast<uint8_t*>(av_malloc(kBufferSize))) {
      stream_ = avio_alloc_context(buffer, kBufferSize, forWriting, this, Read, Write, Seek);
      if (!stream_) av_free(buffer);
    }
    if (stream_ && lseek(descriptor_, 0, SEEK_SET) == 0) return;
    const bool outOfMemory = !stream_;
    Close();
    ThrowUnless(!outOfMemory, kOutOfMemory);
    throw forWriting ? kCannotWriteFile : kCannotReadFile;
  }
  ~File() { Close(); }
  File(const File&) = delete;

  AVIOContext* stream() const { return stream_; }
  int descriptor() const { return descriptor_; }

  // Whether all that was written has arrived.
  bool Close() {
    const bool arrived = stream_ && stream_->error >= 0;
    if (stream_) av_freep(&stream_->buffer);
    avio_context_free(&stream_);
    return descriptor_ >= 0 && close(std::exchange(descriptor_, -1)) == 0 && arrived;
  }

 private:
  static int Read(void* file, uint8_t* bytes, int count) {
    const ssize_t got = read(static_cast<File*>(file)->descriptor_, bytes, count);
    if (got == 0) return AVERROR_EOF;
    return got > 0 ? int(got) : AVERROR(EIO);
  }
  template <class Byte>  // constant from version 7 on
  static int Write(void* file, Byte* bytes, int count) {
    for (ssize_t done = 0, more; done < count; done += more) {
      more = write(static_cast<File*>(file)->descriptor_, bytes + done, count - done);
      if (more <= 0) return AVERROR(EIO);
    }
    return count;
  }
  static int64_t Seek(void* file, int64_t offset, int whence) {
    return whence & AVSEEK_SIZE
               ? -1
               : lseek(static_cast<File*>(file)->descriptor_, offset, whence & ~AVSEEK_FORCE);
  }

  int descriptor_;
  AVIOContext* stream_ = nullptr;
};

}  // namespace Movies
