/*
 * Puts images through locks, copies, swaps, failing calls and storage, and checks what they still
 * carry. Loaded() makes an image with one thing of each kind; tests change it and compare KindsOf
 * with kEverything less what should have gone. Where dropping is tested, the check follows the
 * outermost write lock, because objects go only when that ends. Classes made for these tests show
 * what the kinds do not: which image a calibration was told, how a copy treats a failing clone and
 * whether a session survives.
 */
#include <functional>
#include <thread>

#include "calibration/view/class_ids.h"
#include "calibration/view/invalidate.h"
#include "frame/calls/export.h"
#include "ovra/images.h"
#include "platform/services/attachments/attachments.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/attachments/stored_attachments.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/runtime/memory.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

// Remembers the image it was last told, which shows whether a copy, a swap or a restored original
// told its objects again.
struct Calibration : TestCalibration {
  HRESULT SetImage(GRImage_struct* attachedTo) override { return image = attachedTo, S_OK; }
  GRImage_struct* image = nullptr;
};

// Its payload is the result of Clone.
constexpr ExtraInfoClass kUnclonableClass{.id = MakeGuid("00000000-0000-0000-0000-0000000000A1"),
                                          .version = 1,
                                          .tooNew = kDataTooNew,
                                          .learntFromPixels = true,
                                          .stored = false};
struct Unclonable : PXExtraInfo<kUnclonableClass, HRESULT> {
  // Leaves the out pointer as it is, so with S_OK ClonesFor meets a success without a clone.
  HRESULT Clone(IImageExtraInfo**) override { return payload; }
};

// Not learnt from pixels, and empty in a copy.
constexpr ExtraInfoClass kSessionClass{.id = MakeGuid("00000000-0000-0000-0000-0000000000A2"),
                                       .version = 1,
                                       .tooNew = kDataTooNew,
                                       .learntFromPixels = false,
                                       .stored = false,
                                       .cloneGetsPayload = false,
                                       .answersKinds = false};
using Session = PXExtraInfo<kSessionClass, int>;

constexpr uint32_t kTemplate = kInfoPatternTemplate;
constexpr uint32_t kEverything = kTemplate | kInfoCalibration | kInfoOverlays | kInfoCustomData;

class Attachments : public testing::Test {
 protected:
  static TestImage Loaded() {
    TestImage image(OVRA_IMAGE_U8, 4, 3);
    TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
    Calibration::Attach(image, 7);
    ThrowIfError(OverlayLine(image, {0, 0}, {3, 2}, {1, 2, 3, 0}, 2, "caf\xE9"));
    ThrowIfError(WriteCustomData(image, "lot", "4711", 4));
    return image;
  }
  static GRImage_struct* ImageKnownToCalibration(GRImage_struct* image) {
    return static_cast<Calibration*>(Calibration::Of(image).get())->image;
  }

  ScopedClasses<TestTemplate, Calibration, Unclonable, Session> classes_;
};

