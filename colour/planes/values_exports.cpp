/*
 * Converts single colours, lists and tables between packed 32-bit integers, plane triples and
 * colour modes. A change from one mode to another goes by way of RGB bytes, with RGBOf as the
 * first step, while TripleOf unpacks integers for the list and table calls. Calls that may end in
 * a CIE mode return wider values than bytes.
 */
#include <bit>

#include "colour/mode_arguments.h"
#include "frame/objects/host_array.h"
#include "gw/colour.h"
#include "platform/services/images/colour_rows.h"
#include "private/colour.h"

namespace {

// Bytes go last plane first, so on a little-endian machine plane1 lands in bits 16 to 23: the
// triple 1, 2, 3 with alpha 0 reads as 0x00010203.
TPixColor32_union Packed(ColorTriple colour, uint8_t alpha) {
  return {colour.plane3, colour.plane2, colour.plane1, alpha};
}

ColorTriple RGBOf(TPixColor32_union colour, int32_t mode) {
  return TripleToRGB({colour.plane1, colour.plane2, colour.plane3}, mode);
}

// Black needs no mode.
ColorTriple TripleOf(uint32_t integer, int32_t mode) {
  // The whole word is tested, top byte included, so 0xFF000000 still goes through the conversion.
  if (integer == 0) return {};
  return TripleFromRGB({PlaneOf(integer, 0), PlaneOf(integer, 1), PlaneOf(integer, 2)}, mode);
}

void ToTriples(std::span<const uint32_t> integers, int32_t mode,
               TypedArray1D<ColorTriple>& triples) {
  triples.Resize(integers.size());
  std::ranges::transform(integers, triples.begin(),
                         [&](uint32_t integer) { return TripleOf(integer, mode); });
}

}  // namespace

extern "C" TPixColor32_union ovraChangeColorSpace(const TPixColor32_union* colour, int32_t fromMode,
                                                  int32_t toMode) {
  TPixColor32_union result{};
  // The result has room only for bytes, so a CIE destination is refused. A failure leaves the
  // result zeroed, and on success alpha is 0 whatever came in.
  CCall(456, {NotNull(colour), Require(!IsCIE(toMode), kBadDestinationColorMode)},
        [&] { result = Packed(TripleFromRGB(RGBOf(*colour, fromMode), toMode), 0); });
  return result;
}

extern "C" ColorSpaceValue ovraChangeColorSpace2(const TPixColor32_union* colour, int32_t fromMode,
                                                 int32_t toMode, double /*offset*/,
                                                 const WhiteReference* white) {
  ColorSpaceValue result{};
  CCall(40284, {NotNull(colour), RequirePlaneMode(fromMode)}, [&] {
    const auto [first, second, third] =
        RGBToColor(toMode, RGBOf(*colour, fromMode), WhiteOf(white));
    // `toMode` decides which member is filled, so the reader must choose by the same mode. Alpha
    // is kept here, unlike in ovraChangeColorSpace.
    if (IsCIE(toMode)) {
      result.cie = {third, second, first, colour->alpha};
    } else {
      // The casts cut rather than round: 127.9 would become 127.
      result.bytes = Packed({uint8_t(first), uint8_t(second), uint8_t(third)}, colour->alpha);
    }
  });
  return result;
}

extern "C" void GW_IntegerToColor(uint32_t integer, GWHandle list, GWHandle table, int32_t mode,
                                  GW_ColorTriple* colour, GWHandle colourList, GWHandle colourTable,
                                  GW_Error_struct* error) {
  GWCall(154, error, {NotNull(colour)}, [&] {
    const ColorTriple triple = TripleOf(integer, mode);
    CZRGWArray2D<uint32_t> cells(table);
    // The mode is checked here only when there are elements to convert, so empty arrays pass. The
    // check stands before the first write, so a refused mode leaves `colour` untouched.
    if (!HostElements<uint32_t>(list).empty() || !cells->empty()) RequireByteMode(mode);
    *colour = std::bit_cast<GW_ColorTriple>(triple);
    if (list) ToTriples(HostElements<uint32_t>(list), mode, *CZRGWArray<ColorTriple>(colourList));
    if (!table) return;
    CZRGWArray2D<ColorTriple> triples(colourTable);
    // The same rows and columns as the input let one flat walk over both buffers keep each cell in
    // its place.
    triples->Resize(cells->rows(), cells->columns());
    std::transform(cells->data(), cells->data() + cells->size(), triples->data(),
                   [&](uint32_t cell) { return TripleOf(cell, mode); });
  });
}

