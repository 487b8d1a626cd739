/*
 * Exercises the exported C functions as an extension would, from locks and registered objects to
 * arrays, host conversions and user data. Outcome turns a call's result into the status it
 * reported. Several tests also check the thread's tag, since the functions share it with whatever
 * runs next on the thread. Others count disposals or references to catch an object that is
 * released twice or not at all.
 */
#include <bit>
#include <future>

#include "ovra/errors.h"
#include "ovra/images.h"
#include "platform/services/runtime/thread_safe_objects.h"
#include "platform/services/runtime/threads.h"
#include "private/host.h"
#include "sdk/arrays.h"
#include "sdk/calls.h"
#include "sdk/objects.h"
#include "sdk/user_data.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

// Stands for the kind by its address; its return value is the status expected when a lock finds no
// such object.
int32_t WidgetKind() { return kNotATrackingSession; }

// Counts its destructions instead of freeing itself, so that it can live on the stack and be
// inspected afterwards.
struct Widget final : IThreadSafeObject {
  uint32_t GetNameLength() const override { return 0; }
  const char* GetName() const override { return ""; }
  void Destroy() override { ++destroyed; }
  ObjectOwner* owner() { return reinterpret_cast<ObjectOwner*>(this); }

  int destroyed = 0;
};

TEST(SdkThreads, EveryFormOfLockKeepsOtherThreadsOutUntilItsUnlock) {
  const TestImage source, result;
  const GRImage_struct* const images[] = {source, result};
  const void* const objects[] = {images[0], images[1]};
  const uint32_t accesses[] = {OVRA_LOCK_READ, OVRA_LOCK_WRITE};
  const ObjectKind kind = ovraSDKGetImageThreadSafeObjectId(), kinds[] = {kind, kind};
  const auto readElsewhere = [](const GRImage_struct* image) {
    // A separate thread is needed, because the test is about keeping others out.
    return std::async(std::launch::async, ovraGetImageSize, image, nullptr, nullptr);
  };
  const auto expectHeldUntil = [&](int locked, auto unlock) {
    ASSERT_TRUE(locked);
    // The source is locked for reading, which lets another reader in at once.
    EXPECT_TRUE(readElsewhere(source).get());
    auto reader = readElsewhere(result);
    // The result is locked for writing, so the reader must still be waiting after 10 milliseconds.
    // The unlock has to come before the get below, or the test would wait for good.
    EXPECT_EQ(reader.wait_for(std::chrono::milliseconds(10)), std::future_status::timeout);
    EXPECT_TRUE(unlock());
    EXPECT_TRUE(reader.get());
  };
  // Each lock is released by another form than the one that took it, which shows that the forms
  // are interchangeable.
  expectHeldUntil(ovraSDKLockImage(2, images[0], 0, images[1], 1),
                  [&] { return ovraSDKUnlockImageArray(2, images, accesses); });
  expectHeldUntil(ovraSDKLockImageArray(2, images, accesses),
                  [&] { return ovraSDKUnlockImage(2, images[0], 0, images[1], 1); });
  expectHeldUntil(ovraSDKLockObjects(2, images[0], 0, kind, images[1], 1, kind),
                  [&] { return ovraSDKUnlockObjectArray(2, objects, accesses); });
  expectHeldUntil(ovraSDKLockObjectArray(2, objects, accesses, kinds),
                  [&] { return ovraSDKUnlockObjects(2, images[0], 0, images[1], 1); });
  // The second argument pair is no image, so the whole call must fail. The read below would hang
  // if the first image stayed locked.
  EXPECT_EQ(Outcome(ovraSDKLockImage(2, images[1], 1, accesses, 0)), kNotAnImage);
  EXPECT_TRUE(readElsewhere(result).get());
}

