/*
 * Exports process-wide services: core counts, a list of the images, host strings made from memory,
 * and a few small queries. The bodies run inside CCall or GWCall, which differ in where the status
 * goes: the GW functions report it through their error argument. Pointers are dereferenced inside
 * the lambdas, so the listed null checks come first.
 */
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/process.h"
#include "platform/host/system.h"
#include "platform/services/images/image_list.h"
#include "platform/services/runtime/threads.h"
#include "private/process.h"

namespace {

// `requested` is a copy because ovraMulticoreOptions passes the same variable for both; a
// reference would change along with `cores`.
Status MulticoreOperation(uint32_t operation, uint32_t requested, uint32_t& cores) {
  if (operation > OVRA_USE_ALL_CORES) return kBadMulticoreOperation;
  if (operation == OVRA_GET_CORES) {
    cores = GetNumCores();
  } else {
    constexpr uint32_t kAllCores = 0;
    cores = SetNumCores(operation == OVRA_SET_CORES ? requested : kAllCores);
  }
  // A count of 0 stands for failure, and by then it has already been written to the caller's
  // variable.
  return cores > 0 ? kSuccess : kCannotSetCoreCount;
}

// Joins the names into one text and gives each record its offset and length there. For "part", ""
// and "mask 1" the offsets are 0, 4, 4 and the lengths 4, 0, 6.
void ListImages(TypedArray1D<char>& names, TypedArray1D<GW_ImageStatus>& records) {
  TypedArray1D<ListedImage> images;
  ThrowIfError(GetAllImageInfo(images.get()));
  std::string text;
  records.Resize(images.size());
  // Taken after Resize, which may move the elements; the loop must not resize them again.
  GW_ImageStatus* record = records.data();
  for (const auto& [name, type, width, height, border] : images) {
    *record++ = {uint32_t(text.size()), uint32_t(std::strlen(name)), type, width, height, border};
    text += name;
  }
  names.Assign(text);
}

}  // namespace

extern "C" int ovraMulticoreOptions(uint32_t operation, uint32_t* cores) {
  return CCall(621, {NotNull(cores)},
               [&] { return MulticoreOperation(operation, *cores, *cores); });
}

extern "C" void GW_MulticoreOptions(uint32_t operation, uint32_t requested, uint32_t* cores,
                                    GW_Error_struct* error) {
  GWCall(620, error, {NotNull(cores)},
         [&] { return MulticoreOperation(operation, requested, *cores); });
}

extern "C" int GetSystemNumCores() { return OnlineProcessorCount(); }

extern "C" void GW_Status(GWHandle names, GWHandle images, GW_Error_struct* error) {
  GWCall(267, error, {},
         [&] { ListImages(*CZRGWArray<char>(names), *CZRGWArray<GW_ImageStatus>(images)); });
}

// The address has no check here; null with a length of 1 still ends as kNullPointer, from
// GW_SetString_v2.
extern "C" void GW_MemPeek_v2(const void* address, uint32_t length, GWHandle* string,
                              GW_Error_struct* error) {
  GWCall(94, error, {}, [&] { return GW_SetString_v2(address, length, string); });
}

// The null check must stay, because strlen can't take null.
extern "C" void GW_CharPtrToString_v2(const char* text, GWHandle* string, GW_Error_struct* error) {
  GWCall(82, error, {NotNull(text)},
         [&] { return GW_SetString_v2(text, Lumeno::CheckedCount(std::strlen(text)), string); });
}

// Returns the number of characters written, or a negative value on failure, as printf does.
extern "C" int PrintfWrapper(const char* format, ...) {
  if (!format) return -1;
  va_list values;
  va_start(values, format);
  const int written = std::vprintf(format, values);
  va_end(values);
  return written;
}

// Null outputs are skipped, and the instruction set is also the return value.
extern "C" int Q417(int32_t* first, int32_t* second, int32_t* instructionSet) {
  SetIfGiven(first, 4);
  SetIfGiven(second, 3);
  SetIfGiven(instructionSet, GetInstructionSetFlag());
  return GetInstructionSetFlag();
}

// These entries stay outside CCall, so calling them leaves the last error as it was.
extern "C" void GW_DebugGetValue() {}
extern "C" void Priv_ClearAllMatchListCheckPoint() {}
extern "C" void Priv_GetCoarseMatchLocations() {}
extern "C" void Priv_GetKeysAndUsedPyrLevel() {}
extern "C" void Priv_SetFlagValue() {}
