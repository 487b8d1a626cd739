/*
 * The exported calls run on small images whose results can be worked out by hand, and their
 * pixels, arrays and error codes are compared with the expected ones. Both the ovra and the GW
 * family are covered, since they check their arguments at different points. Further cases use one
 * image in several roles, clip rectangles and send values to an array and back.
 */
#include <cmath>

#include "frame/calls/results.h"
#include "gw/frequency.h"
#include "testing/checks.h"

namespace {

// Each pixel holds its own column as real part and its own row as imaginary part, so a value in a
// result tells where it was read.
TestImage Coordinates(int width, int height) {
  return GeneratedImage<PixelComplex>(width, height, [](int x, int y) {
    return Complex_struct{float(x), float(y)};
  });
}

TEST(ComplexPlanes, ExtractsIntoEachType) {
  // One pixel and plane, with the value expected in each of three destination types.
  struct Case {
    Complex_struct pixel;
    uint32_t plane;
    uint8_t u8;
    int16_t i16;
    float real;
  };
  // As I16, 40000 keeps its low 16 bits: 40000 - 65536 = -25536. The float 1e20 is a multiple of
  // 65536, so these bits are 0. A phase of -90 becomes 90 as U8, which drops the sign, and the
  // pixel 0, 0 has the phase 90, not 0.
  for (const Case& c : {Case{{300.7f, 0}, OVRA_COMPLEX_REAL, 255, 300, 300.7f},
                        {{40000, 0}, OVRA_COMPLEX_REAL, 255, -25536, 40000},
                        {{1e20f, 0}, OVRA_COMPLEX_REAL, 255, 0, 1e20f},
                        {{NAN, 0}, OVRA_COMPLEX_REAL, 0, 0, NAN},
                        {{1, -3.7f}, OVRA_COMPLEX_IMAGINARY, 0, -3, -3.7f},
                        {{1, 12.9f}, OVRA_COMPLEX_IMAGINARY, 12, 12, 12.9f},
                        {{3, -4}, OVRA_COMPLEX_MAGNITUDE, 5, 5, 5},
                        {{NAN, 0}, OVRA_COMPLEX_MAGNITUDE, 255, 0, NAN},
                        {{0, 0}, OVRA_COMPLEX_PHASE, 90, 90, 90},
                        {{0, -2}, OVRA_COMPLEX_PHASE, 90, -90, -90},
                        {{-2, -2}, OVRA_COMPLEX_PHASE, 135, -135, -135},
                        {{-1, 0}, OVRA_COMPLEX_PHASE, 180, 180, 180}}) {
    // 67 is odd, so steps of two, four or more pixels leave a rest at the end of each row.
    const auto source = GeneratedImage<PixelComplex>(67, 2, [&](int, int) { return c.pixel; });
    // The empty first argument only carries the pixel type. A failed ASSERT_TRUE leaves this
    // lambda, not the test, and the loop goes on.
    const auto expect = [&]<class P>(P, auto value) {
      const TestImage result(P::kType);
      ASSERT_TRUE(ovraExtractComplexPlane(result, source, c.plane));
      EXPECT_TRUE(SamePixels(result, GeneratedImage<P>(67, 2, [&](int, int) { return value; })));
    };
    expect(PixelU8{}, c.u8);
    expect(PixelI16{}, c.i16);
    expect(PixelFloat32{}, c.real);
  }
  const auto image = ImageOf<PixelComplex>({{{1, 2}}});
  // In place, the imaginary part stays where it is and the real part becomes 0, so 1, 2 turns into
  // 0, 2.
  ASSERT_TRUE(ovraExtractComplexPlane(image, image, OVRA_COMPLEX_IMAGINARY));
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelComplex>({{{0, 2}}})));
}

TEST(ComplexPlanes, PhaseAgreesWithTheArcTangent) {
  const TestImage source = RandomImage<PixelComplex>(301, 200), phase(OVRA_IMAGE_FLOAT);
  // Only the first eight serve as real parts, all eleven as imaginary parts. A real part of zero
  // is left out because the pixel 0, 0 gives 90, where atan2 gives 0.
  const float extremes[] = {-INFINITY, -3e38f, -1,   -1e-9f, 2e-9f, 1,
                            INFINITY,  NAN,    -0.f, 0,      1e-40f};
  for (int x = 0; x < 8; ++x) {
    for (int y = 0; y < 11; ++y) source.at<PixelComplex>(x, y) = {extremes[x], extremes[y]};
  }
  ASSERT_TRUE(ovraExtractComplexPlane(phase, source, OVRA_COMPLEX_PHASE));
  EXPECT_TRUE(SamePixels(phase, GeneratedImage<PixelFloat32>(301, 200, [&](int x, int y) {
                           const auto [real, imaginary] = source.at<PixelComplex>(x, y);
                           // The arc tangent is in radians and the phase in degrees, hence the
                           // factor.
                           return std::atan2(double{imaginary}, double{real}) * 57.29577951;
                         })));
}

