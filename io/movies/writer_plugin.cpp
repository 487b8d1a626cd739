/*
 * Encodes pictures with FFmpeg and writes them to an AVI file, with an optional second stream of
 * data for each frame. Begin opens the encoder and writes the header, Put is then called once per
 * picture, and Finish drains the encoder and closes the file. A picture is copied into picture_,
 * converted if the encoder wants another format, and leaves through packet_, which both streams
 * share.
 */
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "io/movies/ffmpeg.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace Movies {
namespace {

struct Coding {
  std::string_view fourCC;
  const char* encoder;
  AVPixelFormat format;  // none: that of the pictures
};
constexpr Coding kCodings[] = {
    {"FFV1", "ffv1", AV_PIX_FMT_NONE},      {"MJPG", "mjpeg", AV_PIX_FMT_YUVJ420P},
    {"VP80", "libvpx", AV_PIX_FMT_YUV420P}, {"VP90", "libvpx-vp9", AV_PIX_FMT_YUV420P},
    {"Y800", "rawvideo", AV_PIX_FMT_GRAY8}, {"I420", "rawvideo", AV_PIX_FMT_YUV420P}};

constexpr int kKeyFrameDistance = 25;

// A constant quantiser: a bit rate would make the quality depend on the size and on the scene.
void SetQuality(AVCodecContext& encoder, uint32_t quality) {
  const double loss = 1 - std::min(quality, 1000u) / 1000.0;
  if (encoder.codec_id == AV_CODEC_ID_MJPEG) {
    encoder.flags |= AV_CODEC_FLAG_QSCALE;
    encoder.qmin = 1;
    encoder.global_quality = int(std::lround(1 + 30 * loss * loss)) * FF_QP2LAMBDA;
  } else if (encoder.codec_id == AV_CODEC_ID_VP8 || encoder.codec_id == AV_CODEC_ID_VP9) {
    encoder.qmin = encoder.qmax = int(std::lround(63 * loss));
    encoder.bit_rate = 1'000'000'000;  // no limit
    encoder.gop_size = kKeyFrameDistance;
    // Without frames held back for looking ahead, packets come out soon after their pictures go
    // in.
    av_opt_set_int(encoder.priv_data, "lag-in-frames", 0, 0);
    av_opt_set(encoder.priv_data, "deadline", "realtime", 0);
    av_opt_set_int(encoder.priv_data, "cpu-used", encoder.codec_id == AV_CODEC_ID_VP8 ? -6 : 6, 0);
  }
}

class AviWriter final : public Writer {
 public:
  explicit AviWriter(const char* path) : file_(path, /*forWriting=*/true) {}

  void Begin(const Description& movie, uint32_t pictureType, uint32_t quality) override {
    errno = 0;
    OpenEncoder(movie, pictureType, quality);
    picture_ = NewFrame(PixelFormatOf(pictureType), movie.width, movie.height);
    if (encoder_->pix_fmt != picture_->format)
      converted_ = NewFrame(encoder_->pix_fmt, movie.width, movie.height);
    WriteHeader(movie);
  }

  void Put(const ImageInfo& picture, std::span<const uint8_t> data) override {
    errno = 0;
    AVFrame* frame = converted_ ? converted_.get() : picture_.get();
    // The encoder may still hold a reference to the frame it was sent last. Writing into shared
    // buffers would change a picture that is yet to be encoded, so the frame gets buffers of its
    // own first.
    Checked(av_frame_make_writable(frame), kOutOfMemory);
    CopyPicture(picture, *picture_, /*toFrame=*/true);
    if (converted_)
      Scale(scaler_, *picture_, *converted_, SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INP,
            kSizesDiffer);
    frame->pts = written_++;
    frame->quality = encoder_->global_quality;
    Encode(frame);
    // Stream 1 exists only if the movie was begun with a data size above 0.
    if (format_->nb_streams == 1) return;
    Checked(av_new_packet(packet_.get(), int(data.size())), kCannotWriteFile);
    std::ranges::copy(data, packet_->data);
    packet_->pts = packet_->dts = frame->pts;
    packet_->flags = AV_PKT_FLAG_KEY;
    WritePacket(1);
  }

