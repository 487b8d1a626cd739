/*
 * Maps a session type to a new session of the class that implements it, and throws on a type
 * without a case. A new kind needs its own case here, or it cannot be created by type.
 */
#include "classification/sessions/colour_session.h"
#include "classification/sessions/custom_session.h"
#include "classification/sessions/particle_session.h"
#include "classification/texture/defect_session.h"

namespace Classification {

std::unique_ptr<Session> NewSession(SessionType type) {
  switch (type) {
    case SessionType::kCustom:
      return std::make_unique<CustomSession>();
    case SessionType::kParticle:
      return std::make_unique<ParticleSession>();
    case SessionType::kColor:
      return std::make_unique<ColorSession>();
    case SessionType::kTextureDefect:
      return std::make_unique<TextureDefectSession>();
    default:
      throw kClassifierBadSessionType;
  }
}

}  // namespace Classification
