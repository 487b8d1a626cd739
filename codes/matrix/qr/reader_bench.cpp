#include "ovra/qr.h"
#include "testing/bench.h"
#include "testing/owned.h"
#include "testing/symbols.h"

namespace {

// By version. Each thread reads its own image.
void BM_ReadQRCode(benchmark::State& state) {
  const int version = int(state.range(0));
  const SymbolPicture picture =
      DrawSymbol(EncodeSymbol({BARCODE_QRCODE, MixedText(6 * version, 1), 1, version}),
                 {.moduleSize = 4, .degrees = 30});
  for (auto _ : state) Owned(ovraReadQRCode(picture.image, nullptr, 0, nullptr, nullptr, nullptr));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_ReadQRCode)->Arg(2)->Arg(20)->Threads(1)->Threads(4)->UseRealTime();

// In noise much looks like a finder pattern.
void BM_SearchForQRCode(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(1)));
  const int side = int(state.range(0));
  const TestImage image = RandomImage<PixelU8>(side, side);
  for (auto _ : state) Owned(ovraReadQRCode(image, nullptr, 0, nullptr, nullptr, nullptr));
}
BENCHMARK(BM_SearchForQRCode)->Apply(SidesAndCores);

// As on a calibration plate or among washers, any three of 49 could belong to a symbol.
void BM_SearchAmongSquaresInFrames(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(1)));
  const int side = int(state.range(0)), pitch = side / 7, module = pitch / 18;
  const TestImage image = GeneratedImage<PixelU8>(side, side, [=](int x, int y) {
    const int ring = std::max(std::abs(x % pitch / module - 8), std::abs(y % pitch / module - 8));
    return ring == 2 || ring > 3 ? 200 : 40;
  });
  for (auto _ : state) Owned(ovraReadQRCode(image, nullptr, 0, nullptr, nullptr, nullptr));
}
BENCHMARK(BM_SearchAmongSquaresInFrames)->Apply(SidesAndCores);

}  // namespace