TEST(Sdk, AnExtensionsObjectIsLockableUntilItIsDestroyed) {
  Widget widget, other;
  ASSERT_TRUE(ovraSDKAddThreadSafeObject(&widget, widget.owner(), WidgetKind));
  ASSERT_TRUE(ovraSDKAddThreadSafeObject(&other, other.owner(), WidgetKind));
  // An object has one owner; a second registration under another is refused.
  EXPECT_FALSE(ovraSDKAddThreadSafeObject(&widget, other.owner(), WidgetKind));
  int32_t is = 0;
  EXPECT_TRUE(ovraSDKIsThreadSafeObject(&widget, WidgetKind, &is) && is);
  EXPECT_TRUE(ovraSDKLockObjects(1, &widget, OVRA_LOCK_WRITE, WidgetKind));
  for (int i = 0; i < 2; ++i) {  // neither the replaced nor the forgotten one may leak
    EXPECT_TRUE(ovraSDKRegisterDisposalProcedure(&widget, nullptr, [](void*, void*) { return 1; }));
  }

  // The second destruction succeeds without reaching the widget again, as the count of 1 below
  // confirms.
  EXPECT_TRUE(ovraSDKDestroyThreadSafeObject(&widget) && ovraSDKDestroyThreadSafeObject(&widget));
  EXPECT_EQ(Outcome(ovraSDKLockObjects(1, &widget, 0, WidgetKind)), kNotATrackingSession);
  EXPECT_TRUE(ovraSDKDestroyAllThreadSafeObjects(WidgetKind));
  // The second widget was destroyed through its kind.
  EXPECT_EQ(std::pair(widget.destroyed, other.destroyed), std::pair(1, 1));

  // Calls through the C table of methods to compare its layout with the C++ virtual functions.
  other.owner()->methods->destroy(other.owner());
  EXPECT_EQ(other.destroyed, 2) << "C must see the methods where C++ has them";
}

TEST(Sdk, DisposalProceduresRunOnceAndTheirFailureIsReported) {
  // What the procedure returns and records, and the status the disposal should then report.
  struct Case {
    int result;
    Status recorded, reported;
  };
  const DisposalProcedure procedure = [](void* calls, void* context) {
    ++*static_cast<int*>(calls);
    ovraSetError(static_cast<Case*>(context)->recorded, "Close");
    return static_cast<Case*>(context)->result;
  };
  int calls = 0;
  // The procedure's result decides: with 1 a recorded error is ignored, with 0 it is reported, and
  // 0 without an error becomes kGeneralFailure.
  for (Case c : {Case{1, kNoPixels, kSuccess}, Case{0, kNoPixels, kNoPixels},
                 Case{0, kSuccess, kGeneralFailure}}) {
    // Registered anew for each case, since a disposal uses up the registration. The object is a
    // plain int, of which just the address matters.
    ASSERT_TRUE(ovraSDKRegisterDisposalProcedure(&calls, &c, procedure));
    EXPECT_EQ(Outcome(ovraDispose(&calls)), c.reported);
  }
  EXPECT_EQ(calls, 3);
  EXPECT_EQ(Outcome(ovraSDKRegisterDisposalProcedure(&calls, nullptr, nullptr)), kNullPointer);
}

TEST(Sdk, PrepareForExitDisposesPastNullAndRecordsTheStatus) {
  GRImage_struct* image = ovraCreateImage(OVRA_IMAGE_U8, 0);
  const GW_ROI hostRegion{};
  ROI_struct* roi = ovraSDKCreateROIFromGWROI(&hostRegion);
  ASSERT_TRUE(roi && UP_CheckROI(roi));
  // The null in the middle must not end the list: the region behind it has to be disposed of as
  // well.
  EXPECT_EQ(Outcome(ovraSDKPrepareForExit(kNoPixels, "Blur", image, nullptr, roi, OVRA_SDK_END)),
            kNoPixels);
  char* function = ovraGetLastErrorFunc();
  EXPECT_STREQ(function, "Blur");
  EXPECT_FALSE(IsImage(image) || UP_CheckROI(roi));
  // The function's name is itself a block to be disposed of, and a status of 0 gives a true
  // result.
  EXPECT_TRUE(ovraSDKPrepareForExit(0, "Blur", function, OVRA_SDK_END));
  EXPECT_EQ(Outcome(ovraSDKCreateROIFromGWROI(nullptr)), kOutOfMemory);
}

TEST(Sdk, AHostWrapperChecksConvertsAndReports) {
  const TestImage source;
  const GRImage_struct* image;
  HostError error;
  EXPECT_FALSE(ovraSDK_CheckErrorStatus(&error) || ovraSDK_CheckErrorStatus(nullptr));
  // The check leaves the host's tag set, even after a null error.
  EXPECT_EQ(GetThreadCore(), ThreadTag::kHost);
  // The same image comes back, not a copy, and the tag has returned to C.
  EXPECT_TRUE(ovraSDKGW_ImageToConstImage(&image, source.ref()) && image == source.get());
  EXPECT_EQ(GetThreadCore(), ThreadTag::kC);
  EXPECT_EQ(Outcome(ovraSDKGW_ImageToConstImage(&image, nullptr)), kNullPointer);
  // True means that the error was stored; the status itself is found in the cluster.
  EXPECT_TRUE(ovraSDK_GW_ProcessError(kNoPixels, &error, "Blur"));
  EXPECT_TRUE(ovraSDK_CheckErrorStatus(&error));
  EXPECT_EQ(HostString(error.source), "Blur");
  EXPECT_EQ(error.Take(), kNoPixels);
}

