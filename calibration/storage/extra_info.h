// The objects by which images carry, copy and store a calibration: a class for each generation.
#pragma once

#include "COMSupport/com_object.h"
#include "calibration/storage/attached.h"
#include "calibration/view/class_ids.h"
#include "platform/services/attachments/extra_info.h"

namespace Calibration {

// Serves both generations with one implementation: modelBased_ selects the class id, the version
// and the fields of the stored form.
class ExtraInfo : public CZRComObject<IImageExtraInfo, IImageExtraInfo2>,
                  public CalibrationCarrier {
 public:
  explicit ExtraInfo(bool modelBased, ImageCalibration calibration = {})
      : modelBased_(modelBased), calibration_(std::move(calibration)) {}

  // The reference lives as long as the object, and Load and DisposeParts change what it shows;
  // copy it to keep a state.
  const ImageCalibration& calibration() const { return calibration_; }
  ImageCalibrationView View() const override { return {calibration_.data, calibration_.corner()}; }

  HRESULT GetTraits(uint16_t* word) override { return *word = 0, S_OK; }
  HRESULT GetTraits2(uint16_t* word) override { return *word = kTraitSet, S_OK; }
  HRESULT SetImage(GRImage_struct*) override { return S_OK; }
  HRESULT GetVersion(uint32_t* version, VersionMode mode) override;
  HRESULT GetSize(uint32_t* bytes, VersionMode mode) override;
  HRESULT Save(GRImage_struct* image, uint8_t* block, uint8_t** end) override;
  HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
               const uint8_t** end) override;
  HRESULT Clone(IImageExtraInfo** copy) override;
  HRESULT GetInfoTypes(uint32_t* mask) override;
  HRESULT DisposeParts(uint32_t mask) override;

 private:
  // Depends on the contents: in the first generation, a calibration gaining an offset raises the
  // version.
  uint32_t Version() const;
  // Measures or saves.
  void Write(Lumeno::PropertyExchange& exchange) const;

  bool modelBased_;
  // Load and DisposeParts replace the data and do not write into it, so clones that share it keep
  // theirs.
  ImageCalibration calibration_;
};

}  // namespace Calibration

struct CalibrationExtraInfo final : Calibration::ExtraInfo {
  static constexpr GUID kClassId = CLSID_CalibrationExtraInfo;
  // Fixes the generation and starts empty, ready for Load.
  CalibrationExtraInfo() : ExtraInfo(/*modelBased=*/false) {}
};

struct CalibrationExtraInfo2 final : Calibration::ExtraInfo {
  static constexpr GUID kClassId = CLSID_CalibrationExtraInfo2;
  // As above, but a model: its stored form has a presence flag after the offset.
  CalibrationExtraInfo2() : ExtraInfo(/*modelBased=*/true) {}
};
