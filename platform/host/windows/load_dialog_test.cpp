/*
 * Runs the load dialog with a chooser that returns fixed names, for a single path and for a list,
 * then with no chooser set.
 */
#include "platform/host/windows/load_dialog.h"

#include "frame/objects/typed_array.h"
#include "testing/checks.h"

using namespace zrlumwnd;

TEST(LoadDialog, GivesOnePathOrAListAndIsCancelledWithoutAChooser) {
  TypedArray1D<char> path;
  TypedArray1D<TypedArray1D<char>> paths;
  const auto show = [&](bool multiple) {
    // The 9s differ from each expected value, so an output left unwritten fails the test.
    uint32_t cancelled = 9, count = 9;
    const LoadDialogOptions options{multiple, {}};
    const LoadDialogFileTexts fileTexts{};
    const LoadDialogCaptions captions{};
    const LoadDialogResults results{path.get(), nullptr, paths.get(), 1, &cancelled, &count};
    EXPECT_EQ(LoadImageDialog(&options, &fileTexts, &captions, nullptr, &results), kSuccess);
    return std::pair<int, int>(cancelled, count);
  };
  // Offers two names even for a single choice, where just the first may come back.
  SetPathChooser([](auto&...) { return std::vector<std::string>{"a.png", "bc.tif"}; });
  EXPECT_EQ(show(false), std::pair(0, 1));
  EXPECT_EQ(std::string(path.begin(), path.end()), "a.png");
  EXPECT_EQ(show(true), std::pair(0, 2));
  ASSERT_EQ(paths.size(), 2u);
  EXPECT_EQ(std::string(paths[1].begin(), paths[1].end()), "bc.tif");
  SetPathChooser(nullptr);
  EXPECT_EQ(show(false), std::pair(1, 0));
}
