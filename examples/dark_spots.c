/* dark_spots IMAGE RESULT.png: finds the dark defects of an evenly lit surface, and leaves a
 * picture with the image on the left and the same image with its defects in red on the right. */

#include <ovra.h>
#include <stdio.h>

#include "check.h"

enum { kDeviations = 3, kGap = 8 };

/* Returns the numbers by value, so that callers have nothing to dispose. With a mask, the pixels
   under it alone are counted. */
static HistogramReport_struct Measure(const GRImage_struct* image, const GRImage_struct* mask) {
  HistogramReport_struct* report = ovraHistogram(image, 1, 0, 255, mask);
  Check(report != NULL);
  HistogramReport_struct numbers = *report;
  numbers.histogram = NULL; /* goes with the report */
  ovraDispose(report);
  return numbers;
}

static void WritePicture(GRImage_struct* surface, const GRImage_struct* defects, const char* path) {
  GRImage_struct* half = NewImage(OVRA_IMAGE_RGB32);
  GRImage_struct* picture = NewImage(OVRA_IMAGE_RGB32);
  int width, height;
  Check(ovraGetImageSize(surface, &width, &height));
  const Rect_struct all = {.width = width, .height = height};

  /* For a width of 640 the picture is 1288 wide and the right half starts at 648. The 8 columns
     between keep the white of the fill. */
  Check(ovraSetImageSize(picture, 2 * width + kGap, height));
  Check(ovraFillImage(picture, (PixelValue){.rgb = {255, 255, 255, 0}}, NULL));
  Check(ovraCast(half, surface, OVRA_IMAGE_RGB32, NULL, 0));
  Check(ovraCopyRect(picture, half, all, (Point_struct){0, 0}));
  /* Paints over the same half that was just copied, so the left copy has to be made before this. */
  Check(ovraFillImage(half, (PixelValue){.rgb = {.red = 255}}, defects));
  Check(ovraCopyRect(picture, half, all, (Point_struct){width + kGap, 0}));
  Check(ovraWritePNGFile(picture, path, 750, NULL));

  ovraDispose(half);
  ovraDispose(picture);
}

int main(int argc, char** argv) {
  if (argc != 3) {
    fprintf(stderr, "usage: %s IMAGE RESULT.png\n", argv[0]);
    return 2;
  }
  GRImage_struct* surface = NewImage(OVRA_IMAGE_U8);
  GRImage_struct* defects = NewImage(OVRA_IMAGE_U8);
  Check(ovraReadFile(surface, argv[1], NULL, NULL));

  const HistogramReport_struct whole = Measure(surface, NULL);
  /* A mean of 160 with a deviation of 8 gives 136. The test below fails once three deviations
     reach half the mean, which is the sixth in the message: a deviation of 30 gives 70, not above
     80. */
  const int limit = (int)(whole.mean - kDeviations * whole.stdDev);
  if (limit <= whole.mean / 2) { /* defects would have to be almost black */
    fprintf(stderr,
            "This is no evenly lit surface: its greys deviate by %.0f around %.0f, where at most a "
            "sixth is right.\n",
            whole.stdDev, whole.mean);
    return 1;
  }
  /* The upper end belongs to the range, hence limit - 1: the limit itself still counts as surface.
     The test above ensures that limit is at least 1. */
  Check(ovraThreshold(defects, surface, 0, limit - 1, /*useNewValue=*/1, 255));
  /* Area and picture come from the plain mask, before the labelling overwrites it in place. */
  const int area = Measure(surface, defects).numPixels;
  WritePicture(surface, defects, argv[2]);
  int32_t count;
  Check(ovraLabel(defects, defects, /*connectivity8=*/1, &count));

  printf("Surface: mean grey %.1f, deviation %.1f\n", whole.mean, whole.stdDev);
  printf("Defects: %d darker than %d, together %d pixels\n", count, limit, area);
  printf("Verdict: %s\nPicture: %s\n", count ? "FAIL" : "PASS", argv[2]);
  ovraDispose(surface);
  ovraDispose(defects);
  /* Both verdicts end with 0; 1 and 2 mean that no inspection took place. */
  return 0;
}
