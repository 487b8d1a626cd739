/*
 * Tests the image, core count, status, string and timer exports through their public C names. Two
 * conventions meet here: the ovra functions return nonzero on success and leave a status that
 * Outcome reads, while the GW functions write theirs to a HostError that Take reads. Core counts
 * and the image list belong to the whole process, so the tests allow for what others left behind.
 */
#include <thread>

#include "gw/process.h"
#include "gw/timers.h"
#include "ovra/images.h"
#include "platform/services/images/image_list.h"
#include "platform/services/runtime/threads.h"
#include "testing/checks.h"

TEST(ImageExportsThreads, ANewImageIsUnlockedAndTellsWhatItWasGiven) {
  GRImage_struct* image = ovraCreateImage(OVRA_IMAGE_U16, 2);
  // Resizing from another thread would fail or hang if creation left the image locked by its
  // creator. The join comes before the main thread goes on.
  std::jthread([&] { EXPECT_TRUE(ovraSetImageSize(image, 5, 3)); }).join();
  ASSERT_TRUE(ovraSetMaskOffset(image, {7, -8}) && ovraSetBitDepth(image, 12));

  ImageInfo info;
  ImageType_enum type;
  Point_struct offset;
  int height, bytes, empty;
  uint32_t depth;
  ASSERT_TRUE(ovraGetImageInfo(image, &info) && ovraGetImageSize(image, nullptr, &height) &&
              ovraGetImageType(image, &type) && ovraGetBytesPerPixel(image, &bytes) &&
              ovraGetBitDepth(image, &depth) && ovraGetMaskOffset(image, &offset) &&
              ovraIsImageEmpty(image, &empty));
  // The image counts as empty although its size is 5 by 3. U16 takes 2 bytes per pixel even with a
  // bit depth of 12.
  EXPECT_EQ(std::tuple(info.width, height, info.border, type, bytes, depth, empty),
            std::tuple(5, 3, 2, OVRA_IMAGE_U16, 2, 12u, 1));
  EXPECT_EQ(std::pair(offset.x, offset.y), std::pair(7, -8));

  EXPECT_EQ(Outcome(ovraIsImageEmpty(image, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraDispose(image)), kSuccess);
  // The same call gave kNullPointer while the image lived; now the image check, which comes first,
  // decides.
  EXPECT_EQ(Outcome(ovraIsImageEmpty(image, nullptr)), kNotAnImage);
  EXPECT_NE(Outcome(ovraCreateImage(8, 0)), kSuccess);
}

TEST(ProcessExports, CoresAreSetQueriedAndRestored) {
  const uint32_t all = GetNumCores();
  HostError error;
  uint32_t cores = 0;
  GW_MulticoreOptions(OVRA_SET_CORES, 1, &cores, &error);
  EXPECT_EQ(std::pair(error.Take(), cores), std::pair(kSuccess, 1u));
  cores = 9;
  // Operation 3 lies past the last one, and the refusal must leave the caller's 9 alone.
  EXPECT_EQ(Outcome(ovraMulticoreOptions(3, &cores)), kBadMulticoreOperation);
  EXPECT_EQ(cores, 9u);
  EXPECT_TRUE(ovraMulticoreOptions(OVRA_GET_CORES, &cores));
  EXPECT_EQ(cores, 1u);
  // Also undoes the limit of one core set above, for the tests that follow.
  EXPECT_TRUE(ovraMulticoreOptions(OVRA_USE_ALL_CORES, &cores));
  EXPECT_EQ(cores, all);
  EXPECT_GE(GetSystemNumCores(), int(cores));
  EXPECT_EQ(Outcome(ovraMulticoreOptions(OVRA_GET_CORES, nullptr)), kNullPointer);
  // While the hold lives, the count can't be changed; it ends with the test.
  const CoreCountHold insideALoop = LockNumCoresForDuration();
  EXPECT_EQ(Outcome(ovraMulticoreOptions(OVRA_SET_CORES, &cores)), kCannotSetCoreCount);
}

TEST(ProcessExports, StatusListsImagesWithTheirNames) {
  const TestImage part(OVRA_IMAGE_I16, 4, 3, 1), unnamed, mask;
  ThrowIfError(SetImageName(part, "part"));
  ThrowIfError(SetImageName(mask, "mask 1"));
  const auto names = HostText("what was here before");
  const HostArray<GW_ImageStatus> records;
  HostError error;
  GW_Status(names, records, &error);
  ASSERT_EQ(error.Take(), kSuccess);

  const auto all = HostElements<GW_ImageStatus>(records);
  // Other images may still be listed, so the test looks at the last three, the ones it made
  // itself.
  ASSERT_GE(all.size(), 3u);
  std::vector<std::string_view> listed;
  for (const auto& image : all.last(3)) {
    // These views point into the host string, which must stay unchanged until they have been
    // compared.
    listed.push_back(HostString(names).substr(image.nameOffset, image.nameLength));
  }
  EXPECT_EQ(listed, (std::vector<std::string_view>{"part", "", "mask 1"}));
  // The names are joined without separators, and the unnamed image adds nothing.
  EXPECT_TRUE(HostString(names).ends_with("partmask 1"));
  const GW_ImageStatus first = all.last(3)[0];
  EXPECT_EQ(std::tuple(first.type, first.width, first.height, first.border),
            std::tuple(1u, 4u, 3u, 1u));
}

TEST(ProcessExports, MemoryBecomesAHostString) {
  auto string = HostText("old");
  HostError error;
  // The length decides, not the zero byte: three bytes are taken, the second of them 0.
  GW_MemPeek_v2("a\0bc", 3, string.slot(), &error);
  EXPECT_EQ(HostString(string), std::string_view("a\0b", 3));
  GW_CharPtrToString_v2("", string.slot(), &error);
  EXPECT_EQ(std::pair(error.Take(), HostCount(string)), std::pair(kSuccess, 0u));
  GW_CharPtrToString_v2(nullptr, string.slot(), &error);
  EXPECT_EQ(error.Take(), kNullPointer);
  GW_MemPeek_v2(nullptr, 1, string.slot(), &error);
  EXPECT_EQ(error.Take(), kNullPointer);
}

TEST(ProcessExports, AskingForExpiryKeepsTheDeadline) {
  // 0 ms has passed at once, while 1e7 ms is nearly three hours away.
  for (const auto& [milliseconds, expired] : {std::pair(0.0, 1u), {1e7, 0u}}) {
    GW_Expiration record{7, 0, 0};
    GW_SetExpirationTime(&record, milliseconds);
    GW_HasTimeExpired(&record);
    // Asked twice, since a query that moved the deadline would show in the second answer.
    GW_HasTimeExpired(&record);
    EXPECT_EQ(record.expired, expired);
  }
  const uint64_t from = GW_GetTime(), to = from + 2'500'000;
  // Times count in millionths of the unit returned: 2'500'000 / 1'000'000 = 2.5.
  EXPECT_EQ(GW_DiffTime(&from, &to), 2.5);
}
