// Making sessions, and keeping their samples.
#include "classification/sessions/handles.h"
#include "classification/sessions/image_regions.h"
#include "frame/calls/image_result.h"
#include "frame/objects/host_array.h"
#include "io/string_list.h"
#include "private/classification.h"

using namespace Classification;

namespace {

// As an index, asks ovraDeleteClassifierSample to delete everything, and GetSampleInfo for the
// count alone.
constexpr int32_t kAllSamples = -1;

// The default for name is evaluated where the function is called, so errors carry the name of the
// exported function and not of this helper.
void CreateForHost(uint32_t id, SessionType type, uint32_t* number, GW_Error_struct* error,
                   const char* name = __builtin_FUNCTION()) {
  // The number is zeroed first, so a failure to make the session leaves the host with 0 and not
  // with an old number.
  const auto create = [&] {
    *number = 0;
    *number = SessionForHost(NewSession(type));
  };
  GWCall(id, error, {NotNull(number)}, create, name);
}

// The name and features are views into the session, so they hold only while it is held and
// unchanged. Callers copy them within the same call.
struct SampleInfo {
  size_t count = 0;
  std::string_view className;
  Features features;
  StoredImage image;
};

// Serves both the C call and the host call. For a texture defect session an index stands for a
// whole sample image, which may own many samples; for other types it stands for one sample.
SampleInfo GetSampleInfo(const Session& session, int32_t index) {
  session.CheckNotCompacted();
  const SessionType type = session.type();
  const bool byImage = type == SessionType::kTextureDefect;
  const size_t count = byImage ? session.sampleImages().size() : session.samples().size();
  // Comes before the check for an empty session, so asking only for the count of an empty session
  // gives 0 and no error.
  if (index == kAllSamples) return {count, {}, {}, {}};
  ThrowUnless(count > 0, kClassifierNoSamples);
  // A negative index other than -1 becomes a huge number in the conversion and is refused here
  // too.
  ThrowUnless(size_t(index) < count, kIndexOutOfRange);
  // Many samples can belong to one image, so there is no single feature vector to return and it
  // stays empty.
  if (byImage) {
    const SampleImageEntry& entry = session.sampleImages()[index];
    return {count, entry.className, {}, entry.image};
  }
  const SampleRecord& sample = session.samples()[index];
  // The features of a particle session are withheld: the caller gets an empty vector, though the
  // sample has one.
  return {count, session.ClassNameOf(sample),
          type == SessionType::kParticle ? Features() : sample.features, sample.image};
}

// A sample stored without an image gives a null pointer, which is not an error.
CallerResult<GRImage_struct> ImageForCaller(const StoredImage& stored) {
  if (!stored) return nullptr;
  CallerResult<GRImage_struct> image = NewImageForCaller(OVRA_IMAGE_U8, /*border=*/0);
  // The new image is locked for writing while the pixels are copied. Its status is rethrown, so a
  // failed copy does not return a half-filled image.
  ThrowIfError(RunLocked({Write(image.get())}, [&] { stored->CopyTo(image.get()); }));
  return image;
}

}  // namespace

extern "C" ClassificationSessionHandle* ovraCreateClassifier(uint32_t type) {
  return CCallReturning(40320, {}, [&] { return SessionForCaller(NewSession(SessionType{type})); });
}

// Two ways to add a sample, chosen by size. With 0 the session extracts features from the image,
// which is then required. Otherwise the caller supplies them, and the image is optional and serves
// only as a thumbnail.
extern "C" int ovraAddClassifierSample(const GRImage_struct* image,
                                       ClassificationSessionHandle* handle, const ROI_struct* roi,
                                       const char* className, const double* features,
                                       uint32_t size) {
  return CCall(40304,
               {HoldSession(handle, Access::kWrite), size > 0 ? ReadIfGiven(image) : Read(image),
                NotNull(className), Require(size == 0 || features, kNullPointer),
                Require(size != UINT32_MAX, kCapacityExceeded)},
               [&] {
                 Session& session = *handle->session;
                 if (size == 0) return session.AddSample(image, roi, className);
                 // Features from a caller are only for custom sessions; other types must extract
                 // their own, or samples would not be comparable.
                 ThrowUnless(session.type() == SessionType::kCustom, kClassifierWrongSessionType);
                 session.AddFeatureSample({features, size}, className, Thumbnail(image, roi));
               });
}

extern "C" int ovraDeleteClassifierSample(ClassificationSessionHandle* handle, int32_t index) {
  return CCall(40313, {HoldSession(handle, Access::kWrite)}, [&] {
    // An index such as -2 turns into a very large unsigned number and fails the range check in
    // SamplesToEdit.
    index == kAllSamples ? handle->session->ClearSamples() : handle->session->DeleteSample(index);
  });
}

// Here -1 has no special meaning. It becomes the largest unsigned index and is refused as out of
// range.
extern "C" int ovraRelabelClassifierSample(ClassificationSessionHandle* handle, int32_t index,
                                           const char* className) {
  return CCall(40312, {HoldSession(handle, Access::kWrite), NotNull(className)},
               [&] { handle->session->RelabelSample(index, className); });
}

