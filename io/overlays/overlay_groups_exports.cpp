/*
 * Clears, copies and merges overlay groups between images, and reads or sets the properties and
 * colours of a group. The ovra functions take a single group as C text, while most GW functions
 * take a handle to a list of names; both are turned into a list of string views for the overlay
 * services. Those views do not own their text, so the caller's strings must stay unchanged until
 * the call returns. An empty list means that the caller singled out no group.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/overlays.h"
#include "io/overlays/drawing_arguments.h"
#include "platform/services/drawing/overlay_painter.h"

namespace {

using Names = std::vector<std::string_view>;

// Null gives an empty list, but an empty string gives a list with one empty name, so the two are
// different requests to the service.
Names OneOrAll(const char* group) { return group ? Names{group} : Names{}; }

// Keeps the host's order and any duplicates. GW_MergeOverlay sends a null handle through here to
// merge without naming groups.
Names HostNames(GWHandle strings) {
  Names names;
  for (const GWHandle name : HostElements<const GWHandle>(strings))
    names.push_back(HostString(name));
  return names;
}

// Turns key and value pairs into the fixed property array. Properties that no pair mentions keep
// the value zero, so an empty list yields all zeros, not the image's current settings.
OverlayProperties HostProperties(GWHandle pairs) {
  OverlayProperties properties{};
  std::array<bool, properties.size()> given{};
  for (const auto [key, value] : HostElements<const GW_OverlayProperty>(pairs)) {
    // Keys past the end fall on the last property. If there were four properties, keys 3 and 9
    // would both give index 3.
    const size_t index = std::min<size_t>(key, properties.size() - 1);
    // exchange marks the slot and returns its earlier mark, so the second pair for a slot throws.
    // The test uses the clamped index, so two different large keys also count as duplicates.
    ThrowUnless(!std::exchange(given[index], true), kDuplicateOverlayProperty);
    properties[index] = value;
  }
  return properties;
}

// Shared by the GW merge exports, so that they differ only in whether they pass groups.
Status MergeForHost(const GRImage_struct* source, GRImage_struct* destination, GWHandle palette,
                    GWHandle groups) {
  return MergeOverlays(source, destination,
                       CallersPalette(HostElements<const PaletteEntry_struct>(palette)),
                       HostNames(groups));
}

}  // namespace

extern "C" int ovraClearOverlay(GRImage_struct* image, const char* group) {
  return CCall(40162, {Write(image)}, [&] { return ClearOverlays(image, OneOrAll(group)); });
}

// The destination comes first in this signature, but the checks and the service take the source
// first. Keep the swap in mind when editing, as both are image pointers and only const tells them
// apart.
extern "C" int ovraCopyOverlay(GRImage_struct* destination, const GRImage_struct* source,
                               const char* group) {
  return CCall(40164, {Read(source), Write(destination)},
               [&] { return CopyImageOverlays(source, destination, OneOrAll(group)); });
}

// Has the same destination-first order as ovraCopyOverlay. The palette is a pointer with its own
// count, not a fixed-size table.
extern "C" int ovraMergeOverlay(GRImage_struct* destination, const GRImage_struct* source,
                                const RGB_struct* palette, uint32_t paletteCount,
                                const char* group) {
  return CCall(40224, {Read(source), Write(destination)}, [&] {
    return MergeOverlays(source, destination, CallersPalette(CallerElements(palette, paletteCount)),
                         OneOrAll(group));
  });
}

extern "C" int ovraSetOverlayProperties(GRImage_struct* image, const char* group,
                                        const OverlayProperties_struct* properties) {
  return CCall(40397, {Write(image), NotNull(properties)}, [&] {
    // to_array copies the struct's fixed array into a std::array, so a change in the number of
    // properties on one side fails to compile.
    return SetOverlayProperties(image, OneOrAll(group), std::to_array(properties->values));
  });
}

extern "C" int ovraGetOverlayProperties(const GRImage_struct* image, const char* group,
                                        OverlayProperties_struct* properties) {
  return CCall(40396, {Read(image), NotNull(properties)}, [&] {
    // The values are read into a local first and copied out only on success, so a failed call
    // leaves the caller's struct as it was.
    OverlayProperties values;
    ThrowIfError(GetOverlayProperties(image, TextOf(group), &values));
    std::ranges::copy(values, properties->values);
  });
}

extern "C" int ovraSetOverlayColor(GRImage_struct* image, const SetOverlayColorInfo_struct* groups,
                                   int32_t count) {
  // A null list is accepted only when count is zero or negative; null with a count of 3 fails with
  // kNullPointer.
  return CCall(40659, {Write(image), Require(groups || count <= 0, kNullPointer)}, [&] {
    // Stops at the first entry that fails. Entries before it have already been applied, and this
    // loop does not undo them.
    for (const SetOverlayColorInfo_struct& info : CallerElements(groups, count))
      ThrowIfError(SetOverlayColour(image, TextOf(info.group), HostColour(info.colour)));
  });
}

extern "C" void GW_ClearImageOverlay2(GW_GRImage_struct* image, GW_Error_struct* error,
                                      GWHandle groups) {
  GWCall(40161, error, {Write(image)},
         [&](auto* on) { return ClearOverlays(on, HostNames(groups)); });
}

// Names no groups and leaves the choice to the default argument of ClearOverlays.
extern "C" void GW_ClearImageOverlay(GW_GRImage_struct* image, GW_Error_struct* error) {
  GWCall(40161, error, {Write(image)}, [](auto* on) { return ClearOverlays(on); });
}

// Takes the names as an array of byte arrays, reached through a pointer to the array pointer,
// where GW_ClearImageOverlay2 takes a host handle.
extern "C" void GW_ClearImageOverlayCommon(GW_GRImage_struct* image, GW_Error_struct* error,
                                           Array1D* const* groups) {
  GWCall(40161, error, {Write(image), NotNull(groups)}, [&](auto* on) {
    Names names;
    for (const Array1D* name : ElementsOf<Array1D*>(*groups)) {
      const auto bytes = ElementsOf<char>(name);
      // Each view is built from a pointer and a size, so the name needs no terminating zero and
      // may contain one.
      names.emplace_back(bytes.data(), bytes.size());
    }
    return ClearOverlays(on, names);
  });
}

// The callback's parameters follow the order of the checks: from belongs to the source and to to
// the destination. Reordering one without the other would swap the images.
extern "C" void GW_CopyImageOverlay2(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination, GW_Error_struct* error,
                                     GWHandle groups) {
  GWCall(40163, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return CopyImageOverlays(from, to, HostNames(groups)); });
}

extern "C" void GW_CopyImageOverlay(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                    GW_Error_struct* error) {
  GWCall(40163, error, {Read(source), WriteOrInPlace(destination)},
         [](auto* from, auto* to) { return CopyImageOverlays(from, to, {}); });
}

extern "C" void GW_MergeOverlay2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 GWHandle palette, GW_Error_struct* error, GWHandle groups) {
  GWCall(40223, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return MergeForHost(from, to, palette, groups); });
}

// Does the same work under the same call number as GW_MergeOverlay2, so a change to one normally
// belongs in both.
extern "C" void GW_MergeOverlay2NG(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   GWHandle palette, GW_Error_struct* error, GWHandle groups) {
  GWCall(40223, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return MergeForHost(from, to, palette, groups); });
}

extern "C" void GW_MergeOverlay(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                GWHandle palette, GW_Error_struct* error) {
  GWCall(40223, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return MergeForHost(from, to, palette, /*groups=*/nullptr); });
}

