// From the corners of what may be a symbol to its data.

#include <cmath>

#include "codes/matrix/datamatrix/decode/decode.h"
#include "codes/matrix/datamatrix/second/stages.h"
#include "codes/matrix/sampling/classification.h"

namespace {

// Whether some symbol has this size and level.
bool CanBeDecoded(const GradedSymbol& symbol) {
  return FindDataMatrixSize(symbol.rows, symbol.columns)
             ? symbol.ecc == 200 || symbol.ecc == OVRA_CODE_AUTO
             : symbol.ecc != 200 && IsECC000140Size(symbol.rows, symbol.columns);
}

// How likely random codewords are to be corrected with as many errors and erasures.
double ChanceOfLuck(const DataMatrixSymbolGeometry& size, const DataMatrixContent& content) {
  const int errors = content.correctedCodewords, erasures = content.erasedCodewords;
  double chance = std::ldexp(1, -8 * (size.TotalCheckCodewords() - erasures - 2 * errors));
  for (int i = 0; i < errors; ++i)
    chance *= (size.TotalCodewords() - erasures - i) / (256. * (i + 1));
  return chance;
}

// One read may try hundreds of matrices. This admits every correction without erasures (two errors
// of a 10 x 10 have 1.7e-6), and with them most that a symbol of 14 check codewords or more
// allows.
constexpr double kMostLuck = 4e-6;

// Decodes modules as they were sampled, and as their mirror images.
class ModuleDecoder {
 public:
  ModuleDecoder(DataMatrixAttempt& attempt, bool keepsGS1)
      : attempt_(attempt),
        keepsGS1_(keepsGS1),
        size_(FindDataMatrixSize(attempt.symbol.rows, attempt.symbol.columns)) {}

  // Returns the corrected bits or erasures, whichever are more.
  std::optional<uint32_t> DecodeDataMatrixCellImage(const ModuleGrid& modules) {
    using enum Reflection;
    const auto decodes = [&](Reflection reflection) { return Decode(modules, reflection); };
    const bool decoded =
        (attempt_.mirror != 1 && decodes(kNone)) ||
        (attempt_.mirror != 0 &&
         (modules.rows == modules.columns ? decodes(kDiagonal)
                                          : decodes(kUpsideDown) || decodes(kLeftToRight)));
    if (!decoded) return {};
    return std::max(content_->correctedBits, content_->erasuresCorrected);
  }

  // Makes the last decode the attempt's.
  void Keep() {
    GradedSymbol& symbol = attempt_.symbol;
    symbol.ecc = content_->ecc;
    symbol.errorCount = content_->correctedCodewords;
    symbol.erasureCount = content_->erasuresCorrected;
    symbol.onModuleCount = int(std::ranges::count(on_.values, kModuleOn));
    symbol.reflection = reflection_;
    attempt_.mirror = reflection_ != Reflection::kNone;
    attempt_.binaryData = content_->binaryData;
    attempt_.data = std::move(content_->text);
  }

 private:
  bool Decode(const ModuleGrid& modules, Reflection reflection) {
    reflection_ = reflection;
    Reflect(modules, reflection, on_);
    if (reflection == Reflection::kUpsideDown || reflection == Reflection::kLeftToRight)
      ImposeDataMatrixBorder(on_);
    doubtful_ = on_.values;
    for (uint8_t& module : on_.values) module &= kModuleOn;
    for (uint8_t& module : doubtful_) module &= kModuleDoubtful;

    content_ = size_ ? DecodeDataMatrixECC200(*size_, on_.values, doubtful_, keepsGS1_)
                     : DecodeDataMatrixECC000140(on_.rows, on_.values, RequestedLevel());
    return content_ && (!size_ || ChanceOfLuck(*size_, *content_) <= kMostLuck);
  }

  int RequestedLevel() const {
    const int ecc = attempt_.symbol.ecc;
    return ecc == 0 || ecc == 50 || ecc == 80 || ecc == 100 || ecc == 140 ? ecc : kDetectECCLevel;
  }

