/*
 * Times the training of support vector machines on one and on four cores, and single
 * classifications by either engine with few and with many samples. Sessions are filled before the
 * timed loops, so only training or classifying is measured.
 */
#include "testing/bench.h"
#include "testing/classifiers.h"

namespace {

LabelledVectors Alphabet(size_t count) {
  std::vector<std::string> labels;
  for (char letter = 'A'; letter <= 'Z'; ++letter) labels.emplace_back(1, letter);
  return Clouds(labels, count, /*radius=*/12, /*features=*/16);
}

void BM_TrainSVM(benchmark::State& state) {
  const ScopedCores cores(state.range(0));
  const OwnedSession session = CustomSessionOf(Alphabet(4000));
  for (auto _ : state) TrainMachine(session, SVMModelOf(OVRA_SVM_C, 10));
}
// Wall time counts here, since the CPU time of the calling thread would leave out work done on
// others.
BENCHMARK(BM_TrainSVM)
    ->ArgName("cores")
    ->Arg(1)
    ->Arg(4)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void BM_Classify(benchmark::State& state) {
  const LabelledVectors samples = Alphabet(state.range(1));
  const OwnedSession session = CustomSessionOf(samples);
  state.range(0) ? void(TrainMachine(session, SVMModelOf(OVRA_SVM_C)))
                 : void(TrainNeighbours(session));
  for (auto _ : state) ClassifyVector(session, samples[0].features);
}
BENCHMARK(BM_Classify)->ArgNames({"svm", "samples"})->ArgsProduct({{0, 1}, {100, 4000}});

}  // namespace
