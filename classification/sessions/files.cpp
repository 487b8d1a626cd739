/*
 * Writes a session into an image file as an attachment and reads one back, either whole or merged
 * into an existing session. All work is done on a clone or on the session just read. The caller's
 * pointer is replaced only as the last step, which is how a throw on the way leaves it untouched.
 */
#include "classification/sessions/files.h"

#include "classification/sessions/extra_info.h"
#include "ovra/classification.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/scratch_image.h"

namespace Classification {
namespace {

Status ConvertSessionStrings(void* session, StringEncoding from, StringEncoding to) {
  return StatusOf([&] { static_cast<Session*>(session)->ConvertStrings(from, to); });
}

std::unique_ptr<Session> ReadSessionFromFile(const char* path) {
  const AutoGRImage image(OVRA_IMAGE_U8);
  const Status status = ReadImageAndLumenoInfo(image, path);
  // These two codes say something about the disk or the memory and not about the content. Any
  // other failure is reported as kBadFileFormat.
  const bool keepsCode = status == kCannotReadFile || status == kOutOfMemory;
  ThrowUnless(status == kSuccess, keepsCode ? status : kBadFileFormat);
  const ComPtr<SessionComponent> component = ClassificationExtraInfo::PayloadOf(image).component;
  ThrowUnless(bool(component), kBadFileFormat);
  std::unique_ptr<Session> session = std::move(component->session);
  // The image must still exist here, since it is what tells the conversion how the strings were
  // stored.
  ThrowIfError(CheckAndApplyStringDataConversion(image, ConvertSessionStrings, session.get()));
  return session;
}

}  // namespace

void WriteClassifierFile(std::unique_ptr<Session>& session, const char* path, uint32_t mode,
                         std::string_view description) {
  ThrowUnless(mode <= OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY, kClassifierBadFileMode);
  session->CheckNotCompacted();
  ThrowUnless(description.size() <= Session::kLongestDescription, kDescriptionTooLong);
  const bool compact = mode == OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY;
  ThrowUnless(!compact || session->IsTrained(), kClassifierCannotSaveUntrained);

  // The description and the compacting go to a clone, so a failed write does not show in the
  // caller's session.
  const auto component = NewComObject<SessionComponent>(session->Clone());
  Session& written = *component->session;
  written.description = description;
  written.RefreshSamples();
  if (compact) written.Compact();

  // The single pixel is only a carrier for the attachment.
  const AutoGRImage image(OVRA_IMAGE_U8, 1, 1);
  ClassificationExtraInfo::Attach(image, {component});
  ThrowIfError(SetStringEncodingCustomKey(image));
  ThrowIfError(Common_WriteImageAndLumenoInfo(image, path));
  session = std::move(component->session);
}

void ReadClassifierFile(std::unique_ptr<Session>& session, const char* path, uint32_t mode) {
  std::unique_ptr<Session> stored = ReadSessionFromFile(path);
  if (mode == OVRA_CLASSIFIER_READ_ALL) {
    session = std::move(stored);
    return;
  }
  // Without a session to merge into, an empty one of the stored kind is made, so the check of the
  // types then passes.
  std::unique_ptr<Session> merged = session ? session->Clone() : NewSession(stored->type());
  ThrowUnless(merged->type() == stored->type(), kClassifierFileTypeDiffers);
  ThrowUnless(!stored->IsCompacted(), kClassifierCannotMergeFile);
  // The mode is checked after the kind and the compacted state, so those errors win when several
  // apply.
  ThrowUnless(mode <= OVRA_CLASSIFIER_READ_OPTIONS, kClassifierBadFileMode);
  merged->description = stored->description;
  merged->ReopenForEditing();
  if (mode == OVRA_CLASSIFIER_READ_SAMPLES) {
    merged->AddSamplesOf(*stored);
  } else {
    merged->CopyOptionsFrom(*stored);
  }
  session = std::move(merged);
}

}  // namespace Classification
