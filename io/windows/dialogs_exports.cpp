/*
 * Shows two kinds of dialog, one in which the user draws a region on an image and one in which
 * files are chosen, for C callers and for the host. The exported functions gather their arguments
 * into a ConstructorOptions or a LoadDialogRequest, run the dialog and spread the answer over
 * their outputs. Two overloads of AskForPaths build the file request, one from C strings and one
 * from host handles. Closing the file dialog without a choice gives an empty list of paths and
 * counts as success.
 */
#include <filesystem>
#include <sstream>

#include "frame/calls/export.h"
#include "io/overlays/drawing_arguments.h"
#include "io/regions/roi_colour.h"
#include "io/string_list.h"
#include "io/windows/window_arguments.h"
#include "platform/host/windows/load_dialog.h"
#include "private/dialogs.h"

using namespace zrlumwnd;

namespace {

using Paths = std::vector<std::string>;

// Shared by both option structs, which have the fields read here in common. Returns whether the
// user confirmed.
template <class Options>
bool Construct(const GRImage_struct* image, ROI_struct* roi, uint32_t initialTool,
               const ToolWindowOptions* tools, const Options* given, uint32_t maxContourCount) {
  // A limit of 0 means no limit and becomes UINT32_MAX.
  ConstructorOptions options{.tools = ToolsOf(tools),
                             .maxContourCount = maxContourCount ? maxContourCount : UINT32_MAX};
  // The initial tool must be among the offered ones and is put first by trading places: tools A,
  // B, C with C as the initial one become C, B, A.
  const auto initial = std::ranges::find(options.tools, initialTool);
  ThrowUnless(initial != options.tools.end(), kBadToolOrDegreesOfFreedom);
  std::iter_swap(options.tools.begin(), initial);
  // Without options the window, title and palette keep the defaults of ConstructorOptions.
  if (given) {
    options.window = given->window;
    options.title = TextOf(given->title);
    options.palette = PaletteOfType(given->paletteType, given->palette, given->colourCount);
  }
  return ConstructROI(image, options, roi);
}

// Index 2 gives "Load"; 4 and above throw kBadButtonLabel, before any dialog is shown.
std::string LabelAt(uint32_t index) {
  constexpr const char* kLabels[] = {"OK", "Open", "Load", "Select"};
  ThrowUnless(index < std::size(kLabels), kBadButtonLabel);
  return kLabels[index];
}

Paths AskForPaths(const char* folder, const char* patterns, const char* fileTypes,
                  const char* title, bool multiple, uint32_t label) {
  LoadDialogRequest request{std::string(TextOf(title)), LabelAt(label), std::string(TextOf(folder)),
                            std::string(TextOf(patterns)), multiple};
  // The file types count only when no patterns are given; otherwise the stream is empty and the
  // loop does not run.
  std::istringstream types(request.patterns.empty() && fileTypes ? fileTypes : "");
  // Names and patterns alternate, and the names are dropped: "Bitmap|*.bmp|PNG|*.png" gives
  // "*.bmp;*.png;". The last pattern needs no closing bar. A name without a pattern ends the loop
  // and adds nothing.
  for (std::string name, pattern; std::getline(std::getline(types, name, '|'), pattern, '|');)
    request.patterns += pattern + ';';
  return LoadImageDialog(request);
}

Paths AskForPaths(GWHandle title, uint32_t label, GWHandle folder, GWHandle typePatterns,
                  GWHandle patterns, bool multiple, uint8_t* cancelled) {
  LoadDialogRequest request{std::string(HostString(title)), LabelAt(label),
                            std::string(HostString(folder)), std::string(HostString(patterns)),
                            multiple};
  // The choice of list is made once, before the first pass, so the patterns appended in the loop
  // do not affect it. Patterns given by the host take precedence over the type patterns.
  for (const GWHandle pattern :
       HostElements<const GWHandle>(request.patterns.empty() ? typePatterns : nullptr))
    request.patterns.append(HostString(pattern)) += ';';
  Paths paths = LoadImageDialog(request);
  // No path at all is the sign of a cancelled dialog.
  SetIfGiven(cancelled, paths.empty());
  return paths;
}

// An empty text stands for a cancelled dialog, so the callers need no case for it.
std::string FirstOf(const Paths& paths) { return paths.empty() ? "" : paths.front(); }

void AskForOneFile(GWHandle title, uint32_t label, GWHandle folder, GWHandle typePatterns,
                   GWHandle patterns, GWHandle path, GWHandle fileName, uint8_t* cancelled) {
  // After a cancelled dialog the path is empty, and so is the file name taken from it; both
  // outputs are still written.
  const std::filesystem::path chosen = FirstOf(
      AskForPaths(title, label, folder, typePatterns, patterns, /*multiple=*/false, cancelled));
  CZRGWArray<char>(path)->Assign(chosen.native());
  CZRGWArray<char>(fileName)->Assign(chosen.filename().native());
}

void AskForFiles(GWHandle title, uint32_t label, GWHandle folder, GWHandle typePatterns,
                 GWHandle patterns, GWHandle paths, GWHandle firstPath, uint8_t* cancelled) {
  const Paths chosen =
      AskForPaths(title, label, folder, typePatterns, patterns, /*multiple=*/true, cancelled);
  const CZRGWArray<TypedArray1D<char>> list(paths);
  // Sized to the number of chosen files before the texts are assigned. A cancelled dialog leaves
  // an empty array and an empty first path.
  list->Resize(chosen.size());
  for (size_t i = 0; i < chosen.size(); ++i) (*list)[i].Assign(chosen[i]);
  CZRGWArray<char>(firstPath)->Assign(FirstOf(chosen));
}

}  // namespace

