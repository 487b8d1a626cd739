/*
 * Answers the questions about an attached object that need only its class description, and writes
 * and reads its stored block. Save and Load both go through Exchange, so the two directions share
 * one layout. GetSize has to agree with that layout, because Save writes its result in front of
 * the block.
 */
#include "COMSupport/px_extra_info.h"

namespace Lumeno {

HRESULT PXExtraInfoBase::QueryInterface(const GUID& interfaceId, void** out) {
  // A null out falls through to the base class, which answers E_POINTER.
  if (out && !class_.answersKinds && interfaceId == IImageExtraInfo2::kInterfaceId) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return CZRComObject::QueryInterface(interfaceId, out);
}

HRESULT PXExtraInfoBase::GetTraits(uint16_t* word) {
  *word = class_.learntFromPixels ? kTraitSet : 0;
  return S_OK;
}

HRESULT PXExtraInfoBase::GetTraits2(uint16_t* word) {
  *word = 0;
  return S_OK;
}

HRESULT PXExtraInfoBase::GetVersion(uint32_t* version, VersionMode) {
  *version = kFormatVersion;
  return S_OK;
}

HRESULT PXExtraInfoBase::GetSize(uint32_t* bytes, VersionMode) {
  const size_t size = class_.stored ? sizeof(uint32_t) + StoredSize(*this) : 0;
  ThrowUnless(size <= INT32_MAX, kSignedCountTooLarge);
  *bytes = uint32_t(size);
  return S_OK;
}

HRESULT PXExtraInfoBase::Save(GRImage_struct*, uint8_t* block, uint8_t** end) {
  uint32_t length = 0;
  ThrowIfFailed(GetSize(&length, VersionMode::kWritten));
  StrPropertyExchangeSave exchange({block, *end});
  exchange(length);
  if (class_.stored) Exchange(exchange);
  *end = block + exchange.Position();
  return S_OK;
}

HRESULT PXExtraInfoBase::Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
                              const uint8_t** end) {
  ThrowUnless(IsModeVersionAtLeast(this, kFormatVersion, VersionMode::kNewestRead) &&
                  storedVersion >= kFormatVersion,
              kInternalError);
  const std::span<const uint8_t> held(block, *end);
  uint32_t length = 0;
  LoadFromBytes(held, length);
  ThrowUnless(length <= held.size(), kDataEndEarly);
  // From here reading is confined to the block's own length, so a payload cannot run into the
  // bytes behind it. The length is then read a second time, which makes Position count from the
  // start of the block.
  StrPropertyExchangeLoad exchange(held.first(length));
  exchange(length);
  Exchange(exchange, image);
  *end = block + exchange.Position();
  return S_OK;
}

void PXExtraInfoBase::Exchange(PropertyExchange& exchange, const GRImage_struct* image) {
  const PropertyExchangeVersionScope format(exchange, kFormatVersion, kDataTooNew);
  // Declared second because the class's version follows the format's in the block.
  const PropertyExchangeVersionScope payload(exchange, class_.version, class_.tooNew);
  ExchangePayload(exchange, image);
}

}  // namespace Lumeno
