#include "frame/objects/host_session.h"

#include <algorithm>

#include "platform/host/handles.h"
#include "platform/host/runtime_calls.h"
#include "platform/services/runtime/thread_safe_objects.h"

namespace {

class HostText {
 public:
  explicit HostText(std::string_view text)
      : handle_(NewHandle(kHostDataOffset<char> + text.size())) {
    ThrowUnless(handle_, kOutOfMemory);
    *reinterpret_cast<uint32_t*>(*handle_) = uint32_t(text.size());
    std::ranges::copy(text, HostElements<char>(handle_).begin());
  }
  ~HostText() { DisposeHandle(handle_); }
  HostText(const HostText&) = delete;

  operator GWHandle() const { return handle_; }

 private:
  GWHandle handle_;
};

struct Filing {
  explicit Filing(const HostSessionKind& of, bool newer = FindHostFunction("GWRTComponentPath"))
      : component(newer ? "Lumeno" : of.olderComponent), kind(newer ? of.name : of.olderName) {}
  HostSession Of(void* object) const { return {object, component, kind}; }

  HostText component, kind;
};

}  // namespace

void HostSessionKind::Register(void* object, uint32_t* refnum) const {
  const HostText empty(""), library("zrlumeno.*"), close(closeFunction);
  const auto enter =
      FindHostFunction("GWRTRegisterSessionKind") ? HostRegisterSessionKind : HostRegisterSession;
  ThrowIfError(enter(Filing(*this).Of(object), {empty, library, empty, close}, refnum));
}

void HostSessionKind::Close(void* object) const {
  const auto remove =
      FindHostFunction("GWRTRemoveSessionKind") ? HostRemoveSessionKind : HostRemoveSession;
  ThrowIfError(remove(Filing(*this).Of(object)));
  ThrowIfError(DestroyThreadSafeObject(object));
}

void* HostSessionOrNull(uint32_t refnum, const GW_Error_struct* error) {
  if (error && error->status) return nullptr;
  void* object = nullptr;
  return refnum && HostCookieToSession(refnum, &object) == kSuccess ? object : nullptr;
}
