// Creation and disposal of images, and the list of those that live.
#include <sanitizer/asan_interface.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/services/images/image_list.h"
#include "platform/services/images/image_object.h"
#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/locks.h"
#include "platform/services/runtime/memory.h"

namespace {

// The listed images, plus the addresses of disposed ones that are held back from reuse. Serials
// only grow, so the map runs in the order of listing.
struct ImageList {
  std::mutex mutex;  // also guards the names
  std::map<uint64_t, AddressKey> bySerial;
  // Incremented before use, so the first serial is 1 and 0 marks an image that was not listed.
  uint64_t lastSerial = 0;
  // An address stays here until 1024 more images have been retired.
  std::array<void*, 1024> retired{};  // a ring
  size_t retiredCount = 0;
};

ImageList& LiveImages() { return Immortal<ImageList>(); }

Status DisposeImageProc(void* image, void* /*context*/) {
  return DisposeImage(static_cast<GRImage_struct*>(image));
}

void AddToList(ImageObject& image) {
  // Registered before the serial is given: if this fails, the serial is still 0 and DisposeImage
  // takes the path for unlisted images.
  ThrowIfError(RegisterLastingDisposeProc(&image, DisposeImageProc));
  ImageList& list = LiveImages();
  const std::lock_guard guard(list.mutex);
  image.serial = ++list.lastSerial;
  list.bySerial.emplace_hint(list.bySerial.end(), image.serial, &image);
}

void RemoveFromList(const ImageObject& image) {
  const std::lock_guard guard(LiveImages().mutex);
  LiveImages().bySerial.erase(image.serial);
}

// Destroys the image but keeps its address taken for a while. A caller's stale pointer is then
// refused, also by a second ovraDispose, and does not name the next new image.
void Retire(ImageObject* image) {
  // Ends the object's life and releases what its members own, but not the memory it stands in.
  std::destroy_at(image);
  (void)RegisterLastingDisposeProc(image, DisposeImageProc);  // an extension may have set its own
  // In builds with AddressSanitizer, a read through a stale pointer is reported; elsewhere this
  // does nothing.
  ASAN_POISON_MEMORY_REGION(image, sizeof *image);
  ImageList& list = LiveImages();
  const std::lock_guard guard(list.mutex);
  // The new address takes the slot of the one retired 1024 disposals earlier. The first 1024 find
  // null there; the 1025th uses slot 0 again and frees the first image's memory.
  void* oldest = std::exchange(list.retired[list.retiredCount++ % list.retired.size()], image);
  // Must precede the delete: once freed, the address may go to a new object, whose registration
  // would be removed instead.
  ForgetDisposeProc(oldest);
  ::operator delete(oldest);
}

// A copy, so that the mutex is not held while Describe waits for image locks.
std::map<uint64_t, AddressKey> CopyOfList() {
  const std::lock_guard guard(LiveImages().mutex);
  return LiveImages().bySerial;
}

// Nothing when the image has gone since it was listed; its address may then be another's.
std::optional<ListedImage> Describe(uint64_t serial, AddressKey key) {
  // The image may be gone already, so the pointer serves only as an address until the lock has
  // succeeded.
  const auto* image = static_cast<const ImageObject*>(key.address());
  const ImageLockEntry entry{image, Access::kRead};
  if (LockImages(&entry, 1) != kSuccess) return {};
  std::optional<ListedImage> record;
  // The lock may have reached a newer image at the same address. The old serial is then no longer
  // in the list and the record stays empty. The mutex also covers the reading of the name.
  if (const std::lock_guard guard(LiveImages().mutex); LiveImages().bySerial.contains(serial)) {
    record = {
        {}, image->type, uint32_t(image->width), uint32_t(image->height), uint32_t(image->border)};
    // The name field starts zeroed and its last byte is left alone, so the text stays terminated.
    image->name.copy(record->name, sizeof record->name - 1);
  }
  (void)UnlockImages(&entry, 1);
  return record;
}

void BeforeWrite(void* image) noexcept { static_cast<ImageObject*>(image)->BeginWriteLock(); }
void AfterWrite(void* image, Status outcome) {
  static_cast<ImageObject*>(image)->EndWriteLock(outcome);
}

// Listed images get a serial and are retired through the ring. Scratch images stay out of the
// list, keep serial 0 and are freed at once.
enum class Kind { kListed, kScratch };

// `finish` completes the new image; should it fail, the image goes again.
template <class Finish>
Status Create(GRImage_struct** out, Kind kind, uint32_t type, int width, int height, int border,
              const Finish& finish) {
  if (!out) return kNullPointer;
  *out = nullptr;
  const Status status = StatusOf([&] {
    // The unique_ptr owns the image until it is registered; if registration fails, the image is
    // freed here and `*out` is still null.
    auto image = std::make_unique<ImageObject>(type, width, height, border);
    ThrowIfError(RegisterLockable(image.get(), {GetImageThreadSafeObjectId(),
                                                kind == Kind::kScratch, AfterWrite, BeforeWrite}));
    *out = image.release();
    // Runs before listing, so that others cannot find the image in the list until it is complete,
    // for a public image until it is write-locked.
    ThrowIfError(finish(*out));
    if (kind == Kind::kListed) AddToList(ObjectOf(*out));
  });
  // Covers both outcomes: an image already handed to `*out` is disposed of, and a null one is
  // accepted by DisposeImage. The caller gets null either way.
  if (status != kSuccess) (void)DisposeImage(std::exchange(*out, nullptr));
  return status;
}

Status AsItIs(GRImage_struct*) { return kSuccess; }

}  // namespace

