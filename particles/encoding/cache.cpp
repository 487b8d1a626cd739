/*
 * Attaches the particles found in an image to that image as extra info under kClassId, where later
 * calls look them up. GetParticleEncoding and TransferParticles both end in KeepParticles, which
 * wraps the particles in a COM object and hands it to the image. KeptParticleEncoding finds that
 * object again and turns mere labelled runs into a full encoding the first time one is asked for.
 */
#include "particles/encoding/cache.h"

#include <optional>

#include "COMSupport/com_object.h"
#include "platform/services/attachments/extra_info.h"

namespace {

class ParticleEncodingExtraInfo final : public CZRComObject<IImageExtraInfo> {
 public:
  static constexpr GUID kClassId = MakeGuid("4AFD83ED-B0FE-4E14-B2E4-30D2315CE4D5");

  ParticleEncodingExtraInfo() = default;
  explicit ParticleEncodingExtraInfo(FoundParticles&& found) : particles(std::move(found)) {}

  HRESULT GetTraits(uint16_t* word) override { return *word = kTraitSet, S_OK; }
  HRESULT GetTraits2(uint16_t* word) override { return *word = 0, S_OK; }
  HRESULT GetVersion(uint32_t* version, VersionMode) override { return *version = 0x60000, S_OK; }
  HRESULT GetSize(uint32_t* bytes, VersionMode) override { return *bytes = 0, S_OK; }
  HRESULT Save(GRImage_struct*, uint8_t* block, uint8_t** end) override {
    return *end = block, S_OK;
  }
  HRESULT Load(GRImage_struct*, const uint8_t* block, uint32_t, const uint8_t** end) override {
    return *end = block, S_OK;
  }
  // A clone holds no particles, so KeptParticleEncoding fails for it just as for an image that
  // never had them.
  HRESULT Clone(IImageExtraInfo** copy) override {
    return *copy = NewComObject<ParticleEncodingExtraInfo>().Detach(), S_OK;
  }
  HRESULT SetImage(GRImage_struct*) override { return S_OK; }

  std::optional<FoundParticles> particles;
};

constexpr const GUID& kClassId = ParticleEncodingExtraInfo::kClassId;

}  // namespace

const ParticleEncoding& GetParticleEncoding(GRImage_struct* image, bool eightConnected) {
  InvalidateParticleEncoding(image);  // so that its memory serves again
  KeepParticles(image, ParticleEncoding(image, {eightConnected}));
  return KeptParticleEncoding(image);
}

const ParticleEncoding& KeptParticleEncoding(GRImage_struct* image) {
  auto* const kept = static_cast<ParticleEncodingExtraInfo*>(FindExtraInfo(image, kClassId));
  ThrowUnless(kept && kept->particles, kParticlesNotCounted);
  // `found` points into the variant that is being replaced. This works because the new encoding is
  // complete before the assignment destroys the old runs; later calls then find the encoding and
  // skip this step.
  if (const auto* found = std::get_if<LabelledParticles>(&*kept->particles)) {
    kept->particles =
        ParticleEncoding(found->width, found->height, found->runs, found->eightConnected);
  }
  return std::get<ParticleEncoding>(*kept->particles);
}

const FoundParticles& KeepParticles(GRImage_struct* image, FoundParticles particles) {
  // `kept` gives up its own reference on return, so the returned particles last only as long as
  // the image holds the object.
  const auto kept = NewComObject<ParticleEncodingExtraInfo>(std::move(particles));
  ThrowIfError(SetExtraInfo(image, kClassId, kept.get()));
  return *kept->particles;
}

const FoundParticles& TransferParticles(GRImage_struct* source, GRImage_struct* destination,
                                        FoundParticles particles) {
  // `particles` was passed by value, so dropping what the source keeps cannot touch it.
  if (source != destination) {
    InvalidateParticleEncoding(source);
  }
  // The end of a lock under which pixels were written would drop the new particles too.
  ThrowIfError(SuspendDisposeOnImageWrite(destination, kClassId));
  return KeepParticles(destination, std::move(particles));
}

void InvalidateParticleEncoding(GRImage_struct* image) {
  if (FindExtraInfo(image, kClassId)) ThrowIfError(SetExtraInfo(image, kClassId, nullptr));
}
