/*
 * The C entry points for movies, which run the methods of Movie_struct inside CCall or
 * CCallReturning, together with the checks and locks they need. One family names a movie by a
 * number kept in numberedMovies, the other by a pointer that the caller owns. Numbered entries
 * first turn the number into a pointer; from there both families share WriteFrame and ReadFrame.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "frame/objects/thread_safe_object.h"
#include "io/movies/movie.h"
#include "io/string_list.h"
#include "private/movies.h"

namespace {

using MovieObject = ThreadSafeObject<Movie_struct, kNoMovieSession>;

constinit SessionRegistry<MovieObject, kCapacityExceeded> numberedMovies;

// Write access even for reading, as a read moves the reader to another frame.
Step HoldMovie(const Movie_struct* movie) { return Hold(movie, MovieObject::Kind, Access::kWrite); }

// A path alone picks the constructor that reads, a path with Options the one that writes.
CallerResult<Movie_struct> NewMovie(const auto&... arguments) {
  return AdoptForCaller<DestroyThreadSafeObject>(MovieObject::Create(arguments...));
}

uint32_t Numbered(CallerResult<Movie_struct> movie) {
  // Ownership is given up only after registering, so a throw from Register still disposes of the
  // movie.
  const uint32_t number = numberedMovies.Register(movie.get());
  (void)movie.release();
  return number;
}

CallerResult<char*> FilterNames(int32_t* count) {
  std::vector<std::string_view> names;
  for (const VideoCodec& codec : kVideoCodecs) names.push_back(codec.description);
  CallerResult<char*> list = StringListForCaller(names);
  SetIfGiven(count, names.size());
  return list;
}

// The default for `name` is evaluated where WriteFrame is called, so it gives the exported
// function's name.
int WriteFrame(uint32_t id, const GRImage_struct* image, Movie_struct* movie, const void* data,
               uint32_t dataSize, const char* name = __builtin_FUNCTION()) {
  const auto bytes = CallerElements(static_cast<const uint8_t*>(data), dataSize);
  return CCall(
      id, {Read(image), HoldMovie(movie)}, [&] { movie->Write(image, bytes); }, name);
}

int ReadFrame(uint32_t id, GRImage_struct* image, Movie_struct* movie, uint32_t frame, void* data,
              uint32_t* dataSize, const char* name = __builtin_FUNCTION()) {
  std::vector<uint8_t> bytes;
  // `dataSize` holds the room on entry and the bytes found on return. If `data` is null, no data
  // is read.
  const auto engine = [&] { bytes = movie->Read(frame, image, data ? dataSize : nullptr); };
  const int succeeded = CCall(id, {Write(image), HoldMovie(movie)}, engine, name);
  // After a failure `bytes` is empty, so nothing is copied and the size becomes 0. With room for 8
  // and 4 bytes stored, 4 are copied and the size becomes 4.
  std::ranges::copy(bytes, static_cast<uint8_t*>(data));
  SetIfGiven(dataSize, bytes.size());
  return succeeded;
}

}  // namespace

extern "C" char** ovraGetFilterNames(int32_t* count) {
  return CCallReturning(40251, {}, [&] { return FilterNames(count); });
}

extern "C" char** ovraGetFilterNames2(const void*, uint32_t, int32_t* count) {
  // Set ahead of the call, so a failure leaves 0.
  SetIfGiven(count, 0);
  return CCallReturning(40619, {NotNull(count)}, [&] { return FilterNames(count); });
}

extern "C" uint32_t ovraCreateAVI(const char* fileName, const char* filterName, uint32_t quality,
                                  uint32_t framesPerSecond, uint32_t dataSize) {
  // A null filter name becomes empty, which selects the default codec.
  const Movie_struct::Options options{filterName ? filterName : "", quality, framesPerSecond,
                                      dataSize};
  // Still 0 on return if the call fails.
  uint32_t number = 0;
  CCall(40248, {NotNull(fileName)}, [&] { number = Numbered(NewMovie(fileName, options)); });
  return number;
}

extern "C" uint32_t ovraOpenAVI(const char* fileName) {
  uint32_t number = 0;
  CCall(40240, {NotNull(fileName)}, [&] { number = Numbered(NewMovie(fileName)); });
  return number;
}

extern "C" int ovraCloseAVI(uint32_t number) {
  // Leaves the registry before closing, so the number is gone even if Close fails; the movie is
  // destroyed on return.
  const CallerResult<Movie_struct> movie(numberedMovies.Unregister(number));
  return CCall(40241, {HoldMovie(movie.get())}, [&] { movie->Close(); });
}

extern "C" int ovraGetAVIInfo(uint32_t number, AVIFileInfo_struct* info) {
  const Movie_struct* movie = numberedMovies.FindOrNull(number);
  return CCall(40243, {NotNull(info), HoldMovie(movie)}, [&] { *info = movie->Info(); });
}

extern "C" int ovraWriteAVIFrame(const GRImage_struct* image, uint32_t number, const void* data,
                                 uint32_t dataSize) {
  return WriteFrame(40249, image, numberedMovies.FindOrNull(number), data, dataSize);
}

extern "C" int ovraReadAVIFrame(GRImage_struct* image, uint32_t number, uint32_t frame, void* data,
                                uint32_t* dataSize) {
  return ReadFrame(40242, image, numberedMovies.FindOrNull(number), frame, data, dataSize);
}

// Differs from ovraWriteAVIFrame in the call's number and an ignored last argument.
extern "C" int Ord_300(const GRImage_struct* image, uint32_t number, const void* data,
                       uint32_t dataSize, uint32_t) {
  return WriteFrame(40181, image, numberedMovies.FindOrNull(number), data, dataSize);
}

extern "C" int Ord_301(GRImage_struct* image, uint32_t number, uint32_t frame, void* data,
                       uint32_t* dataSize, uint32_t) {
  return ReadFrame(40181, image, numberedMovies.FindOrNull(number), frame, data, dataSize);
}

extern "C" Movie_struct* ovraCreateAVI2(const char* fileName, const char* filterName,
                                        uint32_t quality, uint32_t framesPerSecond) {
  const Movie_struct::Options options{filterName ? filterName : "", quality, framesPerSecond, 0};
  return CCallReturning(40620, {NotNull(fileName)}, [&] { return NewMovie(fileName, options); });
}

extern "C" Movie_struct* ovraOpenAVI2(const char* fileName, uint32_t) {
  return CCallReturning(40622, {NotNull(fileName)}, [&] { return NewMovie(fileName); });
}

// The file is closed, but the object stays with the caller, who still has to dispose of it.
extern "C" int ovraCloseAVI2(Movie_struct* movie) {
  return CCall(40625, {HoldMovie(movie)}, [&] { movie->Close(); });
}

extern "C" int ovraGetAVIInfo2(const Movie_struct* movie, AVIFileInfo_struct* info) {
  return CCall(40624, {HoldMovie(movie), NotNull(info)}, [&] {
    *info = movie->Info();
    // The calls of this family pass no frame data, so none is announced, even for a file that
    // holds some.
    info->hasData = info->dataSize = 0;
  });
}

extern "C" int ovraWriteAVIFrame2(const GRImage_struct* image, Movie_struct* movie) {
  return WriteFrame(40621, image, movie, nullptr, 0);
}

extern "C" int ovraReadAVIFrame2(GRImage_struct* image, Movie_struct* movie, uint32_t frame) {
  return ReadFrame(40623, image, movie, frame, nullptr, nullptr);
}
