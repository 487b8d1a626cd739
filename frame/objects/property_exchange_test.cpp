#include "frame/objects/property_exchange.h"

#include "testing/checks.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Lumeno::LoadFromBytes;
using Lumeno::SaveToBytes;

template <class... Fields>
Status Load(std::span<const uint8_t> bytes, Fields&... fields) {
  return StatusOf([&] { LoadFromBytes(bytes, fields...); });
}

struct Option {
  uint16_t id;
  double value;
};
void ExchangeFields(PropertyExchange& exchange, Option& option) {
  exchange(option.id, option.value);
}

struct StoredImage {
  void Exchange(PropertyExchange& exchange) {
    ThrowIfError(DoImagePropertyExchange(image, exchange));
  }
  TestImage image;
};

TEST(PropertyExchange, FieldsAreLittleEndianWithoutPadding) {
  bool flag = true;
  uint32_t word = 0x01020304;
  std::vector<Option> options{{0x0506, 2.0}};
  std::shared_ptr<int16_t> absent, present = std::make_shared<int16_t>(-2);
  EXPECT_EQ(SaveToBytes(flag, word), (Bytes{1, 4, 3, 2, 1}));
  EXPECT_EQ(SaveToBytes(options), (Bytes{1, 0, 0, 0, 6, 5, 0, 0, 0, 0, 0, 0, 0, 0x40}));
  EXPECT_EQ(SaveToBytes(absent, present), (Bytes{0, 1, 0xFE, 0xFF}));

  Bytes room(3);
  Lumeno::StrPropertyExchangeSave save(room);
  EXPECT_EQ(StatusOf([&] { save(word); }), kDataEndEarly);
}

TEST(PropertyExchange, ListsComeBackWholeOrFail) {
  TypedArray1D<TypedArray1D<char>> names, loadedNames;
  names.Resize(13);
  names[12] = TypedArray1D<char>::FromCString("last");
  TypedArray1D<float> values, loadedValues;
  values.Append(1.5f);
  TypedArray2D<double> table, loadedTable;
  table.Resize(2, 3);
  table.data()[5] = 8;
  const Bytes bytes = SaveToBytes(names, values, table);
  for (size_t length = 0; length <= bytes.size(); ++length) {
    loadedValues.Resize(10);
    EXPECT_EQ(Load({bytes.data(), length}, loadedNames, loadedValues, loadedTable),
              length < bytes.size() ? kDataEndEarly : kSuccess);
  }
  EXPECT_EQ(SaveToBytes(loadedNames, loadedValues, loadedTable), bytes);
  EXPECT_EQ(loadedNames[12][3], 't');
  EXPECT_EQ(loadedValues.size(), 1u);
  EXPECT_EQ(loadedTable.rows(), 2u);
}

TEST(PropertyExchange, ADamagedCountAllocatesLittle) {
  Bytes bytes(10000, 0xFF);
  std::vector<double> numbers;
  TypedArray2D<double> table;
  EXPECT_EQ(Load(bytes, numbers), kDataEndEarly);
  EXPECT_EQ(Load(bytes, table), kDataEndEarly);
  EXPECT_EQ(numbers.capacity() + table.size(), 0u);

  uint32_t plausibleCount = 9000;
  std::ranges::copy(SaveToBytes(plausibleCount), bytes.begin());
  std::vector<std::array<double, 100>> records;
  EXPECT_EQ(Load(bytes, records), kDataEndEarly);
  EXPECT_LT(records.capacity(), 100u);
}

TEST(PropertyExchange, AnOptionalObjectIsReplacedOnlyWhenComplete) {
  const auto original = std::make_shared<int16_t>(5);
  auto pointer = original;
  EXPECT_EQ(Load(Bytes{1, 9}, pointer), kDataEndEarly);
  EXPECT_EQ(pointer, original);
  EXPECT_EQ(Load(Bytes{1, 9, 0}, pointer), kSuccess);
  EXPECT_EQ(*pointer, 9);
  EXPECT_EQ(*original, 5);
  EXPECT_EQ(Load(Bytes{0}, pointer), kSuccess);
  EXPECT_EQ(pointer, nullptr);
}

TEST(PropertyExchange, VersionScopesNest) {
  int32_t versions[] = {5, 2, 9, 9};
  const Bytes bytes = SaveToBytes(versions);
  Lumeno::StrPropertyExchangeLoad exchange(bytes);
  const PropertyExchangeVersionScope outer(exchange, 5, kDataTooNew);
  const auto failInside = [&] {
    const PropertyExchangeVersionScope older(exchange, 3, kDataTooNew);
    EXPECT_TRUE(exchange.IsVersionAtLeast(2) && exchange.IsVersionBelow(3));
    const PropertyExchangeVersionScope tolerant(exchange, 8, kSuccess);
    EXPECT_TRUE(exchange.IsVersionAtLeast(9));
    const PropertyExchangeVersionScope strict(exchange, 8, kTrackingDataTooNew);
  };
  EXPECT_EQ(StatusOf(failInside), kTrackingDataTooNew);
  EXPECT_EQ(exchange.version(), 5);
}

TEST(PropertyExchange, ImagesOfEveryTypeComeBack) {
  for (uint32_t type = 0; type < 8; ++type) {
    for (int width : {0, 13}) {
      StoredImage saved{RandomImage(type, width, 3)}, loaded;
      ASSERT_EQ(ResizeBorder(saved.image, 2), kSuccess);
      ASSERT_EQ(SetOffset(saved.image, -4, 6), kSuccess);
      ASSERT_EQ(SetBitDepth(saved.image, 12), kSuccess);
      const Bytes bytes = SaveToBytes(saved);
      ASSERT_EQ(Load(bytes, loaded), kSuccess);
      EXPECT_TRUE(SamePixels(loaded.image, saved.image));
      EXPECT_EQ(SaveToBytes(loaded), bytes);
      EXPECT_EQ(loaded.image->border, 2);
      EXPECT_EQ(loaded.image->xOffset, -4);
    }
  }
}

TEST(PropertyExchange, ADamagedImageHeaderLeavesTheImageAlone) {
  StoredImage saved{RandomImage<PixelU16>(5, 3)}, loaded;
  // Version, type, width, height, border.
  const Status expected[] = {kDataTooNew, kTypeNotSupported, kDataEndEarly, kDataEndEarly,
                             kSizesDiffer};
  for (size_t field = 0; field < std::size(expected); ++field) {
    Bytes bytes = SaveToBytes(saved);
    bytes[4 * field + 1] = 0x7F;
    EXPECT_EQ(Load(bytes, loaded), expected[field]) << field;
    EXPECT_EQ(loaded.image->width, 0);
  }
}

}  // namespace
