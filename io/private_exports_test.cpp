#include "ovra.h"
#include "ovra_private.h"
#include "platform/services/runtime/arrays.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/regions.h"

namespace {

TEST(PrivateEntries, FileInformationIsGivenAsNumbers) {
  const TestFolder folder;
  for (const auto& [name, code] : {std::pair("a.jp2", 6u), {"a.jpg", 3u}, {"a.tif", 2u}}) {
    ASSERT_TRUE(ovraWriteFile(RandomImage<PixelRGB32>(40, 33), folder / name, nullptr));
    uint32_t type, fileType, bits;
    int32_t width;
    ASSERT_TRUE(Priv_GetFileInfo(folder / name, &type, &width, nullptr, &fileType, &bits));
    EXPECT_EQ(std::tuple(type, width, fileType, bits), std::tuple(4u, 40, code, 24u));
  }
}

TEST(PrivateEntries, APerspectiveTransformIsFoundAndApplied) {
  HostRegion square(RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 3, 3}}}));
  HostRegion moved(RegionOf({{OVRA_CONTOUR_POLYGON, {1, 0, 3, 0, 3, 2, 1, 2, 1, 0}}}));
  const HostArray2D<double> transform;
  const TestImage image = Drawn({"123", "456", "789"});
  HostError error;
  Priv_GW_PerpectiveWarpImage(image.ref(), image.ref(), transform, 1, 0, 0, &error);
  EXPECT_EQ(error.Take(), kBadWindowSize);
  Priv_GW_GetPerspectiveTransform(square, moved, transform, &error);
  Priv_GW_PerpectiveWarpImage(image.ref(), image.ref(), transform, 1, 0, 0, &error);
  EXPECT_TRUE(SamePixels(image, Drawn({".12", ".45", ".78"})));
}

TEST(PrivateEntries, TablesAndArraysReachTheirEngines) {
  const TestImage image = Drawn({"1133"}), result(OVRA_IMAGE_FLOAT), equalized, expected;
  const float table[256] = {0, 0.5f, 0, -2};
  ASSERT_TRUE(Priv_ConvertByLookup(result, image, table));
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelFloat32>({{0.5f, 0.5f, -2, -2}})));
  ASSERT_TRUE(Ord_67(equalized, image, nullptr, 0, 0, nullptr) &&
              ovraEqualize(expected, image, nullptr, nullptr, nullptr));
  EXPECT_TRUE(SamePixels(equalized, expected));

  PointFloat points[] = {{5, 0}, {-5, 0}, {0, 10}, {0, -10}, {3, 8}, {-4, 6}, {4, -6}};
  Array1D array;
  FittedEllipse2 fit;
  ThrowIfError(QBX_PtrToArray1D_v2(&array, points, std::size(points), /*own=*/false));
  ASSERT_TRUE(Ord_294(&array, &fit, nullptr, nullptr));
  EXPECT_NEAR(fit.area, 157.08, 0.01);

  uint8_t palette[2][3] = {{}, {1, 2, 3}};
  ThrowIfError(QBX_PtrToArray1D_v2(&array, palette, 2, /*own=*/false));
  ASSERT_TRUE(Ord_295(image, &array, nullptr));
  EXPECT_EQ(image.at<PixelBits<uint32_t>>(0, 0), 0x010203u);

  int32_t product;
  HostError error;
  Priv_GW_ScalarProduct(HostArray<int16_t>{2, -300, 9}, HostArray<int16_t>{4, 300}, &product,
                        &error);
  EXPECT_EQ(product, -89992);
}

}  // namespace
