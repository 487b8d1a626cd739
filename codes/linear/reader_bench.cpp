#include <benchmark/benchmark.h>

#include "testing/barcode_labels.h"

namespace {

// One label in five megapixels, by the number of cores.
void BM_ReadBarcode2(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(0)));
  const TestImage image =
      DrawSymbol(ModulesOf(RandomLabel(KindOf(OVRA_BARCODE_CODE128), 1).widths),
                 {.moduleSize = 4, .degrees = 30, .rowHeight = 50, .width = 2592, .height = 1944})
          .image;
  for (auto _ : state) FindLabels(image, kAllButPharmacode);
}
BENCHMARK(BM_ReadBarcode2)->Arg(1)->Arg(4)->UseRealTime();

}  // namespace
