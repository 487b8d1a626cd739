/*
 * Draws the same kinds of overlay items for host callers, who pass points, colours and tables as
 * handles and small values by pointer. Each export names its checks to GWCall, and the callback
 * then converts the handles and colours and makes the drawing call. Modes and handle contents are
 * therefore examined inside the callback, where helpers report a bad value by throwing. The later
 * exports are forms without a group; they share call numbers with the grouped ones.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/overlays.h"
#include "io/overlays/drawing_arguments.h"
#include "io/regions/roi_colour.h"
#include "platform/host/windows/windows.h"
#include "platform/services/attachments/overlays.h"

namespace {

// Host modes use the OverlayFill numbering directly, with kTranslucent as the highest accepted
// value. The range check comes before the cast, so a larger number throws kBadDrawMode instead of
// becoming an enum value without a name.
OverlayFill HostFill(uint32_t mode) {
  ThrowUnless(mode <= uint32_t(OverlayFill::kTranslucent), kBadDrawMode);
  return OverlayFill(mode);
}

// Takes width and height from the table's own dimensions and copies the cells, so the picture
// stays usable after the array wrapper is gone. An empty table gives a picture without cells,
// which OverlayHostROI uses as its sign for no symbol.
OverlayPicture HostPicture(GWHandle table) {
  CZRGWArray2D<uint32_t> cells(table);
  const Plane<uint32_t> plane = cells->plane();
  return {plane.width, plane.height, {cells->data(), cells->data() + cells->size()}};
}

void ColourContours(ROI_struct* roi, std::span<const uint32_t> colours) {
  // With no colours given, the whole region gets the current tool colour.
  if (colours.empty()) return SetROIColour(roi, zrlumwnd::ToolColour());
  for (ROIContour_struct& contour : WritableContoursOf(roi)) {
    contour.colour = HostColour(colours.front());
    // Moves on to the next colour but never drops the last one, so front() stays valid and the
    // last colour repeats. Two colours over four contours give first, second, second, second;
    // colours beyond the number of contours go unused.
    if (colours.size() > 1) colours = colours.subspan(1);
  }
}

// The single point counts only without a list.
Status OverlayHostPoints(GRImage_struct* image, const Point_struct* point, GWHandle points,
                         uint32_t colour, GWHandle group) {
  const auto list = HostElements<const Point_struct>(points);
  // A list of three points is enough with a null point, and a point is enough with an empty list.
  // Only when both are missing does this throw, which also keeps the one-element span below from
  // wrapping a null pointer.
  ThrowUnless(point || !list.empty(), kNullPointer);
  return OverlayPoints(image, list.empty() ? std::span(point, 1) : list, HostColour(colour),
                       HostString(group));
}

Status OverlayHostROI(GRImage_struct* image, const GW_ROI* roi, GWHandle colours, GWHandle symbol,
                      GWHandle group) {
  // Gives the code below a region to work on even when the host passes no usable one.
  const AutoROI region = AutoROI::OrEmpty(roi);
  // Must run before the drawing call, because OverlayROI takes no colour argument and the contours
  // have to carry theirs.
  ColourContours(region, HostElements<const uint32_t>(colours));
  const PointSymbol mark = std::make_shared<OverlayPicture>(HostPicture(symbol));
  // The picture is built in any case, but it is handed on only if it has cells; otherwise the
  // service receives a null symbol.
  return OverlayROI(image, region, HostString(group), mark->cells.empty() ? nullptr : mark);
}

}  // namespace

// Start, end and colour come by pointer and are dereferenced only in the callback, after being
// listed for the null check. The unnamed argument is ignored, and a width below 1 is raised to 1.
extern "C" void GW_OverlayLine3(GW_GRImage_struct* image, const Point_struct* start,
                                const Point_struct* end, const uint32_t* colour,
                                GW_Error_struct* error, GWHandle group, int32_t, int32_t width) {
  GWCall(40145, error, {Write(image), NotNull(start, end, colour)}, [&](auto* on) {
    return OverlayLine(on, *start, *end, HostColour(*colour), std::max(width, 1),
                       HostString(group));
  });
}

// Has no width argument and draws with a fixed width of 1, under the same call number as
// GW_OverlayLine3.
extern "C" void GW_OverlayLine2(GW_GRImage_struct* image, const Point_struct* start,
                                const Point_struct* end, const uint32_t* colour,
                                GW_Error_struct* error, GWHandle group) {
  GWCall(40145, error, {Write(image), NotNull(start, end, colour)}, [&](auto* on) {
    return OverlayLine(on, *start, *end, HostColour(*colour), /*width=*/1, HostString(group));
  });
}

