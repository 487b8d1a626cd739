/* Finds and reads one Data Matrix symbol, ECC 200 or of the older levels, however it is turned. Of
 * small symbols that the camera sees tilted by 20 degrees nine in ten are read, and by 25 two in
 * ten; with a `skewDegrees` of 30 nearly all are, up to 30 degrees. But more shapes then use up the
 * search's iterations, so that from 32 x 32 modules on one in ten flat symbols is missed. One of n
 * modules a side is lost once opposite sides differ in length by some 4/n.
 *
 * Horizontal scan lines look for a straight edge, from which the other three sides are sought; each
 * quadrilateral with right angles whose border looks like a finder pattern is sampled as
 * ovra/code_sampling.h describes, and decoded. U8, I16, RGB32, HSL32 and RGB-U64 images are read.
 * To find no symbol is no failure. Other edges use up the search's iterations, so that most symbols
 * on a whole part or beside barcodes are missed: give a region, which may be tight. Where its place
 * varies, take it from ovraReadDataMatrixBarcode (ovra/codes_2d.h), or try
 * OVRA_DATA_MATRIX_LINE_SEARCH. A long rectangle needs the line search if its long side lies 20 to
 * 35 degrees off the horizontal. So do marks of separate dots, which are best grown first by
 * ovraGrayMorphology (MorphErosion if they are dark, else MorphDilation): of 120 all were read so,
 * and 94 without either.
 *
 * Among so many trials a ruined symbol can be corrected to other data by luck: some 1 in 3,000 of
 * those up to 18 x 18 that are damaged beyond their capacity. Most such results have a wrong size,
 * so give the size where it is known. To keep them rare, 10 x 10, 14 x 14 and 16 x 16 symbols are
 * refused when errors and several erasures together use up nearly all their check codewords. */
#pragma once

#include "ovra/code_sampling.h"

OVRA_BEGIN

/* The defaults, which NULL stands for, are {0, 0, 0, 0, -2, -2, -2, 80, -2}. */
typedef struct DataMatrixSymbolOptions_struct {
  float aspectRatio;        /* of a module, width over height; 0 finds 0.8 to 1.3, and others need
                               it given */
  uint32_t rows, columns;   /* 0: found out, up to 64 x 64; larger symbols need them given */
  uint32_t rectangle;       /* without a size: 0 finds only squares, else only rectangles */
  int32_t ecc;              /* 0, 50, 80, 100, 140, 200 or OVRA_CODE_AUTO */
  int32_t polarity;         /* CodePolarity_enum or OVRA_CODE_AUTO */
  int32_t cellFill;         /* how modules are counted: 0 by the clearer repeats of the clock
                               tracks, 1 by all of them; or OVRA_CODE_AUTO */
  float minBorderIntegrity; /* the percentage of the finder pattern that must be right */
  int32_t mirror;           /* 0, 1 or OVRA_CODE_AUTO */
} DataMatrixSymbolOptions_struct;

/* In pixels. The defaults, which NULL stands for, are {0, 0, 10}. */
typedef struct DataMatrixSizeLimits_struct {
  uint32_t minSize; /* of the shorter side; 0 is 54, and misses a third of the symbols of 50. From
                       96 modules on give three quarters of the side, or up to half of the symbols
                       turned by some 40 degrees are missed. Scan lines lie some 0.7 of it apart */
  uint32_t maxSize; /* 0: what the image and the region allow */
  uint32_t quietZoneWidth;
} DataMatrixSizeLimits_struct;

/* The defaults, which NULL stands for, are {0, 0, 30, -2, -2, -2, 5, 500, 5}. */
typedef struct DataMatrixSearchSettings_struct {
  uint32_t rotationMode;    /* 0: any angle; 1 to 4: turned counter-clockwise by about 0, 90, 180
                               or 270 degrees */
  uint32_t skipLocation;    /* the region, or else the image, is the symbol itself; a polygon
                               must then have four corners */
  uint32_t edgeThreshold;   /* the least contrast of the outline, in grey levels: 480 for 12 bits,
                               where noise passes 30 and one symbol in five is missed */
  int32_t demodulationMode; /* DemodulationMode_enum or OVRA_CODE_AUTO */
  int32_t cellSampleSize;   /* 1 to 7 or OVRA_CODE_AUTO */
  int32_t cellFilterMode;   /* CellFilterMode_enum or OVRA_CODE_AUTO */
  uint32_t skewDegrees;     /* by which a corner may differ from a right angle; at least 3 count */
  uint32_t maxIterations;   /* of sweeps, sides and quadrilaterals to try, 1 or more; there is no
                               other limit on the time taken */
  uint32_t searchVectorWidth; /* of a scan line, in pixels: odd */
} DataMatrixSearchSettings_struct;

