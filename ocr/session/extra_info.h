// The stored form of a character set, which travels in the file of a one-pixel image.
#pragma once

#include "COMSupport/com_object.h"
#include "ocr/session/session.h"
#include "platform/services/attachments/exchange.h"
#include "platform/services/attachments/extra_info.h"

namespace Ocr {

// The settings as a file has them: unchecked.
struct StoredSettings {
  StoredSettings() = default;
  explicit StoredSettings(const Settings& settings);

  // Stops at the first value that is refused.
  void ApplyTo(Settings& settings) const;
  // The groups of the exchange's version.
  void Exchange(Lumeno::PropertyExchange& exchange);

  Settings values;  // but for the valid characters, which follow
  std::array<std::string, OVRA_OCR_POSITIONS> customCharacters{};
  std::array<uint32_t, OVRA_OCR_POSITIONS> validKinds{};
  uint32_t validCount = 0;
};

// Whatever is malformed in a stored block is kDataEndEarly.
class COCRSessionExtraInfo : public CZRComObject<IImageExtraInfo> {
 public:
  static constexpr GUID kClassId = MakeGuid("7A4FF77E-6531-4B31-AB67-543AD0B04F7C");

  HRESULT GetTraits(uint16_t* word) override { return *word = 0, S_OK; }
  HRESULT GetTraits2(uint16_t* word) override { return GetTraits(word); }
  HRESULT GetVersion(uint32_t* out, VersionMode) override { return *out = uint32_t(version), S_OK; }
  HRESULT GetSize(uint32_t* bytes, VersionMode mode) override;
  HRESULT Save(GRImage_struct* image, uint8_t* block, uint8_t** end) override;
  HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
               const uint8_t** end) override;
  HRESULT Clone(IImageExtraInfo** copy) override { return *copy = nullptr, kGeneralFailure; }
  HRESULT SetImage(GRImage_struct*) override { return S_OK; }

  FileVersion version = FileVersion::kMoreLimits;
  std::string description;
  std::vector<TrainedCharacter> characters;
  StoredSettings settings;

 private:
  size_t CharacterBlockSize() const;
  void SaveCharacters(std::span<uint8_t> block);
  void LoadCharacters(std::span<const uint8_t> block);
};

}  // namespace Ocr
