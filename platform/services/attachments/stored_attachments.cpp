/*
 * Turns an image's overlay, custom data and attached objects into byte strings and back. One set
 * of ExchangeFields functions serves both directions, so the order of their arguments is the
 * stored format, and their checks run when saving too. Saving walks the annotations first and then
 * the objects. Loading parses the annotations completely before it touches the image, swaps them
 * in, and only then creates the objects, which may read the pixels or look themselves up on the
 * image.
 */
#include "platform/services/attachments/stored_attachments.h"

#include "platform/services/attachments/attached_data.h"
#include "platform/services/attachments/exchange.h"
#include "platform/services/runtime/encoding.h"

namespace Lumeno {

static void ExchangeFields(PropertyExchange& exchange, GUID& id) {
  exchange(id.d1, id.d2, id.d3, id.d4);
}

static void ExchangeFields(PropertyExchange& exchange, RGB_struct& colour) {
  exchange(colour.blue, colour.green, colour.red, colour.alpha);
}

static void ExchangeFields(PropertyExchange& exchange, OverlayLabel& label) {
  // A structured binding has to name each member, so a member added to the style stops this from
  // compiling until the format is reconsidered.
  auto& [font, size, effects, horizontal, vertical, angle] = label.style;
  exchange(label.text, font, size, effects, horizontal, vertical, angle, label.background);
}

static void ExchangeFields(PropertyExchange& exchange, OverlayPicture& picture) {
  auto& [width, height, cells] = picture;
  exchange(width, height, cells);
  // The signs are tested first because the product is unsigned: -1 by -1 would wrap to 1 and match
  // a picture of one cell. A picture of 3 x 2 needs exactly 6 cells.
  ThrowUnless(width >= 0 && height >= 0 && size_t(width) * height == cells.size(), kBadFileFormat);
}

// Loading fills a fresh object, which was not created const, so writing through the cast is
// allowed. Saving dereferences the pointer, which must therefore be set.
template <class T>
static void ExchangeShared(PropertyExchange& exchange, std::shared_ptr<const T>& shared) {
  if (exchange.IsLoading()) shared = std::make_shared<T>();
  exchange(const_cast<T&>(*shared));
}

// Relies on the order of OverlayShape: shapes before kRect take any number of points, and so do
// symbols. Texts and bitmaps need one, and the remaining shapes two, so a rectangle with three
// points is refused.
static bool HasItsPoints(const OverlayItem& item) {
  using enum OverlayShape;
  if (item.shape == kText || item.shape == kBitmap) return item.points.size() == 1;
  return item.shape < kRect || item.shape == kSymbols || item.points.size() == 2;
}

static void ExchangeFields(PropertyExchange& exchange, OverlayItem& item) {
  using enum OverlayShape;
  auto& [xx, xy, dx, yx, yy, dy] = item.matrix;
  exchange(item.shape, item.points, item.colour, item.fill, item.width);
  exchange(item.startAngle, item.endAngle, xx, xy, dx, yx, yy, dy);
  // The shape is checked before it decides which further fields follow; a reader that chose
  // wrongly would take the next item's bytes for a label or picture.
  ThrowUnless(item.shape <= kLast && HasItsPoints(item), kBadFileFormat);
  if (item.shape == kText) ExchangeShared(exchange, item.label);
  if (item.shape == kBitmap || item.shape == kSymbols) ExchangeShared(exchange, item.picture);
}

static void ExchangeFields(PropertyExchange& exchange, OverlayGroup& group) {
  exchange(group.name, group.properties, group.items);
}

static void ExchangeFields(PropertyExchange& exchange, Overlay& overlay) {
  constexpr uint32_t kVersion = 2;  // 1 had no texts, bitmaps and symbols
  uint32_t version = kVersion;
  exchange(version);
  // Older data goes through the same code, because the shapes added since then only append fields
  // to their own items. A higher version is refused before a group is read.
  ThrowUnless(version <= kVersion, kDataTooNew);
  exchange(overlay.groups);
}

}  // namespace Lumeno

