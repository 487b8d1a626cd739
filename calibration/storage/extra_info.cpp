/*
 * Hangs a calibration on an image as one of two attached objects, told apart by class id, and
 * turns such an object into bytes and back. Write lays out the fields for measuring and saving,
 * and Load reads them in the same order: the offset, a presence flag for models, then the
 * calibration. Lookups go through CalibrationOf; AttachCalibration sets the object of one
 * generation and removes that of the other. The data is shared and constant, so a change means a
 * new CalibrationData.
 */
#include "calibration/storage/extra_info.h"

#include "calibration/storage/stream.h"
#include "particles/encoding/cache.h"

namespace Calibration {
namespace {

constexpr uint32_t kVersionWithoutOffset = 0x60000, kVersionWithOffset = 0x85000;
constexpr uint32_t kVersionOfModels = 0x110000;

void ExchangeOffset(PropertyExchange& exchange, uint32_t version,
                    std::optional<Point_struct>& offset) {
  // An absent offset is still written, as flag 0 and corner (0, 0), so the length is the same
  // either way. Older versions lack the field, and offset stays as it was.
  if (version < kVersionWithOffset) return;
  uint32_t present = offset.has_value();
  Point_struct corner = offset.value_or(Point_struct{0, 0});
  exchange(present, corner);
  if (present) offset = corner;
}

const GUID& ClassId(bool modelBased) {
  return modelBased ? CLSID_CalibrationExtraInfo2 : CLSID_CalibrationExtraInfo;
}

ImageCalibration CalibrationOf(const GRImage_struct* image, bool modelBased) {
  // A null object and one of another class both make the cast null, and so count as no
  // calibration.
  const auto* object = dynamic_cast<const ExtraInfo*>(FindExtraInfo(image, ClassId(modelBased)));
  return object ? object->calibration() : ImageCalibration{};
}

}  // namespace

// An empty first-generation object reports the newer version, so that Load, which compares with
// this, accepts both stored forms.
uint32_t ExtraInfo::Version() const {
  if (modelBased_) return kVersionOfModels;
  return calibration_ && !calibration_.offset ? kVersionWithoutOffset : kVersionWithOffset;
}

HRESULT ExtraInfo::GetVersion(uint32_t* version, VersionMode) { return *version = Version(), S_OK; }

void ExtraInfo::Write(PropertyExchange& exchange) const {
  if (!modelBased_ && !calibration_) return;
  std::optional<Point_struct> offset = calibration_.offset;
  ExchangeOffset(exchange, Version(), offset);
  // A model with neither a kind nor a valid camera is saved as absent: the offset and a false
  // flag.
  bool present = calibration_ && (calibration_->kind != Kind::kNone || calibration_->camera.valid);
  if (modelBased_) exchange(present);
  if (present) SaveCalibration(exchange, *calibration_);
}

HRESULT ExtraInfo::GetSize(uint32_t* bytes, VersionMode) {
  *bytes = 0;
  Lumeno::PropertyExchangeGetSize exchange;
  Write(exchange);
  ThrowUnless(exchange.Position() <= INT32_MAX, kSignedCountTooLarge);
  *bytes = uint32_t(exchange.Position());
  return S_OK;
}

// On entry *end is the end of the room, on return the end of what was written.
HRESULT ExtraInfo::Save(GRImage_struct*, uint8_t* block, uint8_t** end) {
  Lumeno::StrPropertyExchangeSave exchange({block, *end});
  Write(exchange);
  *end = block + exchange.Position();
  return S_OK;
}

HRESULT ExtraInfo::Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
                        const uint8_t** end) {
  ThrowUnless(storedVersion <= Version(), kCalibrationBadVersion);
  Lumeno::StrPropertyExchangeLoad exchange({block, *end});
  ImageCalibration loaded;
  // The stored version decides, not the object's own: a block of 0x60000 starts without an offset.
  ExchangeOffset(exchange, storedVersion, loaded.offset);
  bool present = true;
  if (modelBased_) exchange(present);
  if (present) loaded.data = CalibrationData::Share(LoadCalibration(exchange, modelBased_, image));
  // Assigned last, so a load that throws leaves the former calibration in place.
  calibration_ = loaded;
  *end = block + exchange.Position();
  return S_OK;
}

HRESULT ExtraInfo::Clone(IImageExtraInfo** copy) {
  *copy = nullptr;
  *copy = NewComObject<ExtraInfo>(modelBased_, calibration_).Detach();
  return S_OK;
}

HRESULT ExtraInfo::GetInfoTypes(uint32_t* mask) {
  // Adds to the bits already in the mask, which the caller must have set up.
  if (calibration_ && calibration_->kind != Kind::kNone) *mask |= kInfoCalibration;
  if (calibration_ && calibration_->camera.valid) *mask |= kInfoCameraIntrinsics;
  return S_OK;
}

// Dropping the calibration drops the camera and the offset too. Dropping the camera alone matters
// just for models, and empties the object if no kind remains. Otherwise a changed copy replaces
// the data, since clones may share the old one.
HRESULT ExtraInfo::DisposeParts(uint32_t mask) {
  if (!calibration_) return S_OK;
  const bool dropsCamera = modelBased_ && (mask & kInfoCameraIntrinsics);
  if ((mask & kInfoCalibration) || (dropsCamera && calibration_->kind == Kind::kNone)) {
    calibration_ = {};
  } else if (dropsCamera) {
    // The numbers stay: a file has no other place for the centre and the scale of the lens.
    CalibrationData data = *calibration_;
    data.camera.valid = false;
    data.camera.centreFixed = true;
    calibration_.data = CalibrationData::Share(std::move(data));
  }
  return S_OK;
}

ImageCalibration GetCalibrationData(const GRImage_struct* image) {
  return CalibrationOf(image, /*modelBased=*/false);
}

ImageCalibration GetModelCalibrationData(const GRImage_struct* image) {
  return CalibrationOf(image, /*modelBased=*/true);
}

ImageCalibration GetAnyCalibrationData(const GRImage_struct* image) {
  const ImageCalibration first = GetCalibrationData(image);
  return first ? first : GetModelCalibrationData(image);
}

// The calibration must not be empty, as its generation is read from the data. The other generation
// goes last, so a failure to set the new object leaves it attached.
void AttachCalibration(GRImage_struct* image, const ImageCalibration& calibration) {
  const bool modelBased = calibration->modelBased;
  const ComPtr<ExtraInfo> object = NewComObject<ExtraInfo>(modelBased, calibration);
  ThrowIfError(SuspendDisposeOnImageWrite(image, ClassId(modelBased)));
  ThrowIfError(SetExtraInfo(image, ClassId(modelBased), object.get()));
  ThrowIfError(SetExtraInfo(image, ClassId(!modelBased), nullptr));
}

void AttachCalibration(GRImage_struct* image, CalibrationData data,
                       std::optional<Point_struct> offset) {
  AttachCalibration(image, {CalibrationData::Share(std::move(data)), offset});
  InvalidateParticleEncoding(image);
}

}  // namespace Calibration
