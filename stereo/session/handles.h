// How callers hold sessions. The session inside a handle is looked at only under its lock.
#pragma once

#include "frame/calls/export.h"
#include "frame/objects/thread_safe_object.h"
#include "gw/stereo.h"
#include "stereo/session/session.h"

struct Lumeno3DSessionHandle {
  const Stereo::StereoCalibrationData& rig() const { return session->rig(); }
  const Stereo::StereoCalibrationData& RigFor(const GRImage_struct* image) const {
    return session->RigFor(image);
  }

  ComPtr<Stereo::BinocularStereoSession> session;  // never null
};

namespace Stereo {

using SessionObject = ThreadSafeObject<Lumeno3DSessionHandle, kNotAStereoSession>;

inline constinit SessionRegistry<SessionObject, kStereoTooManySessions> hostSessions;

inline Step HoldSession(const Lumeno3DSessionHandle* handle) {
  return Hold(handle, SessionObject::Kind, Access::kWrite);
}

// Null for a number that names no session.
inline Lumeno3DSessionHandle* FindSession(const uint32_t* number) {
  return hostSessions.FindOrNull(number);
}
// The first step of a host call whose session is held after its images.
inline Step Found(const Lumeno3DSessionHandle* handle) {
  return Require(handle, kNotAStereoSession);
}

}  // namespace Stereo
