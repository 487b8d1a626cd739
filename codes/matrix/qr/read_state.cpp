#include "codes/matrix/qr/read_state.h"

#include <utility>

#include "codes/matrix/qr/refusal.h"
#include "codes/matrix/support/first_success.h"

namespace qr {
namespace {

constexpr size_t kMaxAttempts = 500;
constexpr size_t kCostOfAttempt = 1'000'000;  // as many bytes could be moved, unless it is refused
// The time of an attempt grows with its modules. Larger images get one for each pixel.
constexpr int64_t kLeastModuleAllowance = 300'000;
// The modules that the threshold takes to be on, whatever the data. That is not their number: three
// finder patterns have 99.
constexpr int kFinderModulesOn = 51;

}  // namespace

QRReadState::QRReadState(const GRImage_struct* source, const ROI_struct* region,
                         const ReadOptions& readOptions)
    : image(source),
      roi(region),
      options(readOptions),
      images_(source),
      modulesLeft_(std::max(kLeastModuleAllowance, int64_t{source->width} * source->height)) {}

bool QRReadState::IsOver() const {
  return reading || tried_.size() >= kMaxAttempts || modulesLeft_ <= 0;
}

bool QRReadState::TriesAlone() const {
  constexpr size_t kTriedAlone = 3;
  return decoded_ < kTriedAlone || GetNumCores() == 1;
}

size_t QRReadState::SymbolsTogether() const { return TriesAlone() ? 1 : 8 * GetNumCores(); }

bool QRReadState::SampleAndDecode(const Hypothesis& place) {
  if (IsOver()) return true;
  if (!std::ranges::all_of(place.corners, IsFinitePoint) || std::ranges::count(tried_, place) > 0)
    return false;
  tried_.push_back(place);
  modulesLeft_ -= place.size * place.size;
  // Many places wait for each other, as one may take a hundred times as long as the next.
  const size_t together = TriesAlone() ? 1 : 8 * GetNumCores() + 3 * decoded_;
  if (tried_.size() >= decoded_ + together) DecodeWaiting();
  return IsOver();
}

void QRReadState::DecodeWaiting() {
  const auto places = std::span(tried_).subspan(std::exchange(decoded_, tried_.size()));
  if (places.size() == 1) {
    reading = Decode(places[0], images_, [] { return false; });
    return;
  }
  std::vector<std::optional<Reading>> readings(places.size());
  const size_t first = FirstSuccess(
      places.size(), kCostOfAttempt, [&] { return SymbolSamplingImages(images_); },
      [&](SymbolSamplingImages& images, size_t i, const std::atomic<size_t>& firstRead) {
        readings[i] = Decode(places[i], images, [&] { return firstRead < i; });
        return readings[i].has_value();
      });
  if (first < readings.size()) reading = std::move(readings[first]);
}

std::optional<Reading> QRReadState::Decode(const Hypothesis& place, SymbolSamplingImages& images,
                                           FunctionRef<bool()> isFutile) const {
  // At a known location a symbol is read even without finder patterns, and a Micro QR code even
  // where the grid misses its own.
  const bool mayRefuse = !options.knownLocation && place.model != OVRA_QR_MICRO;
  const float contrast = mayRefuse ? FinderContrast(image, place) : 0;
  if (mayRefuse && contrast == 0) return {};
  std::optional<Decoded> latest, best;
  bool isInDoubt = mayRefuse;  // until the first decode
  const auto decode = [&](const ModuleGrid& modules) -> std::optional<uint32_t> {
    if (isFutile()) return 0;  // a decode without errors ends the trials
    const bool wasInDoubt = std::exchange(isInDoubt, false);
    latest = DecodeCellImage(modules, place.model, options.mirror);
    if (latest) return latest->errorCount;
    if (wasInDoubt && !CouldBeSymbol(image, place, images.cells, contrast)) return 0;
    return std::nullopt;
  };
  const SamplingTask task{image,          place.corners,    place.size,      place.size,
                          place.polarity, kFinderModulesOn, options.sampling};
  const auto trial = RunSamplingTrials(task, images, decode, [&] { best.swap(latest); });
  if (!trial || !best) return {};
  return Reading{place, trial->options, std::move(*best)};
}

}  // namespace qr
