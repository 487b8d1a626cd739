/* Reading and verifying printed text; ovra/ocr.h describes settings and results.
 *
 * A session is a character set, named by a number from 1 to 256, and is read with the settings that
 * it has. `orientation` 1 reads an annulus counter-clockwise with the tops of the characters
 * inwards, 0 clockwise with the tops outwards; versions without it refuse an annulus. The optional
 * `thresholded` image of the _Private forms becomes U8: 1 on the region's ink, lying as in the
 * source, with its place there as offset. Texts passed as char* end in a NUL. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/ocr.h"

OVRA_BEGIN

/* `character` is a string, `corners` an array of five PointFloat that ends as it starts. */
typedef struct GW_CharacterReport1 {
  GWHandle character, corners;
  uint32_t score;
  float lowerThreshold, upperThreshold;
} GW_CharacterReport1;

typedef struct GW_CharacterReport2 {
  GWHandle character, corners;
  uint32_t classificationScore, verificationScore, referenceFound;
  float lowerThreshold, upperThreshold;
} GW_CharacterReport2;

typedef struct GW_CharacterReport3 {
  GWHandle character;
  uint32_t classificationScore, verificationScore, referenceFound;
  float lowerThreshold, upperThreshold;
  int32_t left, top, width, height;
  uint32_t pixelCount;
} GW_CharacterReport3;

typedef enum ValidCharacterClass_enum {
  OVRA_OCR_ANY = 0,
  OVRA_OCR_CUSTOM = 1,
  OVRA_OCR_LETTERS = 2,
  OVRA_OCR_LETTERS_AND_DIGITS = 3,
  OVRA_OCR_UPPER_CASE = 4,
  OVRA_OCR_LOWER_CASE = 5,
  OVRA_OCR_DIGITS = 6,
  OVRA_OCR_HEXADECIMAL = 7,
  OVRA_OCR_PATTERN = 8, /* any value of several bytes */
  OVRA_OCR_SPACE = 9
} ValidCharacterClass_enum;

typedef struct GW_ValidCharacters {
  uint32_t kind;       /* ValidCharacterClass_enum */
  GWHandle characters; /* string for the custom kind; one of more than 255 bytes is not taken */
} GW_ValidCharacters;

typedef struct GW_OcrAutoThreshold {
  uint8_t darkCharacters;
  int32_t blockCount, lower, upper;
  uint8_t histogramTails, dualThreshold;
} GW_OcrAutoThreshold;

typedef struct GW_OcrLocalThreshold {
  uint32_t darkCharacters, width, height;
} GW_OcrLocalThreshold;

typedef enum OcrFileMode_enum {
  OVRA_OCR_FILE_ALL = 0,
  OVRA_OCR_FILE_CHARACTERS = 1,
  OVRA_OCR_FILE_SETTINGS = 2
} OcrFileMode_enum;

/* Numbers, unless noted. */
typedef enum OcrProperty_enum {
  OVRA_OCR_ACCEPTANCE_LEVEL = 0,
  OVRA_OCR_MIN_SIZE = 1,
  OVRA_OCR_MAX_SIZE = 2,
  OVRA_OCR_MIN_SPACING = 3,
  OVRA_OCR_MAX_HORIZONTAL_GAP = 4,
  OVRA_OCR_MAX_VERTICAL_GAP = 5,
  OVRA_OCR_MIN_WIDTH = 6,
  OVRA_OCR_MAX_WIDTH = 7,
  OVRA_OCR_MIN_HEIGHT = 8,
  OVRA_OCR_MAX_HEIGHT = 9,
  OVRA_OCR_COMPARE_VARIANT = 10,
  OVRA_OCR_SIZE_TOLERANCE = 11,
  OVRA_OCR_EROSIONS = 12,
  OVRA_OCR_FEATURE_MODE = 13,
  OVRA_OCR_CHARACTER_COUNT = 14,       /* read only */
  OVRA_OCR_SUBSTITUTION = 15,          /* string of one byte */
  OVRA_OCR_REJECT_BORDER = 16,         /* Boolean */
  OVRA_OCR_CUT_AT_WEAKEST_COLUMN = 17, /* Boolean; only 1 is true */
  OVRA_OCR_THRESHOLD_STRATEGY = 18,
  OVRA_OCR_READ_LINES = 19, /* Boolean */
  OVRA_OCR_LINE_SEPARATOR = 20,
  OVRA_OCR_SHORTEST_CUT = 21, /* Boolean */
  OVRA_OCR_SPACE_GAP = 22
} OcrProperty_enum;

