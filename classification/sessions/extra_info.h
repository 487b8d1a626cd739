// A session as the attachment of an image, which is what a classifier file holds.
#pragma once

#include <memory>

#include "COMSupport/px_extra_info.h"
#include "classification/sessions/session.h"

namespace Classification {

// By SessionType.
inline constexpr GUID kSessionClassIds[] = {MakeGuid("FD2D28A2-127C-4035-8414-317C8A285F71"),
                                            MakeGuid("17DC233A-ABD8-43C6-99AA-3FE076743D41"),
                                            MakeGuid("1F8F5B84-32F8-45C8-BD59-B5CECC7025AB"),
                                            MakeGuid("6FD2A762-777A-4F87-AE6F-812DA612704C")};

struct SessionComponent : CZRComObject<IPropertyExchange> {
  explicit SessionComponent(std::unique_ptr<Session> owned) : session(std::move(owned)) {}
  void Exchange(PropertyExchange& exchange) final { session->Exchange(exchange); }

  std::unique_ptr<Session> session;
};

// The registered class of a kind.
template <SessionType kType>
struct SessionComponentOf : SessionComponent {
  static constexpr GUID kClassId = kSessionClassIds[size_t(kType)];

  SessionComponentOf() : SessionComponent(NewSession(kType)) {}
};

struct AttachedSession {
  // A presence byte, then the session.
  void Exchange(PropertyExchange& exchange);
  // Its class identifier and its own record.
  void ExchangeSession(PropertyExchange& exchange);

  ComPtr<SessionComponent> component;
};

inline constexpr ExtraInfoClass kClassificationClass{
    .id = MakeGuid("3630994E-30D0-455C-9D43-364CC9FE3A7A"),
    .version = 0x71001,
    .tooNew = kClassifierDataTooNew,
    .learntFromPixels = false,
    .cloneGetsPayload = false,
    .answersKinds = false};

class ClassificationExtraInfo final : public PXExtraInfo<kClassificationClass, AttachedSession> {
 public:
  // Also takes the block of the version before.
  HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
               const uint8_t** end) override;
};

}  // namespace Classification
