// The records of the graphical environment that begin with a class name.
#pragma once

#include <string_view>

#include "frame/objects/host_array.h"

namespace Classification {

template <class Values>
struct NamedRecord {
  auto Arrays() { return std::tie(className); }

  TypedArray1D<char> className;
  Values values;  // the fields after the name
};

// convert(item) returns the name and the Values.
template <class Values, class Items, class Convert>
void SetNamedRecords(auto handleOrSlot, const Items& items, Convert convert) {
  const CZRGWArray<NamedRecord<Values>> records(handleOrSlot);
  records->Resize(items.size());
  for (size_t i = 0; i < items.size(); ++i) {
    const std::pair<std::string_view, Values> converted = convert(items[i]);
    (*records)[i].className.Assign(converted.first);
    (*records)[i].values = converted.second;
  }
}

}  // namespace Classification
