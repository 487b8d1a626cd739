// Lists in results, for both kinds of caller.
#pragma once

#include <ranges>

#include "frame/objects/host_array.h"

namespace GeometricMatching {

// `elements` is a member that its result owns.
template <class T>
void FillResultList(const auto& list, T*& elements, uint32_t& count) {
  count = Lumeno::CheckedCount(list.size());
  elements = CopyToCaller<T>(list).release();
}

template <class List>
void FillHostList(const List& list, GWHandle handle) {
  CZRGWArray<std::ranges::range_value_t<List>>(handle)->Assign(list);
}

}  // namespace GeometricMatching
