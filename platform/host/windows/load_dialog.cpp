/*
 * Lends a file list and its pane to the desktop for one dialog, then reads the chosen paths back.
 */
#include "platform/host/windows/load_dialog.h"

#include "platform/host/windows/desktop.h"

namespace zrlumwnd {

std::vector<std::string> LoadImageDialog(const LoadDialogRequest& request) {
  FileList list(request);
  Pane pane{{.title = request.title, .size = FileList::kSize, .visible = true}, /*inUse=*/true};
  Desktop desktop;
  // Swapping twice undoes itself: the second call brings the list, with its choices, back into the
  // local.
  const auto exchange = [&] {
    std::swap(desktop->fileList, list);
    std::swap(desktop->fileListPane, pane);
  };
  return desktop.RunDialog(kFileListPane, exchange, exchange) ? list.ChosenPaths()
                                                              : std::vector<std::string>{};
}

}  // namespace zrlumwnd
