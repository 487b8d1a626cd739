/* Measures of texture in U8, I16 and U16 images: co-occurrence, wavelet bands, and the two
 * together.
 *
 * A region may be NULL. It is closed, and only its first contour counts, which must be an upright
 * rectangle; it is clipped to the image. Reports go to ovraDispose, with all that they point to. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* p is the share of the pixel pairs whose levels are i and j. */
typedef enum CooccurrenceFeature_enum {
  OVRA_COOCCURRENCE_DISSIMILARITY = 0, /* the sum of |i - j| p */
  OVRA_COOCCURRENCE_CONTRAST = 1,      /* of (i - j)^2 p */
  OVRA_COOCCURRENCE_ENTROPY = 2,       /* of -p ln p */
  OVRA_COOCCURRENCE_HOMOGENEITY = 3,   /* of p / (|i - j| + 1) */
  OVRA_COOCCURRENCE_CORRELATION = 4,   /* of i with j; 0 when their variance is below 1e-6 */
  OVRA_COOCCURRENCE_ENERGY = 5,        /* the sum of p^2 */
  OVRA_COOCCURRENCE_MAXIMUM_PROBABILITY = 6
} CooccurrenceFeature_enum;

/* Counts the pairs of pixels that lie `displacement` apart (NULL: 1 right and 1 down), each in both
 * orders. The whole range of the pixel type, whatever the bit depth, is cut into `levels` equal
 * parts: 1 to 256 for U8, else to 65536. The matrix has levels x levels cells, which sum to 1.
 * Without a list of CooccurrenceFeature_enum all seven are given. Every output may be NULL;
 * `matrix` and `featureValues` go to ovraDispose. */
OVRA_API int ovraCooccurrenceMatrix(const GRImage_struct* image, const ROI_struct* roi,
                                    int32_t levels, const Point_struct* displacement,
                                    const int32_t* features, uint32_t featureCount, double** matrix,
                                    int32_t* rows, int32_t* columns, double** featureValues,
                                    int32_t* featureValueCount);

typedef enum WaveletType_enum {
  OVRA_WAVELET_DAUBECHIES_2 = 0, /* and so on to Daubechies 14, which is 12 */
  OVRA_WAVELET_HAAR = 13,
  OVRA_WAVELET_BIORTHOGONAL_1_3 = 14, /* then 1.5 */
  OVRA_WAVELET_BIORTHOGONAL_2_2 = 16, /* then 2.4, 2.6 and 2.8 */
  OVRA_WAVELET_BIORTHOGONAL_3_1 = 20, /* then 3.3, 3.5, 3.7 and 3.9 */
  OVRA_WAVELET_BIORTHOGONAL_4_4 = 25,
  OVRA_WAVELET_COIFLET_1 = 26, /* to Coiflet 5 */
  OVRA_WAVELET_SYMLET_2 = 31,  /* to Symlet 8 */
  OVRA_WAVELET_BIORTHOGONAL_5_5 = 38,
  OVRA_WAVELET_BIORTHOGONAL_6_8 = 39
} WaveletType_enum;

/* The low or high pass along the rows, then along the columns. The last four are made from LL, with
 * the same filters. */
typedef enum WaveletBand_enum {
  OVRA_BAND_LL = 0,
  OVRA_BAND_LH = 1,
  OVRA_BAND_HL = 2,
  OVRA_BAND_HH = 3,
  OVRA_BAND_LLLL = 4,
  OVRA_BAND_LLLH = 5,
  OVRA_BAND_LLHL = 6,
  OVRA_BAND_LLHH = 7
} WaveletBand_enum;

/* NULL stands for {OVRA_WAVELET_BIORTHOGONAL_3_1, 100}. */
typedef struct WaveletOptions_struct {
  uint32_t waveletType; /* WaveletType_enum */
  /* Chooses the bands when none are named. 100 takes all eight. From 0 up to that, LL and LLLL are
   * left out, and of the others the strongest are taken until they hold more than this share of
   * the absolute values of all six. */
  float energyPercentage;
} WaveletOptions_struct;

typedef struct WaveletBandsReport_struct {
  /* [row][column]; NULL for a band that was not made. */
  float **LLBand, **LHBand, **HLBand, **HHBand, **LLLLBand, **LLLHBand, **LLHLBand, **LLHHBand;
  int32_t rows, cols;
} WaveletBandsReport_struct;

/* Every band has the size of the image, whose sides are at least as long as the filters (2 to 30).
 * The filters wrap around its edges, and each low pass gains the square root of 2. `bands` lists
 * WaveletBand_enum and may be NULL; LL comes with any band that is made from it. */
OVRA_API WaveletBandsReport_struct* ovraExtractWaveletBands(const GRImage_struct* image,
                                                            const WaveletOptions_struct* options,
                                                            const int32_t* bands,
                                                            uint32_t bandCount);

/* NULL stands for {15, 15, 0}. The last column and row of windows are pulled back to end at the
 * edge. */
typedef struct WindowOptions_struct {
  int32_t windowWidth, windowHeight; /* larger than the displacement */
  int32_t stepSize;                  /* at most either side; 0 lays the windows side by side */
} WindowOptions_struct;

/* NULL stands for {16, 1, 1}. The levels divide a range of band values that follows from the pixel
 * type, so 16-bit images should use their whole range, and faint grain needs more than 16. */
typedef struct CooccurrenceOptions_struct {
  int32_t levels;
  int32_t displacementX, displacementY;
} CooccurrenceOptions_struct;

typedef struct TextureFeaturesReport_struct {
  int32_t* waveletBands; /* as they were named, or the chosen ones in ascending order */
  int32_t numWaveletBands;
  /* [window][5 * k + feature]: the first five of CooccurrenceFeature_enum in band k of the list.
   * The windows come row by row. */
  double** textureFeatures;
  int32_t textureFeaturesRows, textureFeaturesCols;
} TextureFeaturesReport_struct;

/* With `sliding` 0 the whole region is one window, but the window options must still fit it. */
OVRA_API TextureFeaturesReport_struct* ovraExtractTextureFeatures(
    const GRImage_struct* image, const ROI_struct* roi, const WindowOptions_struct* windowOptions,
    const WaveletOptions_struct* waveletOptions, const int32_t* bands, uint32_t bandCount,
    const CooccurrenceOptions_struct* cooccurrenceOptions, uint8_t sliding);

OVRA_END
