/*
 * Keeps what was learnt about a pair of cameras in a COM object, and carries it through a file as
 * extra info on a one-pixel image. rig() is the gate to the calibration: it throws unless SetRig
 * or a load has set calibrated_. Files go through AttachedSession::Exchange, which hands on to the
 * session's own Exchange.
 */
#include "stereo/session/session.h"

#include "platform/services/files/image_files.h"
#include "platform/services/images/scratch_image.h"

namespace Stereo {

void BinocularStereoSession::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kStereoVersion, kStereoDataTooNew);
  exchange(cameraCount_, calibrations_, calibrated_);
  // The record must exist before rig() takes front() of it. An uncalibrated load goes unchecked,
  // as rig() refuses it anyway.
  if (exchange.IsLoading() && calibrated_)
    ThrowUnless(!calibrations_.empty() && rig().IsPlausible(), kBadFileFormat);
}

const StereoCalibrationData& BinocularStereoSession::rig() const {
  ThrowUnless(calibrated_, kStereoNotCalibrated);
  return calibrations_.front();
}

const StereoCalibrationData& BinocularStereoSession::RigFor(const GRImage_struct* image) {
  // The tables are built in a copy, so a throw leaves the stored rig unchanged.
  if (rig().usesTables && rig().left().table.empty() && rig().Suits(image)) {
    StereoCalibrationData complete = rig();
    complete.BuildTables();
    calibrations_.front() = std::move(complete);
  }
  return rig();
}

void BinocularStereoSession::SetRig(StereoCalibrationData rig) {
  // Clears the old record, the initial one included, or front() would not be the new rig.
  Forget();
  calibrations_.push_back(std::move(rig));
  calibrated_ = ready_ = true;
}

void BinocularStereoSession::Forget() {
  // ready_ stays set, so a session once learnt can still be written.
  calibrations_.clear();
  calibrated_ = false;
}

void BinocularStereoSession::WriteToFile(const char* path, std::string_view description) {
  ThrowUnless(ready_, kNotAStereoSession);
  constexpr size_t kLongestDescription = 255;
  ThrowUnless(description.size() <= kLongestDescription, kDescriptionTooLong);
  const AutoGRImage image(OVRA_IMAGE_U8, 1, 1);
  BinocularStereoExtraInfo::Attach(image, {ComPtr(this)});
  ThrowIfError(Common_WriteImageAndLumenoInfo(image, path));
}

ComPtr<BinocularStereoSession> BinocularStereoSession::ReadFromFile(const char* path) {
  const AutoGRImage image(OVRA_IMAGE_U8);
  const Status status = ReadImageAndLumenoInfo(image, path);
  const bool keepsCode = status == kCannotReadFile || status == kOutOfMemory;
  ThrowUnless(status == kSuccess, keepsCode ? status : kBadFileFormat);
  const ComPtr<BinocularStereoSession> session = BinocularStereoExtraInfo::PayloadOf(image).session;
  ThrowUnless(bool(session), kBadFileFormat);
  // ready_ is not in the file, and WriteToFile would refuse the session without it.
  session->ready_ = true;
  return session;
}

void AttachedSession::Exchange(PropertyExchange& exchange) {
  bool present = bool(session);
  exchange(present);
  if (!present) return;
  GUID id = BinocularStereoSession::kClassId;
  exchange.ExchangeBlock(&id, sizeof id);
  ThrowUnless(id == BinocularStereoSession::kClassId, kBadFileFormat);
  // A load fills a new object, which replaces the old one only once its Exchange has succeeded.
  const auto exchanged = exchange.IsLoading() ? NewComObject<BinocularStereoSession>() : session;
  exchanged->Exchange(exchange);
  if (exchange.IsLoading()) session = exchanged;
}

}  // namespace Stereo
