/* Reading and verifying printed text.
 *
 *   CharSet_struct* set = ovraCreateCharSet();
 *   ovraTrainChars2(sample, set, OVRA_ALL_CHARACTERS, "0123456789", NULL, NULL, NULL);
 *   TextReadOptions read = {
 *       .substitution = '?', .acceptanceLevel = 700, .featureMode = OVRA_OCR_FINE};
 *   TextReadReport3* report = ovraReadText3(image, set, region, &read, NULL, NULL);
 *
 * A character set holds trained characters and settings. Option records are applied to it field by
 * field and stay in force, up to the first that is refused; a NULL record resets its group to the
 * defaults, which stand in brackets. So after ovraReadOCRFile, pass the records that it filled. The
 * first records leave alone what only the second have: after ovraReadText4 with readLines or
 * spaceGap, ovraReadText3 reads so too.
 *
 * Enlarge small print, also for training: of 200 dates in digits 13 pixels high 46 are misread, and
 * none at three times the size (ovraResample, method 1). Join the dots of dark inkjet print by
 * ovraGrayMorphology with MorphOpening, and read it with OVRA_OCR_LOCAL and, in training too, a
 * maxHorizontalGap no less than the gap between dots, or an 8 is still cut in two: of 300 dates in
 * dots 2 pixels apart 68 are read at the default of 1, and all at 4.
 *
 * Images are U8, I16, U16, RGB32 or HSL32, and are read as their conversion to U8; one of 12 bits
 * needs ovraSetBitDepth first, or reads as "". A region is one rectangle or rotated rectangle, or
 * where that is said an annulus, which is read counter-clockwise with the tops of the characters
 * towards its centre. NULL or an empty region is the whole image. Every result is released by
 * ovraDispose. Calls on one set wait for each other. */
#pragma once

#include "ovra/colour_selection.h"
#include "ovra/types.h"

OVRA_BEGIN

typedef struct CharSet_struct CharSet_struct;

enum {
  OVRA_ALL_CHARACTERS = -1,
  OVRA_OCR_TEXT_SIZE = 256, /* of a value, pattern or description with its terminator */
  OVRA_OCR_POSITIONS = 255
};
typedef char OcrText[OVRA_OCR_TEXT_SIZE];

/* How finely shapes are compared. Characters need not be trained again for another mode. Set the
 * fine one, which is no slower: of characters 24 pixels high it gets 2 % wrong, the coarse default
 * 6 %. */
typedef enum OcrFeatureMode_enum {
  OVRA_OCR_COARSE = 0, /* even a character's own sample lies at some distance from it */
  OVRA_OCR_MEDIUM = 1,
  OVRA_OCR_FINE = 2 /* the most accurate */
} OcrFeatureMode_enum;

typedef enum OcrThresholdStrategy_enum {
  OVRA_OCR_GLOBAL = 0, /* by the threshold mode */
  /* By background correction, for uneven light: where it fell by up to half across the region, 4 of
   * 900 dates are misread, and by the global one 69, or 4 too if the region is close around the
   * print. Under reflections set rejectBorder too, which drops their outlines and any frame around
   * the print: 93 % of such lines are read, else 71 %. */
  OVRA_OCR_LOCAL = 1,
  OVRA_OCR_COLOR = 2 /* by three colour ranges; needs a colour image */
} OcrThresholdStrategy_enum;

/* Under a computed threshold a region without print holds no character, also under the noise of a
 * camera: a standard deviation of 3 grey levels, and in blocks beside print a 40th of its contrast
 * if that is more. Print should differ from its ground by 15 levels, with histogramTails by 50. A
 * region whose blocks would have fewer than 10 pixels holds no character either. */
typedef enum OcrThresholdMode_enum {
  OVRA_OCR_FIXED = 0,   /* characters lie in the given range; bright ones if it ends at 255 */
  OVRA_OCR_UNIFORM = 1, /* one computed threshold */
  OVRA_OCR_LINEAR = 2,  /* in equal steps from that of the first block to that of the last */
  /* One for each block, and then one for each character. Without histogramTails that thins
   * characters which fill more than a quarter of their box. */
  OVRA_OCR_NONLINEAR = 3
} OcrThresholdMode_enum;

typedef enum OcrLineSeparator_enum {
  OVRA_OCR_CR_LF = 0,
  OVRA_OCR_LF = 1,
  OVRA_OCR_CR = 2
} OcrLineSeparator_enum;

