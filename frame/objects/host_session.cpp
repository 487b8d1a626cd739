#include "frame/objects/host_session.h"

#include <algorithm>

#include "platform/host/handles.h"
#include "platform/host/runtime_calls.h"
#include "platform/services/runtime/thread_safe_objects.h"

namespace {

// A string of the host that lasts for one call.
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

// Newer run-times have more functions. Each is looked for by its own name.
bool HasComponentPaths() { return FindHostFunction("GWRTComponentPath"); }

// What the host files a session under, and finds it by again.
struct SessionLabels {
  explicit SessionLabels(const HostSessionKind& of)
      : component(HasComponentPaths() ? "Lumeno" : of.olderComponent),
        kind(HasComponentPaths() ? of.name : of.olderName) {}

  HostSession On(void* object) const { return {object, component, kind}; }

  HostText component, kind;
};

}  // namespace

void HostSessionKind::Register(void* object, uint32_t* refnum) const {
  const SessionLabels labels(*this);
  const HostText none(""), library("zrlumeno.*"), close(closeFunction);
  const HostRegistration how{
      .name = none, .libraryPattern = library, .libraryPath = none, .closeFunction = close};
  const auto enter =
      FindHostFunction("GWRTRegisterSessionKind") ? HostRegisterSessionKind : HostRegisterSession;
  ThrowIfError(enter(labels.On(object), how, refnum));
}

void HostSessionKind::Close(void* object) const {
  const SessionLabels labels(*this);
  const auto remove =
      FindHostFunction("GWRTRemoveSessionKind") ? HostRemoveSessionKind : HostRemoveSession;
  ThrowIfError(remove(labels.On(object)));
  ThrowIfError(DestroyThreadSafeObject(object));
}

void* HostSessionOrNull(uint32_t refnum, const GW_Error_struct* error) {
  if (error && error->status) return nullptr;
  void* object = nullptr;
  return refnum && HostCookieToSession(refnum, &object) == kSuccess ? object : nullptr;
}
