#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/palettes.h"
#include "io/file_options.h"
#include "io/overlays/drawing_arguments.h"

extern "C" ColorTable_struct* ovraGetPalette(uint32_t type) {
  return CCallReturning(40585, {}, [&] {
    const FullPalette palette = PredefinedPalette(type);
    auto table = NewResult<ColorTable_struct, &ColorTable_struct::colours>();
    table->colours = NewResult<RGB_struct>(palette.size()).release();
    table->count = StoreColourTable(palette, table->colours);
    return table;
  });
}

extern "C" void GW_GetPalette(uint32_t type, GWHandle palette, GW_Error_struct* error) {
  GWCall(223, error, {},
         [&] { CZRGWArray<PaletteEntry_struct>(palette)->Assign(PredefinedPalette(type)); });
}

extern "C" void GW_GetPalette2(uint32_t type, uint32_t, GWHandle palette, GW_Error_struct* error) {
  GWCall(223, error, {},
         [&] { CZRGWArray<PaletteEntry_struct>(palette)->Assign(PredefinedPalette(type)); });
}

extern "C" void GW_CreatePalette(GWHandle points, uint32_t, GWHandle palette, uint32_t,
                                 GW_Error_struct* error) {
  GWCall(223, error, {}, [&] {
    std::vector<PaletteStop> stops;
    for (const auto [colour, level] : HostElements<const PaletteColorPoint_struct>(points))
      stops.push_back({PaletteEntryOf(HostColour(colour)), level});
    CZRGWArray<PaletteEntry_struct>(palette)->Assign(PaletteThrough(stops));
  });
}
