// Makes an exchangeable payload an object that images carry, copy and store. A new class is
//
//   inline constexpr ExtraInfoClass kFlatFieldClass{
//       .id = MakeGuid("9CA7C8B8-8476-479D-8CFF-547EA0EC5947"),
//       .version = 0x111000, .tooNew = kGradingOrFlatFieldTooNew, .learntFromPixels = true,
//       .kind = kInfoFlatField};
//   using FlatFieldCorrectionExtraInfo =
//       PXExtraInfo<kFlatFieldClass, std::shared_ptr<FlatFieldCorrectionInfoData>>;
//
// and a line in registered_classes.cpp. A class that differs derives and overrides.
#pragma once

#include "COMSupport/com_object.h"
#include "frame/objects/property_exchange.h"
#include "platform/services/attachments/extra_info.h"

struct ExtraInfoClass {
  GUID id;
  int32_t version;        // of the payload
  Status tooNew;          // for a stored payload of a later version
  bool learntFromPixels;  // so dropped when they are written; each class has to say it
  uint32_t kind = 0;      // its InfoKind, if it has one
  bool stored = true;
  bool cloneGetsPayload = true;  // or else a copied image gets an empty object
  bool answersKinds = true;      // through IImageExtraInfo2
};

namespace Lumeno {

// All that does not depend on the payload's type. Failures are thrown. The stored block is its
// own length as 32 bits, the version of this format, the class's version, the payload.
class PXExtraInfoBase : public CZRComObject<IImageExtraInfo, IImageExtraInfo2> {
 public:
  static constexpr int32_t kFormatVersion = 0x71001;

  HRESULT QueryInterface(const GUID& interfaceId, void** out) override;
  HRESULT GetTraits(uint16_t* word) override;
  HRESULT GetTraits2(uint16_t* word) override;
  HRESULT GetVersion(uint32_t* version, VersionMode mode) override;
  HRESULT GetSize(uint32_t* bytes, VersionMode mode) override;
  HRESULT Save(GRImage_struct* image, uint8_t* block, uint8_t** end) override;
  HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
               const uint8_t** end) override;
  HRESULT SetImage(GRImage_struct*) override { return S_OK; }

  // The block without its length. A loading pass may tell the image that the object is for.
  void Exchange(PropertyExchange& exchange, const GRImage_struct* image = nullptr);

 protected:
  explicit PXExtraInfoBase(const ExtraInfoClass& description) : class_(description) {}
  virtual void ExchangePayload(PropertyExchange& exchange, const GRImage_struct* image) = 0;

 private:
  const ExtraInfoClass& class_;
};

// A default Payload is the empty one; that of a class with a kind converts to bool. With a shared
// pointer, the copies of an image share one payload, which nobody may change from then on.
template <const ExtraInfoClass& kClass, class Payload>
class PXExtraInfo : public PXExtraInfoBase {
 public:
  static constexpr GUID kClassId = kClass.id;

  PXExtraInfo() : PXExtraInfoBase(kClass) {}

  // The object on that image, or none.
  static ComPtr<PXExtraInfo> Of(const GRImage_struct* image) {
    IImageExtraInfo* object = nullptr;
    ThrowIfError(GetExtraInfo(image, kClassId, &object));
    return Narrowed(ComPtr<IImageExtraInfo>::Adopt(object));
  }
  // Empty when the image has no such object.
  static Payload PayloadOf(const GRImage_struct* image) {
    const ComPtr<PXExtraInfo> object = Of(image);
    return object ? object->payload : Payload{};
  }
  // Replaces the image's object by a new one.
  static void Attach(const GRImage_struct* image, Payload payload) {
    const ComPtr<PXExtraInfo> object = Create();
    object->payload = std::move(payload);
    ThrowIfError(SetExtraInfo(image, kClassId, object.get()));
  }

  HRESULT Clone(IImageExtraInfo** copy) override {
    *copy = nullptr;
    ComPtr<PXExtraInfo> object = Create();
    if constexpr (kClass.cloneGetsPayload) object->payload = payload;
    *copy = object.Detach();
    return S_OK;
  }
  HRESULT GetInfoTypes([[maybe_unused]] uint32_t* mask) override {
    if constexpr (kClass.kind != 0) *mask |= payload ? kClass.kind : 0;
    return S_OK;
  }
  HRESULT DisposeParts(uint32_t mask) override {
    if (mask & kClass.kind) payload = Payload{};
    return S_OK;
  }

  Payload payload{};

 protected:
  void ExchangePayload([[maybe_unused]] PropertyExchange& exchange,
                       const GRImage_struct*) override {
    if constexpr (kClass.stored) exchange(payload);
  }

 private:
  // Through the registered factory, which knows the derived class.
  static ComPtr<PXExtraInfo> Create() {
    ComPtr<PXExtraInfo> object = Narrowed(CreateComponent<IImageExtraInfo>(kClassId));
    ThrowUnless(bool(object), kInternalError);
    return object;
  }
  static ComPtr<PXExtraInfo> Narrowed(const ComPtr<IImageExtraInfo>& object) {
    return ComPtr(dynamic_cast<PXExtraInfo*>(object.get()));
  }
};

}  // namespace Lumeno

using Lumeno::PXExtraInfo;
