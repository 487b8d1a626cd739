// What an image carries besides its pixels: learnt objects, the overlay and custom data.
//
// This is the side that the image object sees. The library uses extra_info.h, custom_data.h and
// overlays.h. An image that carries nothing rarely pays an allocation or a mutex.
#pragma once

#include <atomic>
#include <mutex>

#include "ovra/types.h"
#include "platform/function_ref.h"
#include "platform/services/runtime/status.h"

struct AttachedData;
struct EarlierData;

// Where something is that an image had when a call took it for writing. If that call runs out of
// memory, the image gets it back.
enum class Original : uint8_t {
  kGone,  // also while no call writes
  kInPlace,
  kKept,
};

// Has a mutex of its own, because objects are also attached to images that are held for reading.
class ImageAttachments {
 public:
  explicit ImageAttachments(GRImage_struct* owner) : owner_(owner) {}
  ~ImageAttachments();
  ImageAttachments(const ImageAttachments&) = delete;
  ImageAttachments& operator=(const ImageAttachments&) = delete;

  // Calibration, overlay and custom data become the source's, even where it has none. Other
  // objects are cloned over those of the same class, and the rest stay. The source's marks are
  // added. A clone that fails changes nothing.
  Status CopyAsAttributes(const ImageAttachments& source);
  // Becomes a copy of the source. Note afterwards that it matches the pixels, once they are copied.
  Status Duplicate(const ImageAttachments& source);
  // Marks change places too, and the pixels of both count as written.
  void Swap(ImageAttachments& other);
  // Shares the other's objects that were not learnt from pixels, calibrations apart.
  void ShareSessions(const ImageAttachments& other);
  // For a call that is about to change in place what the image carries, and may run out of memory.
  // Not needed where it only attaches objects or adds to the overlay.
  void KeepOriginal();
  // What the call has made of it stays, whatever happens.
  void GiveUpOriginal() { original_ = Original::kGone; }
  // After a swap with an image that nobody needs any more: what that got is kept.
  void KeepOriginalFrom(ImageAttachments& swapped);
  // Moves the overlay by whole pixels, for an image that was cut out of another.
  void ShiftOverlay(int dx, int dy);

  // What happened under the write lock now held. All that writes pixels notes it, except an
  // extension, which writes through the header's address: its lock counts as a write of the
  // pixels unless it served to set information.
  void NotePixelsWritten() { Raise(pixelsWritten_); }
  void NoteInfoWritten() { Raise(infoWritten_); }
  void NoteHeldByExtension() { Raise(heldByExtension_); }
  // The objects belong to the pixels as they are now.
  void NoteInfoMatchesPixels() {
    pixelsWritten_.store(false, std::memory_order_relaxed);
    NoteInfoWritten();
  }

  // The outermost write lock begins: what was noted under no lock or a read lock is void.
  void BeginWriteLock() {
    ForgetNotes();
    original_ = Original::kInPlace;
  }
  // It ends: drops what is marked for it and, if the pixels were written, what was learnt from them
  // and is not marked to stay.
  void EndWriteLock() {
    if (HasData()) DropOutdated();
    ForgetNotes();
    if (kept_) DropOriginal();
    if (earlier_) ForgetEarlier();
    original_ = Original::kGone;
  }
  // Before that, if the call ran out of memory: the original comes back, and no mark counts. One
  // that was given up ends as after a success. Without its pixels, what was learnt from them goes.
  void Restore(bool hasPixels);

  // Both run `body` under the mutex, so it must not call back. Inspect leaves the call out unless
  // HasData().
  void Inspect(FunctionRef<void(const AttachedData&)> body) const;
  void Edit(FunctionRef<void(AttachedData&)> body);
  // Within Edit, before an object is attached or the overlay grows: if the call that holds the
  // image for writing runs out of memory, that is taken back. A call that also takes groups out of
  // the overlay needs KeepOriginal.
  void NoteEarlier(const AttachedData& data);
  bool HasData() const { return data_.load(std::memory_order_acquire) != nullptr; }
  // Whether the original has anything that was learnt from the pixels and can be stored. The rest,
  // such as counted particles, is soon found again.
  bool HadTemplates() const;

 private:
  // Workers of a parallel loop note writes too: only the first one dirties the cache line.
  static void Raise(std::atomic<bool>& flag) {
    if (!flag.load(std::memory_order_relaxed)) flag.store(true, std::memory_order_relaxed);
  }
  void ForgetNotes() {
    pixelsWritten_.store(false, std::memory_order_relaxed);
    infoWritten_.store(false, std::memory_order_relaxed);
    heldByExtension_.store(false, std::memory_order_relaxed);
  }
  Status CopyFrom(const ImageAttachments& source, bool keepOthers);
  void DropOutdated();
  void DropOriginal();
  void TakeBackAdditions();
  void ForgetEarlier();
  void TellObjectsTheirImage();

  GRImage_struct* owner_;
  mutable std::mutex mutex_;
  std::atomic<AttachedData*> data_ = nullptr;  // owned; made by Edit
  std::atomic<bool> pixelsWritten_ = false, infoWritten_ = false, heldByExtension_ = false;
  Original original_ = Original::kGone;
  AttachedData* kept_ = nullptr;    // owned
  EarlierData* earlier_ = nullptr;  // owned; made by the first addition under a write lock
};

// `image` must be a live image.
ImageAttachments& AttachmentsOf(const GRImage_struct* image);
