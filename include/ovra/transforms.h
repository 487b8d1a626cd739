/* Geometric operators. Unless a function says otherwise, the images are U8, I16, U16, float, RGB32
 * or HSL32; the destination has the source's type and may be the source. A rotation, shift,
 * mirror or view takes over the source's attributes but for the calibration. A grey fill for an
 * integer image loses its fraction and wraps around.
 *
 * All return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/regions.h"
#include "ovra/types.h"

OVRA_BEGIN

typedef enum FlipAxis_enum {
  OVRA_FLIP_HORIZONTAL_AXIS = 0, /* exchanges top and bottom */
  OVRA_FLIP_VERTICAL_AXIS = 1,   /* exchanges left and right */
  OVRA_FLIP_CENTRE = 2,          /* both */
  OVRA_FLIP_FIRST_DIAGONAL = 3,  /* through the top left corner; square images only */
  OVRA_FLIP_SECOND_DIAGONAL = 4  /* through the top right corner; square images only */
} FlipAxis_enum;

typedef enum View3DPlane_enum {
  OVRA_VIEW3D_REAL = 0,
  OVRA_VIEW3D_IMAGINARY = 1,
  OVRA_VIEW3D_MAGNITUDE = 2,
  OVRA_VIEW3D_PHASE = 3 /* -90 to 90 degrees */
} View3DPlane_enum;

/* Numbers are limited to their ranges; the defaults follow in brackets. */
typedef struct View3DSetup_struct {
  int32_t sizeReduction; /* pixels from bar to bar, 1 to an eighth of the shorter side [2] */
  int32_t maxHeight;     /* of a bar in pixels, 2 to 256 [64] */
  uint32_t direction;    /* the near corner: 0 bottom right, 1 top right, 2 top left, 3 bottom left;
                            any other is an error [0] */
  float alpha, beta;     /* slopes of the grid's two axes, 15 to 45 degrees [30] */
  int32_t border;        /* margin in pixels, 0 to 64 [20] */
  int32_t background;    /* grey level, 0 to 255 [85] */
  uint32_t plane;        /* View3DPlane_enum, for a complex source [magnitude] */
} View3DSetup_struct;

typedef struct ExtractTetragonOptions {
  uint32_t interpolation; /* 0: nearest pixel; 1 or 4: bilinear */
  uint32_t width, height; /* of the result; 0 keeps the scale of the longer opposite side */
  float fill;             /* grey value for points outside the source; limited to the type */
} ExtractTetragonOptions;

/* Turns the picture and its overlays about the centre, counter-clockwise on the screen, by a finite
 * angle in degrees. Method 0 takes the nearest pixel; 1 is bilinear and clears the alpha channel.
 * Pixels from outside the source get `fill`. The size stays.
 *
 * Sine and cosine are taken in steps of 1/512, so a point 1000 pixels from the centre can land
 * about 2 pixels off, and angles from -0.11 to 0.05 degrees turn nothing. Where that matters, give
 * the turned corners to ovraExtractTetragon. */
OVRA_API int ovraRotate(GRImage_struct* destination, const GRImage_struct* source, float angle,
                        PixelValue fill, uint32_t method);

/* The same; with `keepSize` 0 the destination takes the size that holds the whole picture, whose
 * centre may be half a pixel off its own, and all multiples of 90 degrees copy pixels exactly. */
OVRA_API int ovraRotate2(GRImage_struct* destination, const GRImage_struct* source, float angle,
                         PixelValue fill, uint32_t method, int keepSize);

/* Moves the picture and its overlays to the right and down; what is uncovered gets `fill`. */
OVRA_API int ovraShift(GRImage_struct* destination, const GRImage_struct* source, int32_t xShift,
                       int32_t yShift, PixelValue fill);

/* Mirrors the picture and its overlays about a FlipAxis_enum. */
OVRA_API int ovraFlip(GRImage_struct* destination, const GRImage_struct* source, uint32_t axis);

/* Makes rows of the columns and drops the overlays. Takes complex images too, but not U16. */
OVRA_API int ovraTranspose(GRImage_struct* destination, const GRImage_struct* source);

/* Turns a ring into a strip of outer - inner + 1 rows, with a column for each pixel of arc at the
 * mean radius; every type but complex. With orientation 1 the rows go from the inner radius to the
 * outer one, and the columns counter-clockwise from the start angle. With 0 the rows go from
 * outer - 1 to inner - 1, and the columns clockwise from the end angle. Method 0 takes the nearest
 * pixel, 1 is bilinear. Pixels from outside the source are 0. In place only the bit depth
 * is left of the attributes. */
OVRA_API int ovraUnwrapImage(GRImage_struct* destination, const GRImage_struct* source,
                             const Annulus* annulus, uint32_t orientation, uint32_t method);

/* Straightens a four-cornered region into an upright image. The sides are divided evenly, which
 * leaves the distortion of a slanted view: on a panel whose right side looked 15 % shorter than its
 * left, a dial read up to 5 % off. To remove that too, give the corners to
 * ovraLearnCalibrationPoints and the picture to ovraCorrectCalibratedImage: 0.2 % were left.
 *
 * The region is the first contour of `roi` (a rectangle, a rotated one or a polygon of four
 * corners) or, when that is NULL, four `corners` from the top left clockwise, which become the
 * centres of the result's corner pixels. Every type but complex; NULL options are all 0. The
 * destination's overlays and calibration are not adapted. The source comes first here. */
OVRA_API int ovraExtractTetragon(const GRImage_struct* source, GRImage_struct* destination,
                                 const ROI_struct* roi, const PointFloat* corners,
                                 const ExtractTetragonOptions* options);

/* Draws a U8 image, or one plane of a spectrum with frequency 0 in the centre, as a relief of bars.
 * The destination is U8 and gets a size that fits, without overlays. `options` may be NULL. */
OVRA_API int ovraView3D(GRImage_struct* destination, GRImage_struct* source,
                        const View3DSetup_struct* options);

OVRA_END