// Both lists are converted before the service is called, so a duplicate key throws before any
// group is changed.
extern "C" void GW_SetOverlayProperties(GW_GRImage_struct* image, GWHandle groups,
                                        GWHandle properties, GW_Error_struct* error) {
  GWCall(1088, error, {Write(image)}, [&](auto* on) {
    return SetOverlayProperties(on, HostNames(groups), HostProperties(properties));
  });
}

extern "C" void GW_GetOverlayProperties(const GW_GRImage_struct* image, GWHandle group,
                                        GWHandle properties, GW_Error_struct* error) {
  GWCall(1087, error, {Read(image)}, [&](auto* of) {
    OverlayProperties values;
    ThrowIfError(GetOverlayProperties(of, HostString(group), &values));
    // The host array is touched only after the values were read successfully. It is then resized
    // to one pair per property, with keys running from 0 upwards, which is the form HostProperties
    // reads back.
    const CZRGWArray<GW_OverlayProperty> pairs(properties);
    pairs->Resize(values.size());
    for (uint32_t key = 0; key < values.size(); ++key) (*pairs)[key] = {key, values[key]};
  });
}

extern "C" void GW_SetOverlayColor(GW_GRImage_struct* image, GWHandle colourInfos,
                                   GW_Error_struct* error) {
  // Applies the entries one by one and stops at the first failure, keeping those already set, as
  // ovraSetOverlayColor does.
  GWCall(40658, error, {Write(image)}, [&](auto* on) {
    for (const GW_OverlayColorInfo& info : HostElements<const GW_OverlayColorInfo>(colourInfos))
      ThrowIfError(SetOverlayColour(on, HostString(info.group), HostColour(info.colour)));
  });
}
