// Makes each allocation of a call fail in turn. The sanitizers bring allocators of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#include <cerrno>
#include <functional>

#include "ovra/arithmetic.h"
#include "ovra/copy.h"
#include "ovra/files.h"
#include "ovra/frequency.h"
#include "ovra/transforms.h"
#include "platform/services/attachments/custom_data.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/files.h"

namespace {

thread_local int64_t allocationsLeft = -1;  // before the one that fails

}  // namespace

extern "C" void* __libc_malloc(size_t bytes);
extern "C" __attribute__((visibility("default"))) void* malloc(size_t bytes) {
  return allocationsLeft-- == 0 ? (errno = ENOMEM, nullptr) : __libc_malloc(bytes);
}

namespace {

TestImage CalibratedImage() {
  TestImage image = RandomImage<PixelU8>(20, 12);
  TestCalibration::Attach(image, 1);
  ThrowIfError(WriteCustomData(image, "lot", "4711", 4));
  return image;
}

TEST(OutOfMemory, ACallSaysSoOrGivesItsWholeResultAndNoPixelsAreLost) {
  const ScopedClasses<TestCalibration> classes;
  const TestFolder folder;
  const TestFile file = folder / "a.png";
  const TestImage original = CalibratedImage(), spectrum(OVRA_IMAGE_COMPLEX);
  ASSERT_TRUE(ovraWriteLumenoFile(original, file, nullptr));

  using Image = GRImage_struct*;
  const std::pair<const char*, std::function<int(Image)>> calls[] = {
      {"read", [&](Image i) { return ovraReadLumenoFile(i, file, nullptr, nullptr); }},
      {"write", [&](Image i) { return ovraWriteLumenoFile(i, file, nullptr); }},
      {"add", [&](Image i) { return ovraAdd(i, i, original); }},
      {"interlace", [&](Image i) { return ovraInterlaceCombine(i, i, original); }},
      {"rotate", [&](Image i) { return ovraRotate(i, i, 30, {}, /*method=*/1); }},
      {"FFT", [&](Image i) { return ovraFFT(spectrum, i); }}};
  for (const auto& [name, call] : calls) {
    const TestImage expected = CalibratedImage();
    ASSERT_TRUE(call(expected)) << name;
    for (int64_t n = 0;; ++n) {
      SCOPED_TRACE(testing::Message() << name << ", allocation " << n);
      const TestImage image = CalibratedImage();
      allocationsLeft = n;
      const int succeeded = call(image);
      if (std::exchange(allocationsLeft, -1) >= 0) break;
      if (succeeded) {
        EXPECT_TRUE(SamePixels(image, expected));
        EXPECT_EQ(KindsOf(image), KindsOf(expected));
      } else {
        EXPECT_EQ(Outcome(succeeded), kOutOfMemory);
        EXPECT_TRUE(SamePixels(image, original) || SamePixels(image, expected));
      }
    }
  }
}

}  // namespace
#endif
