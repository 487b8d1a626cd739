// Objects are cloned, told their image and released outside the mutex: they may call back.
#include "platform/services/attachments/attachments.h"

#include <memory>
#include <utility>

#include "platform/services/attachments/attached_data.h"

namespace {

// Leaves out the classes that refuse to be cloned.
AttachedObjects ClonesFor(GRImage_struct* image, const AttachedObjects& originals) {
  AttachedObjects clones;
  for (const AttachedObject& original : originals) {
    IImageExtraInfo* clone = nullptr;
    const Status status = StatusOf([&] { ThrowIfFailed(original.object->Clone(&clone)); });
    // kGeneralFailure is a refusal and costs only this object. Any other failure throws, so that
    // CopyFrom fails before it has changed anything.
    if (status == kGeneralFailure) continue;
    ThrowIfError(status);
    if (!clone) continue;
    clones.push_back(
        PrepareToAttach(image, original.classId, ComPtr<IImageExtraInfo>::Adopt(clone)));
  }
  return clones;
}

// All that names a kind is stored: to ask a template for its size may take milliseconds. An object
// that tells neither counts as stored.
bool IsStored(const AttachedObject& entry) {
  uint32_t kinds = 0, bytes = 0;
  const Status status = StatusOf([&] {
    if (const auto object = entry.object.As<IImageExtraInfo2>()) {
      ThrowIfFailed(object->GetInfoTypes(&kinds));
    }
    if (kinds == 0) ThrowIfFailed(entry.object->GetSize(&bytes, VersionMode::kWritten));
  });
  return status != kSuccess || kinds != 0 || bytes > 0;
}

}  // namespace

AttachedObject PrepareToAttach(GRImage_struct* image, const GUID& classId,
                               ComPtr<IImageExtraInfo> object) {
  uint16_t traits = 0, traits2 = 0;
  ThrowIfFailed(object->SetImage(image));
  (void)object->GetTraits(&traits);  // a class that does not say has neither trait
  (void)object->GetTraits2(&traits2);
  return {classId, std::move(object), traits == kTraitSet, traits2 == kTraitSet};
}

AttachedObjects ObjectsOf(const ImageAttachments& attachments) {
  AttachedObjects objects;
  // The copied references keep each object alive once the mutex is free, even if another thread
  // replaces it meanwhile.
  attachments.Inspect([&](const AttachedData& data) { objects = data.objects; });
  return objects;
}

ImageAttachments::~ImageAttachments() {
  DropOriginal();
  delete earlier_;
  // HasData() is already false while the objects are released, should one call back.
  delete data_.exchange(nullptr);
}

void ImageAttachments::Inspect(FunctionRef<void(const AttachedData&)> body) const {
  if (!HasData()) return;
  const std::lock_guard lock(mutex_);
  // Read again under the mutex, as a Swap may have put null here since the check above.
  if (const AttachedData* data = data_) body(*data);
}

void ImageAttachments::Edit(FunctionRef<void(AttachedData&)> body) {
  const std::lock_guard lock(mutex_);
  // Checked under the mutex, so that two threads cannot both make the data.
  if (!HasData()) data_ = new AttachedData;
  body(*data_);
}

Status ImageAttachments::CopyAsAttributes(const ImageAttachments& source) {
  return CopyFrom(source, /*keepOthers=*/true);
}

Status ImageAttachments::Duplicate(const ImageAttachments& source) {
  return CopyFrom(source, /*keepOthers=*/false);
}

Status ImageAttachments::CopyFrom(const ImageAttachments& source, bool keepOthers) {
  if (&source == this || (!source.HasData() && !HasData())) return kSuccess;
  return StatusOf([&] {
    AttachedData given;
    source.Inspect([&](const AttachedData& data) { given = data; });
    AttachedObjects objects = ClonesFor(owner_, given.objects);
    // Takes what the Edit replaces, so that the old objects are released after the mutex or become
    // the kept original. It gets no marks, because Restore clears them anyway.
    auto replaced = std::make_unique<AttachedData>();
    Edit([&](AttachedData& data) {
      for (const AttachedObject& own : data.objects) {
        // With a template and a calibration here and a source that has nothing, the template stays
        // and the calibration goes.
        if (keepOthers && !own.isCalibration && !FindClass(objects, own.classId)) {
          objects.push_back(own);
        }
      }
      for (const DisposalMark& mark : given.marks) data.Mark(mark);
      data.dropOverlay |= given.dropOverlay;
      replaced->objects = std::exchange(data.objects, std::move(objects));
      replaced->annotations = std::exchange(data.annotations, std::move(given.annotations));
    });
    // Only the first such change under a write lock meets the original. Otherwise `replaced` is
    // simply released.
    if (original_ != Original::kInPlace) return;
    kept_ = replaced.release();
    original_ = Original::kKept;
  });
}

void ImageAttachments::Swap(ImageAttachments& other) {
  if (&other == this) return;
  NotePixelsWritten();
  other.NotePixelsWritten();
  if (!HasData() && !other.HasData()) return;
  {
    // Locks both without a deadlock, even if another thread swaps the same two the other way
    // round.
    const std::scoped_lock lock(mutex_, other.mutex_);
    data_ = other.data_.exchange(data_);
  }
  TellObjectsTheirImage();
  other.TellObjectsTheirImage();
}

void ImageAttachments::ShareSessions(const ImageAttachments& other) {
  // Works on references: the objects are neither cloned nor told this image.
  AttachedObjects objects = ObjectsOf(other);
  for (AttachedObject& object : objects) {
    if (object.learntFromPixels || object.isCalibration) continue;
    Edit([&](AttachedData& data) {
      if (AttachedObject* own = FindClass(data.objects, object.classId)) {
        // The replaced object lands in the local list and is released with it, outside the mutex.
        std::swap(*own, object);
      } else {
        data.objects.push_back(object);
      }
    });
  }
}

