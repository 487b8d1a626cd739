// Option lists that address the fields of a setup by their place in a table.
#pragma once

#include <variant>

#include "frame/objects/match_records.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {

// A whole number, a real one, or a flag that becomes 0 or 1.
using OptionField = std::variant<int32_t*, double*, uint32_t*>;

// Throws `unknown` for an id beyond the table.
inline void ApplyOptions(OptionSpan options, std::span<const OptionField> fields, Status unknown) {
  for (const auto [id, value] : options) {
    ThrowUnless(id < fields.size(), unknown);
    if (const auto* whole = std::get_if<int32_t*>(&fields[id])) **whole = Saturate<int32_t>(value);
    if (const auto* real = std::get_if<double*>(&fields[id])) **real = value;
    if (const auto* flag = std::get_if<uint32_t*>(&fields[id])) **flag = value != 0;
  }
}

// The options whose id is listed, with its place in the list as their new id.
inline OptionList Renumbered(OptionSpan options, std::initializer_list<uint16_t> ids) {
  OptionList renumbered;
  for (const auto [id, value] : options) {
    const auto* found = std::ranges::find(ids, id);
    if (found != ids.end()) renumbered.push_back({uint16_t(found - ids.begin()), value});
  }
  return renumbered;
}

constexpr bool DividesOneTurn(int32_t count) { return count > 0 && 360 % count == 0; }
constexpr bool IsAngleStep(int32_t step) {
  return step == 0 || (step < 360 && DividesOneTurn(step));
}
constexpr bool IsWindowSize(int32_t size) { return size == 0 || (size > 0 && size % 2 == 1); }

}  // namespace PatternMatching
