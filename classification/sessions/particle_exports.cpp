/*
 * The C entry points that read, change and apply the options of a particle session. Callers with a
 * handle go through AccessForCaller, where a const record means setting; hosts with a session
 * number go through AccessForHost, where a flag decides, or BinarizeForHost. The work sits in a
 * lambda that is passed to CCall or GWCall together with its preconditions, and the handle is
 * dereferenced only inside that lambda, where the lock is held. Around this, the exports mainly
 * convert between record layouts.
 */
#include "classification/sessions/handles.h"
#include "classification/sessions/particle_session.h"
#include "private/classification.h"

using namespace Classification;

namespace {

using Options = ParticleBinarizationOptions;

template <class Handle, class Record, class Weights, class Body>
int AccessForCaller(uint32_t id, Handle* handle, Record* record, Weights* weights, Body body,
                    const char* name = __builtin_FUNCTION()) {
  // The getters pass a record that is not const, so its type alone picks the direction and the
  // kind of lock.
  constexpr bool kSets = std::is_const_v<Record>;
  const auto access = [&] {
    auto& session = As<ParticleSession>(*handle->session);
    // Either pointer may be null, though not both. The record goes first, so one that throws
    // leaves the weights untouched.
    if (record) body(session, *record);
    if constexpr (kSets) {
      if (weights) session.Set(*weights);
    } else {
      SetIfGiven(weights, session.weights());
    }
  };
  // The default argument for name is evaluated where this helper is called, so it holds the name
  // of the export and not of the helper. An export that wrapped this in another function would
  // have to pass the name along.
  return CCall(id,
               {HoldSession(handle, kSets ? Access::kWrite : Access::kRead),
                Require(record || weights, kNullPointer)},
               access, name);
}

// get(session) returns the record.
template <class Record, class Get>
void AccessForHost(uint32_t id, const uint32_t* number, Record* record, bool set,
                   GW_Error_struct* error, Get get, const char* name = __builtin_FUNCTION()) {
  ClassificationSessionHandle* handle = FindSession(number);
  // The record is input or output depending on set, so it must not be null in either direction.
  const auto access = [&] {
    auto& session = As<ParticleSession>(*handle->session);
    if (set) {
      session.Set(*record);
    } else {
      *record = get(session);
    }
  };
  // The direction is known only at run time and one lambda serves both, so even a read takes the
  // write lock.
  GWCall(id, error, {HoldSession(handle, Access::kWrite), NotNull(record)}, access, name);
}

// The older record is stored as it comes.
Options::Morphology ReportedMorphology(const ParticleSession& session) {
  // The limiting setter runs on a scratch copy: a stored flag of 7 and count of -2 are reported as
  // 1 and 0, while the session keeps what it has.
  Options options;
  options.Set(session.binarization().morphology);
  return options.morphology;
}

void BinarizeForHost(const uint32_t* number, const GW_GRImage_struct* source,
                     GW_GRImage_struct* destination, const GW_ROI* roi, GW_FloatRange* range,
                     GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const ClassificationSessionHandle* handle = FindSession(number);
  // The exports that share this helper also share the call id and differ in the reported name.
  // Binarizing takes only a read lock on the session; from and to are the source and destination
  // as GWCall hands them over.
  GWCall(
      40181, error,
      {Require(range, kInternalError), Read(source), Write(destination),
       HoldSession(handle, Access::kRead)},
      [&](auto* from, auto* to) {
        const auto& session = As<ParticleSession>(*handle->session);
        *range = session.Binarize(from, to, AutoROI::OrEmpty(roi)).range;
      },
      name);
}

}  // namespace