extern "C" int ovraConstructROI(const GRImage_struct* image, ROI_struct* roi, uint32_t initialTool,
                                const ToolWindowOptions* tools,
                                const ConstructROIOptions_struct* options, int32_t* confirmed) {
  return CCall(40135, {NotNull(roi)}, [&] {
    // Written after the dialog has returned, so a failed call leaves `confirmed` untouched.
    SetIfGiven(confirmed,
               Construct(image, roi, initialTool, tools, options, /*maxContourCount=*/0));
  });
}

extern "C" int ovraConstructROI2(const GRImage_struct* image, ROI_struct* roi, uint32_t initialTool,
                                 const ToolWindowOptions* tools,
                                 const ConstructROIOptions2_struct* options, int32_t* confirmed) {
  return CCall(40287, {NotNull(roi)}, [&] {
    // Without options the limit is one contour. With options, a constructorOption of 0 reaches
    // Construct as no limit.
    SetIfGiven(confirmed, Construct(image, roi, initialTool, tools, options,
                                    options ? options->constructorOption : 1));
  });
}

extern "C" void GW_ConstructROI(int32_t window, const char* title, const GW_GRImage_struct* image,
                                GWHandle palette, GWHandle tools, int32_t* confirmed, GW_ROI* roi,
                                GW_Error_struct* error) {
  // Taken out of the wrapper before the checks, because Require needs it. A null wrapper is passed
  // on as a null image for IsImage to judge.
  const GRImage_struct* shown = image ? image->image : nullptr;
  GWCall(40134, error, {Require(IsImage(shown), kNotAnImage), NotNull(roi)}, [&] {
    // The dialog works on a copy, so an error leaves the host's region as it was.
    const AutoROI region = AutoROI::OrEmpty(roi);
    // Contours that the region already holds are recoloured too, not just those drawn in the
    // dialog.
    SetROIColour(region, ToolColour());
    const ConstructorOptions options{
        window, std::string(TextOf(title)),
        CallersPalette(HostElements<const PaletteEntry_struct>(palette)),
        CheckedTools(HostElements<const uint32_t>(tools))};
    SetIfGiven(confirmed, ConstructROI(shown, options, region));
    // Runs whether or not the user confirmed, so `confirmed` is what tells the host the two
    // outcomes apart.
    return ConvertToGWROI(region, roi);
  });
}

