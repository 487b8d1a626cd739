// Lets a test program play the acquisition driver or the host's run-time.
#pragma once

#include <dlfcn.h>

// Starts the definition of a function that is found by its name in ThisProgram().
#define STAND_IN extern "C" __attribute__((visibility("default")))
#pragma GCC diagnostic ignored "-Wmissing-declarations"

inline void* ThisProgram() { return dlopen(nullptr, RTLD_LAZY); }