/* The number is 0 after a failure, and after disposal, which runs even when an error comes in. */
OVRA_API void GW_CreateSession(uint32_t* session, GW_Error_struct* error);
OVRA_API void GW_DisposeSession(uint32_t* session, GW_Error_struct* error);

/* These store the value if `write` is set, and then tell the session's. */
OVRA_API void GW_Boolean_Property(const uint32_t* session, uint32_t write, uint32_t property,
                                  int32_t* value, GW_Error_struct* error);
OVRA_API void GW_I32_Property(const uint32_t* session, uint32_t write, uint32_t property,
                              int32_t* value, GW_Error_struct* error);
OVRA_API void GW_String_Property(const uint32_t* session, uint32_t write, uint32_t property,
                                 GWHandle value, GW_Error_struct* error);
OVRA_API void GW_String_PropertyNG(const uint32_t* session, uint32_t write, uint32_t property,
                                   GWHandle value, GW_Error_struct* error);
/* So do these, and writing selects their strategy. The first stores the fixed range or, in another
 * mode, `automatic`. Method and factor (0 to 1) of the second are only kept. The last has three
 * ranges. */
OVRA_API void GW_ThresholdData(const uint32_t* session, uint32_t write, uint32_t* mode,
                               GW_FloatRange* fixed, GW_OcrAutoThreshold* automatic,
                               GW_Error_struct* error);
OVRA_API void GW_ThresholdDataLocal(const uint32_t* session, uint32_t write, uint32_t* method,
                                    GW_OcrLocalThreshold* local, double* deviationFactor,
                                    GW_Error_struct* error);
OVRA_API void GW_ThresholdDataColor(const uint32_t* session, uint32_t write, uint32_t* colorMode,
                                    ColorPlaneRange* ranges, GW_Error_struct* error);
/* An array of up to 255 GW_ValidCharacters. Unless it is empty, no more characters are read. */
OVRA_API void GW_SetValidCharacters(const uint32_t* session, GWHandle positions,
                                    GW_Error_struct* error);

/* Only version 4 takes OVRA_ALL_CHARACTERS. After the others, files do not restore the strategy and
 * the settings of lines, spaces and the shortest cut. */
OVRA_API void GW_Train(const uint32_t* session, const GW_GRImage_struct* image, const GW_ROI* roi,
                       const char* text, int32_t index, GW_Error_struct* error);
OVRA_API void GW_Train2(const uint32_t* session, const GW_GRImage_struct* image, const GW_ROI* roi,
                        uint32_t orientation, const char* text, int32_t index,
                        GW_Error_struct* error);
OVRA_API void GW_Train3(const uint32_t* session, const GW_GRImage_struct* image, const GW_ROI* roi,
                        uint32_t orientation, const char* text, int32_t index,
                        GW_Error_struct* error);
OVRA_API void GW_Train4(const uint32_t* session, const GW_GRImage_struct* image, const GW_ROI* roi,
                        uint32_t orientation, const char* text, int32_t index,
                        GW_Error_struct* error);

/* `reports` is an array of the version's record; version 4 has that of version 3. Versions 1 to 3
 * set the session's expected number of lines to 1. `outlines` and `lineCount` may be NULL. */
OVRA_API void GW_ReadText(const uint32_t* session, const GW_GRImage_struct* image,
                          const GW_ROI* roi, GWHandle text, GWHandle reports,
                          GW_Error_struct* error);
OVRA_API void GW_ReadText_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                  GW_GRImage_struct* thresholded, const GW_ROI* roi, GWHandle text,
                                  GWHandle reports, GW_Error_struct* error);
OVRA_API void GW_ReadText2(const uint32_t* session, const GW_GRImage_struct* image,
                           const GW_ROI* roi, GWHandle text, GWHandle reports,
                           GW_Error_struct* error);
