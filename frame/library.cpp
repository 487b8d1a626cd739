// What happens when the library is loaded and when the process ends, and its allocation functions.
#include <new>

#include "COMSupport/class_factory.h"
#include "frequency/fft_plan.h"
#include "platform/services/runtime/memory.h"

namespace {

// All that it touches is built at first use and never destroyed, so its place among the static
// objects does not matter. A failed registration does not keep the library from loading.
const struct Library {
  Library() {
    RegisterExtraInfoClassFactories(/*registering=*/true);
    RegisterOCRSessionClassFactory(/*registering=*/true);
  }
  ~Library() {
    ClearFFTPlanCache();
    RegisterOCRSessionClassFactory(/*registering=*/false);
    RegisterExtraInfoClassFactories(/*registering=*/false);
  }
} library;

}  // namespace

// The version script keeps these inside the library. Blocks pass between them and the standard
// library's own, which is sound because both are plain malloc blocks, but is not what the
// sanitizers' allocators accept.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
void* operator new(size_t bytes) {
  void* block;
  ThrowIfError(AllocateMemory(&block, bytes));
  return block;
}
void* operator new[](size_t bytes) { return operator new(bytes); }
void operator delete(void* block) noexcept { (void)DisposeMemory(block); }
void operator delete(void* block, size_t) noexcept { (void)DisposeMemory(block); }
void operator delete[](void* block) noexcept { (void)DisposeMemory(block); }
void operator delete[](void* block, size_t) noexcept { (void)DisposeMemory(block); }
#endif