extern "C" int ovraSetParticleClassifierOptions(
    ClassificationSessionHandle* handle, const ParticleBinarizationRecord_struct* binarization,
    const ParticleFeatureWeights_struct* weights) {
  return AccessForCaller(40319, handle, binarization, weights, [](auto& session, auto& r) {
    // Without manualThreshold the caller's manual limits are ignored and 1 to 255 takes their
    // place. With it, autoMethod is ignored and -1 is passed, which stands for manual in the flat
    // record.
    const Options::Manual range = r.manualThreshold
                                      ? Options::Manual{r.manualMinimum, r.manualMaximum}
                                      : Options::kDefaultRange;
    session.Set(Options::Flat{r.manualThreshold ? Options::kNoAutoMethod : r.autoMethod, r.polarity,
                              range.minimum, range.maximum, r.autoMinimum, r.autoMaximum,
                              uint8_t(r.filterFlag), r.erosionCount});
  });
}

extern "C" int ovraGetParticleClassifierOptions(const ClassificationSessionHandle* handle,
                                                ParticleBinarizationRecord_struct* binarization,
                                                ParticleFeatureWeights_struct* weights) {
  return AccessForCaller(40318, handle, binarization, weights, [](auto& session, auto& record) {
    // Throws while a local threshold is selected, as this record cannot describe one. A caller
    // that passes null for the record skips this and can still read the weights.
    const Options::Flat f = session.binarization().Flattened();
    const bool manual = f.autoMethod == Options::kNoAutoMethod;
    // Under an automatic threshold the default 1 to 255 is reported, not the stored manual range,
    // matching what the setter does with those fields.
    const Options::Manual range = manual ? session.binarization().manual : Options::kDefaultRange;
    // Filled by position, and this layout differs from Flat: the manual range precedes the method,
    // and the polarity follows the automatic limits. Swapped numbers of like type would still
    // compile.
    record = {manual,        range.minimum, range.maximum,     f.autoMethod,  f.autoMinimum,
              f.autoMaximum, f.polarity,    f.filterFlag != 0, f.erosionCount};
  });
}

extern "C" int ovraSetParticleClassifierOptions2(
    ClassificationSessionHandle* handle, const ParticleBinarizationRecord2_struct* binarization,
    const ParticleFeatureWeights_struct* weights) {
  return AccessForCaller(40424, handle, binarization, weights, [](auto& session, auto& record) {
    // The bindings go by position. This record has the window sizes before the deviation weight,
    // while Options::Local has them after it, so the fields are reordered below.
    const auto& [method, polarity, width, height, deviationWeight] = record.local;
    // Only the record named by thresholdType is used; the other two are ignored, whatever they
    // contain.
    switch (record.thresholdType) {
      case OVRA_PARTICLE_THRESHOLD_MANUAL:
        session.Set(record.manual);
        break;
      case OVRA_PARTICLE_THRESHOLD_AUTOMATIC:
        session.Set(record.automatic);
        break;
      case OVRA_PARTICLE_THRESHOLD_LOCAL:
        session.Set(Options::Local{method, polarity, deviationWeight, width, height});
        break;
      default:
        // Thrown before the morphology is set, so an unknown type changes nothing.
        throw kClassifierBadThresholdType;
    }
    // Comes after the threshold, so a threshold that is refused leaves the morphology as it was.
    session.Set(Options::Morphology{uint8_t(record.filterFlag), record.erosionCount});
  });
}

extern "C" int ovraGetParticleClassifierOptions2(const ClassificationSessionHandle* handle,
                                                 ParticleBinarizationRecord2_struct* binarization,
                                                 ParticleFeatureWeights_struct* weights) {
  return AccessForCaller(40425, handle, binarization, weights, [](auto& session, auto& record) {
    // The options are read directly and not through Flattened, so this also works while a local
    // threshold is selected.
    const Options& options = session.binarization();
    // Bound in the order of Options::Local and put back in the caller's order below, the reverse
    // of the setter.
    const auto& [method, polarity, deviationWeight, width, height] = options.local;
    const auto [filterFlag, erosionCount] = ReportedMorphology(session);
    // The three threshold records are returned whichever is selected; thresholdMethod tells which
    // one applies.
    record = {options.thresholdMethod,
              options.manual,
              options.automatic,
              {method, polarity, width, height, deviationWeight},
              filterFlag,
              erosionCount};
  });
}

