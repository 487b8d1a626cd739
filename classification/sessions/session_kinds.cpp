#include "classification/sessions/custom_session.h"

namespace Classification {

std::unique_ptr<Session> NewSession(SessionType type) {
  switch (type) {
    case SessionType::kCustom:
      return std::make_unique<CustomSession>();
    default:
      throw kClassifierBadSessionType;
  }
}

}  // namespace Classification
