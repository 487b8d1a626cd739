#include "platform/host/windows/load_dialog.h"

#include <memory>
#include <mutex>

#include "platform/services/runtime/address_map.h"

namespace zrlumwnd {
namespace {

constinit std::mutex chooserMutex;

// A copy, so that no mutex is held while the user makes up their mind.
PathChooser CurrentChooser() {
  const std::lock_guard lock(chooserMutex);
  return Immortal<PathChooser>();
}

void Store(const std::string& path, Array1D* bytes) {
  std::copy(path.begin(), path.end(), ResizedElements<char>(bytes, path.size()));
}

// The list grows one by one, so that after a failure all its elements are arrays.
void Store(const std::vector<std::string>& paths, Array1D* list) {
  for (size_t i = 0; i < paths.size(); ++i) {
    Array1D* bytes;
    ThrowIfError(NewArray1D(&bytes));
    std::unique_ptr<Array1D, Status (*)(Array1D*)> owner(bytes, DisposeArray1D);
    Store(paths[i], bytes);
    Array1D** elements = ResizedElements<Array1D*>(list, i + 1);
    elements[i] = owner.release();
  }
}

}  // namespace

void SetPathChooser(PathChooser chooser) {
  const std::lock_guard lock(chooserMutex);
  Immortal<PathChooser>().swap(chooser);
}

Status LoadImageDialog(const LoadDialogOptions* options, const LoadDialogFileTexts* fileTexts,
                       const LoadDialogCaptions* captions, const void* /*reserved*/,
                       const LoadDialogResults* results) {
  return StatusOf([&] {
    ThrowUnless(options && fileTexts && captions && results, kNullPointer);
    std::vector<std::string> paths;
    if (const PathChooser choose = CurrentChooser())
      paths = choose(*options, *fileTexts, *captions);
    if (options->multiple) {
      Store(paths, results->paths);
    } else if (!paths.empty()) {
      paths.resize(1);
      Store(paths[0], results->path);
    }
    if (results->cancelled) *results->cancelled = paths.empty();
    if (results->count) *results->count = uint32_t(paths.size());
  });
}

}  // namespace zrlumwnd
