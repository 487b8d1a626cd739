/*
 * Lets the host read and write a session's settings, mostly through calls that take a write flag.
 * A write stores the arguments first, and then reads and writes alike fill the same arguments from
 * the settings, so the caller gets back what is now stored. Single properties go through two
 * shared helpers that check the property against the node's type. The threshold calls move whole
 * groups and, on a write, choose the strategy too.
 */
#include <algorithm>

#include "frame/objects/host_array.h"
#include "ocr/interface/calls.h"
#include "platform/kernels/numbers.h"

using namespace Ocr;

namespace {

using S = Settings;

// The values index kMismatches, as the row for the property's type and as the column for the
// node's, so a change of order here needs the same change there.
enum NodeType { kBoolean, kNumber, kString };

// A property not named here counts as a number, so a new boolean or string property must be added.
NodeType TypeOf(uint32_t property) {
  if (property == OVRA_OCR_SUBSTITUTION) return kString;
  const bool isBoolean = property == OVRA_OCR_REJECT_BORDER ||
                         property == OVRA_OCR_CUT_AT_WEAKEST_COLUMN ||
                         property == OVRA_OCR_READ_LINES || property == OVRA_OCR_SHORTEST_CUT;
  return isBoolean ? kBoolean : kNumber;
}

// Throws unless the node suits the property. OVRA_OCR_REJECT_BORDER through the number node finds
// row kBoolean, column kNumber and throws kOcrBooleanNotNumber, while OVRA_OCR_READ_LINES through
// the same node throws kOcrUnknownProperty because the second table lists it.
void CheckProperty(uint32_t property, NodeType node) {
  // By the property's type and the node's.
  constexpr Status kMismatches[3][3] = {{kSuccess, kOcrBooleanNotNumber, kOcrBooleanNotString},
                                        {kOcrNumberNotBoolean, kSuccess, kOcrNumberNotString},
                                        {kOcrStringNotBoolean, kOcrStringNotNumber, kSuccess}};
  constexpr uint32_t kUnknownToOtherNodes[] = {OVRA_OCR_EROSIONS, OVRA_OCR_THRESHOLD_STRATEGY,
                                               OVRA_OCR_READ_LINES, OVRA_OCR_SHORTEST_CUT};
  // Comes before the lookup because TypeOf takes an unknown value for a number, which the number
  // node would then accept. OVRA_OCR_SPACE_GAP has to stay the highest property.
  ThrowUnless(property <= OVRA_OCR_SPACE_GAP, kOcrUnknownProperty);
  if (const Status mismatch = kMismatches[TypeOf(property)][node]) {
    throw std::ranges::count(kUnknownToOtherNodes, property) ? kOcrUnknownProperty : mismatch;
  }
}

Step Accessing(const Session* set, bool write) { return write ? Changing(set) : Using(set); }

void WordProperty(NodeType node, const uint32_t* session, bool write, uint32_t property,
                  int32_t* value, GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  Session* set = SessionOf(session);
  const auto access = [&] {
    CheckProperty(property, node);
    const Setting setting = SettingOfProperty(property);  // null for the character count
    // The character count has no setting behind it, so a write must stop here, before Set would
    // get a null member pointer.
    ThrowUnless(setting || !write, kOcrPropertyNotWritable);
    if (write) set->settings.Set(setting, *value);
    *value = setting ? set->settings.*setting : int32_t(set->characters.all().size());
  };
  GWCall(1058, error, {Accessing(set, write), NotNull(value)}, access, name);
}

// The two string exports differ only in notOneByte, the status thrown when a write brings anything
// but one byte.
void StringProperty(Status notOneByte, const uint32_t* session, bool write, uint32_t property,
                    GWHandle value, GW_Error_struct* error,
                    const char* name = __builtin_FUNCTION()) {
  Session* set = SessionOf(session);
  const auto access = [&] {
    CheckProperty(property, kString);
    const CZRGWArray<char> text(value);
    // Only a write needs exactly one byte, and the check also makes sure that (*text)[0] exists.
    // On a read the array's content is just replaced.
    ThrowUnless(!write || text->size() == 1, notOneByte);
    if (write) set->settings.Set(&S::substitution, (*text)[0]);
    text->Assign(std::array{char(set->settings.substitution)});
  };
  GWCall(1058, error, {Accessing(set, write)}, access, name);
}

void StoreAutomatic(const GW_OcrAutoThreshold& automatic, Settings& settings) {
  settings.Set(&S::blockCount, automatic.blockCount);
  settings.SetAutoLimits({automatic.lower, automatic.upper});
  settings.Set(&S::darkCharacters, automatic.darkCharacters);
  settings.Set(&S::thresholdMethod, automatic.histogramTails);
  settings.Set(&S::dualThreshold, automatic.dualThreshold);
}

}  // namespace