TEST_F(Attachments, WhatTheEndOfAWriteLockDrops) {
  using Image = GRImage_struct*;
  const auto draw = [](Image i) { ThrowIfError(OverlayLine(i, {0, 0}, {1, 1}, {})); };
  const auto fill = [](Image i) { ThrowIfError(ClearImage(i)); };
  const auto keepAll = [](Image i) { AttachmentsOf(i).NoteInfoMatchesPixels(); };
  const auto byExtension = [](Image i) { AttachmentsOf(i).NoteHeldByExtension(); };
  const auto dropOverlay = [](Image i) { ThrowIfError(ForceImOverlayDisposeOnImageWrite(i)); };
  const auto keep = [](GUID id) {
    return [id](Image i) { ThrowIfError(SuspendDisposeOnImageWrite(i, id)); };
  };
  const auto keepCalibration = keep(Calibration::kClassId);
  const auto nestedLock = [](Image i) {
    UnderLock(i, Access::kWrite, [] {});
    EXPECT_EQ(KindsOf(i), kEverything);
  };
  // Each row lists the steps under one write lock and the kinds that are gone after it. In "keep
  // all", filling raises the note about pixels and NoteInfoMatchesPixels takes it back, so nothing
  // goes. In "drawing by an extension", drawing notes information, so the extension's lock no
  // longer counts as a write of the pixels.
  const struct {
    const char* name;
    std::vector<std::function<void(Image)>> steps;
    uint32_t dropped;
  } cases[] = {
      {"a lock without a call", {}, 0},
      {"an extension's lock without a call", {byExtension}, kTemplate},
      {"drawing by an extension", {byExtension, draw}, 0},
      {"drawing", {draw}, 0},
      {"the size it has", {[](Image i) { EXPECT_TRUE(ovraSetImageSize(i, 4, 3)); }}, 0},
      {"drawing and filling", {draw, fill}, kTemplate},
      {"keep all", {fill, keepAll}, 0},
      {"keep one", {fill, keep(TestTemplate::kClassId)}, 0},
      {"marks beat keep all",
       {InvalidateCalibration, dropOverlay, keepAll},
       kInfoCalibration | kInfoOverlays},
      {"the last mark keeps", {draw, InvalidateCalibration, keepCalibration}, 0},
      {"the last mark drops", {draw, keepCalibration, InvalidateCalibration}, kInfoCalibration},
      {"only the outermost lock counts", {fill, nestedLock, draw}, kTemplate},
  };
  for (const auto& c : cases) {
    const TestImage image = Loaded();
    UnderLock(image, Access::kWrite, [&] {
      for (const auto& step : c.steps) step(image);
      EXPECT_EQ(KindsOf(image), kEverything) << c.name;
    });
    EXPECT_EQ(KindsOf(image), kEverything & ~c.dropped) << c.name;
    // Brings back a dropped calibration and overlay, then holds a write lock that does nothing: a
    // mark left over from the first lock would drop one of them again. The template is not
    // attached anew, so it stays away if the steps dropped it.
    Calibration::Attach(image, 1);
    draw(image);
    UnderLock(image, Access::kWrite, [] {});
    EXPECT_EQ(KindsOf(image), kEverything & ~(c.dropped & kTemplate))
        << "marks outlived: " << c.name;
  }
}

TEST_F(Attachments, AFailedCallDropsTemplatesOnlyIfPixelsMayHaveChanged) {
  const auto fail = [](GRImage_struct* image, bool afterWriting) {
    // kTypesDiffer, unlike kOutOfMemory, gives nothing back: the lock ends as after a success, and
    // the note of ClearImage decides.
    const Status status = RunLocked({Write(image)}, [&] {
      if (afterWriting) ThrowIfError(ClearImage(image));
      return kTypesDiffer;
    });
    EXPECT_EQ(status, kTypesDiffer);
  };
  const TestImage image = Loaded();
  fail(image, /*afterWriting=*/false);
  EXPECT_EQ(KindsOf(image), kEverything);
  fail(image, /*afterWriting=*/true);
  EXPECT_EQ(KindsOf(image), kEverything & ~kTemplate);
}

TEST_F(Attachments, ACallWithoutMemoryGivesTheImageBackAsItWas) {
  using Image = GRImage_struct*;
  const TestImage bare = RandomImage<PixelI16>(9, 2);
  const std::pair<const char*, std::function<void(Image)>> changes[] = {
      {"pixels", [](Image i) { ThrowIfError(ClearImage(i)); }},
      {"fewer rows", [](Image i) { ThrowIfError(ResizeImage(i, 4, 1)); }},
      {"a size that fits into the buffer", [](Image i) { ThrowIfError(ResizeImage(i, 3, 2)); }},
      {"a larger size", [](Image i) { ThrowIfError(ResizeImage(i, 900, 90)); }},
      {"the border", [](Image i) { ThrowIfError(ResizeBorder(i, 5)); }},
      {"attributes", [&](Image i) { ThrowIfError(CopyAttributes(bare, i)); }},
      {"all", [&](Image i) { ThrowIfError(DuplicateImage(bare, i)); }},
      {"a result made apart", [](Image i) { WriteApart(i, i, [](Image) {}); }},
      {"marks",
       [](Image i) {
         InvalidateCalibration(i);
         ThrowIfError(ForceImOverlayDisposeOnImageWrite(i));
       }},
      {"the offset", [](Image i) { ThrowIfError(SetOffset(i, 7, 8)); }},
  };
  for (const auto& [first, change] : changes) {
    // All 100 ordered pairs, a change with itself included: the second meets an original that the
    // first may have kept already and that must not be replaced by the state in between.
    for (const auto& [second, changeAgain] : changes) {
      SCOPED_TRACE(testing::Message() << first << ", then " << second);
      const TestImage image = Loaded();
      // The last pixel of the last row, which the smaller sizes 4 x 1 and 3 x 2 lose.
      image.at<PixelU8>(3, 2) = 77;
      const TestImage expected = image;
      const void* const address = image->pixels;
      const Status status = RunLocked({Write(image.get())}, [&] {
        change(image);
        changeAgain(image);
        // Both changes have succeeded; the status alone makes the image go back.
        return kOutOfMemory;
      });
      EXPECT_EQ(status, kOutOfMemory);
      EXPECT_TRUE(SamePixels(image, expected));
      EXPECT_EQ(image->pixels, address);
      EXPECT_EQ(image->border + image->xOffset, 0);
      EXPECT_EQ(KindsOf(image), kEverything);
      // A calibration that comes back out of kept_ has to be told its image anew.
      EXPECT_EQ(ImageKnownToCalibration(image), image.get());
    }
  }
}

