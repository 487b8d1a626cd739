#include "codes/matrix/qr/read_state.h"

namespace qr {
namespace {

constexpr size_t kMaxAttempts = 500;
// The time of an attempt grows with its modules. Larger images get one for each pixel.
constexpr int64_t kLeastModuleAllowance = 300'000;
// The modules that the threshold takes to be on, whatever the data.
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

bool QRReadState::SampleAndDecode(const Hypothesis& place) {
  if (IsOver()) return true;
  if (!std::ranges::all_of(place.corners, IsFinitePoint) || std::ranges::count(tried_, place) > 0)
    return false;
  tried_.push_back(place);
  modulesLeft_ -= place.size * place.size;

  std::optional<Decoded> latest, best;
  const auto decode = [&](const ModuleGrid& modules) {
    latest = DecodeCellImage(modules, place.model, options.mirror);
    return latest ? std::optional(latest->errorCount) : std::nullopt;
  };
  const SamplingTask task{image,          place.corners,    place.size,      place.size,
                          place.polarity, kFinderModulesOn, options.sampling};
  if (const auto trial = RunSamplingTrials(task, images_, decode, [&] { best.swap(latest); }))
    reading = {place, trial->options, std::move(*best)};
  return IsOver();
}

}  // namespace qr
