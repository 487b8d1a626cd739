/* Thresholds: which pixels of an image belong to objects. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Sets the pixels outside [minimum, maximum] to 0. Those inside become newValue when the low byte
 * of useNewValue is not 0, and keep their value otherwise. A NaN pixel becomes 0 with a new value,
 * and stays NaN without one.
 *
 * The source is U8, I16, U16 or float. For the integer types the three numbers are first limited to
 * the type's range and lose their fraction. A range that is reversed then is empty. The destination
 * has the source's type and takes its size; it may be the source. A new value other than 0 sets the
 * bit depth of a U16 destination, and of an I16 destination that has one, to the bits it needs, at
 * least 8.
 *
 * An empty source is no error and empties the destination. So if the two are swapped, the picture
 * passes for one without defects.
 *
 * Returns 1, or 0 with the reason in ovraGetLastError. */
OVRA_API int ovraThreshold(GRImage_struct* destination, const GRImage_struct* source, float minimum,
                           float maximum, int useNewValue, float newValue);

/* A range of values, both ends inside, and what becomes of its pixels: as for ovraThreshold. */
typedef struct ThresholdRange_struct {
  float rangeMin, rangeMax, newValue;
  int32_t useNewValue; /* its low byte counts; 128 where the library sets it */
} ThresholdRange_struct;

/* ovraThreshold for several ranges; where they overlap, the later one decides. A NaN pixel becomes
 * 0, and without any range (count <= 0) the pixels are copied. The bit depth is set from the
 * largest new value when every range has one. */
OVRA_API int ovraMultithreshold(GRImage_struct* destination, const GRImage_struct* source,
                                const ThresholdRange_struct* ranges, int32_t count);

typedef enum ThresholdObjectType_enum {
  OVRA_BRIGHT_OBJECTS = 0, /* from the threshold up */
  OVRA_DARK_OBJECTS = 1    /* up to the threshold */
} ThresholdObjectType_enum;

/* How a threshold is found in the histogram. Methods 0, 2 and 4 separate two clear classes; 4 is
 * the usual choice. Method 3 does so too where they are of like size or the contrast is above 25
 * times the noise. Method 1 suits particular histograms: of two noisy classes it mostly cuts
 * through the larger one.
 *
 * A picture with few objects, or none, is cut through its noise. At a contrast of 10 times the
 * noise method 4 needs 1 % of the pixels to be objects, method 0 needs 2 % and method 2 needs 3 %.
 * To find a rare spot, keep the threshold within bounds, or use a fixed one.
 *
 * With methods 3 and 4 the background's level next to the split counts as objects, unless there are
 * at most 16 levels, or that one holds more than a tenth of the background or stands apart. With
 * methods 0 and 1 a level at the threshold belongs to the objects of either type. */
typedef enum AutoThresholdMethod_enum {
  OVRA_THRESHOLD_ITERATIVE_MEAN_SPLIT = 0,      /* midway between the means of the classes */
  OVRA_THRESHOLD_MAX_ENTROPY = 1,               /* largest sum of their entropies */
  OVRA_THRESHOLD_MIN_ABSOLUTE_DEVIATION = 2,    /* least distance of the pixels from their mean */
  OVRA_THRESHOLD_THIRD_MOMENT_FIT = 3,          /* two levels that keep three moments */
  OVRA_THRESHOLD_MAX_BETWEEN_CLASS_VARIANCE = 4 /* Otsu's method */
} AutoThresholdMethod_enum;

typedef struct ThresholdBounds_struct {
  float minimum, maximum; /* -32768 <= minimum <= maximum <= 65535 */
} ThresholdBounds_struct;

/* Splits the values of a U8, I16 or U16 image into classCount classes, 2 to 256, at thresholds that
 * it finds itself. The destination is as for ovraThreshold. Returns ranges in pixel values, to be
 * released with ovraDispose, or NULL. The bit depth fits the new value or the classes, as after
 * ovraThreshold.
 *
 * Two classes: objects become newValue and all else 0. `method` is an AutoThresholdMethod_enum and
 * `objectType` a ThresholdObjectType_enum. The threshold is kept within `bounds`, if given. With a
 * region only its pixels count, and all others become 0. The result is the one range of the
 * objects, with newValue and useNewValue 0. It ends where the recorded bit depth does, for an I16
 * image at 2^depth - 1, as cameras fill all bits. It ends where the type does if no depth is
 * recorded or a pixel lies beyond it, as in sums and differences of frames.
 * Without any pixel to count the threshold is 0. The mask is not used.
 *
 * More classes: each pixel becomes the number of its class, from 0 for the darkest, and each
 * threshold lies midway between the means of two classes. With a mask, at its offset, only its
 * pixels count and all others become 0. The result has a range for each class; with fewer values
 * than classes the first ranges are empty. The arguments from `method` to `roi` are not used.
 *
 * A few clear levels become the classes. Of pictures with 3 to 6 levels, one up to 20 times as
 * large as another, 2 percent were cut wrongly, and of those with 8 levels 9 percent. Correct
 * uneven light first (ovra/flat_field.h): where the ground fell by 15 grey levels, a third of the
 * pictures with 4 levels were cut wrongly. Many levels are best cut midway between the peaks of
 * their histogram: ovraDetectExtremes, with a `width` of 11 and a thousandth of the pixels as its
 * threshold, found all peaks of 99 pictures in 100. */