// Offers a width but no group, so the group is left to the default of OverlayLine. The error
// pointer comes last here, after the width.
extern "C" void PGWOLWW(GW_GRImage_struct* image, const Point_struct* start,
                        const Point_struct* end, const uint32_t* colour, int32_t width,
                        GW_Error_struct* error) {
  GWCall(40145, error, {Write(image), NotNull(start, end, colour)}, [&](auto* on) {
    return OverlayLine(on, *start, *end, HostColour(*colour), std::max(width, 1));
  });
}

// The unnamed number after points is ignored; the number of points comes from the host array
// itself.
extern "C" void GW_OverlayLines2(GW_GRImage_struct* image, GWHandle points, uint32_t,
                                 const uint32_t* colour, GW_Error_struct* error, GWHandle group) {
  GWCall(40149, error, {Write(image), NotNull(colour)}, [&](auto* on) {
    return OverlayLines(on, HostElements<const Point_struct>(points), HostColour(*colour),
                        /*width=*/1, HostString(group));
  });
}

// Reads the handle's elements as PointFloat, where GW_OverlayLines2 reads Point_struct. The two
// are not interchangeable for the same array, although the signatures begin alike.
extern "C" void GW_OverlayLines3(GW_GRImage_struct* image, GWHandle points, uint32_t,
                                 const uint32_t* colour, GW_Error_struct* error, GWHandle group,
                                 int32_t, int32_t width) {
  GWCall(40149, error, {Write(image), NotNull(colour)}, [&](auto* on) {
    return OverlaySubPixelLines(on, HostElements<const PointFloat>(points), HostColour(*colour),
                                std::max(width, 1), HostString(group));
  });
}

// The bounds are passed on as the host gave them, without a conversion or a sign check here. A bad
// mode throws while the arguments are being prepared, so nothing has been drawn by then.
extern "C" void GW_OverlayRect2(GW_GRImage_struct* image, const RectBounds* rect, uint32_t mode,
                                const uint32_t* colour, GW_Error_struct* error, GWHandle group) {
  GWCall(40151, error, {Write(image), NotNull(rect, colour)}, [&](auto* on) {
    return OverlayRect(on, *rect, HostFill(mode), HostColour(*colour), HostString(group));
  });
}

extern "C" void GW_OverlayOval2(GW_GRImage_struct* image, const RectBounds* box, uint32_t mode,
                                const uint32_t* colour, GW_Error_struct* error, GWHandle group) {
  GWCall(40153, error, {Write(image), NotNull(box, colour)}, [&](auto* on) {
    return OverlayOval(on, *box, HostFill(mode), HostColour(*colour), HostString(group));
  });
}

// The angles go to the service unchanged, with no range check or normalising in this function.
extern "C" void GW_OverlayArc2(GW_GRImage_struct* image, const RectBounds* box, double startAngle,
                               double endAngle, uint32_t mode, const uint32_t* colour,
                               GW_Error_struct* error, GWHandle group) {
  GWCall(40143, error, {Write(image), NotNull(box, colour)}, [&](auto* on) {
    return OverlayArc(on, *box, startAngle, endAngle, HostFill(mode), HostColour(*colour),
                      HostString(group));
  });
}

// point and points are left out of the null check on purpose, since either may be missing;
// OverlayHostPoints decides which one to use.
extern "C" void GW_OverlayPoints2(GW_GRImage_struct* image, const Point_struct* point,
                                  GWHandle points, const uint32_t* colour, GW_Error_struct* error,
                                  GWHandle group) {
  GWCall(40147, error, {Write(image), NotNull(colour)},
         [&](auto* on) { return OverlayHostPoints(on, point, points, *colour, group); });
}

// No pointer besides the image is listed as required; OverlayHostROI deals with an absent region,
// colour list or symbol.
extern "C" void GW_OverlayROI2(GW_GRImage_struct* image, const GW_ROI* roi, GWHandle colours,
                               GWHandle symbol, GW_Error_struct* error, GWHandle group) {
  GWCall(40159, error, {Write(image)},
         [&](auto* on) { return OverlayHostROI(on, roi, colours, symbol, group); });
}

// Here the font and background are required, whereas ovraOverlayText accepts missing options.
// Text, style and background colour are gathered into one label, and the text colour is passed
// separately.
extern "C" void GW_OverlayText2(GW_GRImage_struct* image, const char* text,
                                const Point_struct* origin, const uint32_t* colour,
                                const uint32_t* background, const GW_Font* font,
                                GW_Error_struct* error, GWHandle group) {
  GWCall(40155, error, {Write(image), NotNull(text, origin, colour, background, font)},
         [&](auto* on) {
           return OverlayText(on, *origin, {text, TextStyleOf(*font), HostColour(*background)},
                              HostColour(*colour), HostString(group));
         });
}

