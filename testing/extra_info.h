// For tests of what an operation does to the information that an image carries.
#pragma once

#include <memory>
#include <string>

#include "COMSupport/class_factory.h"
#include "COMSupport/px_extra_info.h"
#include "calibration/view/class_ids.h"
#include "platform/services/runtime/locks.h"

// Stands for anything learnt from the pixels.
inline constexpr ExtraInfoClass kTestTemplateClass{
    .id = MakeGuid("5D0C1E7A-93B4-4F21-8C66-0A1B2C3D4E5F"),
    .version = 0x111000,
    .tooNew = kTrackingDataTooNew,
    .learntFromPixels = true,
    .kind = kInfoPatternTemplate};
using TestTemplate = PXExtraInfo<kTestTemplateClass, std::shared_ptr<std::string>>;

inline constexpr ExtraInfoClass kTestCalibrationClass{.id = CLSID_CalibrationExtraInfo2,
                                                      .version = 1,
                                                      .tooNew = kDataTooNew,
                                                      .learntFromPixels = false,
                                                      .kind = kInfoCalibration};
// The comma in GetTraits2 stores the trait first and then returns S_OK.
struct TestCalibration : PXExtraInfo<kTestCalibrationClass, int> {
  HRESULT GetTraits2(uint16_t* word) override { return *word = kTraitSet, S_OK; }
};

// Registers classes for a scope; the library's own are back afterwards.
template <class... Classes>
class ScopedClasses {
 public:
  ScopedClasses() { ThrowIfFailed(RegisterClassFactories(kClasses, true)); }
  // The test classes go first, and only then are the library's registered again, since both may
  // use the same id.
  ~ScopedClasses() {
    RegisterClassFactories(kClasses, false);
    RegisterExtraInfoClassFactories(true);
  }

 private:
  static constexpr ComClass kClasses[] = {ClassOf<Classes>()...};
};

// Throws if the query fails, so a 0 means that the query itself succeeded.
inline uint32_t KindsOf(const GRImage_struct* image) {
  uint32_t kinds = 0;
  ThrowIfError(GetAllLumenoInfoTypes(image, &kinds));
  return kinds;
}

// An error from the locked call becomes an exception, so a test cannot carry on unaware of it.
template <class Body>
void UnderLock(const GRImage_struct* image, Access access, Body body) {
  ThrowIfError(WithImagesLocked({{image, access}}, body));
}
