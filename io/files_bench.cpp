/*
 * Measures writing and reading image files through the ovra functions, for five formats and
 * several image sides. Each benchmark function works with a generated picture in a test folder of
 * its own.
 */
#include "ovra/files.h"
#include "testing/bench.h"
#include "testing/files.h"

namespace {

// Smooth, with the noise of a camera.
TestImage Scene(int side) {
  const TestImage noise = RandomImage<PixelU8>(side, side);
  const auto pixels = PixelsOf<PixelU8>(noise);
  // The ramp climbs one level per 16 pixels along either axis, and the noise adds 0 to 3.
  return GeneratedImage<PixelU8>(side, side,
                                 [&](int x, int y) { return (x + y) / 16 + pixels(x, y) % 4; });
}

void BM_WriteFile(benchmark::State& state, const char* name) {
  const TestFolder folder;
  const TestImage image = Scene(state.range(0));
  MeasurePixels(state, 1, [&] { ovraWriteFile(image, folder / name, nullptr); });
}

void BM_ReadFile(benchmark::State& state, const char* name) {
  const TestFolder folder;
  const TestImage image = Scene(state.range(0));
  // Written before the measuring starts, so that the loop covers just the reading.
  ovraWriteFile(image, folder / name, nullptr);
  MeasurePixels(state, 1, [&] { ovraReadFile(image, folder / name, nullptr, nullptr); });
}

// The extension also picks the format, because ovraWriteFile goes by the file name.
#define FILE_BENCHMARKS(extension)                                                   \
  BENCHMARK_CAPTURE(BM_WriteFile, extension, "a." #extension)->Apply(SidesAndCores); \
  BENCHMARK_CAPTURE(BM_ReadFile, extension, "a." #extension)->Apply(SidesAndCores)

FILE_BENCHMARKS(bmp);
FILE_BENCHMARKS(tif);
FILE_BENCHMARKS(png);
FILE_BENCHMARKS(jpg);
FILE_BENCHMARKS(jp2);

}  // namespace
