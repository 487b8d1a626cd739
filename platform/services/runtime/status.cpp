#include "platform/services/runtime/status.h"

#include <new>
#include <stdexcept>

Status StatusOfCurrentException() noexcept {
  try {
    throw;
  } catch (Status code) {
    return code;
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  } catch (const std::length_error&) {
    return kOutOfMemory;
  } catch (...) {
    return kInternalError;
  }
}