TEST_F(Attachments, WhatIsNeverStoredIsNotWorthACopyOfThePixels) {
  for (const bool writes : {false, true}) {
    const TestImage image(OVRA_IMAGE_U8, 4, 3);
    // Learnt from pixels but not stored, so it gives no reason to keep the pixels. Once they are
    // cleared the object goes with them; without a write it stays.
    Unclonable::Attach(image, S_OK);
    const Status status = RunLocked({Write(image.get())}, [&] {
      if (writes) ThrowIfError(ClearImage(image));
      return kOutOfMemory;
    });
    EXPECT_EQ(status, kOutOfMemory);
    EXPECT_EQ(bool(Unclonable::Of(image)), !writes);
  }
}

TEST_F(Attachments, AnOriginalThatIsGivenUpTakesItsTemplateAlong) {
  const TestImage image = Loaded();
  const Status status = RunLocked({Write(image.get())}, [&] {
    ThrowIfError(ResizeImage(image, 0, 0));
    // From here on original_ is kGone, so Restore returns at once: the notes stand, and the lock
    // ends with the empty size and without the template.
    GiveUpOriginal(image);
    return kOutOfMemory;
  });
  EXPECT_EQ(status, kOutOfMemory);
  EXPECT_FALSE(HasPixels(image));
  EXPECT_EQ(KindsOf(image), kEverything & ~kTemplate);
}

TEST_F(Attachments, WhatReadersDoCountsForNoWriteLock) {
  const TestImage image = Loaded();
  // This note stays raised until BeginWriteLock clears it. If it survived, the next write lock
  // would drop the template though only the offset changes.
  UnderLock(image, Access::kRead, [&] { BeginPixelWrite(image); });
  UnderLock(image, Access::kWrite, [&] { ThrowIfError(SetOffset(image, 1, 1)); });
  EXPECT_EQ(KindsOf(image), kEverything);
  UnderLock(image, Access::kRead, [&] { AttachmentsOf(image).NoteInfoMatchesPixels(); });
  UnderLock(image, Access::kWrite, [&] { ThrowIfError(ClearImage(image)); });
  EXPECT_EQ(KindsOf(image), kEverything & ~kTemplate);
}

TEST_F(Attachments, AttributesReplaceAllButOtherLearntObjects) {
  const TestImage full = Loaded(), bare, destination;
  ASSERT_EQ(CopyAttributes(full, destination), kSuccess);
  EXPECT_EQ(KindsOf(destination), kEverything);
  EXPECT_EQ(ImageKnownToCalibration(destination), destination.get());
  // The bare source takes calibration, overlay and custom data away. The template stays, as
  // CopyAsAttributes keeps other objects for which the source has no clone, whereas Duplicate
  // below keeps none.
  ASSERT_EQ(CopyAttributes(bare, destination), kSuccess);
  EXPECT_EQ(KindsOf(destination), kTemplate);
  ASSERT_EQ(DuplicateImage(bare, destination), kSuccess);
  EXPECT_EQ(KindsOf(destination), 0u);
  EXPECT_EQ(KindsOf(full), kEverything);
}

TEST_F(Attachments, ADuplicateKeepsItsTemplate) {
  const TestImage source = Loaded(), copy;
  // The copy writes pixels under this lock, which would drop the new template at its end if the
  // two were not noted as matching.
  UnderLock(copy, Access::kWrite, [&] { ThrowIfError(DuplicateImage(source, copy)); });
  EXPECT_EQ(KindsOf(copy), kEverything);
  ASSERT_EQ(RemoveLumenoInfo2(copy, kInfoOfOneSource), kSuccess);
  EXPECT_EQ(KindsOf(copy), kTemplate);
  EXPECT_EQ(KindsOf(source), kEverything);
}