// The size of the bitmap comes from the two-dimensional array behind colours, so there are no
// column and row arguments to keep in step with it.
extern "C" void GW_OverlayBitmap2(GW_GRImage_struct* image, const Point_struct* topLeft,
                                  GWHandle colours, GW_Error_struct* error, GWHandle group) {
  GWCall(40157, error, {Write(image), NotNull(topLeft)}, [&](auto* on) {
    return OverlayBitmap(on, *topLeft, HostPicture(colours), HostString(group));
  });
}

// The first forms, without a group.

extern "C" void GW_OverlayLine(GW_GRImage_struct* image, const Point_struct* start,
                               const Point_struct* end, const uint32_t* colour,
                               GW_Error_struct* error) {
  // Passes neither width nor group, so both follow the defaults declared with OverlayLine.
  // Changing those defaults would change this export but not GW_OverlayLine2, which states its
  // width.
  GWCall(40145, error, {Write(image), NotNull(start, end, colour)},
         [&](auto* on) { return OverlayLine(on, *start, *end, HostColour(*colour)); });
}

extern "C" void GW_OverlayLines(GW_GRImage_struct* image, GWHandle points, uint32_t,
                                const uint32_t* colour, GW_Error_struct* error) {
  // Relies on the service defaults for width and group in the same way as GW_OverlayLine.
  GWCall(40149, error, {Write(image), NotNull(colour)}, [&](auto* on) {
    return OverlayLines(on, HostElements<const Point_struct>(points), HostColour(*colour));
  });
}

extern "C" void GW_OverlayRect(GW_GRImage_struct* image, const RectBounds* rect, uint32_t mode,
                               const uint32_t* colour, GW_Error_struct* error) {
  // Applies the same mode check as GW_OverlayRect2; only the group is left out.
  GWCall(40151, error, {Write(image), NotNull(rect, colour)},
         [&](auto* on) { return OverlayRect(on, *rect, HostFill(mode), HostColour(*colour)); });
}

extern "C" void GW_OverlayOval(GW_GRImage_struct* image, const RectBounds* box, uint32_t mode,
                               const uint32_t* colour, GW_Error_struct* error) {
  GWCall(40153, error, {Write(image), NotNull(box, colour)},
         [&](auto* on) { return OverlayOval(on, *box, HostFill(mode), HostColour(*colour)); });
}

extern "C" void GW_OverlayArc(GW_GRImage_struct* image, const RectBounds* box, double startAngle,
                              double endAngle, uint32_t mode, const uint32_t* colour,
                              GW_Error_struct* error) {
  GWCall(40143, error, {Write(image), NotNull(box, colour)}, [&](auto* on) {
    return OverlayArc(on, *box, startAngle, endAngle, HostFill(mode), HostColour(*colour));
  });
}

extern "C" void GW_OverlayPoints(GW_GRImage_struct* image, const Point_struct* point,
                                 GWHandle points, const uint32_t* colour, GW_Error_struct* error) {
  // Goes through the shared helper, so the group is a null handle given to HostString rather than
  // an omitted argument. The choice between point and list is the same as in GW_OverlayPoints2.
  GWCall(40147, error, {Write(image), NotNull(colour)}, [&](auto* on) {
    return OverlayHostPoints(on, point, points, *colour, /*group=*/nullptr);
  });
}

extern "C" void GW_OverlayROI(GW_GRImage_struct* image, const GW_ROI* roi, GWHandle colours,
                              GWHandle symbol, GW_Error_struct* error) {
  // Colouring and symbol handling are shared with GW_OverlayROI2 through OverlayHostROI, so a
  // change there affects both forms.
  GWCall(40159, error, {Write(image)},
         [&](auto* on) { return OverlayHostROI(on, roi, colours, symbol, /*group=*/nullptr); });
}

extern "C" void GW_OverlayText(GW_GRImage_struct* image, const char* text,
                               const Point_struct* origin, const uint32_t* colour,
                               const uint32_t* background, const GW_Font* font,
                               GW_Error_struct* error) {
  // Builds the label exactly as GW_OverlayText2 does, so a change to the label's fields has to be
  // made in both places.
  GWCall(40155, error, {Write(image), NotNull(text, origin, colour, background, font)},
         [&](auto* on) {
           return OverlayText(on, *origin, {text, TextStyleOf(*font), HostColour(*background)},
                              HostColour(*colour));
         });
}

extern "C" void GW_OverlayBitmap(GW_GRImage_struct* image, const Point_struct* topLeft,
                                 GWHandle colours, GW_Error_struct* error) {
  GWCall(40157, error, {Write(image), NotNull(topLeft)},
         [&](auto* on) { return OverlayBitmap(on, *topLeft, HostPicture(colours)); });
}