namespace {

using Bytes = StoredAttachments::Bytes;
using Lumeno::LoadFromBytes;
using Lumeno::SaveToBytes;

void CheckLength(size_t bytes) { ThrowUnless(bytes <= INT32_MAX, kSignedCountTooLarge); }

// Empty for an object that is not stored.
Bytes SaveObject(const GRImage_struct* image, AttachedObject& entry) {
  uint32_t size = 0, version = 0;
  // The size decides first whether there is anything to store; the header is built only for a
  // block that is not empty.
  ThrowIfFailed(entry.object->GetSize(&size, VersionMode::kWritten));
  if (size == 0) return {};
  ThrowIfFailed(entry.object->GetVersion(&version, VersionMode::kWritten));
  Bytes bytes = SaveToBytes(entry.classId, version);
  const size_t header = bytes.size();
  // Tested before the buffer grows, so an excessive size costs no memory.
  CheckLength(header + size);
  bytes.resize(header + size);
  // Save gets the end of the block and must leave it there. An object that reports another end
  // than its announced size implies fails with kInternalError.
  uint8_t* end = bytes.data() + bytes.size();
  ThrowIfFailed(entry.object->Save(const_cast<GRImage_struct*>(image), &bytes[header], &end));
  ThrowUnless(end == bytes.data() + bytes.size(), kInternalError);
  return bytes;
}

void LoadObject(GRImage_struct* image, const Bytes& bytes) {
  GUID classId{};
  uint32_t version = 0;
  const std::span<const uint8_t> block = LoadFromBytes(bytes, classId, version);
  void* created = nullptr;
  const HRESULT result =
      ZRLumenoCreateInstance(classId, nullptr, IImageExtraInfo::kInterfaceId, &created);
  // An unknown class is skipped before the image is changed.
  if (result == REGDB_E_CLASSNOTREG) return;
  ThrowIfFailed(result);
  const auto object = ComPtr<IImageExtraInfo>::Adopt(static_cast<IImageExtraInfo*>(created));
  ThrowIfError(SetExtraInfo(image, classId, object.get()));  // some look themselves up in Load
  // Whatever fails in Load, the half-loaded object is detached before the error goes on. The
  // result of detaching is dropped so that the first error is the one reported.
  try {
    const uint8_t* end = block.data() + block.size();
    ThrowIfFailed(object->Load(image, block.data(), version, &end));
  } catch (...) {
    (void)SetExtraInfo(image, classId, nullptr);
    throw;
  }
}

// Works on a local result, so an exception here leaves the image as it was.
Annotations ParseAnnotations(const StoredAttachments& stored) {
  Annotations annotations;
  ThrowUnless(stored.stringEncoding <= uint32_t(StringEncoding::kUtf8), kBadFileFormat);
  annotations.stringEncoding = stored.stringEncoding;
  if (!stored.overlay.empty()) LoadFromBytes(stored.overlay, annotations.overlay);
  for (const Bytes& entry : stored.customEntries) {
    std::string key;
    const std::span<const uint8_t> data = LoadFromBytes(entry, key);
    ThrowUnless(key.find('\0') == key.npos, kBadFileFormat);
    // If a key occurs twice, the later entry replaces the data of the earlier one.
    annotations.customData[key].assign(data.begin(), data.end());
  }
  return annotations;
}

// Appends to `stored`, which has to be empty at the start. The data of an entry has no length of
// its own: it is what remains after the key.
void StoreAnnotations(const Annotations& annotations, StoredAttachments& stored) {
  stored.stringEncoding = annotations.stringEncoding;
  if (!annotations.overlay.groups.empty()) {
    stored.overlay = SaveToBytes(const_cast<Overlay&>(annotations.overlay));
    CheckLength(stored.overlay.size());
  }
  for (const auto& [key, data] : annotations.customData) {
    Bytes& entry = stored.customEntries.emplace_back(SaveToBytes(const_cast<std::string&>(key)));
    CheckLength(entry.size() + data.size());
    entry.insert(entry.end(), data.begin(), data.end());
  }
}

}  // namespace

// After a failure `stored` may hold part of the attachments, so its content counts only with a
// success status.
Status SaveAttachments(const GRImage_struct* image, StoredAttachments* stored) {
  *stored = {};
  return StatusOf([&] {
    ThrowIfError(
        InspectAnnotations(image, [&](const Annotations& a) { StoreAnnotations(a, *stored); }));
    for (AttachedObject& entry : ObjectsOf(AttachmentsOf(image))) {
      Bytes bytes = SaveObject(image, entry);
      if (!bytes.empty()) stored->objects.push_back(std::move(bytes));
    }
  });
}

Status LoadAttachments(GRImage_struct* image, const StoredAttachments& stored) {
  return StatusOf([&] {
    ImageAttachments& attachments = CheckedAttachmentsOf(image);
    AttachedData fresh;
    fresh.annotations = ParseAnnotations(stored);
    // The old data moves into `fresh` and is destroyed when the lambda ends, outside the Edit
    // call.
    attachments.Edit([&](AttachedData& data) { std::swap(data, fresh); });
    // The first object that fails ends the loop: those before it stay attached, those after it are
    // not created, and the note below is not made.
    for (const Bytes& object : stored.objects) LoadObject(image, object);
    attachments.NoteInfoMatchesPixels();
  });
}