TEST(ComplexPlanes, ReplacesOnePlaneAndKeepsTheOther) {
  const TestImage source = ImageOf<PixelComplex>({{{1, 2}}, {{3, 4}}}), result(OVRA_IMAGE_COMPLEX);
  const float values[] = {7, 8};
  // The result starts without a size and takes it from the source, one column of two rows. The
  // real parts 1 and 3 come along, and 7 and 8 replace 2 and 4.
  ASSERT_TRUE(ovraArrayToComplexPlane(result, source, values, OVRA_COMPLEX_IMAGINARY));
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelComplex>({{{1, 7}}, {{3, 8}}})));

  HostError error;
  GW_ImageToComplexPlane(ImageOf<PixelI16>({{-5}, {6}}).ref(), result.ref(), OVRA_COMPLEX_REAL,
                         &error);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelComplex>({{{-5, 7}}, {{6, 8}}})));

  // The result is destination and new values at once. Its old real parts -5 and 6 must survive the
  // duplicate, while 2 and 4 come from the source.
  ASSERT_TRUE(ovraReplaceComplexPlane(result, source, /*newValues=*/result, OVRA_COMPLEX_REAL));
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelComplex>({{{-5, 2}}, {{6, 4}}})));
}

TEST(ComplexPlanes, RefusesPlanesAndTypes) {
  const TestImage complex = Coordinates(2, 2), u8(OVRA_IMAGE_U8, 2, 2), u16(OVRA_IMAGE_U16, 2, 2);
  EXPECT_EQ(Outcome(ovraExtractComplexPlane(u8, complex, 4)), kBadComplexPlaneToExtract);
  // Magnitude passes the check of the code, and the engine then refuses it for a complex
  // destination.
  EXPECT_EQ(Outcome(ovraExtractComplexPlane(complex, complex, 2)), kComplexPlaneNotSupported);
  EXPECT_EQ(Outcome(ovraExtractComplexPlane(u16, complex, 0)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraExtractComplexPlane(u8, u8, 0)), kNotAComplexImage);
  EXPECT_EQ(Outcome(ovraReplaceComplexPlane(complex, complex, u8, 2)), kBadComplexPlaneToReplace);
  EXPECT_EQ(Outcome(ovraReplaceComplexPlane(complex, u8, u8, 0)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraReplaceComplexPlane(complex, complex, u16, 0)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraArrayToComplexPlane(complex, complex, nullptr, 2)), kNullPointer);
  // Both the rectangle and the plane are wrong; the rectangle is checked first.
  EXPECT_EQ(Outcome(ovraComplexPlaneToArray(complex, 4, {0, 0, -1, 1}, nullptr, nullptr)),
            kBadRectangle);

  HostError error;
  GW_GRImage_struct none{};
  // The same code 4 gets another error than in the ovra call, because here the engine is the one
  // to refuse it.
  GW_ComplexPlaneToImage(complex.ref(), u8.ref(), 4, &error);
  EXPECT_EQ(error.Take(), kComplexPlaneNotSupported);
  GW_ImageToComplexPlane(u8.ref(), &none, 0, &error);
  EXPECT_EQ(error.Take(), kNotAComplexImage);
  // This image was the destination of one failed call and the input of another, and still has its
  // pixels.
  EXPECT_TRUE(HasPixels(u8));
}

TEST(ComplexPlanes, CopiesAClippedRectangleToTheCaller) {
  const auto image = Coordinates(5, 4);
  int32_t rows = -1, columns = -1;
  // Clipped to 5 by 4 pixels, the rectangle keeps columns 2 to 4 of rows 2 and 3, so the real
  // parts read 2, 3, 4 twice.
  CallerResult<float> values(
      ovraComplexPlaneToArray(image, OVRA_COMPLEX_REAL, {2, 2, INT32_MAX, 9}, &rows, &columns));
  ASSERT_EQ(std::pair(rows, columns), std::pair(2, 3));
  EXPECT_EQ(std::vector(values.get(), values.get() + 6), (std::vector<float>{2, 3, 4, 2, 3, 4}));
  // An empty rectangle is no failure: the pointer is not null, and the columns are 0 too, although
  // the width is 3.
  values.reset(ovraComplexPlaneToArray(image, OVRA_COMPLEX_REAL, {0, 0, 3, 0}, &rows, &columns));
  EXPECT_TRUE(values);
  EXPECT_EQ(std::pair(rows, columns), std::pair(0, 0));
}

TEST(ComplexPlanes, HostTablesGoBothWays) {
  const TestImage image = Coordinates(6, 7), copy(OVRA_IMAGE_COMPLEX);
  HostError error;
  const HostArray2D<Complex_struct> pixels;
  // An empty rectangle array selects the whole image.
  GW_ComplexImageToArray(image.ref(), HostArray<int32_t>(), pixels, &error);
  GW_ArrayToComplexImage(copy.ref(), pixels, &error);
  EXPECT_TRUE(SamePixels(copy, image));

  const HostArray2D<float> values;
  // The corners come in reverse. Columns 2 to 4 of rows 3 and 4 are taken, and the imaginary part
  // is the row.
  GW_ComplexPlaneToArray(image.ref(), HostArray<int32_t>{5, 5, 2, 3}, OVRA_COMPLEX_IMAGINARY,
                         values, &error);
  EXPECT_EQ(values.cells(), (std::vector<float>{3, 3, 3, 4, 4, 4}));
  const auto small = Coordinates(3, 2);
  // The rows of 3 and 4 become real parts, which is y + 3, and the imaginary parts stay y.
  GW_ArrayToComplexPlane(small.ref(), values, OVRA_COMPLEX_REAL, &error);
  EXPECT_TRUE(SamePixels(small, GeneratedImage<PixelComplex>(3, 2, [](int, int y) {
                           return Complex_struct{y + 3.f, float(y)};
                         })));

  GW_ComplexPlaneToArray(image.ref(), HostArray<int32_t>{9}, /*plane=*/4, values, &error);
  EXPECT_TRUE(values.cells().empty());
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
