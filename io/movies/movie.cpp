/*
 * Reads or writes one movie file, standing between the library's images and the few picture types
 * that the codec module handles. An object holds a reader or a writer, whichever its constructor
 * got from the module, and Close leaves neither, after which further calls throw kNoMovieSession.
 * Read decodes a picture and converts it to the caller's image; Write converts the other way, and
 * its first frame settles size and type in description_ for the rest.
 */
#include "io/movies/movie.h"

#include "platform/host/modules.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

namespace {

constexpr uint32_t kDefaultRate = 25, kHighestRate = 1000;

// The cast is unchecked: Function and the name must belong to the same declaration in
// codec_module.h.
template <class Function>
Function* ModuleFunction(const char* name) {
  void* function = FindModuleFunction(kCodecLibraryNames[0], name);
  ThrowUnless(function, kMovieModuleMissing);
  return reinterpret_cast<Function*>(function);
}

// Only the default codec keeps 16 bits: it gets I16 as U16, where another codec would get U8.
uint32_t PictureTypeFor(uint32_t type, const VideoCodec& codec) {
  const bool isDeep =
      &codec == kDefaultVideoCodec && IsOneOf<PixelI16, PixelU16, PixelRGBU64>(type);
  if (IsGrey(type)) return isDeep ? OVRA_IMAGE_U16 : OVRA_IMAGE_U8;
  return isDeep ? OVRA_IMAGE_RGBU64 : OVRA_IMAGE_RGB32;
}

// I16 is stored as U16, 32768 higher. `from` may be `to`.
void ExchangeSign(const GRImage_struct* from, GRImage_struct* to, uint32_t type) {
  using Bits = PixelBits<uint16_t>;
  // A separate result is what lets both arguments be one image. Flipping the top bit maps -32768
  // to 0, 0 to 32768 and 32767 to 65535, and the same step leads back.
  const AutoGRImage result(type, from->width, from->height, to->border);
  MapPixels(
      WritablePixelsOf<Bits>(result), [](uint16_t bits) { return uint16_t(bits ^ 0x8000); },
      PixelsOf<Bits>(from));
  ThrowIfError(SwapImages(result, to));
}

}  // namespace

Movie_struct::Movie_struct(const char* path)
    : reader_(ModuleFunction<decltype(Movies::OpenMovie)>("OpenMovie")(path)),
      description_(reader_->description()),
      filterName_(description_.codec) {
  for (const VideoCodec& codec : kVideoCodecs) {
    if (description_.codec == codec.fourCC) filterName_ = codec.description;
  }
}

Movie_struct::Movie_struct(const char* path, const Options& options)
    : codec_(options.filterName.empty() ? kDefaultVideoCodec : FindVideoCodec(options.filterName)),
      quality_(options.quality) {
  // Checked before the module creates the file, so a wrong name or size touches nothing on disk.
  ThrowUnless(codec_, kFileTypeNotSupported);
  ThrowUnless(options.dataSize <= INT32_MAX, kSignedCountTooLarge);
  filterName_ = codec_->description;
  // A rate of 0 becomes 25, and one of 5000 becomes 1000.
  description_ = {.rate = options.rate ? std::min(options.rate, kHighestRate) : kDefaultRate,
                  .codec = codec_->fourCC,
                  .dataSize = options.dataSize};
  writer_.reset(ModuleFunction<decltype(Movies::CreateMovie)>("CreateMovie")(path));
}

Movie_struct::~Movie_struct() {
  // A destructor must not throw, so a failure to finish is dropped here; only an explicit Close
  // reports it.
  if (writer_) (void)StatusOf([&] { Close(); });
}

AVIFileInfo_struct Movie_struct::Info() const {
  ThrowUnless(reader_ || writer_, kNoMovieSession);
  const Movies::Description& d = description_;
  return {uint32_t(d.width),   uint32_t(d.height), d.type,    d.frameCount, d.rate,
          filterName_.c_str(), d.dataSize > 0,     d.dataSize};
}

