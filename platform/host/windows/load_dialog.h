// The dialog in which the user picks image files.
#pragma once

#include <string>
#include <vector>

namespace zrlumwnd {

struct LoadDialogRequest {
  std::string title, buttonLabel;
  std::string folder;    // the current one unless this names another
  std::string patterns;  // such as "*.png;*.bmp", in any case; none: any name
  bool multiple = false;
};

// Waits for the user. No paths when they cancel, or there is no screen. Throws.
std::vector<std::string> LoadImageDialog(const LoadDialogRequest& request);

}  // namespace zrlumwnd
