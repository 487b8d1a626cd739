// Frames are found through the file's index, whose "timestamps" count frames, and never by those of
// packets, which AVI files often lack.
#include <sys/stat.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "io/movies/ffmpeg.h"

namespace Movies {
namespace {

// That is 268,435,456 pixels, a square of 16384 by 16384. The constructor applies the limit to the
// size in the header, and the decoder gets it as max_pixels.
constexpr int64_t kMostPixels = 1 << 28;

// One that is not empty.
struct Chunk {
  int64_t frame, offset;
  int size;
  bool isKey;
};

// The entries are copied because the format context that owns them is closed when the constructor
// ends. Those of size 0 are left out, so a chunk's place in the list can differ from its frame: if
// frame 1 is empty, frame 2 has place 1.
std::vector<Chunk> ChunksOf(AVStream* stream) {
  constexpr int kChunkHeader = 8;
  std::vector<Chunk> chunks;
  for (int i = 0; i < avformat_index_get_entries_count(stream); ++i) {
    const AVIndexEntry* entry = avformat_index_get_entry(stream, i);
    if (entry->size > 0)
      chunks.push_back({entry->timestamp, entry->pos + kChunkHeader, entry->size,
                        bool(entry->flags & AVINDEX_KEYFRAME)});
  }
  return chunks;
}

uint32_t TypeHolding(AVPixelFormat format) {
  const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(format);
  ThrowUnless(layout, kBadFileFormat);
  const bool isDeep = layout->comp[0].depth > 8;
  // A palette format has one component yet holds colours, so its flag keeps it from counting as
  // grey: PAL8 gives RGB32, 16-bit grey gives U16 and 10-bit YUV gives RGBU64.
  if (layout->nb_components < 3 && !(layout->flags & AV_PIX_FMT_FLAG_PAL))
    return isDeep ? OVRA_IMAGE_U16 : OVRA_IMAGE_U8;
  return isDeep ? OVRA_IMAGE_RGBU64 : OVRA_IMAGE_RGB32;
}

// The constructor reads header and index through FFmpeg's demuxer and then lets go of it;
// afterwards chunks are read straight from the file by offset. Seek must succeed before
// GetPicture, which takes what Seek left in shown_. DataOf does not touch the decoder.
class AviReader final : public Reader {
 public:
  explicit AviReader(const char* path) : file_(path, /*forWriting=*/false) {
    struct stat status;
    // Load needs offsets and a known size, which a pipe does not have.
    ThrowUnless(fstat(file_.descriptor(), &status) == 0 && S_ISREG(status.st_mode),
                kCannotReadFile);
    fileSize_ = status.st_size;
    errno = 0;
    AVFormatContext* opened = Allocated(avformat_alloc_context());
    opened->pb = file_.stream();
    // On failure FFmpeg frees the context itself, so it gets an owner only after this call.
    Checked(avformat_open_input(&opened, "", av_find_input_format("avi"), nullptr), kBadFileFormat);
    const UniqueHandle<AVFormatContext, avformat_close_input> format(opened);

    AVStream* video = nullptr;
    for (AVStream* stream : std::span(format->streams, format->nb_streams)) {
      const AVMediaType kind = stream->codecpar->codec_type;
      if (kind == AVMEDIA_TYPE_VIDEO && !video) video = stream, chunks_ = ChunksOf(stream);
      if (kind == AVMEDIA_TYPE_DATA || kind == AVMEDIA_TYPE_UNKNOWN) dataChunks_ = ChunksOf(stream);
    }
    CheckMemory();
    // A file without a video stream also ends here, so `video` is not null below.
    ThrowUnless(!chunks_.empty(), kBadFileFormat);
    // The product is taken in 64 bits so that it cannot overflow, and before
    // avformat_find_stream_info, which may decode pictures.
    ThrowUnless(int64_t{video->codecpar->width} * video->codecpar->height <= kMostPixels,
                kBadFileFormat);
    Checked(avformat_find_stream_info(opened, nullptr), kBadFileFormat);
    OpenDecoder(*video->codecpar);
    Describe(*video, av_dict_get(format->metadata, kNoteKey, nullptr, 0));
  }

  const Description& description() const override { return description_; }
  uint32_t PictureType() const override { return pictureType_; }