extern "C" void GW_Boolean_Property(const uint32_t* session, uint32_t write, uint32_t property,
                                    int32_t* value, GW_Error_struct* error) {
  WordProperty(kBoolean, session, write, property, value, error);
}

extern "C" void GW_I32_Property(const uint32_t* session, uint32_t write, uint32_t property,
                                int32_t* value, GW_Error_struct* error) {
  WordProperty(kNumber, session, write, property, value, error);
}

extern "C" void GW_String_Property(const uint32_t* session, uint32_t write, uint32_t property,
                                   GWHandle value, GW_Error_struct* error) {
  StringProperty(kOcrNotOneCharacter, session, write, property, value, error);
}

extern "C" void GW_String_PropertyNG(const uint32_t* session, uint32_t write, uint32_t property,
                                     GWHandle value, GW_Error_struct* error) {
  StringProperty(kOcrNotOneMultibyteCharacter, session, write, property, value, error);
}

extern "C" void GW_ThresholdData(const uint32_t* session, uint32_t write, uint32_t* mode,
                                 GW_FloatRange* fixed, GW_OcrAutoThreshold* automatic,
                                 GW_Error_struct* error) {
  Session* set = SessionOf(session);
  GWCall(1071, error, {Accessing(set, write), NotNull(mode, fixed, automatic)}, [&] {
    Settings& s = set->settings;
    if (write) {
      s.Set(&S::thresholdMode, *mode);
      // Only the numbers of the chosen mode are stored: the automatic block is ignored in fixed
      // mode, the fixed range otherwise. Both are then overwritten below with the stored values.
      const GreyRange range{Saturate<int32_t>(fixed->minimum), Saturate<int32_t>(fixed->maximum)};
      *mode == OVRA_OCR_FIXED ? s.SetFixedRange(range) : StoreAutomatic(*automatic, s);
      // A write also selects the strategy, here and in the local and colour calls, so among these
      // three the last to write wins.
      s.Set(&S::strategy, OVRA_OCR_GLOBAL);
    }
    *mode = s.thresholdMode;
    *fixed = {float(s.fixedRange.lower), float(s.fixedRange.upper)};
    *automatic = {uint8_t(s.darkCharacters),  s.blockCount,
                  s.autoLimits.lower,         s.autoLimits.upper,
                  uint8_t(s.thresholdMethod), uint8_t(s.dualThreshold)};
  });
}

extern "C" void GW_ThresholdDataLocal(const uint32_t* session, uint32_t write, uint32_t* method,
                                      GW_OcrLocalThreshold* local, double* deviationFactor,
                                      GW_Error_struct* error) {
  Session* set = SessionOf(session);
  GWCall(40545, error, {Accessing(set, write), NotNull(method, local, deviationFactor)}, [&] {
    LocalStrategy& own = set->settings.local;
    if (write) {
      // Filled by position: darkCharacters lands in objectType and comes back from there below.
      own = {int32_t(local->width), int32_t(local->height), *deviationFactor, *method,
             local->darkCharacters};
      set->settings.Set(&S::strategy, OVRA_OCR_LOCAL);
    }
    *method = own.method;
    *local = {own.objectType, uint32_t(own.windowWidth), uint32_t(own.windowHeight)};
    *deviationFactor = own.deviationFactor;
  });
}

extern "C" void GW_ThresholdDataColor(const uint32_t* session, uint32_t write, uint32_t* colorMode,
                                      ColorPlaneRange* ranges, GW_Error_struct* error) {
  Session* set = SessionOf(session);
  GWCall(40546, error, {Accessing(set, write), NotNull(colorMode, ranges)}, [&] {
    ColourStrategy& own = set->settings.colour;
    if (write) {
      // The caller's array must hold three ranges, for a read as well, since the answer is copied
      // back into it.
      own = {*colorMode, {ranges[0], ranges[1], ranges[2]}};
      set->settings.Set(&S::strategy, OVRA_OCR_COLOR);
    }
    *colorMode = own.mode;
    std::ranges::copy(own.ranges, ranges);
  });
}

extern "C" void GW_SetValidCharacters(const uint32_t* session, GWHandle positions,
                                      GW_Error_struct* error) {
  Session* set = SessionOf(session);
  GWCall(1073, error, {Changing(set)}, [&] {
    // The count is set first, and the positions are then filled from 0 in the host's order, so the
    // array's third element goes to position 2.
    set->settings.valid.SetCount(HostCount(positions));
    size_t position = 0;
    for (const auto& [kind, characters] : HostElements<const GW_ValidCharacters>(positions)) {
      set->settings.valid.Set(position++, kind, HostString(characters));
    }
  });
}
