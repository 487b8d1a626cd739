/* Finding, reading and grading linear barcodes of dark bars, in images of any type but complex.
 *
 * CONFIDENCE. 1000 means that every bar and space had the width that its character asks for. Trust
 * no reading below it: any bars resemble some character, and pictures without a code give such
 * guesses. The checks of Code 128 and Code 93 are strong, so their guess is mostly right where such
 * a label is known to be; but among the many scans of a busy picture one may pass by chance (for
 * Code 128 in one photograph of ten), at confidences that reach beyond 800.
 *
 * Without a strong check even 1000 is no proof. With a scratch across its bars an Interleaved 2 of
 * 5, a Codabar or an MSI may be read in part, and one Code 39, EAN or UPC in 50 with wrong
 * characters. Of long Interleaved 2 of 5 and MSI that lie turned, even one flawless label in
 * several hundred may be read in part ("2454" of 16 digits). One Data Matrix in a hundred holds an
 * Interleaved 2 of 5 of two digits. So use `validate`, or test the length. Any 2 to 16 bars are a
 * Pharmacode, so ask for it alone, and only where there is one.
 *
 * `validate`, if not 0, takes the last character of a Codabar, Code 39 or Interleaved 2 of 5 as a
 * check character, which is verified and left out of the text. The checks of the others always are.
 *
 * A region is NULL or empty for the whole image, or its first contour is a rectangle or a rotated
 * rectangle; anything else is BadRegion. All results go to ovraDispose. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

/* The comments tell what `firstCharacter` and `secondCharacter` hold. */
typedef enum BarcodeType_enum {
  OVRA_BARCODE_CODABAR = 1, /* start and stop, 'A' to 'D' */
  OVRA_BARCODE_CODE39 = 2,  /* pairs such as "+A" are not expanded */
  OVRA_BARCODE_CODE93 = 4,
  /* The number 1 to 4 of a leading function character. A later FNC1 is dropped, so the text of a
   * GS1 label does not tell where a field without a fixed length ends; any other later function
   * character is BarcodeBadCode128Codeword. The check is a value up to 102; 0 shows as none. */
  OVRA_BARCODE_CODE128 = 8,
  /* EAN and UPC: the number is first character, second character, text and check digit. */
  OVRA_BARCODE_EAN8 = 16,
  OVRA_BARCODE_EAN13 = 32,
  OVRA_BARCODE_INTERLEAVED_2_OF_5 = 64,
  OVRA_BARCODE_MSI = 128,  /* with one check digit, modulo 10 */
  OVRA_BARCODE_UPCA = 256, /* as the EAN-13 that begins with '0' */
  /* Read from the left, from below if it stands on its end (to 7 degrees beyond), or along the
   * region's angle where that is scanned as it is. A search wants 6 narrow bars of paper on either
   * side. */
  OVRA_BARCODE_PHARMACODE = 512,
  /* The linkage flag, '0' or '1'. The text has neither leading zeros nor the check digit. Ask for
   * it last: one EAN-13 or UPC-A in 50,000 also reads as one, at 1000. */
  OVRA_BARCODE_DATABAR_LIMITED = 1024
} BarcodeType_enum;

typedef struct BarcodeResult {
  char* text;                           /* with a closing zero */
  uint32_t length;                      /* without it */
  char firstCharacter, secondCharacter; /* 0 for none */
  double confidence;                    /* 0 to 1000 */
  uint32_t type;                        /* as asked for */
} BarcodeResult;

/* Reads one label that fills the region's height, with a light margin on either side and nothing
 * else. It is scanned from left to right, or along a rotated rectangle; only Code 39, Code 128, EAN
 * and UPC may be upside down. Fails where nothing is read: BarcodeTooFewBars,
 * BarcodeRegionTooSmall, BarcodeBadChecksum, BarcodeBadType, or the symbology's own code such as
 * BarcodeBadCode39. */
OVRA_API BarcodeResult* ovraReadBarcode(const GRImage_struct* image, uint32_t type,
                                        const ROI_struct* roi, int32_t validate);

/* There are no defaults; {9, 30, 8, 0} suits 8-bit images, {9, 480, 8, 0} those of 12 bits. */
typedef struct BarcodeReadOptions {
  /* Labels are sought in cells of this many pixels and one more, but at first of no more than a
   * 256th of the image's longer side, and of 2 to 10. Labels less than about 15 cells high may be
   * missed, as may those within 12 cells of the border: for small labels in a large image take 3,
   * and also for several labels. Those beneath each other are told apart if they are higher than 2
   * c cells of c pixels (98 pixels in an image of 1800). Of those beside each other in one line,
   * less than about 25 cells apart, one is read: give each a region of its own, or take 1. */
  int32_t cellSizeLimit;
  int32_t edgeThreshold;   /* the least strength of a bar's edge, in grey levels */
  int32_t minimumBarCount; /* lower it for a Pharmacode of fewer bars */
  /* Above 0 nothing is sought: the region is the one label, scanned along its angle over its longer
   * side. It needs a region (BadRegion) and a `maxCount` of 1 (BarcodeBadCount). */
  int32_t useRoiAsRegion;
} BarcodeReadOptions;

