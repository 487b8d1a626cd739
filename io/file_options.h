// What callers say about a file, in the form that the file services take.
#pragma once

#include <string_view>
#include <vector>

#include "platform/services/files/image_files.h"

// The type name for WriteImage that the name's last extension stands for, in any case.
// Throws kNullPointer or kFileTypeNotSupported.
std::string_view FileTypeOfName(const char* fileName);

// From a C caller's 256 colours; null gives an empty palette.
std::vector<PaletteEntry_struct> PaletteOf(const RGB_struct* colourTable);
// Writes at most 256 colours, with alpha 0, and returns their number.
int32_t StoreColourTable(FilePalette palette, RGB_struct* colourTable);

// Null gives the defaults.
TiffOptions TiffOptionsOf(const TIFFWriteOptions_struct* options);
