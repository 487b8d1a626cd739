#include <dlfcn.h>
#include <pthread.h>

#include <set>

#include "frame/roi_result.h"
#include "ovra/images.h"
#include "platform/host/runtime_calls.h"
#include "platform/host/runtime_module.h"
#include "platform/host/windows/image_control.h"
#include "platform/host/windows/overlay_objects.h"
#include "private/host.h"
#include "testing/checks.h"

TEST(HostHooks, TheThreadsRunTimeGoesBeforeTheStoredOne) {
  int stored, ofThread;
  pthread_key_t key;
  ASSERT_EQ(pthread_key_create(&key, nullptr), 0);
  SetGWRTTLSIndex(key);
  EXPECT_EQ(FindGWRuntimeModule(), nullptr);
  SetGWRTModule(&stored);
  EXPECT_EQ(FindGWRuntimeModule(), &stored);
  pthread_setspecific(key, &ofThread);
  EXPECT_EQ(FindGWRuntimeModule(), &ofThread);
  SetGWRTTLSIndex(kNoTLSIndex);
  EXPECT_EQ(FindGWRuntimeModule(), &stored);
  SetGWRTModule(nullptr);
  pthread_key_delete(key);
}

TEST(HostHooksDeathTest, AMissingRunTimeOrFunctionEndsTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((void)HostDisposeHandle(nullptr), testing::ExitedWithCode(1),
              "was not called from a Glyphwork process");
  void* standIn = dlopen(nullptr, RTLD_LAZY);  // it has the C library's functions, at least
  SetGWRTModule(standIn);
  EXPECT_EQ(CallHost("abs", -5), 5);
  EXPECT_EXIT((void)HostRemoveSession({}), testing::ExitedWithCode(1),
              "could not locate \"GWRTRemoveSession\"");
  SetGWRTModule(nullptr);
  dlclose(standIn);
}

TEST(HostHooks, TheCallbackTableIsFilledAsFarAsItReaches) {
  struct Case {
    uint32_t packedVersion, version;
    int bytes, result;
    size_t written;
  };
  for (const Case& c : {Case{0x0699FFFF, 699, 200, 1, 0}, Case{0x07000000, 700, 55, 0, 6},
                        Case{0x20158000, 2015, 200, 0, 22}, Case{0x08500000, 850, 4, 0, 0},
                        Case{0x08500000, 850, 3, 1, 0}, Case{0x08500000, 850, -8, 1, 0}}) {
    void* table[25] = {};
    EXPECT_EQ(LoadImageControlVTable(nullptr, c.packedVersion, nullptr, table, c.bytes), c.result);
    EXPECT_EQ(zrlumwnd::glyphworkVersion, c.version);
    EXPECT_EQ(std::ranges::count(table, nullptr), 25 - c.written) << c.bytes;
    EXPECT_EQ(std::set(table, table + c.written).size(), c.written) << "addresses must differ";
  }
}

TEST(HostHooks, OverlaysAndRegionsAreToldApartWhileTheyLive) {
  ROI_struct* roi = HandToCaller(AutoROI()).release();
  zrlumwnd::WindowOverlay* overlay;
  ASSERT_EQ(CreateOverlayFromROI(roi, &overlay), kSuccess);
  EXPECT_TRUE(UP_CheckROI(roi) && UP_CheckROI(nullptr));
  EXPECT_TRUE(UP_CheckOverlay(overlay) && UP_CheckOverlay(nullptr));
  EXPECT_FALSE(UP_CheckROI(overlay) || UP_CheckOverlay(roi));
  ASSERT_TRUE(ovraDispose(roi) && ovraDispose(overlay));
  EXPECT_FALSE(UP_CheckROI(roi) || UP_CheckOverlay(overlay));
}

TEST(HostHooks, AMissingDriverIsAnErrorCode) {
  EXPECT_EQ(UP_CloseZROVRA(1, 1), kAcquisitionDriverFailed);
  EXPECT_EQ(Outcome(ovraReleaseImage(1)), kAcquisitionDriverFailed);
}
