// The records that the stored forms consist of. Each exchange serves for measuring, saving and
// loading. A load checks lists and tables here; stream.cpp checks the plain records.
#pragma once

#include "calibration/data/data.h"
#include "frame/objects/stored_fields.h"

namespace Calibration {

// Zeros that a load passes over.
inline void Reserved(PropertyExchange& exchange, int words = 1) {
  for (int i = 0; i < words; ++i) ExchangeCount(exchange, 0);
}
// As 32 bits; returns the stored one.
inline bool ExchangeFlag(PropertyExchange& exchange, bool flag) {
  return ExchangeCount(exchange, flag) != 0;
}

// Calls fields(object) for a new object when loading; the other passes do not write to theirs.
template <class T, class Fields>
void ExchangeShared(PropertyExchange& exchange, std::shared_ptr<const T>& shared, Fields fields) {
  if (exchange.IsLoading()) shared = std::make_shared<T>();
  fields(const_cast<T&>(*shared));
}

void ExchangeAxis(PropertyExchange& exchange, AxisInfo& axis);
void ExchangeTransform(PropertyExchange& exchange, AxisTransform& transform);
void ExchangeGrid(PropertyExchange& exchange, CalibrationGridRecord& grid);
void ExchangeCorrected(PropertyExchange& exchange, std::optional<CorrectedImageMapping>& mapping);
void ExchangePerspective(PropertyExchange& exchange, std::optional<PerspectiveMapping>& mapping);
// Without the fits.
void ExchangeMicroplanes(PropertyExchange& exchange, MicroplaneMapping& mapping);
void ExchangeView(PropertyExchange& exchange, ImageSampleRecord& view, int32_t version);

// A load gives the contours, of which LoadedRegion makes a region once the image's size is known.
AutoROI ExchangeRegion(PropertyExchange& exchange, const Region& region);
Region LoadedRegion(const ROI_struct* roi, const CalibrationData& data);

// With the table's own copy of the scaling method and the correction region, which a load puts
// into the options.
void ExchangeTable(PropertyExchange& exchange, CalibrationData& data);

}  // namespace Calibration
