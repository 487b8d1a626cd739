// The dialog in which the user picks image files. Without a screen it is cancelled at once, unless
// a chooser answers for the user.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/services/runtime/arrays.h"

namespace zrlumwnd {

// Private callers pass these records too: their layout is fixed. Apart from `multiple`, options and
// texts mean something only to the chooser.
struct LoadDialogOptions {
  uint8_t multiple;
  uint8_t others[4];
};
struct LoadDialogFileTexts {
  const char *text2, *reserved1, *text3, *reserved2;
};
struct LoadDialogCaptions {
  const char *text1, *reserved1, *buttonLabel, *text4, *reserved2;
};
struct LoadDialogResults {
  Array1D* path;  // bytes without a terminator; filled unless `multiple` is set
  void* reserved;
  Array1D* paths;  // else this, which comes empty, gets a NewArray1D of such bytes for each file
  uint8_t takesList;
  uint32_t* cancelled;  // this and the next may be null
  uint32_t* count;
};

// Runs on the caller's thread and returns the chosen paths; none cancels.
using PathChooser = std::function<std::vector<std::string>(
    const LoadDialogOptions&, const LoadDialogFileTexts&, const LoadDialogCaptions&)>;
void SetPathChooser(PathChooser chooser);

// Cancelling is no failure.
Status LoadImageDialog(const LoadDialogOptions* options, const LoadDialogFileTexts* fileTexts,
                       const LoadDialogCaptions* captions, const void* reserved,
                       const LoadDialogResults* results);

}  // namespace zrlumwnd