  // Picture n, counted as they are shown, leaves the decoder when chunk n + delay goes in.
  void Seek(uint32_t frame) override {
    // Finds the last chunk at or before the frame. With chunks for frames 0, 1 and 4, frame 3
    // gives place 1, the picture still on view; a frame before the first chunk gives place 0.
    const auto after = std::ranges::upper_bound(chunks_, int64_t{frame}, {}, &Chunk::frame);
    const int64_t wanted = std::max<int64_t>(after - chunks_.begin() - 1, 0),
                  end = wanted + delay_ + 1;
    int64_t key = KeyUpTo(wanted);
    try {
      // Decoding goes on from where it stands if that lies between the key chunk and `end`; at
      // `end` itself the picture is already in shown_. Going back needs a restart, and so does a
      // key chunk further on, which saves decoding what lies between.
      if (next_ < key || next_ > end) Restart(key);
      for (;; Restart(key = KeyUpTo(key - 1))) {  // it may rest on pictures before its key frame
        while (next_ < end) Step();
        // Restart empties shown_, so no data means that nothing has come out since. The loop then
        // begins one key chunk earlier, and gives up once it has begun at chunk 0.
        if (shown_->data[0]) return;
        ThrowUnless(key > 0, kBadFileFormat);
      }
    } catch (...) {
      // This is below every key, so the next Seek restarts the decoder, whatever state the failure
      // left it in.
      next_ = -1;
      throw;
    }
  }

  void GetPicture(const ImageInfo& picture) override {
    errno = 0;
    const AVPixelFormat format = PixelFormatOf(pictureType_);
    if (shown_->format == format && shown_->width == picture.width &&
        shown_->height == picture.height)
      return CopyPicture(picture, *shown_, /*toFrame=*/false);
    // The scaler has its fast ways for the format with alpha only.
    if (!converted_)
      converted_ = NewFrame(format == AV_PIX_FMT_BGR0 ? AV_PIX_FMT_BGRA : format, picture.width,
                            picture.height);
    const bool isOdd = (picture.width | picture.height) & 1;
    Scale(scaler_, *shown_, *converted_,
          SWS_BICUBIC | (isOdd ? SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT : 0), kBadFileFormat);
    CopyPicture(picture, *converted_, /*toFrame=*/false);
  }

  std::vector<uint8_t> DataOf(uint32_t frame) const override {
    errno = 0;
    const auto chunk = std::ranges::lower_bound(dataChunks_, int64_t{frame}, {}, &Chunk::frame);
    if (description_.dataSize == 0 || chunk == dataChunks_.end() || chunk->frame != frame)
      return {};
    const Packet packet = Load(*chunk);
    return {packet->data, packet->data + packet->size};
  }

 private:
  void OpenDecoder(const AVCodecParameters& parameters) {
    const AVCodec* codec = avcodec_find_decoder(parameters.codec_id);
    ThrowUnless(codec, kFileTypeNotSupported);
    decoder_.reset(Allocated(avcodec_alloc_context3(codec)));
    Checked(avcodec_parameters_to_context(decoder_.get(), &parameters), kBadFileFormat);
    decoder_->max_pixels = kMostPixels;
    Checked(avcodec_open2(decoder_.get(), codec, nullptr), kBadFileFormat);
    delay_ = parameters.video_delay;
  }

  void Describe(const AVStream& video, const AVDictionaryEntry* note) {
    const AVCodecParameters& parameters = *video.codecpar;
    ThrowUnless(parameters.width > 0 && parameters.height > 0, kBadFileFormat);
    pictureType_ = TypeHolding(AVPixelFormat(parameters.format));
    const auto tag = std::bit_cast<std::array<char, 4>>(parameters.codec_tag);
    // Empty frames at the end have no chunk, and nb_frames is 0 when unknown, so the larger count
    // is taken.
    const int64_t frames = std::max(video.nb_frames, chunks_.back().frame + 1);
    description_ = {.width = parameters.width,
                    .height = parameters.height,
                    .type = pictureType_,
                    .frameCount = uint32_t(std::min<int64_t>(frames, UINT32_MAX)),
                    .rate = uint32_t(std::lround(1 / av_q2d(video.time_base))),
                    .codec = {tag.data(), strnlen(tag.data(), tag.size())}};
    uint32_t type, bitDepth, dataSize;
    if (!note || sscanf(note->value, kNoteFormat, &type, &bitDepth, &dataSize) != 3) return;
    ThrowUnless(type <= OVRA_IMAGE_U16 && bitDepth <= 16, kBadFileFormat);
    std::tie(description_.type, description_.bitDepth, description_.dataSize) = {type, bitDepth,
                                                                                 dataSize};
    const bool wasGrey = type == OVRA_IMAGE_U8 || type == OVRA_IMAGE_I16 || type == OVRA_IMAGE_U16;
    // Grey pictures may have been stored in a colour format, as with Motion JPEG. They are handed
    // out as U8 then, while description_ keeps the type from the note.
    if (wasGrey && pictureType_ == OVRA_IMAGE_RGB32) pictureType_ = OVRA_IMAGE_U8;
  }

