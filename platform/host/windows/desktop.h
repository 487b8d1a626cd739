// All panes, and the thread that keeps the screen in step with them. For the files of this folder.
#pragma once

#include <condition_variable>
#include <mutex>

#include "platform/host/windows/file_list.h"
#include "platform/host/windows/windows.h"

namespace zrlumwnd {

inline constexpr int kConstructorPane = kWindowCount, kToolPane = kWindowCount + 1;
inline constexpr int kFileListPane = kWindowCount + 2, kPaneCount = kWindowCount + 3;
inline constexpr int kLargestPane = 8192;  // pixels a side

// At most one dialog is up.
struct Dialog {
  int pane;
  std::optional<bool> confirmed{};
};

struct DesktopState {
  Pane& PaneAt(int index);

  std::array<Window, kWindowCount + 1> windows;
  ToolWindow tools;
  Pane fileListPane;
  FileList fileList;
  std::optional<Dialog> dialog;
  LastInput last;
  EventCallback callback;
};

// Holds the mutex over the state for a scope, except while it waits for the screen or the user. No
// image lock is waited for under it.
class Desktop {
 public:
  Desktop();

  DesktopState* operator->() const;
  // Has the screen show the pane anew. For one that has just come into use a connection is tried.
  void Touch(int pane);
  uint64_t AwaitHandle(int pane);

  // Runs `open`, waits for the user's verdict on the pane, and runs `close` whatever that is.
  bool RunDialog(int pane, FunctionRef<void()> open, FunctionRef<void()> close);

 private:
  void Await(FunctionRef<bool()> done);

  std::unique_lock<std::mutex> lock_;
};

}  // namespace zrlumwnd
