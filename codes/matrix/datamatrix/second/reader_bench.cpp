#include "testing/bench.h"
#include "testing/data_matrix_reads.h"

namespace {

// Each thread reads an image of its own.
void BM_ReadDataMatrix2(benchmark::State& state) {
  const int side = int(state.range(0));
  const TestImage image = DrawSymbol(FillDataMatrix(side, side).modules, {.degrees = 25}).image;
  DataMatrixReader reader;
  for (auto _ : state) benchmark::DoNotOptimize(reader.Read(image)->found);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_ReadDataMatrix2)->Arg(16)->Arg(48)->Threads(1)->Threads(4)->UseRealTime();

}  // namespace