bool IsImage(const void* pointer) { return IsLockable(pointer, GetImageThreadSafeObjectId()); }

Status GW_GWDTToGRImage(const GW_GRImage_struct* reference, GRImage_struct** image) {
  if (!image) return kNullPointer;
  GRImage_struct* const named = reference ? reference->image : nullptr;
  *image = named && IsImage(named) ? named : nullptr;
  // A missing reference or a null image inside it succeeds with null; an address that is not a
  // live image gives null and kNotAnImage.
  return *image == named ? kSuccess : kNotAnImage;
}

Status NewImage(GRImage_struct** out, uint32_t type, int width, int height, int border) {
  return Create(out, Kind::kListed, type, width, height, border, AsItIs);
}

// On success the caller holds the write lock and has to release it.
Status NewPublicImage(GRImage_struct** out, uint32_t type, int width, int height, int border) {
  return Create(out, Kind::kListed, type, width, height, border, [](GRImage_struct* image) {
    const ImageLockEntry entry{image, Access::kWrite};
    return LockImages(&entry, 1);
  });
}

Status NewUnlockableImage(GRImage_struct** out, uint32_t type, int width, int height, int border) {
  return Create(out, Kind::kScratch, type, width, height, border, AsItIs);
}

Status DisposeImage(GRImage_struct* image) {
  if (!image) return kSuccess;
  // Unregistering comes before the object is read. A second disposal finds no registration and
  // ends here without touching the memory.
  if (!UnregisterLockable(image, GetImageThreadSafeObjectId())) return kNotAnImage;
  ImageObject* object = &ObjectOf(image);
  if (object->serial != 0) {
    RemoveFromList(*object);
    Retire(object);
  } else {
    // Forgotten before the delete, since the freed address may be reused at once.
    ForgetDisposeProc(image);
    delete object;
  }
  return kSuccess;
}

Status DisposeUnlockableImage(GRImage_struct* image) { return DisposeImage(image); }

Status GetAllImageInfo(Array1D* images) {
  return StatusOf([&] {
    std::vector<ListedImage> records;
    // Images disposed of after the list was copied are skipped, so the array is sized only when
    // the records are complete.
    for (const auto& [serial, image] : CopyOfList()) {
      if (const auto record = Describe(serial, image)) records.push_back(*record);
    }
    std::ranges::copy(records, ResizedElements<ListedImage>(images, records.size()));
  });
}

Status GetImageByBuffer(const void* pixels, GRImage_struct** image) {
  // Held for the whole search. Disposal needs the same mutex to take an image off the list before
  // destroying it, so the listed addresses remain valid here.
  const std::lock_guard guard(LiveImages().mutex);
  for (const auto& [serial, key] : LiveImages().bySerial) {
    *image = static_cast<ImageObject*>(key.address());
    // Not under the images' locks: an acquisition must not wait for the writers of others.
    if (pixels && __atomic_load_n(&(*image)->pixels, __ATOMIC_RELAXED) == pixels) return kSuccess;
  }
  *image = nullptr;
  return kNotAnImage;
}

// Serials are not reused within a process and the process id separates processes. Unlisted images
// share serial 0, so only listed ones get a name of their own.
std::string GetProcessUniqueName(const GRImage_struct* image) {
  return "image-" + std::to_string(getpid()) + "-" + std::to_string(ObjectOf(image).serial);
}

// Returns a copy made under the mutex, as another thread may be renaming the image.
std::string GetImageName(const GRImage_struct* image) {
  const std::lock_guard guard(LiveImages().mutex);
  return image ? ObjectOf(image).name : std::string();
}

Status SetImageName(GRImage_struct* image, std::string_view name) {
  return StatusOf([&] {
    const std::lock_guard guard(LiveImages().mutex);
    // Cut so that the name and its terminator fit the record that GetAllImageInfo fills.
    ObjectOf(image).name = name.substr(0, sizeof ListedImage::name - 1);
  });
}