extern "C" char** ovraLoadImagePopup(const char* folder, const char* patterns,
                                     const char* fileTypes, const char* title, uint32_t multiple,
                                     uint32_t label, uint32_t, uint32_t, uint32_t, uint32_t,
                                     int32_t* cancelled, int32_t* count) {
  // Both are cleared first, so that after a failure they read 0 and the null result is not
  // mistaken for a cancelled dialog.
  SetIfGiven(cancelled, 0);
  SetIfGiven(count, 0);
  return CCallReturning(40298, {}, [&] {
    const Paths paths = AskForPaths(folder, patterns, fileTypes, title, multiple, label);
    // Cancelling gives a null list with `cancelled` at 1 and a count of 0. Two files give a list
    // of two texts and a count of 2, in one result that the caller owns.
    CallerResult<char*> list = paths.empty() ? nullptr : StringListForCaller(paths);
    SetIfGiven(cancelled, paths.empty());
    SetIfGiven(count, paths.size());
    return list;
  });
}

extern "C" int Ord_306(const char* folder, const char* patterns, const char* fileTypes,
                       const char* title, uint32_t multiple, uint32_t label, char*** paths,
                       uint32_t* count) {
  // There is no separate flag for cancelling: the caller sees a count of 0. Both outputs are
  // required, and neither is written when the dialog fails.
  return CCall(40181, {NotNull(paths, count)}, [&] {
    const Paths chosen = AskForPaths(folder, patterns, fileTypes, title, multiple, label);
    *paths = StringListForCaller(chosen).release();
    *count = uint32_t(chosen.size());
  });
}

extern "C" void GW_LoadImageDialog(GWHandle title, uint32_t label, GWHandle folder,
                                   GWHandle typePatterns, GWHandle patterns, void*, GWHandle,
                                   GWHandle path, GWHandle fileName, uint8_t* cancelled,
                                   GW_Error_struct* error) {
  // The unnamed pointer and handle in the signature are not used. The single-file variants below
  // run this same routine under the same call number.
  GWCall(40297, error, {}, [&] {
    AskForOneFile(title, label, folder, typePatterns, patterns, path, fileName, cancelled);
  });
}

extern "C" void Priv_GW_LoadImageDialog(GWHandle title, uint32_t label, GWHandle folder,
                                        GWHandle typePatterns, GWHandle patterns, void*, GWHandle,
                                        GWHandle path, GWHandle fileName, uint8_t* cancelled,
                                        GW_Error_struct* error) {
  GWCall(40297, error, {}, [&] {
    AskForOneFile(title, label, folder, typePatterns, patterns, path, fileName, cancelled);
  });
}

extern "C" void Priv_GW_LoadImageDialogByOrdinal(GWHandle title, uint32_t label, GWHandle folder,
                                                 GWHandle typePatterns, GWHandle patterns, void*,
                                                 GWHandle, GWHandle path, GWHandle fileName,
                                                 uint8_t* cancelled, GW_Error_struct* error) {
  GWCall(40297, error, {}, [&] {
    AskForOneFile(title, label, folder, typePatterns, patterns, path, fileName, cancelled);
  });
}

extern "C" void GW_LoadImageDialog2(GWHandle title, uint32_t label, GWHandle folder,
                                    GWHandle typePatterns, GWHandle patterns, void*, GWHandle,
                                    GWHandle paths, GWHandle firstPath, uint8_t* cancelled,
                                    GW_Error_struct* error) {
  // Several files may be chosen here. The host gets all paths as an array and the first one again
  // as a text of its own.
  GWCall(40297, error, {}, [&] {
    AskForFiles(title, label, folder, typePatterns, patterns, paths, firstPath, cancelled);
  });
}

extern "C" void Priv_GW_LoadImageDialog2(GWHandle title, uint32_t label, GWHandle folder,
                                         GWHandle typePatterns, GWHandle patterns, void*, GWHandle,
                                         GWHandle paths, GWHandle firstPath, uint8_t* cancelled,
                                         GW_Error_struct* error) {
  GWCall(40297, error, {}, [&] {
    AskForFiles(title, label, folder, typePatterns, patterns, paths, firstPath, cancelled);
  });
}

extern "C" void LID2(GWHandle title, uint32_t label, GWHandle folder, GWHandle typePatterns,
                     GWHandle patterns, void*, GWHandle, GWHandle paths, GWHandle firstPath,
                     uint8_t* cancelled, GW_Error_struct* error) {
  // Same routine and call number as GW_LoadImageDialog2, so a change to AskForFiles reaches all
  // three exports.
  GWCall(40297, error, {}, [&] {
    AskForFiles(title, label, folder, typePatterns, patterns, paths, firstPath, cancelled);
  });
}