extern "C" void GW_ClassificationParticleBinarizationManualThresholdOptions(
    const uint32_t* number, Options::Manual* record, uint8_t set, GW_Error_struct* error) {
  // Reading gives the stored range even when another threshold is selected, and so do the two
  // functions below for their records.
  AccessForHost(40374, number, record, set, error, [](auto& s) { return s.binarization().manual; });
}

extern "C" void GW_ClassificationParticleBinarizationAutoThresholdOptions(
    const uint32_t* number, Options::Automatic* record, uint8_t set, GW_Error_struct* error) {
  AccessForHost(40375, number, record, set, error,
                [](auto& s) { return s.binarization().automatic; });
}

extern "C" void GW_ClassificationParticleBinarizationLocalThresholdOptions(const uint32_t* number,
                                                                           Options::Local* record,
                                                                           uint8_t set,
                                                                           GW_Error_struct* error) {
  AccessForHost(40376, number, record, set, error, [](auto& s) { return s.binarization().local; });
}

extern "C" void GW_ClassificationParticleBinarizationOptions(const uint32_t* number,
                                                             Options::Flat* record, uint8_t set,
                                                             GW_Error_struct* error) {
  // Unlike the single records, this read fails while a local threshold is selected, because
  // Flattened throws.
  AccessForHost(40341, number, record, set, error,
                [](auto& s) { return s.binarization().Flattened(); });
}

extern "C" void GW_ClassificationParticleMorphologyOptions(const uint32_t* number,
                                                           Options::Morphology* record, uint8_t set,
                                                           GW_Error_struct* error) {
  // ReportedMorphology serves as the getter, so a host sees a flag of 0 or 1 and a count of at
  // least 0, even if a flat record stored other values.
  AccessForHost(40377, number, record, set, error, ReportedMorphology);
}

extern "C" void GW_ClassificationParticleOptions(const uint32_t* number,
                                                 ParticleFeatureWeights_struct* record, uint8_t set,
                                                 GW_Error_struct* error) {
  AccessForHost(40340, number, record, set, error, [](auto& s) { return s.weights(); });
}

extern "C" void GW_ClassificationParticleGetThresholdMethod(const uint32_t* number,
                                                            uint32_t* thresholdType,
                                                            GW_Error_struct* error) {
  // A host needs this call to learn which threshold is in force, since the manual, automatic and
  // local records do not say whether they are selected.
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40373, error, {HoldSession(handle, Access::kRead), NotNull(thresholdType)}, [&] {
    *thresholdType = As<ParticleSession>(*handle->session).binarization().thresholdMethod;
  });
}

extern "C" void Priv_ClassificationPrivateParticleBinarize(const uint32_t* number,
                                                           const GW_GRImage_struct* source,
                                                           GW_GRImage_struct* destination,
                                                           const GW_ROI* roi, GW_FloatRange* range,
                                                           GW_Error_struct* error) {
  // This export and the two after it behave alike. Each calls the helper directly so that the name
  // taken by its default argument is the export's own.
  BinarizeForHost(number, source, destination, roi, range, error);
}

extern "C" void PKRCPPB(const uint32_t* number, const GW_GRImage_struct* source,
                        GW_GRImage_struct* destination, const GW_ROI* roi, GW_FloatRange* range,
                        GW_Error_struct* error) {
  BinarizeForHost(number, source, destination, roi, range, error);
}

extern "C" void Ord_318(const uint32_t* number, const GW_GRImage_struct* source,
                        GW_GRImage_struct* destination, const GW_ROI* roi, GW_FloatRange* range,
                        GW_Error_struct* error) {
  BinarizeForHost(number, source, destination, roi, range, error);
}