TEST(Sdk, OneArrayServesAHandleAndABuffer) {
  const HostArray<int32_t> host{4, 5};
  int32_t buffer[2];
  Array1D* array = ovraSDKNewArray1D(/*forHost=*/0);
  ASSERT_TRUE(ovraSDK_GW_HandleToArray1D(array, host) && ovraSDKResizeArray1D(array, 4, 3) &&
              ovraSDKDetach1D(array, nullptr, nullptr));
  // The resize through the array changed the host's own handle, which outlives the detach, and the
  // added element is zero.
  EXPECT_EQ(host.elements(), (std::vector{4, 5, 0}));

  // Starts at a wrong value to prove that the call writes the 0 of an array left empty by the
  // failed binding.
  uint32_t count = 9;
  EXPECT_EQ(Outcome(ovraSDK_QBX_PtrToArray1D(array, nullptr, 2, /*own=*/0)), kNullPointer);
  EXPECT_TRUE(ovraSDKGetArray1DSize(array, &count) && count == 0);
  ASSERT_TRUE(ovraSDK_QBX_PtrToArray1D(array, buffer, 2, /*own=*/0));
  // A borrowed buffer of 2 elements cannot become 3.
  EXPECT_EQ(Outcome(ovraSDKResizeArray1D(array, 4, 3)), kCapacityExceeded);
  EXPECT_TRUE(ovraDispose(array));
}

TEST(Sdk, AnArrayForTheHostIsDetachedAsAHandle) {
  Array2D* table = ovraSDKNewArray2D(/*forHost=*/1);
  // Creating for the host must not leave the host's tag behind.
  EXPECT_EQ(GetThreadCore(), ThreadTag::kC);
  void *cells, *handle;
  uint32_t rows, columns;
  ASSERT_TRUE(ovraSDKResizeArray2D(table, 1, 2, 3) && ovraSDKGetArray2DPtr(table, &cells));
  // The last of 2 * 3 one-byte cells: row 1, column 2.
  static_cast<uint8_t*>(cells)[5] = 42;
  ASSERT_TRUE(ovraSDKDetach2D(table, &handle, &rows, &columns) && ovraDispose(table));
  // In the handle 8 bytes precede the cells, so cell 5 is byte 13.
  EXPECT_EQ(std::tuple(rows, columns, (*GWHandle(handle))[8 + 5]), std::tuple(2u, 3u, 42));
  DisposeHandle(GWHandle(handle));
}

// testing/extension_test.c has the other direction: the library calls an object written in C.
TEST(Sdk, AnImageHoldsOneReferenceToUserData) {
  const ScopedClasses<TestTemplate> classes;
  const ComponentId key = std::bit_cast<ComponentId>(TestTemplate::kClassId);
  const ComponentId wanted = OVRA_ID_USER_DATA, unknown{};
  const TestImage image;
  void* made;
  ASSERT_TRUE(ovraSDKCreateInstance(&key, &wanted, &made));
  UserData *data = static_cast<UserData*>(made), *found = data;
  // found starts as data, so the call must overwrite it with null when the image has nothing under
  // the key.
  EXPECT_TRUE(ovraSDKGetImageUserData(image, &found, &key) && !found);
  ASSERT_TRUE(ovraSDKSetImageUserData(image, data, &key));
  ASSERT_TRUE(ovraSDKGetImageUserData(image, &found, &key) && found == data);
  // Creation, the image and the lookup hold one reference each; releasing the lookup's leaves 2.
  EXPECT_EQ(found->methods->component.release(found), 2u);
  EXPECT_TRUE(ovraSDKSetImageUserData(image, nullptr, &key));
  EXPECT_EQ(Outcome(ovraSDKSetImageUserData(nullptr, data, &key)), kNotAnImage);
  // Setting null made the image give up its reference, so releasing the creator's is the last one.
  EXPECT_EQ(data->methods->component.release(data), 0u);
  EXPECT_EQ(Outcome(ovraSDKCreateInstance(&unknown, &wanted, &made)), REGDB_E_CLASSNOTREG);
}

}  // namespace