TEST_F(Attachments, ARefusedCloneIsLeftOutAndAFailedOneFails) {
  const TestImage source = Loaded(), copy;
  // E_OUTOFMEMORY makes ClonesFor throw before the Edit, so the copy stays empty and even the good
  // clones are released.
  Unclonable::Attach(source, E_OUTOFMEMORY);
  EXPECT_EQ(CopyAttributes(source, copy), kOutOfMemory);
  EXPECT_EQ(KindsOf(copy), 0u);
  // Replaces the object of the same class. The refusal now costs only itself, and the other kinds
  // arrive.
  Unclonable::Attach(source, kGeneralFailure);
  EXPECT_EQ(CopyAttributes(source, copy), kSuccess);
  EXPECT_EQ(KindsOf(copy), kEverything);
  EXPECT_EQ(FindExtraInfo(copy, Unclonable::kClassId), nullptr);
}

TEST_F(Attachments, WorkInPlaceCostsNoSession) {
  for (const bool keepsAttributes : {false, true}) {
    const TestImage image = Loaded();
    Session::Attach(image, 5);
    UnderLock(image, Access::kWrite, [&] {
      WriteApart(image, image, [&](GRImage_struct* target) {
        if (keepsAttributes) ThrowIfError(CopyAttributes(image, target));
        ThrowIfError(ResizeImage(target, 2, 2));
      });
    });
    // A clone of a session has an empty payload, so 5 proves that the object itself was carried
    // over. KindsOf does not show sessions, which is why 0 can stand next to it.
    EXPECT_EQ(Session::PayloadOf(image), 5);
    // With CopyAttributes the template still goes, because ResizeImage writes the pixels after the
    // copy.
    EXPECT_EQ(KindsOf(image), keepsAttributes ? kEverything & ~kTemplate : 0u);
    if (keepsAttributes) {
      EXPECT_EQ(ImageKnownToCalibration(image), image.get());
    }
  }
}

TEST_F(Attachments, MarksTravelWithASwap) {
  const TestImage working = Loaded(), image;
  ASSERT_EQ(ForceImOverlayDisposeOnImageWrite(working), kSuccess);
  UnderLock(image, Access::kWrite, [&] { ThrowIfError(SwapImages(working, image)); });
  // The mark for the overlay came over from `working`, and the swap counts as a write of the
  // pixels, so overlay and template both go when the lock ends.
  EXPECT_EQ(KindsOf(image), kInfoCalibration | kInfoCustomData);
  EXPECT_EQ(ImageKnownToCalibration(image), image.get());
  EXPECT_EQ(KindsOf(working), 0u);
}

using AttachmentsThreads = Attachments;

TEST_F(AttachmentsThreads, ReadersMayAttachWhileOthersCopy) {
  const TestImage shared = Loaded();
  // Declared after `shared`, so the threads are joined before it is destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      const TestImage own;
      for (int round = 0; round < 200; ++round) {
        // Replaces the template that another thread may be cloning at this moment. The references
        // taken under the mutex keep that one alive.
        TestTemplate::Attach(shared, std::make_shared<std::string>("again"));
        EXPECT_EQ(CopyAttributes(shared, own), kSuccess);
        EXPECT_EQ(KindsOf(own), kEverything);
      }
    });
  }
}

TEST_F(Attachments, CustomData) {
  const TestImage image = Loaded();
  ASSERT_EQ(WriteCustomData(image, "empty", nullptr, 0), kSuccess);
  // Replaces the entry that Loaded wrote. The zero byte inside shows that the length comes from
  // the size 3 and not from a terminator.
  ASSERT_EQ(WriteCustomData(image, "lot", "a\0b", 3), kSuccess);
  void* data = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(ReadCustomData(image, "lot", &data, &size), kSuccess);
  EXPECT_EQ(std::string_view(static_cast<char*>(data), size), std::string_view("a\0b", 3));
  (void)DisposeMemory(data);

  EXPECT_EQ(RemoveCustomData(image, "lot"), kSuccess);
  EXPECT_EQ(RemoveCustomData(image, "lot"), kGeneralFailure);
  EXPECT_EQ(ReadCustomData(image, "lot", &data, &size), kGeneralFailure);
  char** keys = nullptr;
  ASSERT_EQ(EnumerateCustomKeys(image, &keys, &size), kSuccess);
  // `size` now counts keys, not bytes. Each key and the array are blocks of their own for the
  // caller to dispose of.
  ASSERT_EQ(size, 1u);
  EXPECT_STREQ(keys[0], "empty");
  (void)DisposeMemory(keys[0]);
  (void)DisposeMemory(keys);
}