extern "C" void GW_ColorToInteger(GW_ColorTriple colour, GWHandle list, GWHandle table,
                                  int32_t mode, uint32_t* integer, GWHandle integerList,
                                  GWHandle integerTable, GW_Error_struct* error) {
  GWCall(150, error, {}, [&] {
    CZRGWArray<ColorTriple> triples(list);
    CZRGWArray2D<ColorTriple> cells(table);
    CZRGWArray<uint32_t> integers(integerList);
    CZRGWArray2D<uint32_t> integerCells(integerTable);
    // The input arrays count only if the host gave a handle; otherwise the engine gets null for
    // them.
    return ColorToInteger(std::bit_cast<ColorTriple>(colour), list ? triples->get() : nullptr,
                          table ? cells->get() : nullptr, mode, integer, integers->get(),
                          integerCells->get());
  });
}

extern "C" void GW_ColorToRGB(int32_t mode, uint8_t plane1, uint8_t plane2, uint8_t plane3,
                              uint8_t* red, uint8_t* green, uint8_t* blue, GW_Error_struct* error) {
  GWCall(148, error, {NotNull(red, green, blue)}, [&] {
    // The outputs are set only after the conversion, so one that throws leaves them as they were.
    const ColorTriple rgb = TripleToRGB({plane1, plane2, plane3}, mode);
    *red = rgb.plane1, *green = rgb.plane2, *blue = rgb.plane3;
  });
}

extern "C" void GW_RGBToColor_v2(int32_t mode, uint8_t red, uint8_t green, uint8_t blue,
                                 double /*offset*/, double whiteX, double whiteY, double whiteZ,
                                 double* plane1, double* plane2, double* plane3,
                                 GW_Error_struct* error) {
  GWCall(156, error, {NotNull(plane1, plane2, plane3)}, [&] {
    const ColourValues values = RGBToColor(mode, {red, green, blue}, {whiteX, whiteY, whiteZ});
    *plane1 = values[0], *plane2 = values[1], *plane3 = values[2];
  });
}

extern "C" void GW_RGBToColor(int32_t mode, uint8_t red, uint8_t green, uint8_t blue,
                              double /*offset*/, double* plane1, double* plane2, double* plane3,
                              GW_Error_struct* error) {
  GWCall(156, error, {NotNull(plane1, plane2, plane3)}, [&] {
    // Uses the default white point where the v2 call takes the host's; the offset is ignored in
    // both.
    const ColourValues values = RGBToColor(mode, {red, green, blue}, WhitePoint{});
    *plane1 = values[0], *plane2 = values[1], *plane3 = values[2];
  });
}

extern "C" uint32_t* Priv_ColorToInteger(const GW_ColorTriple* colours, int32_t count,
                                         int32_t mode) {
  return CCallReturning(40128, {}, [&] {
    // The cast relies on both triple types having the same layout, as the bit_cast elsewhere does.
    const TypedArray1D<ColorTriple> triples(
        CallerElements(reinterpret_cast<const ColorTriple*>(colours), count));
    TypedArray1D<uint32_t> integers;
    // No single colour is wanted, so its argument is empty and its destination null.
    ThrowIfError(
        ColorToInteger({}, triples.get(), nullptr, mode, nullptr, integers.get(), nullptr));
    // Once detached, the buffer is the caller's and outlives `integers`.
    return integers.DetachToCaller();
  });
}

extern "C" GW_ColorTriple* Priv_IntegerToColor(const uint32_t* integers, int32_t count,
                                               int32_t mode) {
  return reinterpret_cast<GW_ColorTriple*>(CCallReturning(40127, {}, [&] {
    // As in GW_IntegerToColor, the mode does not matter when there are no elements.
    if (count > 0) RequireByteMode(mode);
    TypedArray1D<ColorTriple> triples;
    ToTriples(CallerElements(integers, count), mode, triples);
    return triples.DetachToCaller();
  }));
}
