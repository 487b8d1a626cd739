/*
 * Translates what C callers pass, such as file names, colour tables and option structs, into the
 * values that the file services take. An unusable file name is reported by throwing, whereas a
 * null colour table or null TIFF options count as empty or default.
 */
#include "io/file_options.h"

#include <algorithm>
#include <utility>

#include "zr/dsc/strings.h"

namespace {

constexpr size_t kColourTableSize = 256;

constexpr std::pair<const char*, std::string_view> kTypeOfExtension[] = {
    {"BMP", "BMP"}, {"TIF", "TIFF"},  {"TIFF", "TIFF"}, {"JPG", "JPEG"},     {"JPEG", "JPEG"},
    {"PNG", "PNG"}, {"TQMX", "TQMX"}, {"TQX", "TQMX"},  {"JP2", "JPEG2000"},
};

}  // namespace

std::string_view FileTypeOfName(const char* fileName) {
  ThrowUnless(fileName, kNullPointer);
  const std::string_view name = fileName;
  // In "a.bmp.png" the last dot decides, giving PNG; "a." leaves an empty extension that matches
  // no entry.
  const size_t dot = name.rfind('.');
  ThrowUnless(dot != name.npos, kFileTypeNotSupported);
  for (const auto& [extension, typeName] : kTypeOfExtension) {
    if (zr::dsc::CompareIgnoringCase(fileName + dot + 1, extension) == 0) return typeName;
  }
  throw kFileTypeNotSupported;
}

std::vector<PaletteEntry_struct> PaletteOf(const RGB_struct* colourTable) {
  std::vector<PaletteEntry_struct> palette;
  for (const RGB_struct& colour : std::span(colourTable, colourTable ? kColourTableSize : 0)) {
    palette.push_back(PaletteEntryOf(colour));
  }
  return palette;
}

int32_t StoreColourTable(FilePalette palette, RGB_struct* colourTable) {
  // Limits the writes to the 256 entries of a caller's table; entries past the returned count keep
  // their old contents.
  palette = palette.first(std::min(palette.size(), kColourTableSize));
  for (const auto& entry : palette) *colourTable++ = ColourOf(entry);
  return int32_t(palette.size());
}

TiffOptions TiffOptionsOf(const TIFFWriteOptions_struct* options) {
  if (!options) return {};
  return {options->rowsPerStrip, options->photometric, options->compression};
}
