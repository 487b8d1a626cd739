// What happens when the library is loaded and when the process ends.
#include "COMSupport/class_factory.h"
#include "frequency/fft_plan.h"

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
