/* Single settings of a character set, and the functions of ovra/ocr.h without option records: they
 * work with the settings that the set has. A setter that refuses a value changes nothing. */
#pragma once

#include "ovra/ocr.h"

OVRA_BEGIN

/* The settings that have a getter and a setter of one value: the ordinals of the two, the value's
 * type and the setting. For dualThreshold and cutAtWeakestColumn only 1 is true. thresholdMethod
 * is the records' histogramTails. */
/* clang-format off */
#define OVRA_OCR_SETTINGS(X) \
  X(2003, 2002, uint32_t, thresholdMode) \
  X(2009, 2008, uint8_t, thresholdMethod) \
  X(2011, 2010, uint8_t, dualThreshold) \
  X(2013, 2012, int32_t, blockCount) \
  X(2015, 2014, int32_t, maxVerticalGap) \
  X(2017, 2016, int32_t, maxHorizontalGap) \
  X(2031, 2042, uint32_t, acceptanceLevel) \
  X(2032, 2043, int32_t, sizeTolerance) \
  X(2033, 2044, uint8_t, darkCharacters) \
  X(2035, 2045, int32_t, maxWidth) \
  X(2036, 2046, int32_t, minSize) \
  X(2037, 2047, int32_t, minSpacing) \
  X(2038, 2048, int32_t, erosions) \
  X(2039, 2049, uint32_t, compareVariant) \
  X(2040, 2050, uint8_t, rejectBorder) \
  X(2041, 2051, uint8_t, substitution) \
  X(2056, 2057, uint32_t, featureMode) \
  X(2058, 2059, uint8_t, cutAtWeakestColumn) \
  X(2060, 2061, int32_t, minWidth) \
  X(2062, 2063, int32_t, minHeight) \
  X(2064, 2065, int32_t, maxHeight) \
  X(2066, 2067, int32_t, maxSize) \
  X(2089, 3016, uint32_t, strategy) \
  X(2095, 2094, uint32_t, readLines) \
  X(2097, 2096, uint32_t, lineSeparator) \
  X(2099, 2098, uint32_t, shortestCut) \
  X(3001, 3000, int32_t, spaceGap)
/* clang-format on */

#define OVRA_OCR_ACCESSORS(getter, setter, Type, name)              \
  OVRA_API int Ord_##getter(const CharSet_struct* set, Type* name); \
  OVRA_API int Ord_##setter(CharSet_struct* set, Type name);
OVRA_OCR_SETTINGS(OVRA_OCR_ACCESSORS)
#undef OVRA_OCR_ACCESSORS

/* The fixed range [1, 255], and the limits of a computed one [0, 255]. */
OVRA_API int Ord_2004(CharSet_struct* set, int32_t lower, int32_t upper);
OVRA_API int Ord_2005(const CharSet_struct* set, int32_t* lower, int32_t* upper);
OVRA_API int Ord_2006(CharSet_struct* set, int32_t lower, int32_t upper);
OVRA_API int Ord_2007(const CharSet_struct* set, int32_t* lower, int32_t* upper);

typedef struct OcrWindow {
  int32_t width, height;
} OcrWindow;

/* The local and the colour strategy. Their values are checked only when an image is read; method
 * and factor are only kept. The getters skip NULL outputs. */
OVRA_API int Ord_2090(CharSet_struct* set, uint32_t method, OcrWindow window,
                      double deviationFactor, uint32_t objectType);
OVRA_API int Ord_2091(const CharSet_struct* set, uint32_t* method, OcrWindow* window,
                      double* deviationFactor, uint32_t* objectType);
OVRA_API int Ord_2092(CharSet_struct* set, uint32_t colorMode, ColorPlaneRange range1,
                      ColorPlaneRange range2, ColorPlaneRange range3);
OVRA_API int Ord_2093(const CharSet_struct* set, uint32_t* colorMode, ColorPlaneRange* range1,
                      ColorPlaneRange* range2, ColorPlaneRange* range3);

/* The number of trained characters, and that of the positions with valid characters. */
OVRA_API int Ord_2034(const CharSet_struct* set, uint32_t* count);
OVRA_API int Ord_2054(const CharSet_struct* set, uint32_t* count);
/* A position's ValidCharacterClass_enum (gw/ocr.h), and its characters if they are custom ones. */
OVRA_API int Ord_2055(const CharSet_struct* set, OcrText characters, uint32_t* kind,
                      uint32_t position);

/* Of these twins only the second marks the thread as a C caller's. They read a file (`mode` is an
 * OcrFileMode_enum), write one, and train without changing the version of the set's files. */
OVRA_API int Ord_2052(CharSet_struct* set, const char* path, uint32_t mode, uint32_t keepCharacters,
                      OcrText description);
OVRA_API int Ord_2087(CharSet_struct* set, const char* path, uint32_t mode, uint32_t keepCharacters,
                      OcrText description);
OVRA_API int Ord_2053(const CharSet_struct* set, const char* path, const char* description);
OVRA_API int Ord_2088(const CharSet_struct* set, const char* path, const char* description);
OVRA_API int Ord_2082(CharSet_struct* set, const GRImage_struct* image, const char* text,
                      int32_t index, const ROI_struct* roi);
OVRA_API int Ord_3003(CharSet_struct* set, const GRImage_struct* image, const char* text,
                      int32_t index, const ROI_struct* roi);

OVRA_API TextReadReport3* Ord_2083(const GRImage_struct* image, CharSet_struct* set,
                                   const ROI_struct* roi);
OVRA_API TextReadReport4* Ord_3002(const GRImage_struct* image, uint32_t expectedLines,
                                   CharSet_struct* set, const ROI_struct* roi);

typedef struct PatternList {
  OcrText* entries;
  uint32_t count;
} PatternList;

/* Make a list of empty patterns (NULL when memory is short), free it, and set one pattern, which is
 * cut to 255 bytes. An index outside the list changes nothing. */
OVRA_API PatternList* Ord_2075(uint32_t count);
OVRA_API void Ord_2076(PatternList* list);
OVRA_API void Ord_2077(PatternList* list, const char* pattern, int32_t index);
/* ovraVerifyPatterns if there is a list, else ovraVerifyText. */
OVRA_API int32_t* Ord_2086(CharSet_struct* set, const GRImage_struct* image, const char* expected,
                           const PatternList* patterns, int32_t* scoreCount, const ROI_struct* roi);

/* Draw the trained pixels and the internal shape of a character; the image becomes U8. What is not
 * the address of one of the set's own records is refused. */
OVRA_API int Ord_2084(const CharSet_struct* set, const void* record, GRImage_struct* image);
OVRA_API int Ord_2085(const CharSet_struct* set, const void* record, GRImage_struct* image);

/* The library's error code for one of the reading engine's, 0 to 7. */
OVRA_API int32_t Ord_2018(uint32_t engineCode);

OVRA_END