  int64_t KeyUpTo(int64_t index) const {
    while (index > 0 && !chunks_[index].isKey) --index;
    return index;
  }

  void Restart(int64_t key) {
    avcodec_flush_buffers(decoder_.get());
    av_frame_unref(shown_.get());
    next_ = key;
  }

  Packet Load(const Chunk& chunk) const {
    // Checked before the packet is allocated, so a false size in the index cannot ask for more
    // memory than the file has bytes.
    ThrowUnless(chunk.offset <= fileSize_ - chunk.size, kBadFileFormat);
    Packet packet(Allocated(av_packet_alloc()));
    Checked(av_new_packet(packet.get(), chunk.size), kBadFileFormat);
    ThrowUnless(pread(file_.descriptor(), packet->data, chunk.size, chunk.offset) == chunk.size,
                kCannotReadFile);
    packet->flags = chunk.isKey ? AV_PKT_FLAG_KEY : 0;
    return packet;
  }

  // A movie with a palette has it at the end of its header, where FFmpeg may have added a mark for
  // rows that run upwards.
  void AttachPalette(AVPacket* packet) const {
    const int bits = decoder_->bits_per_coded_sample;
    if (decoder_->pix_fmt != AV_PIX_FMT_PAL8 || bits < 1 || bits > 8) return;
    std::string_view header(reinterpret_cast<char*>(decoder_->extradata), decoder_->extradata_size);
    // The length of 9 makes the closing zero byte part of the mark.
    if (constexpr std::string_view kMark("BottomUp", 9); header.ends_with(kMark))
      header.remove_suffix(kMark.size());
    if (header.empty()) return;
    uint8_t* palette =
        Allocated(av_packet_new_side_data(packet, AV_PKT_DATA_PALETTE, AVPALETTE_SIZE));
    // Each colour takes four bytes: 4 bits give 16 colours in 64 bytes, and 8 bits fill all 1024.
    // A shorter header gives what it has.
    header.substr(header.size() - std::min<size_t>(4 << bits, header.size()))
        .copy(reinterpret_cast<char*>(palette), AVPALETTE_SIZE);
  }

  // Past the last chunk, each step takes one of the pictures that the decoder still holds.
  void Step() {
    const int64_t index = next_++, count = int64_t(chunks_.size());
    errno = 0;
    if (index < count) {
      const Packet packet = Load(chunks_[index]);
      AttachPalette(packet.get());
      Checked(avcodec_send_packet(decoder_.get(), packet.get()), kBadFileFormat);
    }
    if (index == count) Checked(avcodec_send_packet(decoder_.get(), nullptr), kBadFileFormat);
    // While chunks go in, the decoder is emptied after each and the last picture out stays in
    // shown_. Past the end one picture is taken per step: with 10 chunks and a delay of 2, picture
    // 9 comes at index 11.
    do {
      const int result = avcodec_receive_frame(decoder_.get(), received_.get());
      CheckMemory();
      if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
      Checked(result, kBadFileFormat);
      std::swap(shown_, received_);
    } while (index < count);
  }

  File file_;
  int64_t fileSize_;
  std::vector<Chunk> chunks_, dataChunks_;
  Description description_;
  uint32_t pictureType_;
  Codec decoder_;
  int delay_;
  int64_t next_ = 0;  // the chunk that goes in next; -1 after a failure
  Frame shown_{Allocated(av_frame_alloc())}, received_{Allocated(av_frame_alloc())}, converted_;
  Scaler scaler_;
};

}  // namespace

MODULE_ENTRY Reader* OpenMovie(const char* path) { return new AviReader(path); }

}  // namespace Movies