typedef struct TextReadOptions {
  /* What each character may be: an empty text is anything, the byte 255 stands for all values of
   * several bytes, and a leading space reads the character as a space. The gaps between words do
   * not count: "EXP 26" has five characters. */
  OcrText validCharacters[OVRA_OCR_POSITIONS];
  int32_t validCount; /* positions in use, and the most characters read; 0 is no limit [0] */
  char substitution;  /* for what is not recognised; neither 0 nor 255 ['?'] */
  /* 1 adds a term for the overall shape to the distance [0]. Under the coarse mode a fifth of clean
   * characters then stays unrecognised. */
  uint32_t compareVariant;
  /* To 1000; at 0 every character reads as a space. At the default, marks that were not trained
   * read as the letters they resemble. Of hyphens and full stops, whose few rows change with half a
   * pixel, one in 18 is not recognised (beside digits of 20 pixels one in 6), and at 500 one in 600
   * (one in 100). [700] */
  uint32_t acceptanceLevel;
  /* Percent, from 100, by which sizes may differ; 0 is any [0]. Shapes are compared at one size, so
   * at 0 a full stop reads as a hyphen if both were trained; 150 tells them apart. To tell an O
   * from a 0 give validCharacters; 125 does it too, but loses some of the small marks. */
  int32_t sizeTolerance;
  uint32_t featureMode; /* OcrFeatureMode_enum [coarse] */
} TextReadOptions;

typedef struct CharThresholdOptions {
  uint32_t mode;        /* OcrThresholdMode_enum [uniform] */
  int32_t lower, upper; /* the fixed range, or the limits of a computed one [0, 255] */
  int32_t blockCount;   /* side by side, 4 to 50 [4] */
  /* Midway between the histogram's ends, not by the share of ink, unless that is tiny or a table's
   * level lies between ink and paper. [0] */
  uint32_t histogramTails;
  uint32_t dualThreshold;  /* with the tails, also cuts off the most extreme pixels [0] */
  uint32_t darkCharacters; /* [1] */
  uint32_t rejectBorder;   /* removes the particles that touch the region's edge [0] */
  int32_t erosions;        /* removes the particles that do not survive so many [0] */
} CharThresholdOptions;

/* The defaults are {0, 1, 0, 255, 4, 0, 0, 1, 32, 32, 0, {{0, 255}, {0, 255}, {0, 255}}, 0, 0}. */
typedef struct CharThresholdOptions2 {
  uint32_t strategy; /* OcrThresholdStrategy_enum [global] */
  uint32_t mode;
  int32_t lower, upper, blockCount;
  uint32_t histogramTails, dualThreshold, darkCharacters;
  uint32_t localWidth, localHeight; /* the window, from 3 to the region's size [32, 32] */
  uint32_t colorMode;               /* as for ovraColorThreshold [0] */
  ColorPlaneRange colorRanges[3];   /* of the characters [0, 255] */
  uint32_t rejectBorder;
  int32_t erosions;
} CharThresholdOptions2;

/* All in pixels. The defaults are {1, 20, 65536, 1, 0, 1, 65536, 1, 65536, 0}. */
typedef struct CharSpacingOptions {
  int32_t minSpacing; /* columns skipped after a character; not below maxHorizontalGap [1] */
  /* Of the area; others are dropped [20, 65536]. That takes the full stops and hyphens from print
   * whose digits are 20 pixels high, and 12.5 reads "125": there give a minSize of 6. */
  int32_t minSize, maxSize;
  /* Empty columns within a character [1]. Set 0 for solid letters, as some stand only one column
   * apart: of 480 lines of eight letters 27 were then misread, and 97 at 1. Digits do not mind. */
  int32_t maxHorizontalGap;
  int32_t maxVerticalGap;       /* empty rows within a character; 0 is any number [0] */
  int32_t minWidth, maxWidth;   /* narrower ones are dropped, wider ones cut [1, 65536] */
  int32_t minHeight, maxHeight; /* lower ones are dropped, taller ones trimmed [1, 65536] */
  uint32_t cutAtWeakestColumn;  /* within the last eighth of maxWidth [0] */
} CharSpacingOptions;

/* The defaults are {1, 20, 65536, 1, 0, 1, 65536, 1, 65536, 0, 0, 0, 0, 65536}. */
typedef struct CharSpacingOptions2 {
  int32_t minSpacing, minSize, maxSize, maxHorizontalGap, maxVerticalGap;
  int32_t minWidth, maxWidth, minHeight, maxHeight;
  uint32_t cutAtWeakestColumn;
  /* Finds several lines, tilted by up to 20 degrees, and reads each upright. A logo, or the table
   * around a label, is left out where it passes several lines. Elsewhere it adds a character or a
   * line to the text, and a frame around a single line hides it. Short lines are turned only in
   * part: ten characters are read up to a tilt of 12 degrees, two to four up to 8. Without any ink
   * that is an error, unless a computed threshold has found no print in the region. [0] */
  uint32_t readLines;
  uint32_t lineSeparator; /* OcrLineSeparator_enum [CR LF] */
  /* Parts touching characters. They are expected to be maxWidth wide if that is less than the
   * region's width, else as wide for their height as the widest trained one. Set minWidth to
   * about half of that: each sliver that a cut leaves is otherwise read as a character. Set
   * maxHorizontalGap to 0, or letters one column apart are joined first, and most such lines are
   * misread. Where a whole row touches, two thirds of the digits and 40 % of the letters come out
   * right. [0] */
  uint32_t shortestCut;
  uint32_t spaceGap; /* a gap of so many columns or more becomes a space; 0: every gap [65536] */
} CharSpacingOptions2;

