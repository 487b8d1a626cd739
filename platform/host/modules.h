// Optional parts of the library that need libraries of their own. They lie beside it.
#pragma once

// The address of `function` in the module's file, which is loaded for good; null when that fails.
void* FindModuleFunction(const char* file, const char* function);

// Starts the definition of such a function.
#define MODULE_ENTRY extern "C" __attribute__((visibility("default")))
