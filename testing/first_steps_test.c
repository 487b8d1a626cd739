/* The shared library as a C program meets it: read, threshold, write, fail clearly, release. */

#include <gw.h>
#include <ovra.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "c_check.h"

static int FailedWith(int code, const char* function) {
  char* name = ovraGetLastErrorFunc();
  char* text = ovraGetErrorText(code);
  printf("%s: %s\n", name, text);
  const int asExpected = ovraGetLastError() == code && !strcmp(name, function) && *text;
  return ovraDispose(name) && ovraDispose(text) && asExpected;
}

static int PixelAt(const ImageInfo* info, int x, int y) {
  return ((const uint8_t*)info->pixels)[y * info->pixelsPerLine + x];
}

/* Whether `dark` is 255 where `grey` is 120 or less, and 0 elsewhere. */
static int MarksDarkPixels(const GRImage_struct* dark, const GRImage_struct* grey) {
  ImageInfo out, in;
  CHECK(ovraGetImageInfo(dark, &out) && ovraGetImageInfo(grey, &in));
  CHECK(out.width == in.width && out.height == in.height);
  int marked = 0;
  for (int y = 0; y < in.height; ++y) {
    for (int x = 0; x < in.width; ++x) {
      if (PixelAt(&out, x, y) != (PixelAt(&in, x, y) <= 120 ? 255 : 0)) return 0;
      marked += PixelAt(&out, x, y) != 0;
    }
  }
  return marked > 0;
}

static void CutInHalf(const char* path) {
  static char bytes[1 << 16];
  FILE* file = fopen(path, "rb");
  const size_t half = fread(bytes, 1, sizeof bytes, file) / 2;
  CHECK(freopen(path, "wb", file) && fwrite(bytes, 1, half, file) == half && !fclose(file));
}

int main(int argc, char** argv) {
  CHECK(argc == 2);
  const char* const path = "first_steps.png";
  GRImage_struct* grey = ovraCreateImage(OVRA_IMAGE_U8, 0);
  GRImage_struct* dark = ovraCreateImage(OVRA_IMAGE_U8, 0);
  GRImage_struct* again = ovraCreateImage(OVRA_IMAGE_U8, 3);

  CHECK(ovraReadFile(grey, argv[1], NULL, NULL));
  CHECK(ovraThreshold(dark, grey, 0, 120, 1, 255));
  CHECK(ovraWritePNGFile(dark, path, 750, NULL));
  CHECK(ovraReadFile(again, path, NULL, NULL) && MarksDarkPixels(again, grey));

  CutInHalf(path);
  CHECK(!ovraReadFile(again, path, NULL, NULL));
  CHECK(FailedWith(OVRA_ERR_BadFileFormat, "ovraReadFile"));
  CHECK(!remove(path) && !ovraReadFile(again, path, NULL, NULL));
  CHECK(FailedWith(OVRA_ERR_CannotReadFile, "ovraReadFile"));
  CHECK(MarksDarkPixels(again, grey));
  CHECK(!ovraThreshold(dark, (GRImage_struct*)&argc, 0, 120, 1, 255));
  CHECK(FailedWith(OVRA_ERR_NotAnImage, "ovraThreshold"));

  GW_GRImage_struct source = {grey}, destination = {again};
  const GW_FloatRange range = {0, 120};
  GW_Error_struct error = {0};
  CHECK(ovraSetImageSize(again, 0, 0));
  GW_Threshold(&source, &destination, &range, 255, 1, &error);
  CHECK(!error.status && MarksDarkPixels(again, grey));

  CHECK(ovraDispose(grey) && ovraDispose(dark) && ovraDispose(again));
  GW_Threshold(&source, &destination, &range, 255, 1, &error);
  CHECK(error.status && error.code == OVRA_ERR_NotAnImage && error.source);
  free(*error.source);
  free(error.source);
  return 0;
}
