/*
 * Connects the library with its host process. The host's runtime module and thread index are
 * stored for later lookups, and LoadImageControlVTable hands the host the callbacks of the image
 * control. The two overlay and region checks identify an object by its registered dispose
 * procedure, and UP_CloseZROVRA passes a request on to the driver.
 */
#include <algorithm>
#include <cstring>

#include "frame/calls/roi_result.h"
#include "platform/host/driver_module.h"
#include "platform/host/runtime_module.h"
#include "platform/host/windows/image_control.h"
#include "platform/host/windows/overlay_objects.h"
#include "platform/services/runtime/threads.h"
#include "private/host.h"

namespace {

using namespace zrlumwnd;

constexpr uint32_t kOldestHostVersion = 700;  // 7.0

int32_t TagThreadForHost() {
  GW_SetThreadCore();
  return 0;
}

// In the order of the host's table.
constexpr int32_t (*kImageControlCallbacks[])() = {
    InitImageControl,        SaveImageControl,       LoadImageControl,      UnloadImageControl,
    CopyImageControl,        TagThreadForHost,       HeapCheckImageControl, HowDrawImageControl,
    DrawImageControl,        MouseImageControl,      DoItImageControl,      DataPtrImageControl,
    HowDisplayImageControl,  DisplayValImageControl, PopUpImageControl,     PropertyImageControl,
    EditSelCoreImageControl, HowGenCodeImageControl, GenCodeImageControl,   MethodImageControl,
    GetPartNameImageControl, GenCodeImageControl2};

// Reads the top four hexadecimal digits as decimal ones and ignores the low 16 bits: 0x20158000
// gives 2, 0, 1, 5 and so 2015.
uint32_t DecodeHostVersion(uint32_t packed) {
  uint32_t version = 0;
  for (int shift = 28; shift >= 16; shift -= 4) version = version * 10 + (packed >> shift & 0xF);
  return version;
}

// Null passes as valid. A disposed object has no matching procedure any more and fails.
bool IsNullOrDisposedBy(const void* object, DisposeProc procedure) {
  SetThreadCore(ThreadTag::kC);
  return !object || FindDisposeProc(object) == procedure;
}

}  // namespace

// The services and the windows read the same stored values.
extern "C" void SetGWRTModule(void* module) { StoreGWRTModule(module); }
extern "C" void SetGWRTTLSIndex(uint32_t index) { StoreGWRTTLSIndex(index); }

extern "C" int LoadImageControlVTable(void*, uint32_t version, void*, void** table,
                                      int32_t tableBytes) {
  GW_SetThreadCore();
  const uint32_t hostVersion = DecodeHostVersion(version);
  // Stored before the version is judged, so a refused host's version is recorded too.
  SetGlyphworkVersion(hostVersion);
  // The size is signed; a negative one must be stopped here, as the division below would turn it
  // into a huge unsigned count.
  if (hostVersion < kOldestHostVersion || tableBytes < 4 || !table) return 1;
  // Fills whole entries that fit: with 8-byte pointers, 55 bytes take 6, and 4 bytes take none yet
  // still succeed.
  const size_t count = std::min(tableBytes / sizeof *table, std::size(kImageControlCallbacks));
  std::memcpy(table, kImageControlCallbacks, count * sizeof *table);
  return 0;
}

extern "C" int UP_CheckOverlay(const void* overlay) {
  return IsNullOrDisposedBy(overlay, DisposeOverlay);
}

extern "C" int UP_CheckROI(const void* roi) { return IsNullOrDisposedBy(roi, DisposeROIProc); }

extern "C" int UP_CloseZROVRA(uint32_t id, uint32_t freeResources) {
  SetThreadCore(ThreadTag::kC);
  return CallDriver("imgClose", id, freeResources);
}