/* Corners run clockwise from the character's top left and lie in the image. The thresholds are the
 * grey range of its pixels; under the local and colour strategies, in the thresholded image. */
typedef struct CharReadReport {
  char* character;
  PointFloat corners[4];
  uint32_t score; /* 1000 less half the distance; also 1000 for what was not recognised */
  uint32_t lowerThreshold, upperThreshold;
} CharReadReport;

/* Scores run from 0 to 1000, and are 0 for the substitution character. That of the classification
 * is the lead over the next best value. That of the verification is the likeness to the reference
 * of the value that was read, if there is one. */
typedef struct CharReadReport2 {
  char* character;
  PointFloat corners[4];
  uint32_t lowerThreshold, upperThreshold;
  uint32_t classificationScore, verificationScore, referenceFound;
} CharReadReport2;

typedef struct CharReadReport3 {
  char* character;
  uint32_t classificationScore, verificationScore, referenceFound;
  uint32_t lowerThreshold, upperThreshold;
  /* In the region, turned upright or unwrapped. On a tilted line the box spans the character's
   * top left and bottom right corners, so a thin one may have no positive width. */
  int32_t left, top, width, height;
  uint32_t pixelCount;
} CharReadReport3;

/* Spaces and line separators stand in the text but are not among the characters. */
typedef struct TextReadReport {
  char* text;
  CharReadReport* characters;
  uint32_t count;
} TextReadReport;

typedef struct TextReadReport2 {
  char* text;
  CharReadReport2* characters;
  uint32_t count;
} TextReadReport2;

typedef struct TextReadReport3 {
  char* text;
  CharReadReport3* characters;
  uint32_t count;
  ROI_struct* outlines; /* a contour in the image for each character; goes with the report */
} TextReadReport3;

typedef struct TextReadReport4 {
  char* text;
  CharReadReport3* characters;
  uint32_t count;
  ROI_struct* outlines;
  uint32_t lineCount;
} TextReadReport4;

/* Both images are U8, have the character's size and go with the record. */
typedef struct CharSetEntryInfo {
  char* value;
  GRImage_struct* characterImage; /* the pixels that were trained */
  GRImage_struct* internalImage;  /* the shape that is compared */
} CharSetEntryInfo;

typedef struct CharSetEntryInfo2 {
  char* value;
  GRImage_struct* characterImage;
  GRImage_struct* internalImage;
  int32_t isReference;
} CharSetEntryInfo2;

OVRA_API CharSet_struct* ovraCreateCharSet(void);

/* Cuts the region, which may be an annulus, into characters and adds them to the set: all, with one
 * byte of the text each, or the one at `index` with the whole text of 1 to 255 bytes. Print the
 * sample with wide gaps: letters up to maxHorizontalGap apart, as VWXYZ may be, are cut as one.
 * Where the numbers differ, ovraReadText3 with an empty set and the same records shows the cuts as
 * its `outlines`. The text has no spaces for gaps, and line separators only under readLines; its
 * number of lines becomes the set's expected number (see ovraReadText4). The version of the last
 * training decides that of the set's files: only after the second do they restore what the second
 * records add. */
OVRA_API int ovraTrainChars(const GRImage_struct* image, CharSet_struct* set, int32_t index,
                            const char* text, const ROI_struct* roi,
                            const CharThresholdOptions* threshold,
                            const CharSpacingOptions* spacing);
OVRA_API int ovraTrainChars2(const GRImage_struct* image, CharSet_struct* set, int32_t index,
                             const char* text, const ROI_struct* roi,
                             const CharThresholdOptions2* threshold,
                             const CharSpacingOptions2* spacing);

/* Read up to 255 characters, or 1023 in lines; what the shortest cut cannot hold gives an empty
 * text. Unlike other functions, they leave the last error as it is when they succeed. In the first
 * version a later trained character wins only if it is no worse by every measure of distance.
 * Versions 3 and 4 take an annulus too. */
OVRA_API TextReadReport* ovraReadText(const GRImage_struct* image, CharSet_struct* set,
                                      const ROI_struct* roi, const TextReadOptions* read,
                                      const CharThresholdOptions* threshold,
                                      const CharSpacingOptions* spacing);
