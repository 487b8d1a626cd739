/*
 * Stores a session in the attachment of an image and restores it, with a class identifier that
 * tells which component to create. The same functions load and save, and IsLoading tells the two
 * apart. Saving through ExchangeSession needs a component, which Exchange ensures by writing the
 * presence byte first.
 */
#include "classification/sessions/extra_info.h"

namespace Classification {

void AttachedSession::ExchangeSession(PropertyExchange& exchange) {
  GUID id = component ? kSessionClassIds[size_t(component->session->type())] : GUID{};
  exchange.ExchangeBlock(&id, sizeof id);
  if (!exchange.IsLoading()) return component->Exchange(exchange);
  // Only the identifiers of the session kinds are accepted, so a file cannot have some other
  // registered class created.
  ThrowUnless(std::ranges::count(kSessionClassIds, id) > 0, kBadFileFormat);
  const ComPtr<IPropertyExchange> object = CreateComponent<IPropertyExchange>(id);
  const ComPtr<SessionComponent> loaded(dynamic_cast<SessionComponent*>(object.get()));
  ThrowUnless(bool(loaded), kBadFileFormat);
  loaded->Exchange(exchange);
  // Assigned last, so a record that fails to load leaves the former component in place.
  component = loaded;
}

void AttachedSession::Exchange(PropertyExchange& exchange) {
  bool present = bool(component);
  exchange(present);
  if (present) return ExchangeSession(exchange);
  if (exchange.IsLoading()) component = {};
}

HRESULT ClassificationExtraInfo::Load(GRImage_struct* image, const uint8_t* block,
                                      uint32_t storedVersion, const uint8_t** end) {
  constexpr uint32_t kOlderVersion = 0x71000;
  if (storedVersion != kOlderVersion) return PXExtraInfo::Load(image, block, storedVersion, end);
  Lumeno::StrPropertyExchangeLoad exchange({block, *end});
  exchange.Advance(2 * sizeof(uint32_t));  // the length, and a word without meaning
  // The older block has no presence byte, so this enters at the class identifier.
  payload.ExchangeSession(exchange);
  *end = block + exchange.Position();
  return S_OK;
}

}  // namespace Classification
