#include "platform/services/files/codecs.h"

// These two need <cstdio> before them, and this order.
#include <jpeglib.h>

#include <jerror.h>

namespace ImageFiles {
namespace {

// A compressor or decompressor that is silent and leaves through RunUntilJump.
template <class Record>
struct Session : Record {
  Session() : Record{} {
    this->err = jpeg_std_error(&errors);
    errors.error_exit = Fail;
    // The library only warns of cut or damaged scans, and would invent the missing pixels.
    errors.emit_message = [](j_common_ptr common, int level) {
      if (level < 0 && Of(common).failOnWarning) Fail(common);
    };
  }
  ~Session() { jpeg_destroy(reinterpret_cast<j_common_ptr>(static_cast<Record*>(this))); }
  Session(const Session&) = delete;

  static Session& Of(void* record) { return *static_cast<Session*>(static_cast<Record*>(record)); }
  static void Fail(j_common_ptr common) { std::longjmp(Of(common).exit, 1); }

  void Run(Status failure, FunctionRef<void()> calls) {
    if (RunUntilJump(exit, calls)) return;
    if (errors.msg_code == JERR_OUT_OF_MEMORY) throw kOutOfMemory;
    if (errors.msg_code == JERR_BAD_PRECISION) throw kBadFilePixelDepth;
    throw failure;
  }

  jpeg_error_mgr errors;
  std::jmp_buf exit;
  bool failOnWarning = false;
};

struct Destination : jpeg_destination_mgr {
  Destination() {
    init_destination = [](j_compress_ptr jpeg) { Flush(jpeg, 0); };
    empty_output_buffer = [](j_compress_ptr jpeg) { return Flush(jpeg, sizeof block); };
    term_destination = [](j_compress_ptr jpeg) {
      Flush(jpeg, sizeof block - jpeg->dest->free_in_buffer);
    };
  }

  static boolean Flush(j_compress_ptr jpeg, size_t count) {
    auto& self = *static_cast<Destination*>(jpeg->dest);
    self.output.Write(self.block, count);
    self.next_output_byte = self.block;
    self.free_in_buffer = sizeof block;
    return TRUE;
  }

  Output output;
  JOCTET block[1 << 14];
};

}  // namespace

void DecodeJpeg(Input& input, Picture& picture) {
  Session<jpeg_decompress_struct> jpeg;
  jpeg.Run(kBadFileFormat, [&] {
    jpeg_create_decompress(&jpeg);
    jpeg_stdio_src(&jpeg, input.stream());
    jpeg_read_header(&jpeg, TRUE);
  });
  const bool grey = jpeg.num_components == 1;
  ThrowUnless(grey || jpeg.num_components == 3, kBadFilePixelDepth);
  const uint32_t type = grey ? OVRA_IMAGE_U8 : OVRA_IMAGE_RGB32;
  // A Huffman code spends a bit or more on every block of 8 x 8 samples, which span 32 x 32 pixels
  // at the most.
  const uint64_t limit = jpeg.arith_code ? CompressedPixelLimit(input) : input.size() * 8 * 32 * 32;
  if (!picture.Begin(type, jpeg.image_width, jpeg.image_height,
                     PixelFormatOf(type, 8, jpeg.num_components), limit)) {
    return;
  }

  const auto rows = WritableBytesOf(picture.image);
  jpeg.out_color_space = grey ? JCS_GRAYSCALE : JCS_EXT_BGRX;
  jpeg.failOnWarning = true;
  // Usual files have some ten scans. A forged one of 700 KB can hold 800 that each go over a
  // picture of 256 megapixels.
  jpeg_progress_mgr progress{};
  progress.progress_monitor = [](j_common_ptr common) {
    constexpr int kMostScans = 100;
    const auto* const decompressor = reinterpret_cast<j_decompress_ptr>(common);
    if (decompressor->input_scan_number > kMostScans) Session<jpeg_decompress_struct>::Fail(common);
  };
  jpeg.progress = &progress;
  jpeg.Run(kBadFileFormat, [&] {
    jpeg_start_decompress(&jpeg);
    for (int y = 0; y < rows.height; ++y) {
      JSAMPROW row = rows.row(y);
      jpeg_read_scanlines(&jpeg, &row, 1);
      if (grey) continue;
      for (auto& pixel : std::span(reinterpret_cast<uint32_t*>(row), rows.width / 4)) {
        pixel &= 0xFFFFFF;  // the decoder may leave anything in the fourth byte
      }
    }
    jpeg_finish_decompress(&jpeg);
  });
}

FileBytes Encode(const GRImage_struct* image, const JpegOptions& options, FilePalette palette) {
  RequireEncodable<PixelU8, PixelRGB32>(image);
  if (!palette.empty()) {
    const AutoGRImage coloured(OVRA_IMAGE_U8);
    ApplyPalette(image, palette, coloured);
    return Encode(coloured, options, {});
  }
  ThrowUnless(std::max(image->width, image->height) <= JPEG_MAX_DIMENSION, kCapacityExceeded);

  const auto rows = BytesOf(image);
  Destination destination;
  Session<jpeg_compress_struct> jpeg;
  jpeg.Run(kCannotWriteFile, [&] {
    jpeg_create_compress(&jpeg);
    jpeg.dest = &destination;
    jpeg.image_width = image->width;
    jpeg.image_height = image->height;
    jpeg.input_components = BytesPerPixel(image->type);
    jpeg.in_color_space = image->type == OVRA_IMAGE_U8 ? JCS_GRAYSCALE : JCS_EXT_BGRX;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, std::clamp<uint32_t>(options.quality / 10, 1, 100),
                     /*force_baseline=*/TRUE);
    jpeg_start_compress(&jpeg, /*write_all_tables=*/TRUE);
    for (int y = 0; y < rows.height; ++y) {
      JSAMPROW row = const_cast<uint8_t*>(rows.row(y));
      jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
  });
  return destination.output.Take(/*encoded=*/true);
}

}  // namespace ImageFiles
