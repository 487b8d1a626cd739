// A session file is an image of one pixel that carries the session. Failures are thrown.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "tracking/session/session.h"

namespace Tracking {

struct StoredSession {
  // A load refuses sizes, positions and options that no session has.
  void Exchange(PropertyExchange& exchange);

  TrackingSessionData data;
  uint32_t reserved = 0;
  std::string info;
};

inline constexpr ExtraInfoClass kObjectTrackingClass{
    .id = MakeGuid("1C0DDF05-6159-4D7F-B8E6-3FE5E81A8C85"),
    .version = 0x131000,
    .tooNew = kTrackingDataTooNew,
    .learntFromPixels = true,
    .cloneGetsPayload = false};
using ObjectTrackingExtraInfo = PXExtraInfo<kObjectTrackingClass, StoredSession>;

// Texts are given and returned in the thread's encoding.
void WriteTrackingSessionFile(ObjectTrackingRefnum& session, const char* path,
                              std::string_view info);
// Returns the information text. A failure leaves the session as it was.
std::string ReadTrackingSessionFile(ObjectTrackingRefnum& session, const char* path);

}  // namespace Tracking