OVRA_API ThresholdRange_struct* ovraAutoThreshold3(
    GRImage_struct* destination, const GRImage_struct* source, int32_t classCount, uint32_t method,
    uint32_t objectType, float newValue, const ThresholdBounds_struct* bounds,
    const ROI_struct* roi, const GRImage_struct* mask);

/* Earlier forms, which treat two classes like more: they become 0 and 1, the mask counts and there
 * are two ranges. Two classes are refused for a U16 image. The upper of two ranges ends at 2^depth
 * - 1, or 65535, even for an I16 image. */
OVRA_API ThresholdRange_struct* ovraAutoThreshold2(GRImage_struct* destination,
                                                   const GRImage_struct* source, int32_t classCount,
                                                   uint32_t method, const GRImage_struct* mask);
OVRA_API ThresholdRange_struct* ovraAutoThreshold(GRImage_struct* destination,
                                                  const GRImage_struct* source, int32_t classCount,
                                                  uint32_t method);

/* The threshold of a pixel p whose window has the mean m and the standard deviation s. k is the
 * deviation factor, negated for dark objects, and R the deviation range. */
typedef enum LocalThresholdMethod_enum {
  OVRA_LOCAL_MEAN_AND_DEVIATION = 0, /* m + k s */
  /* One threshold, by Otsu's method, for how far all pixels stand out from m; needs no k or R.
   * It loses objects whose contrast is less than half that of the others. */
  OVRA_LOCAL_BACKGROUND_CORRECTION = 1,
  OVRA_LOCAL_RELATIVE_DEVIATION = 2, /* m (1 + k (1 - s / R)) */
  OVRA_LOCAL_RELATIVE_CONTRAST = 3   /* m (1 + k (1 - (p - m) / R)) */
} LocalThresholdMethod_enum;

/* Binarises a U8, I16 or U16 image in uneven light: objects become newValue, limited to the type,
 * and all else 0. A pixel at its threshold counts as bright. The destination is as for
 * ovraThreshold, its bit depth too. For dark print in 8 bits try method 2 with a factor of
 * 0.2, a range of 128 and a window of a few strokes' width.
 *
 * The window is from 3 pixels to the size of the image each way, and its size costs no time. One of
 * odd width is centred on the column to the left of its pixel. It never leaves the image: pixels
 * near an edge take the nearest inner one.
 *
 * deviationFactor is 0 to 1; with 0 the threshold is m. With any other factor a pixel whose window
 * is all one value repeats the result above it, or is 0 in the first row. Method 2 needs a
 * deviationRange above 0. */
OVRA_API int ovraLocalThreshold2(GRImage_struct* destination, const GRImage_struct* source,
                                 int32_t windowWidth, int32_t windowHeight, uint32_t method,
                                 double deviationFactor, double deviationRange, uint32_t objectType,
                                 float newValue);
/* The same with a range of 0: method 2 is refused, and method 3, unless the factor is 0, marks what
 * is brighter than its mean for either type of object. */
OVRA_API int ovraLocalThreshold(GRImage_struct* destination, const GRImage_struct* source,
                                int32_t windowWidth, int32_t windowHeight, uint32_t method,
                                double deviationFactor, uint32_t objectType, float newValue);

/* Marks the pixels of a grey image that are connected to the seed through values within
 * `tolerance` of the seed's. On an integer image both ends of that range lose their fraction.
 * They become the low byte of newValue in the U8 destination, which may be the source, and all
 * others 0. Diagonal neighbours connect when the low 16 bits of connectivity8 are not 0. A seed
 * outside the image, or a tolerance that is negative or NaN, marks nothing. */
OVRA_API int ovraMagicWand(GRImage_struct* destination, const GRImage_struct* source,
                           Point_struct seed, float tolerance, int32_t connectivity8,
                           float newValue);

OVRA_END
