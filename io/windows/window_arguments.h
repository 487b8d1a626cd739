// Tools and palettes as the callers of the window functions pass them.
#pragma once

#include "frame/objects/host_array.h"
#include "platform/host/windows/windows.h"

// Throws on a bad tool and otherwise hands it back, so the check can stand inside an assignment or
// a for_each.
inline uint32_t CheckedTool(uint32_t tool) {
  ThrowUnless(zrlumwnd::IsTool(tool), kBadToolOrDegreesOfFreedom);
  return tool;
}

inline std::vector<uint32_t> CheckedTools(std::span<const uint32_t> tools) {
  std::ranges::for_each(tools, CheckedTool);
  return {tools.begin(), tools.end()};
}

// Null options give the default tools, and nothing is read through the pointer.
inline std::vector<uint32_t> ToolsOf(const ToolWindowOptions* options) {
  return options ? CheckedTools(CallerElements(options->tools, options->count))
                 : zrlumwnd::DefaultTools();
}

// For a predefined type, colours and count go unread.
inline FullPalette PaletteOfType(uint32_t type, const RGB_struct* colours, int64_t count) {
  return type == kCallersPalette ? CallersPalette(CallerElements(colours, count))
                                 : PredefinedPalette(type);
}
