/*
 * Offers the learning of sample templates to C callers and to a host that passes handles and an
 * error cluster. Both ways end in LearnPattern2Impl, whose result is then attached to the image: C
 * callers give option structures, the host a setup of stored bytes. The setup calls rewrite those
 * bytes, starting with the defaults and then adding options, and two more calls show them as a
 * record.
 */
#include "gw/sample_matching.h"
#include "patternmatching/samples/second/learn/learn_samples.h"
#include "patternmatching/samples/second/setup_calls.h"

using namespace PatternMatching;

namespace {

// As a default argument, `name` is evaluated where Learn is called, so it is the name of the
// exported function.
int Learn(uint32_t id, GRImage_struct* image, uint32_t learnMode,
          const LearnPatternAdvancedOptions* options, const GRImage_struct* mask,
          const char* name = __builtin_FUNCTION()) {
  const auto learn = [&] {
    // Attaching waits until learning has succeeded. If LearnPattern2Impl throws, the image keeps
    // the templates it carried.
    AttachPatternTemplateDescriptors(
        image, LearnPattern2Impl(image, LearnSetup2FromOptions(learnMode, options), mask));
  };
  return CCall(id, {Write(image), ReadIfGiven(mask)}, learn, name);
}

void HostLearn(GW_GRImage_struct* image, GWHandle setup, const GW_GRImage_struct* mask,
               GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto learn = [&](auto* learnt, auto* excluded) {
    const auto bytes = HostElements<const uint8_t>(setup);
    // An empty setup is passed on as none, for which LearnPattern2Impl takes the default. Other
    // bytes are only loaded here; their values are checked there, against the template's size.
    const auto given = bytes.empty() ? std::nullopt : std::optional(LoadLearnSetup2(bytes));
    AttachPatternTemplateDescriptors(learnt, LearnPattern2Impl(learnt, given, excluded));
  };
  GWCall(392, error, {Write(image), ReadIfGiven(mask)}, learn, name);
}

void SetUpAdvanced(GWHandle setup, GWHandle shift, GWHandle rotation, bool allowsPrivate,
                   GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // The lambda gets the present bytes and returns the whole new setup, so fields that no option
  // names keep their values.
  const auto rewrite = [&](std::span<const uint8_t> bytes) {
    return AdvancedLearnSetup2(bytes, HostOptions(shift), HostOptions(rotation), allowsPrivate);
  };
  RewriteSetup(389, setup, error, rewrite, name);
}

}  // namespace

extern "C" int ovraLearnPattern2(GRImage_struct* image, uint32_t learnMode,
                                 const LearnPatternAdvancedOptions* options) {
  return Learn(40273, image, learnMode, options, nullptr);
}

extern "C" int ovraLearnPattern3(GRImage_struct* image, uint32_t learnMode,
                                 const LearnPatternAdvancedOptions* options,
                                 const GRImage_struct* mask) {
  return Learn(60, image, learnMode, options, mask);
}

extern "C" void GW_LearnPattern2(GW_GRImage_struct* image, GWHandle setup, GW_Error_struct* error) {
  HostLearn(image, setup, nullptr, error);
}

extern "C" void GW_LearnPattern3(GW_GRImage_struct* image, GWHandle setup,
                                 const GW_GRImage_struct* mask, GW_Error_struct* error) {
  HostLearn(image, setup, mask, error);
}

extern "C" void GW_SetupLearnPattern2(GWHandle setup, uint32_t learnMode, GW_Error_struct* error) {
  // The old bytes are ignored: this call starts the setup afresh, whatever it held.
  RewriteSetup(397, setup, error, [&](auto) { return DefaultLearnSetup2(learnMode); });
}

extern "C" void GW_AdvancedSetupLearnPattern2(GWHandle setup, GWHandle shiftOptions,
                                              GWHandle rotationOptions, GW_Error_struct* error) {
  SetUpAdvanced(setup, shiftOptions, rotationOptions, /*allowsPrivate=*/false, error);
}

extern "C" void GW_AdvancedSetupLearnPattern2_Private(GWHandle setup, GWHandle shiftOptions,
                                                      GWHandle rotationOptions,
                                                      GW_Error_struct* error) {
  // Only here may the options reach the last field of each block, which decides whether sample
  // counts are rounded.
  SetUpAdvanced(setup, shiftOptions, rotationOptions, /*allowsPrivate=*/true, error);
}

extern "C" int Priv_GetPM2LearnSetupDataFromString(GWHandle setup, LearnSetup2* record,
                                                   GW_Error_struct* error) {
  return ShowSetup<LearnSetup2>(setup, record, sizeof *record, error);
}

// The same call as the one above under a shorter name; both must keep the same behaviour.
extern "C" int Priv_GPMLSDFS(GWHandle setup, LearnSetup2* record, GW_Error_struct* error) {
  return ShowSetup<LearnSetup2>(setup, record, sizeof *record, error);
}
