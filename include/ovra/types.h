/* Records that all groups of functions share. Coordinates are pixels from the top left pixel,
 * x to the right and y down; pixel centres lie at whole coordinates.
 *
 * A grey image is U8, I16, U16 or float. The attributes of an image are what it carries beside its
 * pixels: bit depth, mask offset, calibration, learnt templates, overlays and custom data. A mask
 * is a U8 image of any size that selects the pixels under its own non-zero ones; "at its offset"
 * is where ovraSetMaskOffset has put it, at first (0, 0).
 *
 * In C++ all names are global: under `using namespace cv;` write ::RotatedRect. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
#define OVRA_BEGIN extern "C" {
#define OVRA_END }
#else
#define OVRA_BEGIN
#define OVRA_END
#endif
#define OVRA_API __attribute__((visibility("default")))

/* An image: made by ovraCreateImage, released by ovraDispose. */
typedef struct GRImage_struct GRImage_struct;

/* A region of interest: a list of contours (ovra/regions.h). Made by ovraCreateROI, released by
 * ovraDispose. */
typedef struct ROI_struct ROI_struct;

typedef enum ImageType_enum {
  OVRA_IMAGE_U8 = 0,
  OVRA_IMAGE_I16 = 1,
  OVRA_IMAGE_FLOAT = 2,
  OVRA_IMAGE_COMPLEX = 3, /* Complex_struct */
  OVRA_IMAGE_RGB32 = 4,   /* RGB_struct */
  OVRA_IMAGE_HSL32 = 5,   /* HSL_struct */
  OVRA_IMAGE_RGBU64 = 6,  /* RGBU64_struct */
  OVRA_IMAGE_U16 = 7
} ImageType_enum;

/* What an image tells of itself. */
typedef struct ImageInfo {
  uint32_t unit;         /* of the calibration, 0 to 12; 0 is none */
  float xStep, yStep;    /* size of a pixel in that unit */
  uint32_t type;         /* ImageType_enum */
  int32_t width, height; /* without the border */
  int32_t xOffset;       /* where the image lies over another one when it serves as a mask */
  int32_t yOffset;
  int32_t border;        /* addressable pixels on each side */
  int32_t pixelsPerLine; /* distance of two rows in pixels */
  uint32_t reserved[4];
  /* Pixel (0, 0), NULL without pixels. Valid until size, type or border change, or a function has
   * the image as both source and destination. */
  void* pixels;
} ImageInfo;

typedef struct Complex_struct {
  float real, imaginary;
} Complex_struct;

typedef struct RGB_struct {
  uint8_t blue, green, red, alpha;
} RGB_struct;

typedef struct HSL_struct {
  uint8_t lightness, saturation, hue, alpha;
} HSL_struct;

typedef struct RGBU64_struct {
  uint16_t blue, green, red, alpha;
} RGBU64_struct;

/* One pixel of any type; the image's type says which member counts. */
typedef union PixelValue {
  float grey; /* U8, I16, U16 and float images */
  RGB_struct rgb;
  HSL_struct hsl;
  Complex_struct complexValue;
  RGBU64_struct rgbU64;
} PixelValue;

typedef struct Point_struct {
  int32_t x, y;
} Point_struct;

typedef struct PointFloat {
  float x, y;
} PointFloat;

typedef struct PointDouble {
  double x, y;
} PointDouble;

/* The rectangle of the C functions; top comes before left, and height before width. Where it is
 * clipped to an image, {0, 0, INT32_MAX, INT32_MAX} is the whole image, and all zeros is none. */
typedef struct Rect_struct {
  int32_t top, left, height, width;
} Rect_struct;

/* The rectangle of the environment and of the engines: right and bottom lie outside. */
typedef struct RectBounds {
  int32_t left, top, right, bottom;
} RectBounds;
