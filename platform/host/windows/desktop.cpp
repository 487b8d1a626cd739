/*
 * Keeps the state of all panes under one mutex and runs a detached thread that shows them on a
 * screen. Whoever changes a pane holds a Desktop and calls Touch, which marks the pane stale and
 * wakes the thread through an event descriptor. The thread paints and shows the pane, stores its
 * handle and delivers the screen's input, taking the mutex only for short steps. Waiters share one
 * condition variable and test their own conditions. Waits for a handle or a dialog also end when
 * there is no link to a screen.
 */
#include "platform/host/windows/desktop.h"

#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <thread>

#include "platform/host/modules.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/workers.h"

namespace zrlumwnd {
namespace {

// kWanted lasts from the Touch that asks for a screen until the thread has tried to connect; the
// result is kUp or kNone.
enum class Link { kNone, kWanted, kUp };

// `stale` asks for a new picture. `beingShown` covers the time from when the thread takes that
// mark until it stores the handle, so a pane with neither has no work pending.
struct PaneOnScreen {
  bool inUse = false, stale = false, beingShown = false;
  uint64_t handle = 0;
};

struct Shared {
  Shared();
  void SetLink(Link now) {
    link = now;
    // Handles of the former screen are void, and panes in use turn stale so that a new screen gets
    // them all.
    for (PaneOnScreen& pane : panes) pane = {.inUse = pane.inUse, .stale = pane.inUse};
  }

  std::mutex mutex;
  std::condition_variable changed;
  DesktopState state;
  std::array<PaneOnScreen, kPaneCount> panes;
  Link link = Link::kNone;
  int wakeUp = -1;  // an event descriptor, once the thread runs
  bool quitting = false, finished = false;
};

Shared& TheShared() { return Immortal<Shared>(); }

// Those who wait wake up when `body` is done and the mutex free.
template <class Body>
auto Locked(Body body) {
  Shared& shared = TheShared();
  const std::lock_guard lock(shared.mutex);
  shared.changed.notify_all();
  return body(shared);
}

// Lives on the thread that runs the windows.
class ScreenKeeper {
 public:
  // Does what is due or, if nothing is, waits for the next occasion.
  void Step() {
    if (Locked([](Shared& s) { return s.link == Link::kWanted; })) Connect();
    if (screen_) {
      for (int pane = 0; pane < kPaneCount; ++pane) Refresh(pane);
      if (TakeInput()) return;
    }
    // After progress it returns before it can sleep, as a callback in Await may now have what it
    // waits for.
    if (std::exchange(hasProgressed_, false)) return;
    // poll skips a negative descriptor, so without a screen only the wake-up counts. A wake-up
    // sent before the poll is not lost, because the event keeps its count until it is read.
    pollfd waits[] = {{TheShared().wakeUp, POLLIN, 0},
                      {screen_ ? screen_->Descriptor() : -1, POLLIN, 0}};
    eventfd_t count;
    if (poll(waits, std::size(waits), -1) > 0 && waits[0].revents)
      eventfd_read(waits[0].fd, &count);
  }

 private:
  void Connect() {
    (void)StatusOf([&] {
      // Without the window module screen_ stays empty, and NoteLink turns the link to kNone, which
      // releases those who wait for a screen.
      void* connect = FindModuleFunction(kWindowModule, "ConnectScreen");
      if (connect) screen_.reset(reinterpret_cast<decltype(&ConnectScreen)>(connect)());
    });
    NoteLink();
  }

  void NoteLink() {
    hasProgressed_ = true;
    Locked([&](Shared& s) { s.SetLink(screen_ ? Link::kUp : Link::kNone); });
  }

  // A picture that cannot be made leaves the old one.
  void Refresh(int index) {
    PaneOnScreen& shown = TheShared().panes[index];
    // The mark is taken before the state is read, so a Touch during the painting sets it again and
    // leads to another round.
    if (!Locked([&](Shared&) { return shown.beingShown = std::exchange(shown.stale, false); }))
      return;
    hasProgressed_ = true;
    uint64_t handle = 0;
    (void)StatusOf([&] {
      const Pane pane = Locked([&](Shared& s) { return s.state.PaneAt(index); });
      if (!pane.inUse) return screen_->Close(index);
      if (!picture_) picture_.emplace(OVRA_IMAGE_RGB32);
      const bool painted =
          pane.frame.visible && StatusOf([&] { RenderPane(index, *picture_); }) == kSuccess;
      handle = screen_->Show(
          index, pane.frame,
          painted ? PixelsOf<PixelBits<uint32_t>>(*picture_) : Plane<const uint32_t>{});
    });
    // Reached after a failure too, with a handle of 0; otherwise AwaitHandle would wait for good.
    Locked([&](Shared&) {
      shown.beingShown = false;
      shown.handle = handle;
    });
  }

  // Whether anything came.
  bool TakeInput() {
    std::vector<ScreenInput> inputs;
    bool connected = true;
    (void)StatusOf([&] { connected = screen_->Receive(inputs); });
    if (!connected) {
      screen_.reset();
      NoteLink();
    }
    // Input that came before the screen was lost is still delivered, and a failure in one does not
    // hold up the rest.
    for (const ScreenInput& input : inputs) (void)StatusOf([&] { DeliverInput(input); });
    return !inputs.empty();
  }

