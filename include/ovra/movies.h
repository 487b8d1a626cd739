/* AVI movies, read and written frame by frame.
 *
 * They need the module libgwcod64.so beside the library, which brings in FFmpeg and turns that
 * library's messages off for the whole process; without it, opening and creating fail with
 * OVRA_ERR_MovieModuleMissing. A name is always that of a file. Sound is ignored. A file without an
 * index, such as one that was cut short or never closed, is refused as damaged.
 *
 * There are two sets of functions for the same files. The first names a movie by a number, 256 at a
 * time, and knows frame data; the second by an object for ovraDispose. Any thread may use a movie.
 */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef struct AVIFileInfo_struct {
  uint32_t width, height;
  uint32_t imageType; /* that was written; in a movie of others, the one that holds its pixels */
  uint32_t frameCount;
  uint32_t framesPerSecond; /* rounded */
  const char* filterName; /* or the four characters of a codec that we do not write; the movie's */
  uint32_t hasData, dataSize;
} AVIFileInfo_struct;

/* The names of the codecs that can be written; one ovraDispose releases the list and its texts.
 *   "FF Video Codec 1 (FFV1) (ZR Lumeno)"         lossless for U8, I16, U16, RGB-U64 and, but for
 *                                                 its alpha, RGB32; the default
 *   "Y800 Uncompressed Grey Scale (ZR Lumeno)"    grey images only
 *   "YUV 4:2:0 Planar (ZR Lumeno)"                uncompressed, with colours at half the
 *                                                 resolution; colour images only
 *   "Motion JPEG (ZR Lumeno)", "VP8 (ZR Lumeno)", "VP9 (ZR Lumeno)"   lossy, colours too
 *                                                 at half the resolution: a line of 1 pixel keeps
 *                                                 less than half of its colour, one of 3 all
 * All but the first keep 8 bits, as ovraCast would. HSL images are stored as RGB. */
OVRA_API char** ovraGetFilterNames(int32_t* count);
OVRA_API char** ovraGetFilterNames2(const void* reserved1, uint32_t reserved2, int32_t* count);

/* Both return 0 on failure. `filterName` is one of the names above, or NULL or "". `quality` runs
 * from 0 to 1000 and serves the lossy codecs; 750 is good. The rate is at most 1000, and 0 is 25.
 * Each frame may carry up to `dataSize` bytes of the caller's. */
OVRA_API uint32_t ovraCreateAVI(const char* fileName, const char* filterName, uint32_t quality,
                                uint32_t framesPerSecond, uint32_t dataSize);
OVRA_API uint32_t ovraOpenAVI(const char* fileName);
/* Completes the file, or reports that a write has failed. One without frames stays empty. */
OVRA_API int ovraCloseAVI(uint32_t movie);
OVRA_API int ovraGetAVIInfo(uint32_t movie, AVIFileInfo_struct* info);

/* The first frame fixes size and type. After one for which memory was short, all later ones are
 * refused. Closing reports it too, but the file then holds the frames before; go on in another. */
OVRA_API int ovraWriteAVIFrame(const GRImage_struct* image, uint32_t movie, const void* data,
                               uint32_t dataSize);
/* Frames count from 0 as they are shown, and may be read in any order, though fastest in that one.
 * An empty frame repeats the one before. The image keeps its type, to which the frame is converted,
 * and takes size and bit depth. A 12-bit film in a codec that keeps 8 bits gives a U16 image only 0
 * to 255, which ovraCast would make black: read it into a U8 image. The last bits of colours that
 * were stored as YUV may depend on the processor. If `data` and `dataSize` are given, `*dataSize`
 * tells the room and then the bytes that the frame had; otherwise, and after a failure, it becomes
 * 0. */
OVRA_API int ovraReadAVIFrame(GRImage_struct* image, uint32_t movie, uint32_t frame, void* data,
                              uint32_t* dataSize);

typedef struct Movie_struct Movie_struct;

/* Disposing of an open movie closes it, but only ovraCloseAVI2 can tell whether that went well. A
 * closed one must still be disposed of. The information has no data. */
OVRA_API Movie_struct* ovraCreateAVI2(const char* fileName, const char* filterName,
                                      uint32_t quality, uint32_t framesPerSecond);
OVRA_API Movie_struct* ovraOpenAVI2(const char* fileName, uint32_t reserved);
OVRA_API int ovraCloseAVI2(Movie_struct* movie);
OVRA_API int ovraGetAVIInfo2(const Movie_struct* movie, AVIFileInfo_struct* info);
OVRA_API int ovraWriteAVIFrame2(const GRImage_struct* image, Movie_struct* movie);
OVRA_API int ovraReadAVIFrame2(GRImage_struct* image, Movie_struct* movie, uint32_t frame);

OVRA_END
