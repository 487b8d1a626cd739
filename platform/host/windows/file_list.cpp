/*
 * Lets the user walk through folders and choose files, drawn as plain rows in a picture. Take
 * turns each input into a change of the list or a verdict, where true confirms, false cancels and
 * an empty one keeps the dialog open. Paint and Click must agree on the layout: one row for the
 * folder, then the visible entries, then one row for the buttons. Enter rebuilds the entries for a
 * folder, which also drops the choices and the scroll position.
 */
#include "platform/host/windows/file_list.h"

#include <dirent.h>
#include <fnmatch.h>

#include <sstream>

#include "platform/services/drawing/text.h"
#include "platform/unique_handle.h"

namespace zrlumwnd {

namespace fs = std::filesystem;

// A folder that is missing or cannot be examined gives way to the current one. The error codes
// keep the file system calls from throwing over it.
FileList::FileList(const LoadDialogRequest& request) : request_(request) {
  std::error_code ignored;
  Enter(fs::is_directory(request.folder, ignored) ? fs::absolute(request.folder, ignored)
                                                  : fs::current_path(ignored));
}

// Patterns are separated by semicolons and ignore case, so "*.png;*.bmp" lets "A.PNG" through. An
// empty list lets every name through.
bool FileList::Matches(const std::string& name) const {
  std::istringstream patterns(request_.patterns);
  for (std::string pattern; std::getline(patterns, pattern, ';');) {
    if (fnmatch(pattern.c_str(), name.c_str(), FNM_CASEFOLD) == 0) return true;
  }
  return request_.patterns.empty();
}

// A folder that cannot be read looks empty.
void FileList::Enter(const fs::path& folder) {
  // Resolves the ".." that a click appends: from /a/b it leads to /a/ instead of an ever longer
  // path.
  folder_ = folder.lexically_normal();
  firstVisible_ = 0;
  entries_ = {{false, ".."}};
  std::error_code ignored;
  // The standard iterator ends the program when memory runs out.
  const UniqueHandle<DIR, closedir> names(opendir(folder_.c_str()));
  while (const dirent* next = names ? readdir(names.get()) : nullptr) {
    const Entry entry{!fs::is_directory(folder_ / next->d_name, ignored), next->d_name};
    // The dot test hides the system's own "." and ".." as well as hidden names. Folders are shown
    // whatever the patterns are, so that the user can get through them.
    if (!entry.name.starts_with('.') && (!entry.isFile || Matches(entry.name)))
      entries_.push_back(entry);
  }
  // Leaves ".." in front. The rest compare by isFile first, so folders come before files, each
  // group by name.
  std::sort(entries_.begin() + 1, entries_.end());
}

std::optional<bool> FileList::Confirm() const {
  return std::ranges::any_of(entries_, &Entry::chosen) ? std::optional(true) : std::nullopt;
}

std::optional<bool> FileList::Click(Point_struct at) {
  // Row 0 is the first entry: with rows of 20 pixels, y = 45 gives 1, the second entry, and y = 10
  // gives -1, the folder's name.
  const int row = at.y / kRowHeight - 1;
  if (row >= VisibleRows()) return at.x < size_.width / 2 ? Confirm() : false;
  if (row < 0 || size_t(firstVisible_ + row) >= entries_.size()) return {};
  Entry& entry = entries_[firstVisible_ + row];
  if (!entry.isFile) {
    // This replaces entries_, so `entry` must not be used afterwards.
    Enter(folder_ / entry.name);
    return {};
  }
  const bool wasChosen = entry.chosen;
  // Clears every choice unless several are allowed. Hence wasChosen is read first: with several
  // allowed a second click takes the choice back, otherwise the file stays chosen.
  for (Entry& other : entries_) other.chosen &= request_.multiple;
  entry.chosen = !wasChosen || !request_.multiple;
  return {};
}

std::optional<bool> FileList::Take(const ScreenInput& input) {
  constexpr int kRowsAStep = 3;
  if (input.kind == ScreenInput::kPress) return Click(input.at);
  if (input.kind == ScreenInput::kPlaced) size_ = input.size;
  if (input.kind == ScreenInput::kWheel) {
    // With 30 entries and 18 visible rows the first row can go up to 12. The inner maximum keeps
    // the upper bound from falling below 0 in a short list.
    firstVisible_ = std::clamp(firstVisible_ + kRowsAStep * input.steps.y, 0,
                               std::max(int(entries_.size()) - VisibleRows(), 0));
  }
  if (input.key == kEnterKey) return Confirm();
  return input.key == kEscapeKey ? std::optional(false) : std::nullopt;
}

void FileList::Paint(GRImage_struct* picture) const {
  constexpr RGB_struct kPaper{255, 255, 255, 0}, kChosen{255, 208, 160, 0}, kBar{224, 224, 224, 0};
  constexpr int kMargin = 6;
  ThrowIfError(ResizeAndCastImage(picture, size_.width, size_.height, OVRA_IMAGE_RGB32));
  ThrowIfError(FillImage(picture, &kPaper));
  const Brush ink(picture, {.rgb = {}});
  const auto paintRow = [&](int row, int left, const std::string& text, RGB_struct ground) {
    const int top = row * kRowHeight;
    ThrowIfError(FillImageRect(picture, {left, top, size_.width, top + kRowHeight}, &ground));
    PaintText(ink, text, {.size = 14}, {left + kMargin, top + 2});
  };
  paintRow(0, 0, folder_, kBar);
  for (int row = 0; row < VisibleRows() && size_t(firstVisible_ + row) < entries_.size(); ++row) {
    const Entry& entry = entries_[firstVisible_ + row];
    paintRow(row + 1, 0, entry.isFile ? entry.name : entry.name + '/',
             entry.chosen ? kChosen : kPaper);
  }
  // Fills the whole row, and Cancel then paints over its right half, so these two must stay in
  // this order.
  paintRow(VisibleRows() + 1, 0, request_.buttonLabel, kChosen);
  paintRow(VisibleRows() + 1, size_.width / 2, "Cancel", kBar);
}

std::vector<std::string> FileList::ChosenPaths() const {
  std::vector<std::string> paths;
  for (const Entry& entry : entries_) {
    if (entry.chosen) paths.push_back(folder_ / entry.name);
  }
  return paths;
}

}  // namespace zrlumwnd