  std::unique_ptr<Screen> screen_;
  std::optional<AutoGRImage> picture_;
  bool hasProgressed_ = false;
};

thread_local ScreenKeeper* keeperOfThisThread = nullptr;

// A child of fork does not have the thread. To it, the display has gone.
void ForgetThread() {
  // The mutex is already held here, by the handler that ran before the fork. With wakeUp back at
  // -1, the child can start a thread of its own.
  Shared& shared = TheShared();
  keeperOfThisThread = nullptr;
  if (shared.wakeUp >= 0) close(std::exchange(shared.wakeUp, -1));
  shared.SetLink(Link::kNone);
  shared.mutex.unlock();
}

Shared::Shared() {
  // Holding the mutex across the fork gives the child a state that no other thread was in the
  // middle of changing.
  pthread_atfork([] { TheShared().mutex.lock(); }, [] { TheShared().mutex.unlock(); },
                 ForgetThread);
}

void RunWindows() {
  BlockSignals();  // also the SIGPIPE of a display that has gone
  {
    ScreenKeeper keeper;
    keeperOfThisThread = &keeper;
    while (!Locked([](Shared& s) { return s.quitting; })) keeper.Step();
  }
  Locked([](Shared& s) { s.finished = true; });
}

// The thread should not paint while the process is taken apart; nor may a hung display keep it.
void StopAtExit() {
  Shared& shared = TheShared();
  // The window thread cannot wait for its own end, and without a thread there is nothing to stop.
  if (keeperOfThisThread || shared.wakeUp < 0) return;
  std::unique_lock lock(shared.mutex);
  shared.quitting = true;
  eventfd_write(shared.wakeUp, 1);
  shared.changed.wait_for(lock, std::chrono::seconds(1), [&] { return shared.finished; });
}

// Whether the thread runs.
bool StartThread(Shared& shared) {
  // The descriptor doubles as the sign that the thread was started, so it is closed and reset if
  // that fails.
  if (shared.wakeUp >= 0) return true;
  shared.wakeUp = eventfd(0, EFD_CLOEXEC);
  if (shared.wakeUp < 0) return false;
  if (StatusOf([] { std::thread(RunWindows).detach(); }) == kSuccess)
    return std::atexit(StopAtExit), true;
  close(std::exchange(shared.wakeUp, -1));
  return false;
}

}  // namespace

Pane& DesktopState::PaneAt(int index) {
  if (index == kToolPane) return tools;
  return index == kFileListPane ? fileListPane : windows.at(index);
}

Desktop::Desktop() : lock_(TheShared().mutex) {}

DesktopState* Desktop::operator->() const { return &TheShared().state; }

void Desktop::Touch(int index) {
  Shared& shared = TheShared();
  PaneOnScreen& pane = shared.panes[index];
  const bool inUse = shared.state.PaneAt(index).inUse, wasInUse = std::exchange(pane.inUse, inUse);
  // Only a pane that newly opens asks for a screen, so after a failed connection the next one to
  // open tries again.
  const bool opens = inUse && !wasInUse && shared.link == Link::kNone;
  if (opens && std::getenv("DISPLAY") && StartThread(shared)) shared.link = Link::kWanted;
  const bool wasStale = std::exchange(pane.stale, true);
  // A pane that was stale under a live link has already sent its wake-up. One that opens always
  // sends it, as its mark may date from a time without a link.
  if (shared.link != Link::kNone && (opens || !wasStale)) eventfd_write(shared.wakeUp, 1);
  shared.changed.notify_all();
}

// A callback that waits keeps the windows running itself.
void Desktop::Await(FunctionRef<bool()> done) {
  if (!keeperOfThisThread) return TheShared().changed.wait(lock_, done);
  while (!done()) {
    // Step takes the mutex itself, which is not recursive. `done` is always called with it held.
    lock_.unlock();
    keeperOfThisThread->Step();
    lock_.lock();
  }
}

uint64_t Desktop::AwaitHandle(int index) {
  const Shared& shared = TheShared();
  const PaneOnScreen& pane = shared.panes[index];
  Await([&] {
    // The last case is a pane that the thread has dealt with but got no handle for.
    return shared.link == Link::kNone || !pane.inUse || pane.handle ||
           (shared.link == Link::kUp && !pane.stale && !pane.beingShown);
  });
  if (!pane.inUse) return 0;
  return pane.handle ? pane.handle : index + 1;  // without a screen, any number but 0
}

bool Desktop::RunDialog(int pane, FunctionRef<void()> open, FunctionRef<void()> close) {
  Shared& shared = TheShared();
  std::optional<Dialog>& dialog = shared.state.dialog;
  // A callback on the window thread may not wait behind another dialog; other threads queue for
  // their turn.
  ThrowUnless(!dialog || !keeperOfThisThread, kGeneralFailure);
  Await([&] { return !dialog; });
  open();
  dialog = {pane};
  shared.panes[pane].inUse = false;  // it opens anew, also over a window that is in use
  Touch(pane);
  // Without a screen nobody can answer, so the dialog ends at once and counts as not confirmed.
  Await([&] { return dialog->confirmed || shared.link == Link::kNone; });
  const bool confirmed = std::exchange(dialog, {})->confirmed.value_or(false);
  close();
  Touch(pane);
  return confirmed;
}

}  // namespace zrlumwnd
