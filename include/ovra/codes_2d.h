/* Reading PDF417, and Data Matrix with the first generation of the reader, which needs no options
 * and finds several symbols in one image, but reads no mirrored ones and does not grade.
 *
 * The image is U8. It is searched at a quarter, a half and the whole of its resolution, and the
 * corners of a symbol are whole pixels of the one at which it was found. Less than 16 x 16 pixels
 * hold no symbol.
 *
 * The region may be NULL. If its first contour is an upright rectangle, that alone is searched. If
 * it is another closed shape, all outside the whole region counts as background, for which the
 * polarity must be given. A region that misses the image stands for the whole image.
 *
 * Finding nothing is a success: the count is 0 and the array holds no reports. `count` may be NULL.
 * The array is released, with its data, by ovraDispose. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum Code2DSearchMode_enum {
  OVRA_CODE2D_SEARCH_ALL = 0,
  OVRA_CODE2D_SEARCH_FIRST = 1,
  /* Data Matrix only: where no patch of texture holds a symbol, the whole image is tried as one. */
  OVRA_CODE2D_SEARCH_FIRST_THOROUGHLY = 2
} Code2DSearchMode_enum;

typedef enum Code2DPolarity_enum {
  OVRA_CODE2D_EITHER_POLARITY = 0,
  OVRA_CODE2D_DARK_ON_LIGHT = 1,
  OVRA_CODE2D_LIGHT_ON_DARK = 2
} Code2DPolarity_enum;

typedef enum Code2DEccKind_enum {
  OVRA_CODE2D_ANY_ECC = 0,
  OVRA_CODE2D_ECC_000_140_ONLY = 1,
  OVRA_CODE2D_ECC_200_ONLY = 2
} Code2DEccKind_enum;

typedef struct DataMatrixReadOptions_struct {
  uint32_t searchMode; /* Code2DSearchMode_enum */
  uint32_t polarity;   /* Code2DPolarity_enum */
  /* 1 for modules that are dots: light gaps of up to 4 pixels are closed. Of turned marks of
   * separate dots seven in ten are read so, and nearly all by ovraReadDataMatrixBarcode2
   * (ovra/data_matrix.h). */
  uint32_t wideLocate;
  uint32_t rectangular; /* 1: rectangles as well as squares */
  uint32_t eccKind;     /* Code2DEccKind_enum */
} DataMatrixReadOptions_struct;

typedef enum Code2DCodeType_enum {
  OVRA_CODE2D_PDF417 = 0,
  OVRA_CODE2D_DATA_MATRIX_ECC_000 = 1,
  OVRA_CODE2D_DATA_MATRIX_ECC_050 = 2,
  OVRA_CODE2D_DATA_MATRIX_ECC_080 = 3,
  OVRA_CODE2D_DATA_MATRIX_ECC_100 = 4,
  OVRA_CODE2D_DATA_MATRIX_ECC_140 = 5,
  OVRA_CODE2D_DATA_MATRIX_ECC_200 = 6
} Code2DCodeType_enum;

typedef struct Code2DReport_struct {
  uint32_t codeType; /* Code2DCodeType_enum */
  /* A byte lies outside 32 to 127 and is not 8, 10 or 13. PDF417: and the symbol uses byte
   * compaction. */
  uint32_t binaryData;
  char* data; /* followed by a zero unless it is binary */
  uint32_t dataLength;
  /* Clockwise; Data Matrix starts at the corner of its solid finder, PDF417 at its top left as the
   * picture shows it. */
  PointFloat corners[4];
  uint32_t correctedErrors; /* Data Matrix counts bits, PDF417 codewords */
  uint32_t erasures;        /* codewords */
  uint32_t rows, columns;   /* Data Matrix counts modules, PDF417 rows and data columns */
} Code2DReport_struct;

/* Without options: the first symbol, of either polarity, square and of any error correction. Ask
 * for OVRA_CODE2D_ECC_200_ONLY unless there are older symbols, or one label in four may be missed.
 * A symbol should be 50 pixels wide or more, with modules of about 3 pixels or more, and have a
 * fifth of its width clear on all sides, also within the region. The edge of a shadow across it may
 * take up to a quarter of the light; beyond, ovraReadDataMatrixBarcode2 (ovra/data_matrix.h) still
 * reads it. The separators of GS1 data are dropped, so that "10LOT7" and "2155" run together;
 * ovraReadDataMatrixBarcode3 keeps them. */
OVRA_API Code2DReport_struct* ovraReadDataMatrixBarcode(const GRImage_struct* image,
                                                        const ROI_struct* roi,
                                                        const DataMatrixReadOptions_struct* options,
                                                        uint32_t* count);

OVRA_END