TEST_F(Attachments, GroupNamesTakeTheThreadsEncodingOnce) {
  const TestImage image = Loaded();
  const auto nameUnder = [&](StringEncoding encoding) {
    SetEncoding(encoding);
    EXPECT_EQ(
        CheckAndApplyStringDataConversion(image, ModifyOverlayGroupNameStringEncoding, image.get()),
        kSuccess);
    return OverlayOf(image).groups.at(0).name;
  };
  EXPECT_EQ(nameUnder(StringEncoding::kUtf8), "caf\xC3\xA9");
  // Nothing changes, as the encoding was noted the first time. A second conversion would turn the
  // two bytes of the last letter into four, C3 83 C2 A9.
  EXPECT_EQ(nameUnder(StringEncoding::kUtf8), "caf\xC3\xA9");
  EXPECT_EQ(nameUnder(StringEncoding::kSingleByte), "caf\xE9");
}

TEST_F(Attachments, TheStoredFormBringsAllBack) {
  const TestImage source = Loaded(), image;
  Unclonable::Attach(source, 0);
  Unclonable::Attach(image, 0);
  ASSERT_EQ(ScaleImOverlays(source, 2, 3), kSuccess);
  StoredAttachments stored;
  ASSERT_EQ(SaveAttachments(source, &stored), kSuccess);
  // The template and the calibration; Unclonable is not stored and is left out.
  EXPECT_EQ(stored.objects.size(), 2u);
  // Comes first, so that the entries behind it show whether loading goes on after a class it does
  // not know.
  stored.objects.insert(stored.objects.begin(), StoredAttachments::Bytes(24, 9));  // unknown class

  UnderLock(image, Access::kWrite, [&] {
    ThrowIfError(ResizeImage(image, 4, 3));
    EXPECT_EQ(LoadAttachments(image, stored), kSuccess);
  });
  ASSERT_EQ(KindsOf(image), kEverything);
  EXPECT_EQ(*TestTemplate::PayloadOf(image), "learnt");
  EXPECT_EQ(Calibration::PayloadOf(image), 7);
  EXPECT_FALSE(Unclonable::Of(image));
  const OverlayItem line = OverlayOf(image).groups.at(0).items.at(0);
  // The scaling sits in the matrix and has to be stored with it: the end point keeps y = 2 and
  // maps to 2 * 3 = 6.
  EXPECT_EQ(line.matrix(line.points.at(1)).y, 6);
  EXPECT_EQ(line.colour.red, 3);
  EXPECT_EQ(line.width, 2u);
  int32_t has = 0;
  EXPECT_EQ(HasCustomDataKey(image, "lot", &has), kSuccess);
  EXPECT_TRUE(has);
}

TEST_F(Attachments, DamagedBytesAreRefusedWithoutHarm) {
  StoredAttachments stored;
  ASSERT_EQ(SaveAttachments(Loaded(), &stored), kSuccess);
  for (auto* bytes : {&stored.objects[0], &stored.overlay, &stored.customEntries[0]}) {
    const StoredAttachments::Bytes whole = *bytes;
    // The last four bytes are as many as the value "4711" has, and a cut among them is not
    // expected to be reported as an early end.
    const size_t needed = bytes == &stored.customEntries[0] ? whole.size() - 4 : whole.size();
    for (size_t i = 1; i < needed; ++i) {
      const TestImage image;
      *bytes = StoredAttachments::Bytes(whole.begin(), whole.begin() + i);
      EXPECT_EQ(LoadAttachments(image, stored), kDataEndEarly) << i;
      // Even if only the overlay or the custom entry is cut, the intact template is not attached:
      // loading takes all or nothing.
      EXPECT_FALSE(TestTemplate::Of(image));
      *bytes = whole;
      (*bytes)[i] = 0xFF;
      // A byte of 0xFF may enlarge a stored length. Loading may then succeed or fail, but must not
      // try to allocate what such a length asks for.
      EXPECT_NE(LoadAttachments(image, stored), kOutOfMemory) << i;
    }
    *bytes = whole;
  }
  // All bytes are whole again here, so the encoding alone is the reason for the refusal.
  stored.stringEncoding = 3;
  EXPECT_EQ(LoadAttachments(TestImage(), stored), kBadFileFormat);
}

}  // namespace