OVRA_API void GW_ReadText2_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                   GW_GRImage_struct* thresholded, const GW_ROI* roi, GWHandle text,
                                   GWHandle reports, GW_Error_struct* error);
OVRA_API void GW_ReadText3(const uint32_t* session, const GW_GRImage_struct* image,
                           const GW_ROI* roi, uint32_t orientation, GWHandle text, GWHandle reports,
                           GW_ROI* outlines, GW_Error_struct* error);
OVRA_API void GW_ReadText3_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                   GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                   uint32_t orientation, GWHandle text, GWHandle reports,
                                   GW_ROI* outlines, GW_Error_struct* error);
OVRA_API void GW_ReadText4(const uint32_t* session, const GW_GRImage_struct* image,
                           const GW_ROI* roi, uint32_t orientation, uint32_t expectedLines,
                           uint32_t* lineCount, GWHandle text, GWHandle reports, GW_ROI* outlines,
                           GW_Error_struct* error);
OVRA_API void GW_ReadText4_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                   GW_GRImage_struct* thresholded, const GW_ROI* roi,
                                   uint32_t orientation, uint32_t expectedLines,
                                   uint32_t* lineCount, GWHandle text, GWHandle reports,
                                   GW_ROI* outlines, GW_Error_struct* error);

/* `patterns`, an array of strings, counts when the expected text is empty. Scores are int32_t. */
OVRA_API void GW_VerifyText(const uint32_t* session, const GW_GRImage_struct* image,
                            const char* expected, GWHandle patterns, const GW_ROI* roi,
                            GWHandle scores, GW_Error_struct* error);
OVRA_API void GW_VerifyText_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                    GW_GRImage_struct* thresholded, const char* expected,
                                    GWHandle patterns, const GW_ROI* roi, GWHandle scores,
                                    GW_Error_struct* error);
OVRA_API void GW_VerifyText2(const uint32_t* session, const GW_GRImage_struct* image,
                             const char* expected, GWHandle patterns, const GW_ROI* roi,
                             uint32_t orientation, GWHandle scores, GW_Error_struct* error);
OVRA_API void GW_VerifyText2_Private(const uint32_t* session, const GW_GRImage_struct* image,
                                     GW_GRImage_struct* thresholded, const char* expected,
                                     GWHandle patterns, const GW_ROI* roi, uint32_t orientation,
                                     GWHandle scores, GW_Error_struct* error);

/* Both images are optional; the internal one must be U8. */
OVRA_API void GW_GetCharacterInfo(const uint32_t* session, int32_t index,
                                  GW_GRImage_struct* characterImage,
                                  GW_GRImage_struct* internalImage, GWHandle value,
                                  GW_Error_struct* error);
OVRA_API void GW_GetCharacterInfo2(const uint32_t* session, int32_t index,
                                   GW_GRImage_struct* characterImage,
                                   GW_GRImage_struct* internalImage, GWHandle value,
                                   uint32_t* isReference, GW_Error_struct* error);
OVRA_API void GW_SetReferenceChar(const uint32_t* session, int32_t index, uint32_t isReference,
                                  GW_Error_struct* error);
OVRA_API void GW_RenameCharacter(const uint32_t* session, int32_t index, const char* value,
                                 GW_Error_struct* error);
/* No index means all characters; only `all` does. */
OVRA_API void GW_DeleteCharacter(const uint32_t* session, int32_t index, uint32_t all,
                                 GW_Error_struct* error);

/* `mode` is an OcrFileMode_enum. Texts are in code page 1252, or UTF-8 in the NG forms. */
OVRA_API void GW_ReadOCRFile(const uint32_t* session, const char* path, uint32_t mode,
                             uint32_t keepCharacters, GWHandle description, GW_Error_struct* error);
OVRA_API void GW_ReadOCRFileNG(const uint32_t* session, const char* path, uint32_t mode,
                               uint32_t keepCharacters, GWHandle description,
                               GW_Error_struct* error);
OVRA_API void GW_WriteOCRFile(const uint32_t* session, const char* path, const char* description,
                              GW_Error_struct* error);
OVRA_API void GW_WriteOCRFileNG(const uint32_t* session, const char* path, const char* description,
                                GW_Error_struct* error);

OVRA_END