void ImageAttachments::KeepOriginal() {
  if (original_ != Original::kInPlace) return;
  // Should the allocation or the copy throw, original_ is still kInPlace.
  auto copy = std::make_unique<AttachedData>();
  Inspect([&](const AttachedData& data) { *copy = data; });
  kept_ = copy.release();
  original_ = Original::kKept;
}

void ImageAttachments::KeepOriginalFrom(ImageAttachments& swapped) {
  if (original_ != Original::kInPlace) return;
  // Takes the pointer over without allocating. Null is a valid original: the image carried
  // nothing.
  kept_ = swapped.data_.exchange(nullptr);
  original_ = Original::kKept;
}

void ImageAttachments::DropOriginal() { delete std::exchange(kept_, nullptr); }

void ImageAttachments::NoteEarlier(const AttachedData& data) {
  if (original_ != Original::kInPlace) return;
  if (!earlier_) earlier_ = new EarlierData;
  // The first note of a write lock is the state to return to. Additions only append, so one size
  // for each group is enough to cut them off again.
  if (earlier_->isNoted) return;
  earlier_->objects = data.objects;
  earlier_->groupSizes.clear();
  for (const OverlayGroup& group : data.annotations.overlay.groups)
    earlier_->groupSizes.push_back(group.items.size());
  // Set last, so that a note cut short by a lack of memory is taken anew.
  earlier_->isNoted = true;
}

void ImageAttachments::TakeBackAdditions() {
  if (!earlier_ || !earlier_->isNoted || !HasData()) return;
  const std::lock_guard lock(mutex_);
  AttachedData& data = *data_;
  // A swap needs no memory and leaves the added objects in earlier_, from where ForgetEarlier
  // releases them outside the mutex.
  data.objects.swap(earlier_->objects);
  std::vector<OverlayGroup>& groups = data.annotations.overlay.groups;
  const std::vector<size_t>& sizes = earlier_->groupSizes;
  // With noted sizes {2} and groups of 3 and 1 items now, the second group goes and the first is
  // cut to 2. Afterwards there are no more groups than sizes, so sizes[i] exists.
  if (groups.size() > sizes.size()) groups.erase(groups.begin() + sizes.size(), groups.end());
  for (size_t i = 0; i < groups.size(); ++i) {
    std::vector<OverlayItem>& items = groups[i].items;
    if (items.size() > sizes[i]) items.erase(items.begin() + sizes[i], items.end());
  }
}

void ImageAttachments::ForgetEarlier() {
  earlier_->isNoted = false;
  earlier_->objects.clear();
}

void ImageAttachments::Restore(bool hasPixels) {
  if (original_ == Original::kGone) return;  // given up
  ForgetNotes();
  // Makes EndWriteLock drop what was learnt from the lost pixels.
  if (!hasPixels) NotePixelsWritten();
  if (original_ == Original::kKept) {
    {
      const std::lock_guard lock(mutex_);
      // What the failed call made goes to kept_, and EndWriteLock deletes it.
      kept_ = data_.exchange(kept_);
    }
    TellObjectsTheirImage();
  }
  // Follows the exchange, because a copy kept after the first addition contains that addition.
  TakeBackAdditions();
  if (!HasData()) return;
  Edit([](AttachedData& data) {
    data.marks.clear();
    data.dropOverlay = false;
  });
}

bool ImageAttachments::HadTemplates() const {
  AttachedObjects learnt;
  const auto look = [&](const AttachedData& data) {
    std::ranges::copy_if(data.objects, std::back_inserter(learnt),
                         &AttachedObject::learntFromPixels);
  };
  if (original_ != Original::kKept) {
    Inspect(look);
  } else if (kept_) {  // what is attached now may be a copy of the source's
    look(*kept_);
  }
  return std::ranges::any_of(learnt, IsStored);
}

void ImageAttachments::TellObjectsTheirImage() {
  // An object that fails is passed over, so the others still learn their image.
  ForEachObject(*this, [&](const ComPtr<IImageExtraInfo>& object) {
    (void)StatusOf([&] { object->SetImage(owner_); });
  });
}

void ImageAttachments::ShiftOverlay(int dx, int dy) {
  // Edit would allocate data for an image that has none.
  if (!HasData()) return;
  Edit([&](AttachedData& data) {
    data.annotations.overlay.Transform({.dx = double(dx), .dy = double(dy)});
  });
}

void ImageAttachments::DropOutdated() {
  const bool pixelsChanged = pixelsWritten_ || (heldByExtension_ && !infoWritten_);
  for (bool done = false; !done;) {  // one by one, as this must not fail
    ComPtr<IImageExtraInfo> dropped;
    Edit([&](AttachedData& data) {
      const auto outdated = std::ranges::find_if(data.objects, [&](const AttachedObject& entry) {
        const DisposalMark* mark = FindClass(data.marks, entry.classId);
        // A mark decides alone, either way. Only without one do changed pixels count.
        return mark ? mark->drop : pixelsChanged && entry.learntFromPixels;
      });
      done = outdated == data.objects.end();
      // The last round finds nothing to drop and clears the marks, which served this lock only.
      if (done) {
        data.marks.clear();
        if (std::exchange(data.dropOverlay, false)) data.annotations.overlay = {};
      } else {
        // Released at the end of the round, after Edit has given the mutex back.
        dropped = std::move(outdated->object);
        data.objects.erase(outdated);
      }
    });
  }
}