typedef enum DataMatrixAdvancedOptionId_enum {
  /* First looks for two lines that form the solid L, in a reduced copy of the image or region. The
   * read fails with OVRA_ERR_BadShapeSizeLimits if that area or `minSize` is below 12 pixels, or
   * `minSize` is below 6 for each whole 256 pixels of the shorter side: the default will not do
   * from 2560 pixels on. */
  OVRA_DATA_MATRIX_LINE_SEARCH = 0,
  OVRA_DATA_MATRIX_SHARPEN = 1,      /* the resampled symbol */
  OVRA_DATA_MATRIX_FIRST_DECODE = 2, /* ends the trials at once, though one with fewer
                                        corrections may follow */
  OVRA_DATA_MATRIX_GS1 = 3,          /* a leading FNC1 gives "]d2" and later ones the byte 29;
                                        otherwise FNC1 is dropped */
  OVRA_DATA_MATRIX_REFINE_CORNERS =
      4 /* measures each side again near its ends; advised for grading, which corners that merely
           suffice for reading may spoil. Like any option it switches OVRA_DATA_MATRIX_GS1 off:
           give both */
} DataMatrixAdvancedOptionId_enum;

/* A value above 0 switches the option on. Later entries win, and unknown ids are ignored. */
typedef struct DataMatrixAdvancedOption_struct {
  uint32_t id;
  double value;
} DataMatrixAdvancedOption_struct;

typedef enum DataMatrixGradingMode {
  OVRA_DATA_MATRIX_READ_ONLY = 0,
  OVRA_DATA_MATRIX_PREPARE_GRADING = 1 /* leaves on the image what ovra/code_grading.h needs */
} DataMatrixGradingMode;

/* Options that were automatic tell what read the symbol. Without a symbol `ecc`, `polarity`,
 * `cellFill` and the sampling settings stay as given, -2 if automatic, and so does `aspectRatio`,
 * unless it was measured with `skipLocation`; the other fields but `iterations` are 0. */
typedef struct DataMatrixReport_struct {
  uint32_t found;
  uint32_t binaryData; /* the data are not plain text */
  uint8_t* data;       /* followed by a zero */
  uint32_t dataLength;
  PointFloat corners[4];    /* clockwise on the screen; unless mirrored, the last is the L's */
  uint32_t correctedErrors; /* codewords for ECC 200, otherwise bits */
  uint32_t erasures;
  float aspectRatio;
  uint32_t rows, columns;
  int32_t ecc, polarity, cellFill;
  float borderIntegrity; /* percent */
  uint32_t mirrored;
  uint32_t minEdgeStrength; /* of the outline */
  int32_t demodulationMode, cellSampleSize, cellFilterMode;
  uint32_t iterations;
} DataMatrixReport_struct;

/* `roi` may be NULL, but a symbol that begins less than 6 pixels from the image's left side is
 * often read only in a region, which may be the whole image. The first contour is a plain or
 * rotated rectangle or a convex polygon. The image is locked for writing, but keeps its pixels and
 * all that it carries. No advanced option is on. Grading prepares the AIM grade, also where nothing
 * is found. Release the report with ovraDispose. */
OVRA_API DataMatrixReport_struct* ovraReadDataMatrixBarcode2(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings);

/* The same with advanced options. Without any, OVRA_DATA_MATRIX_GS1 is on. */
OVRA_API DataMatrixReport_struct* ovraReadDataMatrixBarcode3(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings,
    const DataMatrixAdvancedOption_struct* options, uint32_t optionCount);

/* The same, but grading prepares the two ISO grades and the AIM DPM grade, if a symbol is found.
 * `meanLight`, which may be NULL, then gets the level of the light modules as a fraction of the
 * pixel range, and otherwise 0. */
OVRA_API DataMatrixReport_struct* ovraReadDataMatrixBarcode4(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings,
    const DataMatrixAdvancedOption_struct* options, uint32_t optionCount, float* meanLight);

OVRA_END