std::vector<uint8_t> Movie_struct::Read(uint32_t frame, GRImage_struct* image,
                                        const uint32_t* dataRoom) {
  ThrowUnless(reader_ != nullptr, kNoMovieSession);
  ThrowUnless(frame < description_.frameCount, kNoSuchFrame);
  // Fetched and measured before decoding, so too small a buffer fails with the image untouched.
  std::vector<uint8_t> data = dataRoom ? reader_->DataOf(frame) : std::vector<uint8_t>{};
  ThrowUnless(!dataRoom || data.size() <= *dataRoom, kDataEndEarly);
  reader_->Seek(frame);

  const uint32_t type = reader_->PictureType();
  const bool isSigned = type == OVRA_IMAGE_U16 && description_.type == OVRA_IMAGE_I16;
  const uint32_t bitDepth = IsOneOf<PixelU16, PixelRGBU64>(type) ? description_.bitDepth : 0;
  std::optional<AutoGRImage> scratch;
  // Decodes straight into the caller's image if the types agree. Signed pictures need the scratch
  // image, which holds U16 until ExchangeSign makes it I16.
  GRImage_struct* picture = image->type == type && !isSigned ? image : scratch.emplace(type).get();
  ThrowIfError(ResizeImage(picture, description_.width, description_.height));
  BeginPixelWrite(picture);
  reader_->GetPicture(*picture);
  if (isSigned) ExchangeSign(picture, picture, OVRA_IMAGE_I16);
  ThrowIfError(SetBitDepth(picture, bitDepth));
  ThrowIfError(SetBitDepth(image, BitDepthAfterConversion(picture, image->type)));
  ThrowIfError(CopyImagePixels(picture, image));
  return data;
}

void Movie_struct::CheckFrame(const GRImage_struct* image, size_t dataSize) const {
  ThrowUnless(writer_ != nullptr, kNoMovieSession);
  ThrowIfError(writeFailure_);
  ThrowUnless(codec_->Accepts(image->type), kTypeNotSupported);
  ThrowUnless(HasPixels(image), kNoPixels);
  ThrowUnless(dataSize <= description_.dataSize, kDataEndEarly);
  // The first frame has nothing to match; it sets what later ones are held to.
  if (description_.frameCount == 0) return;
  ThrowUnless(image->width == description_.width && image->height == description_.height,
              kSizesDiffer);
  ThrowUnless(image->type == description_.type, kTypesDiffer);
}

void Movie_struct::Write(const GRImage_struct* image, std::span<const uint8_t> data) {
  CheckFrame(image, data.size());
  const uint32_t type = PictureTypeFor(image->type, *codec_);
  std::optional<AutoGRImage> converted;
  if (type == OVRA_IMAGE_U16 && image->type == OVRA_IMAGE_I16) {
    ExchangeSign(image, converted.emplace(type), type);
  } else if (type != image->type) {
    ThrowIfError(ConvertPixels(image, converted.emplace(type)));
  }
  // Failures before this point leave the movie usable. Those inside may leave half a frame in the
  // file, so they are kept and stop later writes.
  writeFailure_ = StatusOf([&] {
    if (description_.frameCount == 0) {
      description_.width = image->width;
      description_.height = image->height;
      description_.type = image->type;
      description_.bitDepth = BitDepthOf(image);
      writer_->Begin(description_, type, quality_);
    }
    writer_->Put(converted ? *converted->get() : *image, data);
    ++description_.frameCount;
  });
  ThrowIfError(writeFailure_);
}

void Movie_struct::Close() {
  ThrowUnless(reader_ || writer_, kNoMovieSession);
  reader_.reset();
  // Taken out of the object first, so that the movie counts as closed even if Finish fails. An
  // earlier write failure outranks that of Finish.
  const std::unique_ptr<Movies::Writer> writer = std::move(writer_);
  const Status finished = writer ? StatusOf([&] { writer->Finish(); }) : kSuccess;
  ThrowIfError(writeFailure_ != kSuccess ? writeFailure_ : finished);
}
