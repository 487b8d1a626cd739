// Frames from the acquisition driver; ovra/acquisition.h has the rules. Failures are thrown, the
// driver's own codes among them, and callers hold the locks.
#pragma once

#include <span>

#include "ovra/types.h"

void SnapImage(uint32_t session, GRImage_struct* image, const RectBounds& area);
void EasyAcquireImage(const char* interfaceName, GRImage_struct* image);

void SetupGrabArea(uint32_t session, const RectBounds& area);
void GrabImage(uint32_t session, GRImage_struct* image, bool immediate);

enum class BufferList { kRing, kSequence };
void SetupAcquisitionBuffers(uint32_t session, std::span<GRImage_struct* const> images,
                             uint32_t skipCount, const RectBounds& area, BufferList kind);
// Both return the number of the frame that they got.
int32_t CopyRingBuffer(uint32_t session, GRImage_struct* image, int32_t wanted,
                       const RectBounds& area);
int32_t ExtractRingBuffer(uint32_t session, int32_t wanted, GRImage_struct** image);