typedef struct BarcodeResult2 {
  char* text;                                           /* with a closing zero */
  uint32_t length;                                      /* without it */
  char firstCharacter, secondCharacter, checkCharacter; /* a space for none */
  uint32_t type;
  float confidence;
  /* The outline, closed by its first point: 5 pixels longer than the bars at either end, and at
   * least 50 high, or as high as a region that is taken as the label. It may begin at either end,
   * and its angle is up to 7 degrees off. */
  PointFloat* bounds;
  uint32_t boundsCount; /* 5 */
} BarcodeResult2;

typedef struct BarcodeResultList {
  BarcodeResult2* results; /* NULL without any */
  uint32_t count;
} BarcodeResultList;

/* Finds up to `maxCount` labels at any angle, and lists them from the top. Finding none is no
 * error. Twice as many places are tried, and at least five; a guess gives way to a better reading.
 * A region that is narrower or lower than 25 cells, or such an image, holds one label at most.
 * Of two `types` that read a label equally well the earlier counts; a value that is no
 * BarcodeType_enum reads nothing. A label is scanned at 1024 points at most, and needs about two of
 * them, and two pixels, for its narrowest bar. Scans may reach beyond the region.
 * NullPointer also for no types, BarcodeBadCount for a `maxCount` of 0 (a negative one reads
 * nothing), NoPixels below 16 pixels.
 */
OVRA_API BarcodeResultList* ovraReadBarcode2(const GRImage_struct* image,
                                             const BarcodeReadOptions* options,
                                             const uint32_t* types, uint32_t typeCount,
                                             int32_t maxCount, const ROI_struct* roi,
                                             int32_t validate);

typedef struct BarcodeGradingRequest {
  int32_t gradeFlag; /* not 0 asks for grades */
  /* Rows that are averaged into a scan; at least 1 is. They lie half a pixel apart, and farther in
   * labels of more than some 500 pixels. */
  int32_t lineCount;
} BarcodeGradingRequest;

/* The grades of a label, each 'A' to 'D' or 'F'. Most are the mean of ten scans across the outline,
 * rounded up, so bars that are lower than the outline lose, as do those that it does not follow:
 * one flawless turned label in five to ten is graded B or C. Give modules 3 pixels or more: at 2,
 * the blur of the lens alone lowers the grade to C or D. Reflectance counts in percent of the
 * scan's brightest point, not of a calibrated white. */
typedef enum BarcodeGrade_enum {
  OVRA_BARCODE_GRADE_OVERALL,         /* each scan's worst grade; the quiet zone has no part */
  OVRA_BARCODE_GRADE_EDGE_COUNT,      /* at least `minimumBarCount` edges */
  OVRA_BARCODE_GRADE_MIN_REFLECTANCE, /* A or F: 50 at most, in three scans or more */
  OVRA_BARCODE_GRADE_EDGE_CONTRAST,   /* A or F: 15 at least, likewise */
  OVRA_BARCODE_GRADE_SYMBOL_CONTRAST, /* A to D from 70, 55, 40 and 20 */
  OVRA_BARCODE_GRADE_MODULATION,      /* edge over symbol contrast: from 0.7, 0.6, 0.5 and 0.4 */
  OVRA_BARCODE_GRADE_DEFECTS,         /* of the symbol contrast: up to 0.15, 0.2, 0.25 and 0.3 */
  OVRA_BARCODE_GRADE_DECODE,          /* always A */
  OVRA_BARCODE_GRADE_DECODABILITY,    /* edges stray up to 0.15, 0.2, 0.25 and 0.3 modules */
  /* A or F: 10 modules on both sides; EAN-13 10 before and 6.2 behind, EAN-8 and UPC-A 8 and 6.2,
   * DataBar Limited none. It ends where the image does. */
  OVRA_BARCODE_GRADE_QUIET_ZONE,
  OVRA_BARCODE_GRADE_COUNT
} BarcodeGrade_enum;

typedef struct BarcodeResultList3 {
  BarcodeResult2* results;
  uint32_t count;
  char* grades; /* ten letters for each result, with no closing zero; NULL if not asked for */
} BarcodeResultList3;

/* As ovraReadBarcode2, with grades. */
OVRA_API BarcodeResultList3* ovraReadBarcode3(const GRImage_struct* image,
                                              const BarcodeReadOptions* options,
                                              const uint32_t* types, uint32_t typeCount,
                                              int32_t maxCount, const ROI_struct* roi,
                                              int32_t validate,
                                              const BarcodeGradingRequest* grading);

OVRA_END