// With an index of -1 the record comes back with an empty name, no features and no image, and only
// the count is useful.
extern "C" ClassificationSampleInfo_struct* ovraGetClassifierSampleInfo(
    const ClassificationSessionHandle* handle, int32_t index, int32_t* sampleCount) {
  return CCallReturning(40311, {HoldSession(handle, Access::kRead)}, [&] {
    using Record = ClassificationSampleInfo_struct;
    // The views in info stay valid because the session is held for reading until the record is
    // filled.
    const SampleInfo info = GetSampleInfo(*handle->session, index);
    auto record =
        NewResult<Record, &Record::className, &Record::featureVector, &Record::sampleImage>();
    // Each release hands the copy over to the record, which from then on is its only owner.
    record->className = TextForCaller(info.className).release();
    record->featureVector = CopyToCaller(info.features).release();
    record->featureVectorSize = uint32_t(info.features.size());
    record->sampleImage = ImageForCaller(info.image).release();
    // Set last, so a failure leaves the caller's count untouched, unlike in
    // GW_ClassificationSampleInfo.
    SetIfGiven(sampleCount, info.count);
    return record;
  });
}

extern "C" void GW_ClassificationCreateCustomSession(uint32_t* number, GW_Error_struct* error) {
  CreateForHost(40335, SessionType::kCustom, number, error);
}

extern "C" void GW_ClassificationCreateParticleSession(uint32_t* number, GW_Error_struct* error) {
  CreateForHost(40336, SessionType::kParticle, number, error);
}

extern "C" void GW_ClassificationCreateColorSession(uint32_t* number, GW_Error_struct* error) {
  CreateForHost(40417, SessionType::kColor, number, error);
}

extern "C" void GW_ClassificationCreateTextureDefectSession(uint32_t* number,
                                                            GW_Error_struct* error) {
  CreateForHost(40441, SessionType::kTextureDefect, number, error);
}

// Runs even if the host passes in an earlier error, so a chain of calls that failed halfway still
// frees its session.
extern "C" void GW_ClassificationDisposeSession(uint32_t* number, GW_Error_struct* error) {
  GWCall(40327, error, {EvenAfterError()}, [&] { DisposeHostSession(number); });
}

// The handle is looked up outside the call because the list of requirements needs it to hold the
// session for writing.
extern "C" void GW_ClassificationAddSample(const uint32_t* number, const GW_GRImage_struct* image,
                                           const GW_ROI* roi, GWHandle className,
                                           GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40332, error, {Read(image), HoldSession(handle, Access::kWrite)}, [&](auto* source) {
    handle->session->AddSample(source, AutoROI::OrEmpty(roi), HostString(className));
  });
}

extern "C" void GW_ClassificationAddCustomSample(const uint32_t* number,
                                                 const GW_GRImage_struct* image, const GW_ROI* roi,
                                                 GWHandle features, GWHandle className,
                                                 GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40333, error, {ReadIfGiven(image), HoldSession(handle, Access::kWrite)},
         [&](auto* source) {
           // Made before the session is touched, so an image that cannot be copied leaves the
           // samples as they were.
           const StoredImage thumbnail = Thumbnail(source, AutoROI::OrEmpty(roi));
           handle->session->RefreshSamples();
           handle->session->AddFeatureSample(HostElements<const double>(features),
                                             HostString(className), thumbnail);
         });
}

extern "C" void GW_ClassificationDeleteSample(const uint32_t* number, int32_t index,
                                              uint8_t deleteAll, GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40331, error, {HoldSession(handle, Access::kWrite)}, [&] {
    // With deleteAll set the index is ignored, so the host needs no special index as the C call
    // does.
    if (deleteAll) {
      handle->session->ClearSamples();
    } else {
      handle->session->DeleteSample(index);
    }
  });
}

extern "C" void GW_ClassificationRelabelSample(const uint32_t* number, int32_t index,
                                               GWHandle className, GW_Error_struct* error) {
  ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40330, error, {HoldSession(handle, Access::kWrite)},
         [&] { handle->session->RelabelSample(index, HostString(className)); });
}

// Unlike the C call, this fills the host's outputs even when the lookup fails, and only then
// reports the error.
extern "C" void GW_ClassificationSampleInfo(const uint32_t* number, GW_GRImage_struct* image,
                                            int32_t index, GWHandle features, GWHandle className,
                                            int32_t* sampleCount, GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40329, error, {WriteIfGiven(image), HoldSession(handle, Access::kRead)}, [&](auto* to) {
    SampleInfo info;
    // The error is held back for a moment. On failure info keeps its initial values, so the count
    // becomes 0 and the arrays below become empty instead of showing an earlier sample.
    const Status status = StatusOf([&] { info = GetSampleInfo(*handle->session, index); });
    SetIfGiven(sampleCount, info.count);
    // A request for the count alone leaves the host's arrays and image untouched.
    if (status == kSuccess && index == kAllSamples) return;
    CZRGWArray<double>(features)->Assign(info.features);
    CZRGWArray<char>(className)->Assign(info.className);
    // Stops here on failure, before the image is changed.
    ThrowIfError(status);
    CopyImageTo(info.image, to);
  });
}

extern "C" void Priv_GetClassMeanFeature(const uint32_t* number, GWHandle className, GWHandle mean,
                                         GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40329, error, {HoldSession(handle, Access::kRead)}, [&] {
    const Session& session = *handle->session;
    const std::optional<uint32_t> index = session.FindClass(HostString(className));
    // A class can be known and yet have no samples, and then has no mean to give, so finding the
    // name is not enough.
    ThrowUnless(index && session.classes()[*index].count > 0, kClassifierNoSamples);
    CZRGWArray<double>(mean)->Assign(session.classes()[*index].mean);
  });
}
