/*
 * Checks the entries the host calls and the route to the driver, with this program standing in as
 * the driver module. The runtime module, the thread index and the driver module are process-wide,
 * so the tests that set them put them back at the end. The last test covers the empty debug
 * entries.
 */
#include <pthread.h>

#include <cstring>
#include <set>
#include <stdexcept>

#include "frame/calls/errors.h"
#include "frame/calls/roi_result.h"
#include "ovra/errors.h"
#include "ovra/images.h"
#include "platform/host/driver_module.h"
#include "platform/host/runtime_module.h"
#include "platform/host/windows/image_control.h"
#include "platform/host/windows/overlay_objects.h"
#include "private/host.h"
#include "private/process.h"
#include "testing/checks.h"
#include "testing/stand_in.h"

TEST(HostHooks, TheThreadsRunTimeGoesBeforeTheStoredOne) {
  // Neither variable is read; their addresses serve as two distinct modules.
  int stored, ofThread;
  pthread_key_t key;
  ASSERT_EQ(pthread_key_create(&key, nullptr), 0);
  SetGWRTTLSIndex(key);
  EXPECT_EQ(FindGWRuntimeModule(), nullptr);
  SetGWRTModule(&stored);
  EXPECT_EQ(FindGWRuntimeModule(), &stored);
  pthread_setspecific(key, &ofThread);
  EXPECT_EQ(FindGWRuntimeModule(), &ofThread);
  // The thread's value is still set under the key, but without an index it can't be found, so the
  // stored module counts again.
  SetGWRTTLSIndex(kNoTLSIndex);
  EXPECT_EQ(FindGWRuntimeModule(), &stored);
  SetGWRTModule(nullptr);
  pthread_key_delete(key);
}

TEST(HostHooks, TheCallbackTableIsFilledAsFarAsItReaches) {
  struct Case {
    uint32_t packedVersion, version;
    int bytes, result;
    size_t written;
  };
  // 200 bytes hold 25 pointers of 8 bytes, more than the 22 callbacks there are; 55 / 8 gives 6.
  // Version 699 is refused despite ample room, and -8 must not pass for a large size.
  for (const Case& c : {Case{0x0699FFFF, 699, 200, 1, 0}, Case{0x07000000, 700, 55, 0, 6},
                        Case{0x20158000, 2015, 200, 0, 22}, Case{0x08500000, 850, 4, 0, 0},
                        Case{0x08500000, 850, 3, 1, 0}, Case{0x08500000, 850, -8, 1, 0}}) {
    void* table[25] = {};
    EXPECT_EQ(LoadImageControlVTable(nullptr, c.packedVersion, nullptr, table, c.bytes), c.result);
    EXPECT_EQ(zrlumwnd::glyphworkVersion, c.version);
    // Counting the nulls also shows that nothing was written past the expected entries.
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
  // Both objects are live, so the answer must come from their kind and not from whether they are
  // known.
  EXPECT_FALSE(UP_CheckROI(overlay) || UP_CheckOverlay(roi));
  ASSERT_TRUE(ovraDispose(roi) && ovraDispose(overlay));
  // The addresses are those of disposed objects and are no longer recognised as either kind.
  EXPECT_FALSE(UP_CheckROI(roi) || UP_CheckOverlay(overlay));
}

constexpr uint32_t kUnknownId = 0xBFF60002;

// A driver with interface 1 and session 2, which throws for session 3.
STAND_IN uint32_t imgClose(uint32_t id, uint32_t freeResources) {
  return id == 1 && freeResources == 5 ? 0 : kUnknownId;
}
STAND_IN uint32_t imgSessionReleaseBuffer(uint32_t session) {
  if (session == 3) throw kNoPixels;
  return session == 2 ? 0 : kUnknownId;
}
STAND_IN uint32_t imgShowError(uint32_t status, char* text) {
  if (status != kUnknownId) throw std::runtime_error("no text");
  std::strcpy(text, "No such id.");
  return 0;
}

TEST(HostHooks, TheDriversStatusPassesAndAnyOtherFailureIsOneCode) {
  // No driver module is set yet, which gives the same code as a driver that throws.
  EXPECT_EQ(UP_CloseZROVRA(1, 5), kAcquisitionDriverFailed);
  EXPECT_EQ(Outcome(ovraReleaseImage(2)), kAcquisitionDriverFailed);

  SetDriverModule(ThisProgram());
  EXPECT_EQ(UP_CloseZROVRA(1, 5), kSuccess);
  EXPECT_EQ(UP_CloseZROVRA(5, 1), Status(kUnknownId));
  EXPECT_EQ(Outcome(ovraReleaseImage(2)), kSuccess);
  EXPECT_EQ(Outcome(ovraReleaseImage(1)), Status(kUnknownId));
  EXPECT_EQ(Outcome(ovraReleaseImage(3)), kAcquisitionDriverFailed);
  // A function that the module lacks is reported, not called.
  EXPECT_EQ(CallDriver("imgMissing"), kAcquisitionDriverFailed);
  EXPECT_EQ(ErrorText(Status(kUnknownId)), "No such id.");
  // The driver's text function throws for this status, so the text falls back to that of
  // kUnknownError.
  EXPECT_EQ(ErrorText(Status(kUnknownId + 1)), ErrorText(kUnknownError));
  SetDriverModule(nullptr);
}

TEST(DebugEntries, LeaveTheLastErrorAlone) {
  // Leaves kNotAnImage as the last error, for the entries below to disturb if they recorded a
  // status of their own.
  ASSERT_FALSE(ovraSetImageSize(nullptr, 1, 1));
  for (const auto entry :
       {GW_DebugGetValue, Priv_ClearAllMatchListCheckPoint, Priv_GetCoarseMatchLocations,
        Priv_GetKeysAndUsedPyrLevel, Priv_SetFlagValue}) {
    entry();
  }
  EXPECT_EQ(ovraGetLastError(), kNotAnImage);
}
