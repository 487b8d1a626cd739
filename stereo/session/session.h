// A pair of cameras as callers keep it, and as the attachment that a session file holds.
// Failures are thrown.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "stereo/rig/rig.h"

namespace Stereo {

class BinocularStereoSession final : public CZRComObject<IPropertyExchange> {
 public:
  static constexpr GUID kClassId = MakeGuid("919C07EB-FB82-496F-BD03-E645A49B1C48");

  // A load builds no tables, since nothing in a file vouches for their size.
  void Exchange(PropertyExchange& exchange) override;

  // Throws kStereoNotCalibrated when there is none.
  const StereoCalibrationData& rig() const;
  // With its tables, which the first image that the rig suits brings about.
  const StereoCalibrationData& RigFor(const GRImage_struct* image);
  void SetRig(StereoCalibrationData rig);
  void Forget();

  // The description is checked for its length, but not stored.
  void WriteToFile(const char* path, std::string_view description = {});
  static ComPtr<BinocularStereoSession> ReadFromFile(const char* path);

 private:
  uint32_t cameraCount_ = 2;
  std::vector<StereoCalibrationData> calibrations_{1};  // only the first is used
  bool calibrated_ = false;
  bool ready_ = false;  // it was once learnt or read
};

struct AttachedSession {
  // A presence byte, the class identifier, the session.
  void Exchange(PropertyExchange& exchange);

  ComPtr<BinocularStereoSession> session;
};

inline constexpr ExtraInfoClass kBinocularStereoClass{
    .id = MakeGuid("630EE6C4-C8D6-4CD3-9A64-D5AA98EDEAE1"),
    .version = kStereoVersion,
    .tooNew = kStereoDataTooNew,
    .learntFromPixels = false,
    .cloneGetsPayload = false};
using BinocularStereoExtraInfo = PXExtraInfo<kBinocularStereoClass, AttachedSession>;

}  // namespace Stereo
