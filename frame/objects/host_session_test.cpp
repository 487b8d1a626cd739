// The test program is its own run-time, of the newer kind.
#include "frame/objects/host_session.h"

#include "frame/objects/thread_safe_object.h"
#include "platform/host/handles.h"
#include "platform/host/runtime_module.h"
#include "testing/checks.h"
#include "testing/stand_in.h"

namespace {

void* filed = nullptr;
std::string texts;

void Receive(auto... strings) { ((texts += std::string(HostString(strings)) + ' '), ...); }

}  // namespace

STAND_IN void GWRTComponentPath() {}
STAND_IN Status GWRTRegisterSessionKind(GWHandle, void* session, GWHandle component, GWHandle kind,
                                        int, uint32_t* refnum, int, GWHandle library, int, GWHandle,
                                        int, GWHandle close, int, int, int) {
  Receive(component, kind, library, close);
  filed = session, *refnum = 7;
  return kSuccess;
}
STAND_IN Status GWRTRemoveSessionKind(void* session, GWHandle component, GWHandle kind, int, int) {
  Receive(component, kind);
  return session == filed ? kSuccess : kInternalError;
}

namespace {

TEST(HostSessions, ANewerRunTimeFilesThemUnderTheNewerNames) {
  using Object = ThreadSafeObject<int, kNotAMultiTemplate>;
  constexpr HostSessionKind kKind{"kind", "olderComponent", "olderKind", "close"};
  StoreGWRTModule(ThisProgram());
  int* object = Object::Create(5);
  uint32_t refnum = 0;
  kKind.Register(object, &refnum);
  EXPECT_EQ(refnum, 7u);
  EXPECT_EQ(std::exchange(texts, {}), "Lumeno kind zrlumeno.* close ");
  kKind.Close(object);
  EXPECT_EQ(texts, "Lumeno kind ");
  EXPECT_FALSE(IsThreadSafeObject(object, Object::Kind));
  StoreGWRTModule(nullptr);
}

}  // namespace
