#include "ovra/pdf417.h"
#include "testing/bench.h"
#include "testing/owned.h"

namespace {

// Edges run in all directions, so that much looks like a field of bars.
void BM_SearchForPDF417(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(1)));
  const int side = int(state.range(0));
  const TestImage image = RandomImage<PixelU8>(side, side);
  for (auto _ : state)
    Owned(ovraReadPDF417Barcode(image, nullptr, OVRA_CODE2D_SEARCH_FIRST, nullptr));
}
BENCHMARK(BM_SearchForPDF417)->Apply(SidesAndCores);

}  // namespace
