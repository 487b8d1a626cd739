#include "platform/services/runtime/status.h"

#include <new>
#include <stdexcept>

#include "platform/services/runtime/kept_blocks.h"

Status StatusOfCurrentException() noexcept {
  try {
    throw;
  } catch (Status code) {
    return code;
  } catch (const std::bad_alloc&) {
    FreeKeptBlocks();  // an ordinary allocation does not get them, but the next one will
    return kOutOfMemory;
  } catch (const std::length_error&) {
    return kOutOfMemory;
  } catch (...) {
    return kInternalError;
  }
}