OVRA_API TextReadReport2* ovraReadText2(const GRImage_struct* image, CharSet_struct* set,
                                        const ROI_struct* roi, const TextReadOptions* read,
                                        const CharThresholdOptions* threshold,
                                        const CharSpacingOptions* spacing);
OVRA_API TextReadReport3* ovraReadText3(const GRImage_struct* image, CharSet_struct* set,
                                        const ROI_struct* roi, const TextReadOptions* read,
                                        const CharThresholdOptions* threshold,
                                        const CharSpacingOptions* spacing);
/* Of more than `expectedLines` lines the best recognised are kept; 0 keeps all. Lines that are read
 * well count as equal, and of those the upper ones are kept: to choose a line by what stands in it,
 * give validCharacters, whose positions run through the lines that are kept. The number stays with
 * the set, also for verification. */
OVRA_API TextReadReport4* ovraReadText4(const GRImage_struct* image, CharSet_struct* set,
                                        const ROI_struct* roi, uint32_t expectedLines,
                                        const TextReadOptions* read,
                                        const CharThresholdOptions2* threshold,
                                        const CharSpacingOptions2* spacing);

/* A score from 0 to 1000 for each character against the reference of its expected value, or 0
 * without one, under the set's present settings. The text has the spaces and separators that a read
 * would give. A region of several contours holds the tight box of one character in each, as the
 * `outlines` of a read do. Set the global strategy and a fixed threshold then, as all else is
 * computed from each box alone: flawless print of 24 pixels scores 420 to 960 under a computed
 * threshold, and 910 to 1000 under a fixed one. Turned boxes may lie half a pixel off: one such
 * character in 20 scores below 780. Another number of characters than expected is an error, but
 * none at all gives an empty list.
 *
 * Small damage hardly counts. In print 26 pixels high, a limit of 840 refused 1 % of the good
 * characters, 99 % of wrong ones, and 39 % of those with a gap of 4 pixels. Where the text is
 * always the same, ovra/golden_template.h shows such gaps: all of 60, with an `intensityCorrection`
 * of 1 and no mask. */
OVRA_API int32_t* ovraVerifyText(const GRImage_struct* image, CharSet_struct* set,
                                 const char* expected, const ROI_struct* roi, int32_t* scoreCount);
/* The same with a value of any length for each position. */
OVRA_API int32_t* ovraVerifyPatterns(const GRImage_struct* image, CharSet_struct* set,
                                     const OcrText* patterns, int32_t patternCount,
                                     const ROI_struct* roi, int32_t* scoreCount);

/* Characters count from 0 in the order of training. The count is -1 after a failure. */
OVRA_API int32_t ovraGetCharCount(const CharSet_struct* set);
OVRA_API CharSetEntryInfo* ovraGetCharInfo(const CharSet_struct* set, int32_t index);
OVRA_API CharSetEntryInfo2* ovraGetCharInfo2(const CharSet_struct* set, int32_t index);
/* Also takes OVRA_ALL_CHARACTERS. */
OVRA_API int ovraDeleteChar(CharSet_struct* set, int32_t index);
/* A reference cannot be renamed. */
OVRA_API int ovraRenameChar(CharSet_struct* set, int32_t index, const char* value);
/* A value has at most one reference: the one that was marked last. */
OVRA_API int ovraSetReferenceChar(CharSet_struct* set, int32_t index, uint32_t isReference);

/* Adds the file's characters to the set and replaces its settings. The set and all outputs may be
 * NULL. A cut or malformed file changes nothing; one with a setting that is refused leaves those
 * before it. Texts are in code page 1252; one that has no such form stays as it was stored, and the
 * call reports that after it has applied the file. */
OVRA_API int ovraReadOCRFile(const char* fileName, CharSet_struct* set, OcrText description,
                             TextReadOptions* read, CharThresholdOptions* threshold,
                             CharSpacingOptions* spacing);
OVRA_API int ovraReadOCRFile2(const char* fileName, CharSet_struct* set, OcrText description,
                              TextReadOptions* read, CharThresholdOptions2* threshold,
                              CharSpacingOptions2* spacing);
/* Applies the records, so here too NULL resets a group, and stores the set. Without a set only the
 * settings are stored. The description may be NULL. */
OVRA_API int ovraWriteOCRFile(const char* fileName, CharSet_struct* set, const char* description,
                              const TextReadOptions* read, const CharThresholdOptions* threshold,
                              const CharSpacingOptions* spacing);
OVRA_API int ovraWriteOCRFile2(const char* fileName, CharSet_struct* set, const char* description,
                               const TextReadOptions* read, const CharThresholdOptions2* threshold,
                               const CharSpacingOptions2* spacing);

OVRA_END
