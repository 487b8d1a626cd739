/*
 * Reads and writes the settings of a character set through numbered C entry points. Each puts its
 * work in a lambda and hands it to OrdinalCall with a list of steps that concern the session and
 * the pointers, with Using for reads and Changing for writes. Plain settings get their getter and
 * setter from one macro, while ranges, strategies and valid characters have functions written out.
 */
#include "ocr/interface/calls.h"
#include "platform/services/runtime/threads.h"
#include "private/ocr.h"

using namespace Ocr;

namespace {

// A few of the accessors mark the thread as a C caller's.
void TagThread(int ordinal) {
  if (ordinal >= 2094 && ordinal <= 2096) SetThreadCore(ThreadTag::kC);
}

// The default argument is evaluated where the call stands, so name holds the exported function's
// name and not that of this helper. Call it straight from the export.
template <class T>
int Get(const Session* set, Setting setting, T* value, const char* name = __builtin_FUNCTION()) {
  return OrdinalCall(
      {Given(set), NotNull(value), Using(set)}, [&] { *value = T(set->settings.*setting); }, name);
}

// Writes through Settings::Set instead of the field itself, the same path that the host's property
// calls take.
int Set(Session* set, Setting setting, int32_t value, const char* name = __builtin_FUNCTION()) {
  return OrdinalCall(
      {Given(set), Changing(set)}, [&] { set->settings.Set(setting, value); }, name);
}

// Both pointers are in the NotNull step, so a caller can't ask for one bound alone.
int GetRange(const Session* set, GreyRange Settings::*range, int32_t* lower, int32_t* upper,
             const char* name = __builtin_FUNCTION()) {
  const auto get = [&] {
    *lower = (set->settings.*range).lower;
    *upper = (set->settings.*range).upper;
  };
  return OrdinalCall({Given(set), Using(set), NotNull(lower, upper)}, get, name);
}

}  // namespace

// The first two arguments must be plain integer literals, since each is pasted into a function's
// name and also passed to TagThread as a value. The last is both the field of Settings and the
// name of the parameter.
#define OVRA_OCR_ACCESSORS(getter, setter, Type, name)                 \
  extern "C" int Ord_##getter(const CharSet_struct* set, Type* name) { \
    TagThread(getter);                                                 \
    return Get(set, &Settings::name, name);                            \
  }                                                                    \
  extern "C" int Ord_##setter(CharSet_struct* set, Type name) {        \
    TagThread(setter);                                                 \
    return Set(set, &Settings::name, int32_t(name));                   \
  }
OVRA_OCR_SETTINGS(OVRA_OCR_ACCESSORS)
#undef OVRA_OCR_ACCESSORS

extern "C" int Ord_2004(CharSet_struct* set, int32_t lower, int32_t upper) {
  return OrdinalCall({Given(set), Changing(set)}, [&] {
    set->settings.SetFixedRange({lower, upper});
  });
}

extern "C" int Ord_2005(const CharSet_struct* set, int32_t* lower, int32_t* upper) {
  return GetRange(set, &Settings::fixedRange, lower, upper);
}

extern "C" int Ord_2006(CharSet_struct* set, int32_t lower, int32_t upper) {
  return OrdinalCall({Given(set), Changing(set)}, [&] {
    set->settings.SetAutoLimits({lower, upper});
  });
}

extern "C" int Ord_2007(const CharSet_struct* set, int32_t* lower, int32_t* upper) {
  return GetRange(set, &Settings::autoLimits, lower, upper);
}

extern "C" int Ord_2090(CharSet_struct* set, uint32_t method, OcrWindow window,
                        double deviationFactor, uint32_t objectType) {
  return OrdinalCall({Given(set), Changing(set)}, [&] {
    // Filled by position in the order of LocalStrategy, not of the parameters: the method comes
    // fourth here and first there. The strategy setting stays as it was.
    set->settings.local = {window.width, window.height, deviationFactor, method, objectType};
  });
}

extern "C" int Ord_2091(const CharSet_struct* set, uint32_t* method, OcrWindow* window,
                        double* deviationFactor, uint32_t* objectType) {
  return OrdinalCall({Given(set), Using(set)}, [&] {
    const LocalStrategy& local = set->settings.local;
    SetIfGiven(method, local.method);
    SetIfGiven(window, OcrWindow{local.windowWidth, local.windowHeight});
    SetIfGiven(deviationFactor, local.deviationFactor);
    SetIfGiven(objectType, local.objectType);
  });
}

extern "C" int Ord_2092(CharSet_struct* set, uint32_t colorMode, ColorPlaneRange range1,
                        ColorPlaneRange range2, ColorPlaneRange range3) {
  return OrdinalCall({Given(set), Changing(set)}, [&] {
    // Replaces the mode and all three ranges together, so a caller who wants to change one range
    // has to pass the others again.
    set->settings.colour = {colorMode, {range1, range2, range3}};
  });
}

extern "C" int Ord_2093(const CharSet_struct* set, uint32_t* colorMode, ColorPlaneRange* range1,
                        ColorPlaneRange* range2, ColorPlaneRange* range3) {
  return OrdinalCall({Given(set), Using(set)}, [&] {
    const auto& [mode, ranges] = set->settings.colour;
    SetIfGiven(colorMode, mode);
    SetIfGiven(range1, ranges[0]);
    SetIfGiven(range2, ranges[1]);
    SetIfGiven(range3, ranges[2]);
  });
}

extern "C" int Ord_2054(const CharSet_struct* set, uint32_t* count) {
  return OrdinalCall({Given(set), NotNull(count), Using(set)},
                     [&] { *count = set->settings.valid.count(); });
}

extern "C" int Ord_2055(const CharSet_struct* set, OcrText characters, uint32_t* kind,
                        uint32_t position) {
  return OrdinalCall({Given(set), NotNull(characters, kind), Using(set)}, [&] {
    CopyToField(set->settings.valid.CustomAt(position), characters);
    *kind = set->settings.valid.KindAt(position);
  });
}
