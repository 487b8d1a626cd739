/*
 * Gives C callers and the host access to the options of a colour session and to the bins its
 * training compares. Each function holds the session, for writing where options may change, and
 * then reaches the colour session through As. Setting options discards the training, so the mask
 * can be read again only after another training.
 */
#include "classification/sessions/colour_session.h"
#include "classification/sessions/handles.h"
#include "frame/objects/host_array.h"
#include "gw/colour_classifier.h"

using namespace Classification;

extern "C" int ovraSetColorClassifierOptions(ClassificationSessionHandle* handle,
                                             const ColorClassifierOptions_struct* options) {
  return CCall(40419, {HoldSession(handle, Access::kWrite), NotNull(options)}, [&] {
    // Both checks come before SetOptions, which drops the training, so refused options cost the
    // caller nothing.
    ThrowUnless(options->colorMode == ColorSession::kHSLMode, kBadColorMode);
    ThrowUnless(options->colorResolution <= OVRA_COLOR_RESOLUTION_HIGH,
                kClassifierBadColorResolution);
    As<ColorSession>(*handle->session).SetOptions(*options);
  });
}

extern "C" int ovraGetColorClassifierOptions(const ClassificationSessionHandle* handle,
                                             ColorClassifierOptions_struct* options) {
  return CCall(40420, {HoldSession(handle, Access::kRead), NotNull(options)},
               [&] { *options = As<ColorSession>(*handle->session).options(); });
}

extern "C" void GW_ClassificationColorOptions(const uint32_t* number,
                                              ColorClassifierOptions_struct* options, uint8_t set,
                                              GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  // One hold serves both directions, so it is for writing even when `set` is 0 and the options are
  // only copied out.
  GWCall(40418, error, {HoldSession(handle, Access::kWrite), NotNull(options)}, [&] {
    auto& session = As<ColorSession>(*handle->session);
    // The cast to void gives both branches the same type, which the conditional operator needs.
    set ? session.SetOptions(*options) : void(*options = session.options());
  });
}

extern "C" void GW_ColorClassifierGetMask(const uint32_t* number, GWHandle mask,
                                          GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40181, error, {HoldSession(handle, Access::kRead)}, [&] {
    const auto& session = As<ColorSession>(*handle->session);
    ThrowUnless(session.IsTrained(), kClassifierNotTrained);
    // Holds one entry for each bin, 1 where it is compared. The end of a range is exclusive: first
    // 3 and end 5 mark entries 3 and 4.
    std::array<int32_t, kColourFeatureCount> compared{};
    for (const FeatureRange& range : session.ranges)
      std::fill(compared.begin() + range.first, compared.begin() + range.end, 1);
    CZRGWArray<int32_t>(mask)->Assign(compared);
  });
}
