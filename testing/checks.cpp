/*
 * Compares images channel by channel and reads back the error that a library call recorded.
 * NearPixels first rejects images of different type or size, then picks the number type of the
 * channels and leaves the rest to NearChannels, which reports the first difference. Outcome and
 * FailedFunction read the record of the latest call, so they must come before any other library
 * call that could replace it.
 */
#include "testing/checks.h"

#include <cmath>

#include "frame/calls/results.h"
#include "platform/services/runtime/errors.h"

namespace {

// `P` only supplies the channels' number type; their count comes from the pixel size. So PixelU8
// also serves RGB32, with 4 / 1 = 4 channels, and PixelFloat32 serves complex pixels, with 8 / 4 =
// 2.
template <class P>
testing::AssertionResult NearChannels(const ImageInfo& actual, const ImageInfo& expected,
                                      double tolerance) {
  const int channels = BytesPerPixel(actual.type) / sizeof(ValueOf<P>);
  const auto channel = [&](const ImageInfo& image, int i, int y) -> double {
    // `i` counts channels along the row, not pixels. Each image uses its own line length, so the
    // two may be padded differently.
    return PixelsOf<P>(&image).first[ptrdiff_t{y} * image.pixelsPerLine * channels + i];
  };
  for (int y = 0; y < actual.height; ++y) {
    for (int i = 0; i < actual.width * channels; ++i) {
      const double a = channel(actual, i, y), e = channel(expected, i, y);
      // Equality is tested first because the difference of two equal infinities is NaN, which no
      // tolerance admits.
      if (a == e || std::abs(a - e) <= tolerance || (std::isnan(a) && std::isnan(e))) continue;
      return testing::AssertionFailure() << "pixel (" << i / channels << ", " << y << "), channel "
                                         << i % channels << ", is " << a << ", expected " << e;
    }
  }
  return testing::AssertionSuccess();
}

}  // namespace

testing::AssertionResult NearPixels(const GRImage_struct* actual, const GRImage_struct* expected,
                                    double tolerance) {
  // NearChannels takes the size and channel count from `actual` alone, so a smaller `expected`
  // would be read past its end.
  if (actual->type != expected->type || !SameSize(actual, expected)) {
    return testing::AssertionFailure() << "type " << actual->type << ", " << actual->width << " x "
                                       << actual->height << "; expected type " << expected->type
                                       << ", " << expected->width << " x " << expected->height;
  }
  if (IsOneOf<PixelFloat32, PixelComplex>(actual->type)) {
    return NearChannels<PixelFloat32>(*actual, *expected, tolerance);
  }
  if (IsOneOf<PixelU16, PixelRGBU64>(actual->type)) {
    return NearChannels<PixelU16>(*actual, *expected, tolerance);
  }
  if (IsOneOf<PixelI16>(actual->type)) return NearChannels<PixelI16>(*actual, *expected, tolerance);
  // Types not named above are compared byte by byte.
  return NearChannels<PixelU8>(*actual, *expected, tolerance);
}

// A contradiction fails the test but doesn't end it; the caller still gets the recorded code.
Status Outcome(bool succeeded) {
  const Status recorded = QBX_GetLastError();
  EXPECT_EQ(succeeded, recorded == kSuccess) << "the result contradicts the recorded code";
  return recorded;
}

std::string FailedFunction() { return CallerResult<char>(QBX_GetLastErrorFunc()).get(); }

// GoogleTest finds this by the argument's type and uses it to print codes in failed assertions.
void PrintTo(GRLIBError_enum code, std::ostream* out) {
  if (code == kSuccess) return void(*out << "kSuccess");
// Turns each entry of the included list into one `if`, so new codes print by name without a change
// here. Codes not in the list fall through to hexadecimal.
#define OVRA_ERROR(name, value, text) \
  if (code == k##name) return void(*out << "k" #name);
#include "ovra/error_codes.inc"
#undef OVRA_ERROR
  *out << std::hex << std::showbase << uint32_t(code);
}