  DataMatrixAttempt& attempt_;
  bool keepsGS1_;
  const DataMatrixSymbolGeometry* size_;  // null below ECC 200
  ModuleGrid on_;
  std::vector<uint8_t> doubtful_;
  Reflection reflection_{};
  std::optional<DataMatrixContent> content_;
};

// Turns the corners of a symbol whose size was given; false when its border is not good enough.
bool TurnUpright(DataMatrixReadState& state, DataMatrixAttempt& attempt, int moduleSize) {
  GradedSymbol& symbol = attempt.symbol;
  FinderScore best =
      SampleSymbolOfKnownSize(state, attempt, {symbol.rows, symbol.columns}, moduleSize);
  if (!state.square) {
    const FinderScore standing =
        SampleSymbolOfKnownSize(state, attempt, {symbol.columns, symbol.rows}, moduleSize);
    if (standing.percent > best.percent) best = standing;
  }
  if (best.percent < state.given.minBorderIntegrity) return false;
  attempt.borderScore = best.percent;
  RotateSymbolCorners(symbol.corners, best.quarterTurns);
  return true;
}

// In modules.
std::vector<double> Spacings(const std::vector<int>& boundaries, int moduleSize) {
  std::vector<double> spacings;
  for (size_t i = 1; i < boundaries.size(); ++i)
    spacings.push_back(double(boundaries[i] - boundaries[i - 1]) / moduleSize);
  return spacings;
}

void KeepSampling(DataMatrixReadState& state, DataMatrixAttempt& attempt,
                  const BestSampling& best) {
  GradedSymbol& symbol = attempt.symbol;
  const int moduleSize = best.options.cellSampleSize;
  attempt.sampling = best.options;
  attempt.correctedBits = best.errors;
  if (best.measured) {
    symbol.rowSpacings = Spacings(best.measured->rows, moduleSize);
    symbol.columnSpacings = Spacings(best.measured->columns, moduleSize);
  }
  if (state.search.cellSampleSize == OVRA_CODE_AUTO) {
    attempt.borderScore =
        SampleSymbolOfKnownSize(state, attempt, {symbol.rows, symbol.columns}, moduleSize).percent;
  }
  attempt.ComputeSymbolAxes();
}

// A region that was given as the symbol is no guess: its aspect ratio is told even if nothing is
// read, once the size is known.
void KeepAspectRatio(DataMatrixReadState& state, DataMatrixAttempt& attempt) {
  if (!state.search.skipLocation) return;
  attempt.aspectRatio = state.result.aspectRatio;
  attempt.ComputeSymbolAxes();
  state.result.aspectRatio = attempt.aspectRatio;
}

}  // namespace

void SampleAndDecodeDataMatrix(DataMatrixReadState& state, const SymbolCorners& corners,
                               int32_t polarity, uint32_t edgeStrength) {
  ++state.attempts;
  DataMatrixAttempt attempt(state.given, state.search);
  attempt.minEdgeStrength = edgeStrength;
  GradedSymbol& symbol = attempt.symbol;
  symbol.corners = corners;
  symbol.polarity = polarity;
  if (state.search.rotationMode > 1)
    RotateSymbolCorners(symbol.corners, int(state.search.rotationMode) - 1);

  const int moduleSize = attempt.sampling.cellSampleSize > 0 ? attempt.sampling.cellSampleSize : 7;
  const bool promising =
      state.IsSizeGiven()
          ? CanBeDecoded(symbol) && TurnUpright(state, attempt, moduleSize)
          : SampleSymbolWithSizeSearch(state, attempt, moduleSize) && CanBeDecoded(symbol);
  if (!promising) return KeepAspectRatio(state, attempt);

  ModuleDecoder decoder(attempt, state.IsOn(OVRA_DATA_MATRIX_GS1));
  const SamplingTask task{.image = state.image,
                          .corners = symbol.corners,
                          .rows = symbol.rows,
                          .columns = symbol.columns,
                          .polarity = symbol.polarity,
                          .finderModules = symbol.rows + symbol.columns - 1,
                          .options = attempt.sampling,
                          .dataMatrixContrast = edgeStrength,
                          .sharpen = state.IsOn(OVRA_DATA_MATRIX_SHARPEN),
                          .stopAtFirstDecode = state.IsOn(OVRA_DATA_MATRIX_FIRST_DECODE)};
  const std::optional<BestSampling> best = RunSamplingTrials(
      task, state.images,
      [&](const ModuleGrid& modules) { return decoder.DecodeDataMatrixCellImage(modules); },
      [&] { decoder.Keep(); });
  if (!best) return KeepAspectRatio(state, attempt);
  KeepSampling(state, attempt, *best);
  state.found = true;
  state.result = std::move(attempt);
}
