/* Reading and writing image files. Each function returns 1, or 0 after a failure.
 *
 * A failed read leaves the image as it was, and a failed write the file that was there. Readers
 * recognise a file by its content, whatever its name. Of a TIFF file the first image is read; it
 * may be uncompressed or coded with PackBits, LZW, deflate, Zstandard, LZMA, JPEG or as a fax.
 * Files in CMYK are refused, and so are TIFF and JPEG 2000 files in YCbCr, unless that lies inside
 * JPEG coding, and JPEG files of more than 100 scans, which can take minutes.
 *
 * Only the library's own files, TQMX and Lumeno, hold complex and HSL32 images and the fourth
 * channel of colour pixels; from other files that is read as 0. They and PNG keep the bit depth.
 * TIFF and JPEG 2000 are written without it, so a 12-bit image comes back with the same values but
 * counts as 16 bits, and is dark when read as U8.
 *
 * A colour table has 256 entries, may be NULL and is written with U8 images only. JPEG and
 * JPEG 2000 have no place for one and store the colours in place of the indexes. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* How a file stores its pixels. */
typedef enum FilePixelFormat_enum {
  OVRA_FILE_1_BIT = 0,
  OVRA_FILE_2_BITS = 1,
  OVRA_FILE_4_BITS = 2,
  OVRA_FILE_8_BITS = 3,
  OVRA_FILE_I16 = 5,
  OVRA_FILE_U16 = 6,
  OVRA_FILE_RGB16 = 7,
  OVRA_FILE_RGB24 = 8,
  OVRA_FILE_RGB32 = 10,
  OVRA_FILE_FLOAT = 12,
  OVRA_FILE_HSL32 = 13,
  OVRA_FILE_RGB48 = 14,
  OVRA_FILE_RGB64 = 15,
  OVRA_FILE_COMPLEX = 19
} FilePixelFormat_enum;

typedef enum TIFFPhotometric_enum {
  OVRA_TIFF_WHITE_IS_ZERO = 0, /* U8 and U16 are stored inverted, so the picture stays the same */
  OVRA_TIFF_BLACK_IS_ZERO = 1
} TIFFPhotometric_enum;

/* All are lossless; any other value stands for deflate. */
typedef enum TIFFCompression_enum {
  OVRA_TIFF_UNCOMPRESSED = 0,
  OVRA_TIFF_PACKBITS = 1,
  OVRA_TIFF_LZW = 2,
  OVRA_TIFF_DEFLATE = 3
} TIFFCompression_enum;

typedef struct TIFFWriteOptions_struct {
  uint32_t rowsPerStrip; /* 0: chosen by the library */
  uint32_t photometric;  /* TIFFPhotometric_enum */
  uint32_t compression;  /* TIFFCompression_enum */
} TIFFWriteOptions_struct;

typedef struct JPEG2000WriteOptions_struct {
  uint32_t reserved1;
  uint32_t colourTransform; /* non-zero: colour is coded as brightness and two differences */
  uint32_t levels;          /* of the wavelet transform; fewer are used for a small image */
  float reserved2;
} JPEG2000WriteOptions_struct;

/* Writes with default options in the format that the name's last extension tells, in any case:
 * bmp, tif or tiff, jpg or jpeg, png, jp2, and tqmx or tqx for the library's own format, which
 * holds what ovraWriteLumenoFile writes. */
OVRA_API int ovraWriteFile(const GRImage_struct* image, const char* fileName,
                           const RGB_struct* colourTable);

/* Writes a U8 or RGB32 image; a U8 image as run lengths when `compress` is not 0. */
OVRA_API int ovraWriteBMPFile(const GRImage_struct* image, const char* fileName, uint32_t compress,
                              const RGB_struct* colourTable);

/* Writes a U8 or RGB32 image with loss. `quality` is 0 to 1000; 750 is usual. */
OVRA_API int ovraWriteJPEGFile(const GRImage_struct* image, const char* fileName, uint32_t quality,
                               const RGB_struct* colourTable);

/* Writes a U8, I16, U16, RGB32 or RGB-U64 image without loss. `effort` is 0 to 1000: 0 does not
 * compress, up to 750 is fast, and more gives smaller files slowly. `reserved` is not read. */
OVRA_API int ovraWritePNGFile(const GRImage_struct* image, const char* fileName, uint32_t effort,
                              const RGB_struct* colourTable);
OVRA_API int ovraWritePNGFile2(const GRImage_struct* image, const char* fileName, uint32_t effort,
                               const RGB_struct* colourTable, uint32_t reserved);

/* Writes a U8, I16, U16, float, RGB32 or RGB-U64 image without loss. NULL options stand for
 * {0, OVRA_TIFF_BLACK_IS_ZERO, OVRA_TIFF_UNCOMPRESSED}. */
OVRA_API int ovraWriteTIFFFile(const GRImage_struct* image, const char* fileName,
                               const TIFFWriteOptions_struct* options,
                               const RGB_struct* colourTable);

/* Writes a U8, I16, U16, RGB32 or RGB-U64 image, at 1 / `ratio` of its size unless `lossless` is
 * not 0 or the ratio is 1 or less. NULL options stand for {0, 1, 5, 0}. */
OVRA_API int ovraWriteJPEG2000File(const GRImage_struct* image, const char* fileName,
                                   int32_t lossless, float ratio,
                                   const JPEG2000WriteOptions_struct* options,
                                   const RGB_struct* colourTable);

/* Writes an image of any type with its calibration, templates, overlays and custom data, as a PNG
 * file that other programs can show. */
OVRA_API int ovraWriteLumenoFile(const GRImage_struct* image, const char* fileName,
                                 const RGB_struct* colourTable);

/* Gives the image the file's size, bit depth and pixels, converted to the image's type as by
 * ovraCast without lookup or shift; ovraGetFileInfo tells the type that loses nothing. Calibration,
 * overlays and custom data stay. With a `colourTable`, the colours of an indexed file go there and
 * their number (0 for other files) to `colourCount`, which may be NULL, and a U8 image gets the
 * indexes instead of grey values. `reserved` is not read. */
OVRA_API int ovraReadFile(GRImage_struct* image, const char* fileName, RGB_struct* colourTable,
                          int32_t* colourCount);
OVRA_API int ovraReadFile2(GRImage_struct* image, const char* fileName, uint32_t reserved,
                           RGB_struct* colourTable, int32_t* colourCount);

/* As ovraReadFile, but the image takes the file's type, and the file's calibration, templates,
 * overlays and custom data in place of its own. An ordinary image file brings none. */
OVRA_API int ovraReadLumenoFile(GRImage_struct* image, const char* fileName,
                                RGB_struct* colourTable, int32_t* colourCount);
OVRA_API int ovraReadLumenoFile2(GRImage_struct* image, const char* fileName, uint32_t reserved,
                                 RGB_struct* colourTable, int32_t* colourCount);

/* Tells what a file holds without reading its pixels: the calibration unit and the size of a pixel
 * in it (0, 1 and 1 without one), the size and the ImageType_enum. Any output may be NULL. */
OVRA_API int ovraGetFileInfo(const char* fileName, uint32_t* unit, float* xStep, float* yStep,
                             int32_t* width, int32_t* height, uint32_t* imageType);

OVRA_END
