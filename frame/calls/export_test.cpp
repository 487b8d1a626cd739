/*
 * Tests the frame around exported calls: the order of its checks, its locks, its reports and the
 * handles that it refuses. A test passes a list of steps with a small engine and looks at the
 * outcome; kMustNotRun is the engine where a step has to stop the call. Some tests use further
 * threads to look for locks left behind and for races with disposal.
 */
#include "frame/calls/export.h"

#include <future>
#include <set>
#include <stdexcept>
#include <thread>

#include "frame/objects/image_holder.h"
#include "frame/objects/thread_safe_object.h"
#include "gw/obsolete.h"
#include "ovra/errors.h"
#include "ovra/images.h"
#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/threads.h"
#include "testing/checks.h"

namespace {

constexpr auto kMustNotRun = [] { ADD_FAILURE() << "the engine ran"; };

// Locks for writing from outside, since a lock that the test's own thread has kept would hinder
// another thread.
Status WriteFromAnotherThread(const GRImage_struct* image) {
  return std::async(std::launch::async, [&] { return RunLocked({Write(image)}, [] {}); }).get();
}

// The temporary is disposed of at the end of the statement, so the result is a dangling handle
// that may be passed on but not dereferenced.
GRImage_struct* FreedImage() { return TestImage().get(); }

TEST(FrameThreads, TheFirstFailingStepIsReported) {
  const TestImage image;
  const GRImage_struct *none = nullptr, *freed = FreedImage();
  const auto outcome = [](Steps steps) { return Outcome(CCall(1, steps, kMustNotRun)); };
  EXPECT_EQ(outcome({Write(image.get()), Read(none), NotNull(none)}), kNotAnImage);
  EXPECT_EQ(outcome({NotNull(image.get(), none), Read(none)}), kNullPointer);
  // The failing check comes before Read(freed) and wins; in the next case the freed image is
  // entered first, so its failure wins.
  EXPECT_EQ(outcome({ReadIfGiven(none), Require(false, kNoPixels), Read(freed)}), kNoPixels);
  EXPECT_EQ(outcome({Read(image.get()), Read(freed), Require(false, kNoPixels)}), kNotAnImage);
  // An optional step excuses null, not an image that is gone.
  EXPECT_EQ(outcome({ReadIfGiven(freed)}), kNotAnImage);
  EXPECT_EQ(WriteFromAnotherThread(image), kSuccess);
}

TEST(FrameThreads, NoExceptionGetsOutAndNoLockStays) {
  const TestImage image;
  const auto outcome = [&](auto thrown) {
    // The same image is named for reading and for writing, which one call must be able to lock
    // together.
    return Outcome(CCall(1, {Read(image.get()), Write(image.get())}, [&] { throw thrown; }));
  };
  EXPECT_EQ(outcome(kNoPixels), kNoPixels);
  EXPECT_EQ(outcome(std::bad_alloc()), kOutOfMemory);
  EXPECT_EQ(outcome(std::length_error("")), kOutOfMemory);
  EXPECT_EQ(outcome(42), kInternalError);
  EXPECT_EQ(WriteFromAnotherThread(image), kSuccess);
}

TEST(FrameThreads, AnImageThatIsInUseIsDisposedOfOnlyOnce) {
  for (int round = 0; round < 1100; ++round) {  // more than are remembered
    GRImage_struct* image = ovraCreateImage(OVRA_IMAGE_U8, 0);
    const auto dispose = [&] { return Outcome(ovraDispose(image)); };
    auto first = std::async(std::launch::async, dispose);
    auto second = std::async(std::launch::async, dispose);
    const Status used = Outcome(ovraSetImageSize(image, 64, 64));
    EXPECT_TRUE(used == kSuccess || used == kNotAnImage);
    // Either disposal may win, but just one may succeed.
    ASSERT_EQ((std::set{first.get(), second.get()}), (std::set{kSuccess, kNotAnImage}));
    const TestImage next;
    // The old handle must stay refused even after a new image was made, which could otherwise have
    // received its address.
    ASSERT_EQ(dispose(), kNotAnImage);
    ASSERT_TRUE(IsImage(next));
  }
}

TEST(Frame, TheRecordNamesTheFunctionUntilTheNextSuccess) {
  EXPECT_FALSE(CCall(1, {}, [] { return kNoPixels; }));
  EXPECT_EQ(FailedFunction(), __func__);
  EXPECT_EQ(Outcome(CCall(1, {}, [] {})), kSuccess);
  EXPECT_EQ(FailedFunction(), "");
}

TEST(Frame, AResultGoesWithTheMembersThatItOwns) {
  struct Named {
    char* name;
  };
  // Static, so that the dispose procedure, a lambda without captures, can count in it.
  static int freed;
  const auto engine = [](Status status) {
    auto list = NewResult<Named, &Named::name>(3);
    char* name = list.get()[2].name = NewResult<char>().release();
    ThrowIfError(RegisterDisposeProc(
        name, nullptr, [](void* block, void*) { return ++freed, DisposeMemory(block); }));
    ThrowIfError(status);
    return list;
  };
  freed = 0;
  EXPECT_EQ(CCallReturning(1, {}, [&] { return engine(kNoPixels); }), nullptr);
  Named* list = CCallReturning(1, {}, [&] { return engine(kSuccess); });
  // The failed call has dropped its list together with the name; disposing of the second list
  // frees the other name.
  EXPECT_EQ(freed, 1);
  EXPECT_EQ(DisposeObject(list), kSuccess);
  EXPECT_EQ(freed, 2);
}

TEST(Frame, AnErrorThatComesInStopsAHostCallAndStays) {
  HostError error;
  GWCall(1, &error, {}, [] { return kNoPixels; });
  EXPECT_EQ(GetThreadCore(), ThreadTag::kHost);
  // The error from the first call is still set, so neither this failing check nor the engine comes
  // into play.
  GWCall(2, &error, {Require(false, kNullPointer)}, kMustNotRun, "second");
  bool closed = false;
  // The engine runs, but its kTypesDiffer does not replace the kNoPixels and the source recorded
  // first.
  GWCall(
      3, &error, {EvenAfterError()}, [&] { return closed = true, kTypesDiffer; }, "third");
  EXPECT_TRUE(closed);
  EXPECT_EQ(HostString(error.source), __func__);
  EXPECT_EQ(error.Take(), kNoPixels);
  GWCall(4, nullptr, {}, [] { return kNoPixels; });
}

TEST(Frame, OnlyAnOptionalHostReferenceMayBeStale) {
  const TestImage source;
  GW_GRImage_struct mask{}, destination{}, stale{FreedImage()};
  HostError error;
  for (GW_GRImage_struct* empty : {&destination, static_cast<GW_GRImage_struct*>(nullptr)}) {
    // The absent mask and the stale reference arrive as null in their places, so the destination
    // is still the fourth parameter.
    GWCall(1, &error,
           {Read(source.ref()), ReadIfGiven(&mask), ReadIfGiven(&stale), WriteOrInPlace(empty)},
           [&](auto* from, auto* where, auto* gone, auto* to) {
             EXPECT_TRUE(from == source.get() && !where && !gone && to == from);
           });
    EXPECT_EQ(error.Take(), kSuccess);
  }
  EXPECT_EQ(destination.image, source.get());
  for (const Step& bad : {Read(&mask), Write(&mask), Read(&stale), WriteOrInPlace(&stale)}) {
    GWCall(1, &error, {Read(source.ref()), bad}, kMustNotRun);
    EXPECT_EQ(error.Take(), kNotAnImage);
  }
}

template <class... Arguments>
Status OutcomeOfObsolete(void (*function)(Arguments...), std::string_view name) {
  HostError error;
  // Starts with zeros and null pointers; the function must take exactly one GW_Error_struct* for
  // the lookup by type to compile.
  std::tuple<Arguments...> arguments;
  std::get<GW_Error_struct*>(arguments) = &error;
  std::apply(function, arguments);
  EXPECT_EQ(HostString(error.source), name);
  return error.Take();
}

TEST(Frame, ObsoleteFunctionsOnlySaySo) {
  EXPECT_EQ(OutcomeOfObsolete(GW_GetPalette_Bounded, "GW_GetPalette_Bounded"), kObsoleteFunction);
  EXPECT_EQ(OutcomeOfObsolete(GW_Spoke_Bounded, "GW_Spoke_Bounded"), kObsoleteFunction);
}

TEST(Frame, AScratchImageCanBeLockedAndGoesWithItsScope) {
  const GRImage_struct* address = nullptr;
  const Status status = StatusOf([&] {
    const AutoGRImage scratch(TestImage(OVRA_IMAGE_I16, 5, 4, 2).get());
    const ScopedImageObjectLock lock(address = scratch, Access::kWrite);
    EXPECT_EQ(std::tie(scratch->type, scratch->width, scratch->border), std::tuple(1u, 5, 2));
    // Unwinding releases the lock before the scratch image, the reverse of their order above.
    throw kNoPixels;
  });
  EXPECT_EQ(status, kNoPixels);
  EXPECT_FALSE(IsImage(address));
}

using SharedObject = ThreadSafeObject<std::shared_ptr<int>, kNotAnOcrSession>;
using NumberObject = ThreadSafeObject<int, kNotAStereoSession>;

TEST(Sessions, AHandleServesOnlyItsOwnClassAndOnlyUntilItIsDestroyed) {
  const auto witness = std::make_shared<int>();
  auto* session = SharedObject::Create(witness);
  int* other = NumberObject::Create(5);
  const Step hold = Hold(session, SharedObject::Kind, Access::kWrite);
  EXPECT_EQ(RunLocked({Hold(other, SharedObject::Kind, Access::kRead)}, kMustNotRun),
            kNotAnOcrSession);
  EXPECT_EQ(DestroyThreadSafeObject(TestImage().get()), kInternalError);

  ASSERT_EQ(RegisterDisposeProc(session, nullptr, [](void*, void*) { return kSuccess; }), kSuccess);
  // The session is destroyed while this call holds it. The call must still succeed, and the value
  // and the dispose procedure go with the session.
  EXPECT_EQ(RunLocked({hold}, [&] { return DestroyThreadSafeObject(session); }), kSuccess);
  EXPECT_EQ(witness.use_count(), 1);
  EXPECT_EQ(FindDisposeProc(session), nullptr);
  EXPECT_EQ(RunLocked({hold}, kMustNotRun), kNotAnOcrSession);

  DestroyAllThreadSafeObjects(SharedObject::Kind);
  EXPECT_TRUE(IsThreadSafeObject(other, NumberObject::Kind));
  DestroyAllThreadSafeObjects(NumberObject::Kind);
  EXPECT_FALSE(IsThreadSafeObject(other, NumberObject::Kind));
}

TEST(Sessions, NumbersRunFrom1To256AndTheLastReleasedComesBackFirst) {
  SessionRegistry<NumberObject, kCapacityExceeded> registry;
  int session;
  for (uint32_t id = 1; id <= 256; ++id) ASSERT_EQ(registry.Register(&session), id);
  // The second 9, the 0 and the 257 name no registered session and must change nothing. Were 9 put
  // back twice, the third Register below would find a number instead of failing.
  for (uint32_t id : {5u, 9u, 9u, 0u, 257u}) {
    registry.Unregister(id);
    EXPECT_EQ(id, 0u);
  }
  EXPECT_EQ(registry.Find(256), &session);
  EXPECT_EQ(StatusOf([&] { registry.Find(5); }), kNotAStereoSession);
  EXPECT_EQ(registry.Register(&session), 9u);
  EXPECT_EQ(registry.Register(&session), 5u);
  EXPECT_EQ(StatusOf([&] { registry.Register(&session); }), kCapacityExceeded);
}

TEST(SessionThreads, ASessionMayBeClosedWhileOthersUseIt) {
  SessionRegistry<NumberObject, kCapacityExceeded> registry;
  // Declared after the registry, so the threads are joined before it goes.
  std::vector<std::jthread> threads(8);
  for (std::jthread& thread : threads) {
    thread = std::jthread([&] {
      for (uint32_t round = 0; round < 500; ++round) {
        uint32_t id = registry.Register(NumberObject::Create(0));
        // Numbers 1 to 4 are shared by the eight threads, so the session found may be null or
        // destroyed before it is locked; both give kNotAStereoSession.
        int* anybodys = registry.FindOrNull(1 + round % 4);
        const Status status =
            RunLocked({Hold(anybodys, NumberObject::Kind, Access::kWrite)}, [&] { ++*anybodys; });
        EXPECT_TRUE(status == kSuccess || status == kNotAStereoSession);
        EXPECT_EQ(DestroyThreadSafeObject(registry.Unregister(id)), kSuccess);
      }
    });
  }
}

}  // namespace
