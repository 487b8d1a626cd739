#include "frame/objects/owned_array.h"

#include "platform/services/images/image_arrays.h"
#include "platform/services/images/pixel_types.h"

OwnedArray2D& OwnedArray2D::operator=(const OwnedArray2D& other) {
  ThrowIfError(CloneArray2D(&array, &other.array, BytesPerPixel(other.type)));
  type = other.type;
  return *this;
}

void OwnedArray2D::Load(const GRImage_struct* image) {
  ThrowIfError(image ? ConvertToArray(image, &array, nullptr) : ResizeArray2D(&array, 1, 1, 0));
  type = image ? image->type : uint32_t{OVRA_IMAGE_U8};
}

void OwnedArray2D::CopyTo(GRImage_struct* image) const {
  if (!image) return;
  if (image->type != type) ThrowIfError(ResizeAndCastImage(image, 0, 0, type));
  ThrowIfError(CopyFromArray(image, &array));
}

void OwnedArray2D::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, 0x71000, kClassifierDataTooNew);
  uint32_t rows = array.rows, columns = array.columns;
  exchange(type, rows, columns);
  // U16 has the highest number of all types.
  ThrowUnless(type <= OVRA_IMAGE_U16 && rows <= INT32_MAX && columns <= INT32_MAX, kBadFileFormat);
  const size_t pixelBytes = BytesPerPixel(type), count = size_t{rows} * columns;
  exchange.Require(count, pixelBytes);
  if (exchange.IsLoading()) ThrowIfError(ResizeArray2D(&array, pixelBytes, rows, columns));
  exchange.ExchangeBlock(array.storage, count * pixelBytes);
}
