/*
 * Times the reader on images with a symbol, with one and four threads, and on images without one,
 * where the search runs to its end.
 */
#include "testing/bench.h"
#include "testing/data_matrix_reads.h"

namespace {

// Each thread reads an image of its own.
void BM_ReadDataMatrix2(benchmark::State& state) {
  const int side = int(state.range(0));
  // Drawn before the loop, so the time is that of reading alone.
  const TestImage image = DrawSymbol(FillDataMatrix(side, side).modules, {.degrees = 25}).image;
  DataMatrixReader reader;
  for (auto _ : state) benchmark::DoNotOptimize(reader.Read(image)->found);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_ReadDataMatrix2)->Arg(16)->Arg(48)->Threads(1)->Threads(4)->UseRealTime();

// A part without a symbol uses up the search's iterations.
void BM_SearchDataMatrix2(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(1)));
  const int side = int(state.range(0));
  // Twelve modules, all ink: a solid block with straight sides to start from but no content to
  // decode.
  const SymbolModules part{3, 4, std::vector<uint8_t>(12, 1)};
  const TestImage image =
      DrawSymbol(part, {.moduleSize = side * 0.15, .degrees = 20, .width = side, .height = side})
          .image;
  DataMatrixReader reader;
  for (auto _ : state) benchmark::DoNotOptimize(reader.Read(image)->found);
}
BENCHMARK(BM_SearchDataMatrix2)->Apply(SidesAndCores);

}  // namespace
