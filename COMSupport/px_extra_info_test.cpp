/*
 * Tests attached objects from their stored bytes up to their life on images. TestTemplate stands
 * for classes that are stored and shared between copies, Session for those that are neither. The
 * fixture holds the registration of both, which Attach, Clone and CreateComponent depend on.
 */
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Turns the defaults round: nothing is stored, a copied image gets an empty object, and
// IImageExtraInfo2 is refused. The unique_ptr payload compiles only because Clone skips the copy
// when cloneGetsPayload is false.
constexpr ExtraInfoClass kSessionClass{.id = MakeGuid("00000000-0000-0000-0000-0000000000B1"),
                                       .version = 1,
                                       .tooNew = kDataTooNew,
                                       .learntFromPixels = true,
                                       .stored = false,
                                       .cloneGetsPayload = false,
                                       .answersKinds = false};
using Session = PXExtraInfo<kSessionClass, std::unique_ptr<int>>;

class ExtraInfoObjects : public testing::Test {
 protected:
  ScopedClasses<TestTemplate, Session> classes_;
};

Bytes Saved(IImageExtraInfo* object) {
  uint32_t size = 0;
  EXPECT_EQ(object->GetSize(&size, VersionMode::kWritten), S_OK);
  Bytes block(size);
  // Goes in as the limit of the block and comes back as the end of what was written. That it does
  // not move shows that GetSize and Save agree.
  uint8_t* end = block.data() + size;
  EXPECT_EQ(object->Save(nullptr, block.data(), &end), S_OK);
  EXPECT_EQ(end, block.data() + size);
  return block;
}

TEST(ComponentIdentifiers, AreReadInTheirWrittenOrder) {
  EXPECT_EQ(MakeGuid("14E09E5D-8AE1-40D0-85BE-D443EC45D44F"),
            (GUID{0x14E09E5D, 0x8AE1, 0x40D0, {0x85, 0xBE, 0xD4, 0x43, 0xEC, 0x45, 0xD4, 0x4F}}));
}

TEST_F(ExtraInfoObjects, TheBlockIsLengthVersionsAndPayload) {
  // Low bytes come first: 4 bytes of length, 4 of format version 0x71001, 4 of class version
  // 0x111000 and 1 for the empty payload make 13.
  EXPECT_EQ(Saved(NewComObject<TestTemplate>().get()),
            (Bytes{13, 0, 0, 0, 0x01, 0x10, 0x07, 0, 0, 0x10, 0x11, 0, 0}));
}

TEST_F(ExtraInfoObjects, LoadChecksVersionsAndLength) {
  const auto source = NewComObject<TestTemplate>();
  source->payload = std::make_shared<std::string>("ab");
  const struct {
    const char* name;
    uint32_t storedVersion;
    size_t offset;
    int change;
    Status expected;
  } cases[] = {{"intact", 0x71001, 0, 0, kSuccess},
               {"reported too old", 0x71000, 0, 0, kInternalError},
               {"newer format", 0x71001, 4, 1, kDataTooNew},
               {"newer class", 0x71001, 8, 1, kTrackingDataTooNew},
               {"length cuts the payload", 0x71001, 0, -1, kDataEndEarly},
               {"length below its own size", 0x71001, 0, -16, kDataEndEarly},
               {"length beyond the bytes held", 0x71001, 0, 1, kDataEndEarly}};
  for (const auto& c : cases) {
    Bytes block = Saved(source.get());
    // Offsets 0, 4 and 8 are the low bytes of the length, the format version and the class
    // version. Adding 1 at offset 4 makes 0x71001 into 0x71002, which is newer than this code
    // reads.
    block[c.offset] = uint8_t(block[c.offset] + c.change);
    const auto object = NewComObject<TestTemplate>();
    const uint8_t* end = block.data() + block.size();
    EXPECT_EQ(StatusOf([&] { object->Load(nullptr, block.data(), c.storedVersion, &end); }),
              c.expected)
        << c.name;
    // A load that fails must leave the payload empty, even if it got past the versions.
    EXPECT_EQ(object->payload ? *object->payload : "", c.expected ? "" : "ab") << c.name;
  }
}

TEST_F(ExtraInfoObjects, AllInterfacesShareOneIdentityAndCount) {
  const auto object = CreateComponent<IImageExtraInfo>(TestTemplate::kClassId);
  // The two interfaces are separate bases with their own addresses, but IUnknown is answered with
  // the first one whichever is asked, so identity can be compared by pointer.
  EXPECT_EQ(object.As<IImageExtraInfo2>().As<IUnknown>().get(), object.get());
  EXPECT_FALSE(object.As<IPropertyExchange>());
  // The pointers made by As are gone by now, so the count starts from 1 again.
  EXPECT_EQ(object->AddRef(), 2u);
  EXPECT_EQ(object->Release(), 1u);
  EXPECT_FALSE(CreateComponent<IImageExtraInfo>(Session::kClassId).As<IImageExtraInfo2>());
}

TEST_F(ExtraInfoObjects, CopiesShareThePayloadUntilTheLastOneGoes) {
  const auto payload = std::make_shared<std::string>();
  // Declared outside the block so that it outlives the image it is copied from.
  const TestImage copy;
  {
    const TestImage image;
    TestTemplate::Attach(image, payload);
    Session::Attach(image, std::make_unique<int>());
    ASSERT_EQ(DuplicateImage(image, copy), kSuccess);
  }
  EXPECT_EQ(TestTemplate::PayloadOf(copy), payload);
  // The copy does have a Session object, but an empty one.
  EXPECT_EQ(Session::Of(copy)->payload, nullptr);
  ASSERT_EQ(RemoveLumenoInfo2(copy, kInfoAll), kSuccess);
  EXPECT_TRUE(TestTemplate::Of(copy));
  // The object stays on the image while its payload is dropped, which leaves the local pointer as
  // the sole owner.
  EXPECT_EQ(payload.use_count(), 1);
}

TEST_F(ExtraInfoObjects, WhatCreationRefuses) {
  const GUID id = TestTemplate::kClassId, wanted = IImageExtraInfo::kInterfaceId;
  const auto outer = CreateComponent<IUnknown>(id);
  // Starts non-null, so the last check can pass only if a refused call cleared it.
  void* out = &out;
  EXPECT_EQ(ZRLumenoCreateInstance(id, nullptr, wanted, nullptr), E_POINTER);
  EXPECT_EQ(ZRLumenoCreateInstance(id, outer.get(), wanted, &out), CLASS_E_NOAGGREGATION);
  EXPECT_EQ(ZRLumenoCreateInstance(id, nullptr, IClassFactory::kInterfaceId, &out), E_NOINTERFACE);
  ASSERT_EQ(RegisterClassFactories(std::array{ClassOf<TestTemplate>()}, false), S_OK);
  EXPECT_EQ(ZRLumenoCreateInstance(id, nullptr, wanted, &out), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(out, nullptr);
}

}  // namespace
