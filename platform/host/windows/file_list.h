// A folder's entries, one a row, between its name and two buttons.
#pragma once

#include <filesystem>
#include <optional>

#include "platform/host/windows/load_dialog.h"
#include "platform/host/windows/screen.h"

namespace zrlumwnd {

class FileList {
 public:
  static constexpr DisplaySize kSize{480, 400};
  static constexpr int kRowHeight = 20;

  FileList() = default;
  explicit FileList(const LoadDialogRequest& request);

  // Gives the verdict when the input ends the dialog.
  std::optional<bool> Take(const ScreenInput& input);
  void Paint(GRImage_struct* picture) const;
  std::vector<std::string> ChosenPaths() const;

 private:
  struct Entry {
    bool isFile;
    std::string name;
    bool chosen = false;
    auto operator<=>(const Entry&) const = default;
  };

  void Enter(const std::filesystem::path& folder);
  bool Matches(const std::string& name) const;
  int VisibleRows() const { return std::max(size_.height / kRowHeight - 2, 0); }
  std::optional<bool> Click(Point_struct at);
  std::optional<bool> Confirm() const;

  LoadDialogRequest request_;
  DisplaySize size_ = kSize;
  std::filesystem::path folder_;
  std::vector<Entry> entries_;
  int firstVisible_ = 0;
};

}  // namespace zrlumwnd