  void Finish() override {
    errno = 0;
    // If Begin did not get as far as the header, there is nothing to drain and a trailer must not
    // be written; the file is closed all the same.
    if (hasHeader_) {
      Encode(nullptr);
      Checked(av_write_trailer(format_.get()), kCannotWriteFile);
    }
    ThrowUnless(file_.Close(), kCannotWriteFile);
  }

 private:
  void OpenEncoder(const Description& movie, uint32_t pictureType, uint32_t quality) {
    const Coding& coding = *std::ranges::find(kCodings, movie.codec, &Coding::fourCC);
    const AVCodec* codec = avcodec_find_encoder_by_name(coding.encoder);
    ThrowUnless(codec, kFileTypeNotSupported);
    encoder_.reset(Allocated(avcodec_alloc_context3(codec)));
    encoder_->width = movie.width;
    encoder_->height = movie.height;
    encoder_->pix_fmt =
        coding.format == AV_PIX_FMT_NONE ? PixelFormatOf(pictureType) : coding.format;
    // One tick is one frame, so written_ serves as the time stamp: at a rate of 25, picture 50 is
    // shown after 2 seconds.
    encoder_->time_base = {1, int(movie.rate)};
    // Makes every picture a key frame; SetQuality widens the distance for VP8 and VP9.
    encoder_->gop_size = 1;
    SetQuality(*encoder_, quality);
    Checked(avcodec_open2(encoder_.get(), codec, nullptr), kSizesDiffer);
  }

  AVCodecParameters& AddStream() {
    AVStream* stream = Allocated(avformat_new_stream(format_.get(), nullptr));
    stream->time_base = encoder_->time_base;
    return *stream->codecpar;
  }

  void WriteHeader(const Description& movie) {
    format_.reset(Allocated(avformat_alloc_context()));
    format_->oformat = av_guess_format("avi", nullptr, nullptr);
    format_->pb = file_.stream();
    AVCodecParameters& video = AddStream();
    Checked(avcodec_parameters_from_context(&video, encoder_.get()), kOutOfMemory);
    // Replaces the encoder's own tag, so that the file carries the four characters the caller
    // chose.
    std::memcpy(&video.codec_tag, movie.codec.data(), sizeof video.codec_tag);
    if (movie.dataSize > 0) AddStream().codec_type = AVMEDIA_TYPE_DATA;
    char note[96];
    // The reader takes the type, bit depth and data size from this note, as the coded stream may
    // not show them. It must be set before the header is written.
    snprintf(note, sizeof note, kNoteFormat, movie.type, movie.bitDepth, movie.dataSize);
    Checked(av_dict_set(&format_->metadata, kNoteKey, note, 0), kOutOfMemory);
    Checked(avformat_write_header(format_.get(), nullptr), kCannotWriteFile);
    hasHeader_ = true;
  }

  // A null frame tells the encoder that no more will come, and the loop then fetches all it still
  // holds.
  void Encode(const AVFrame* frame) {
    Checked(avcodec_send_frame(encoder_.get(), frame), kCannotWriteFile);
    for (int result;
         (result = avcodec_receive_packet(encoder_.get(), packet_.get())) != AVERROR(EAGAIN) &&
         result != AVERROR_EOF;) {
      Checked(result, kCannotWriteFile);
      WritePacket(0);
    }
  }

  void WritePacket(int stream) {
    packet_->stream_index = stream;
    packet_->duration = 1;
    const int result = av_write_frame(format_.get(), packet_.get());
    // av_write_frame leaves the packet with its caller. It is released before the result is
    // checked, so that packet_ is empty for its next use even after a failure.
    av_packet_unref(packet_.get());
    Checked(result, kCannotWriteFile);
  }

  File file_;
  UniqueHandle<AVFormatContext, avformat_free_context> format_;
  Codec encoder_;
  Frame picture_, converted_;
  Packet packet_{Allocated(av_packet_alloc())};
  Scaler scaler_;
  int64_t written_ = 0;
  bool hasHeader_ = false;
};

}  // namespace

MODULE_ENTRY Writer* CreateMovie(const char* path) { return new AviWriter(path); }

}  // namespace Movies
