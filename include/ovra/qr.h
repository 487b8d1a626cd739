/* Reads one QR code (Model 1, Model 2 or Micro QR) turned by any angle, also light on dark or
 * mirrored. Tilted is another matter: a code of n x n modules is lost once opposite sides differ by
 * 2/n of their length. Seen from six times its side, a small code (25 modules) is nearly always
 * read at a tilt of 20 degrees, and six times in ten at 25, or eight with a `maxAngleDeviation` of
 * 30; one of 45 modules is mostly lost at 20.
 *
 * Horizontal scan lines look for the square finder patterns; each place for the symbol that these
 * suggest is sampled as ovra/code_sampling.h describes, until one decodes. The search gives up
 * after 500 places, and sooner when they are those of large symbols. Modules should measure 3
 * pixels or more, and those of Micro QR codes 4. For codes of 77 modules a side or more give
 * `symbolSize`, or one in 25 is missed where the ink spreads by 0.15 modules on all sides. Where
 * it lacks 0.05, one in five of them is missed in any case. Marks of separate dots are best grown
 * first by ovraGrayMorphology (MorphErosion if they are dark, else MorphDilation): of 192 with dots
 * of 0.6 to 0.9 modules 171 were read so, and 92 as they were. */
#pragma once

#include "ovra/code_sampling.h"
#include "ovra/regions.h"

OVRA_BEGIN

typedef enum QRModel_enum {
  OVRA_QR_ANY_MODEL = 0,
  OVRA_QR_MICRO = 1,
  OVRA_QR_MODEL_1 = 2,
  OVRA_QR_MODEL_2 = 3
} QRModel_enum;

typedef struct QRSymbolOptions_struct {
  uint32_t symbolSize; /* modules a side: 11, 13, 15, 17, or 21 to 177 in fours; default 0, any */
  int32_t polarity;    /* CodePolarity_enum; default OVRA_CODE_AUTO */
  int32_t mirror;      /* 0 or 1; default OVRA_CODE_AUTO */
  /* QRModel_enum, default any. Name Model 1: one in 25 is missed otherwise, and `errorCount` may
   * count bits that are right. A symbol with a ruined finder pattern is looked for only when Model
   * 1 or Model 2 is named; a Micro QR code at a given location is read only when it is named. */
  uint32_t model;
} QRSymbolOptions_struct;

/* In pixels, and not strict: modules of 2/7 of the least to twice the largest size pass. */
typedef struct QRSizeLimits_struct {
  uint32_t minModuleSize; /* 0 (default) means 2; the scan lines lie some 2.4 times as far apart */
  uint32_t maxModuleSize; /* 0 (default): the larger side of the region or the image */
} QRSizeLimits_struct;

typedef struct QRSearchSettings_struct {
  uint32_t rotationMode; /* 0 (default) to 4, without effect */
  /* Not 0: the region, or the whole image, is the symbol, and its first corner that of the finder
   * pattern between the other two. Nothing is read unless `symbolSize` is given. Default 0. */
  uint32_t skipLocation;
  uint32_t edgeThreshold;   /* the least strength of an edge, in grey levels; default 30 */
  int32_t samplingMethod;   /* DemodulationMode_enum; default OVRA_CODE_AUTO */
  int32_t samplesPerModule; /* 1 to 7; default OVRA_CODE_AUTO */
  int32_t cellFilter;       /* CellFilterMode_enum; default OVRA_CODE_AUTO */
  /* Of the symbol's corners from a right angle, degrees; default 5. For tilted codes take 30. */
  uint32_t maxAngleDeviation;
} QRSearchSettings_struct;

typedef enum QRSegmentType_enum {
  OVRA_QR_NUMERIC = 0,
  OVRA_QR_ALPHANUMERIC = 1, /* after OVRA_QR_FNC1_FIRST, "%" becomes byte 29 and "%%" "%" */
  OVRA_QR_BYTES = 2,        /* also the header of a structured append, which has no data */
  OVRA_QR_FNC1_SECOND = 3,
  OVRA_QR_FNC1_FIRST = 4,
  OVRA_QR_ECI = 5,
  OVRA_QR_KANJI = 6 /* two bytes of Shift JIS for each character */
} QRSegmentType_enum;

typedef struct QRCodeSegment_struct {
  uint32_t type;  /* QRSegmentType_enum */
  uint32_t value; /* characters as encoded, the ECI designator or the application indicator */
  char* data;     /* not terminated */
  uint32_t length;
} QRCodeSegment_struct;

/* When nothing was found, `text` is null; the corners, `errorCount`, `symbolSize`, `mirrored` and
 * `contrast` are 0; automatic options read OVRA_CODE_AUTO; and the rest means nothing. */
typedef struct QRCodeReport_struct {
  uint32_t found;
  char* text; /* the data of all segments, and a zero byte */
  uint32_t textLength;
  PointFloat corners[4]; /* clockwise on the screen, from the finder pattern between the others */
  QRCodeSegment_struct* segments;
  uint32_t segmentCount;
  uint32_t errorCount; /* bits corrected, in the last block of codewords alone */
  uint32_t symbolSize;
  uint32_t version;  /* 1 to 40; 1 to 4 for Micro QR */
  uint32_t model;    /* QRModel_enum */
  uint32_t dataType; /* the type of the last ECI or FNC1 segment, or else of the first segment */
  uint32_t polarity;
  uint32_t mirrored;
  uint32_t appendPosition; /* in a structured append, from 1; without one, 1 of 1 */
  uint32_t appendTotal;
  uint32_t applicationIndicator; /* the first; 0xFFFFFFFF for none */
  uint32_t eciDesignator;        /* the first, with its prefix bits: 899 reads 0x8383; 0 for none */
  uint32_t appendParity;
  uint32_t contrast; /* the weakest edge met on the finder patterns, or on a given outline */
  uint32_t samplingMethod;
  uint32_t samplesPerModule;
  uint32_t cellFilter;
} QRCodeReport_struct;

/* For U8 images. `roi` may be null, but a code that begins less than 6 pixels from the image's left
 * side is read only in a region, which may be the whole image. The first contour is a plain or
 * rotated rectangle or a convex polygon. `reserved` is 0. A null record means its defaults. Finding
 * nothing is no failure. Free the report, with all it points to, by ovraDispose. */
OVRA_API QRCodeReport_struct* ovraReadQRCode(const GRImage_struct* image, const ROI_struct* roi,
                                             uint32_t reserved,
                                             const QRSymbolOptions_struct* symbolOptions,
                                             const QRSizeLimits_struct* sizeLimits,
                                             const QRSearchSettings_struct* searchSettings);

OVRA_END
