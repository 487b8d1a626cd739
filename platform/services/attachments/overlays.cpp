/*
 * Changes, copies and transforms the overlay that an image keeps among its annotations. What adds
 * items or groups passes through ExtendOverlay, while the geometric operations pass through
 * ReplaceOverlay, which copies the source's overlay, transforms the copy and puts it in place of
 * the destination's. A transform only extends the matrix of each item; the points stay as they
 * were given. Where a list of group names is taken, IsListed decides, and an empty list stands for
 * all groups.
 */
#include "platform/services/attachments/overlays.h"

#include <cmath>

#include "platform/services/attachments/attached_data.h"
#include "platform/services/regions/angles.h"

namespace {

// Neither image gets storage for attachments because of an overlay that is not there.
Status ReplaceOverlay(const GRImage_struct* source, GRImage_struct* destination,
                      FunctionRef<OverlayMatrix()> matrix) {
  return StatusOf([&] {
    // Works on a copy, so source and destination may be the same image, as in ScaleImOverlays.
    Overlay overlay = OverlayOf(source);
    ImageAttachments& attachments = CheckedAttachmentsOf(destination);
    // The matrix is asked for before the edit, so a code thrown by it leaves the destination's
    // overlay as it was.
    overlay.Transform(matrix());
    attachments.NoteInfoWritten();
    // An empty overlay still has to replace one that the destination may have, so only an image
    // without data is left alone.
    if (overlay.groups.empty() && !attachments.HasData()) return;
    attachments.Edit([&](AttachedData& data) { data.annotations.overlay = std::move(overlay); });
  });
}

// For what adds items or groups.
Status ExtendOverlay(GRImage_struct* image, FunctionRef<void(Overlay&)> body) {
  return StatusOf([&] {
    ImageAttachments& attachments = CheckedAttachmentsOf(image);
    attachments.NoteInfoWritten();
    attachments.Edit([&](AttachedData& data) {
      // Comes before the body, while the data does not yet hold the addition.
      attachments.NoteEarlier(data);
      body(data.annotations.overlay);
    });
  });
}

// A new group goes to the end and is thus drawn last. Adding another group may move the list, so
// the reference is good only until then.
OverlayGroup& FindOrAddGroup(Overlay& overlay, std::string_view name) {
  const auto found = std::ranges::find(overlay.groups, name, &OverlayGroup::name);
  return found != overlay.groups.end() ? *found
                                       : *overlay.groups.insert(found, {std::string(name)});
}

void EraseGroups(Overlay& overlay, OverlayGroupNames groups) {
  std::erase_if(overlay.groups, [&](const OverlayGroup& group) { return IsListed(group, groups); });
}

OverlayMatrix Translation(double dx, double dy) { return {.dx = dx, .dy = dy}; }

// About the origin; exact for whole quarter turns.
OverlayMatrix Rotation(double degrees) {
  const double radians = ToRadians(degrees);
  double cos = std::cos(radians), sin = std::sin(radians);
  // The cosine of 90 degrees comes out near 6e-17 instead of 0, which would leave coordinates
  // slightly off; rounding gives exactly 0, 1 or -1.
  if (std::fmod(degrees, 90) == 0) {
    cos = std::round(cos);
    sin = std::round(sin);
  }
  // Positive angles turn counter-clockwise on the screen, where y grows downwards: 90 degrees
  // takes (1, 0) to (0, -1).
  return {cos, sin, 0, -sin, cos, 0};
}

// In coordinates where whole numbers are pixel centres: a width of 5 gives 2, a width of 4 gives
// 1.5.
PointDouble CentreOf(const ImageInfo* image) {
  return {(image->width - 1) / 2.0, (image->height - 1) / 2.0};
}

}  // namespace

Overlay OverlayOf(const GRImage_struct* image) {
  Overlay overlay;
  ThrowIfError(InspectAnnotations(image, [&](const Annotations& a) { overlay = a.overlay; }));
  return overlay;
}

Status AddOverlayItems(GRImage_struct* image, std::span<OverlayItem> items,
                       std::string_view group) {
  return ExtendOverlay(image, [&](Overlay& overlay) {
    // Moves the items out of the caller's span, which is left with emptied ones.
    std::ranges::move(items, std::back_inserter(FindOrAddGroup(overlay, group).items));
  });
}

bool IsListed(const OverlayGroup& group, OverlayGroupNames groups) {
  return groups.empty() || std::ranges::count(groups, group.name) > 0;
}

Status ClearOverlays(GRImage_struct* image, OverlayGroupNames groups) {
  return EditAnnotations(image, [&](Annotations& a) { EraseGroups(a.overlay, groups); });
}

Status CopyImageOverlays(const GRImage_struct* source, GRImage_struct* destination,
                         OverlayGroupNames groups) {
  // Without this, the listed groups would be erased and added again at the end, which changes the
  // order of drawing.
  if (source == destination) return kSuccess;
  return StatusOf([&] {
    Overlay copy = OverlayOf(source);
    return EditAnnotations(destination, [&](Annotations& annotations) {
      // Room is made before anything is erased, so running out of memory here leaves the groups in
      // place, and the additions below need no new block for the list.
      annotations.overlay.groups.reserve(annotations.overlay.groups.size() + copy.groups.size());
      // A listed group that the source lacks disappears from the destination. With A and B there,
      // B and C in the source and only B listed, the result is A and then the source's B.
      EraseGroups(annotations.overlay, groups);
      for (OverlayGroup& group : copy.groups) {
        if (IsListed(group, groups)) annotations.overlay.groups.push_back(std::move(group));
      }
    });
  });
}

Status GetOverlayProperties(const GRImage_struct* image, std::string_view group,
                            OverlayProperties* properties) {
  *properties = {};
  // An unknown group is no error and leaves the properties at zero.
  return InspectAnnotations(image, [&](const Annotations& annotations) {
    for (const OverlayGroup& candidate : annotations.overlay.groups) {
      if (candidate.name == group) *properties = candidate.properties;
    }
  });
}

Status SetOverlayProperties(GRImage_struct* image, OverlayGroupNames groups,
                            const OverlayProperties& properties) {
  return ExtendOverlay(image, [&](Overlay& overlay) {
    // Missing groups are created, so properties can be set before the first item arrives. With an
    // empty list none is created and the existing groups all get the properties.
    for (const std::string_view name : groups) FindOrAddGroup(overlay, name);
    for (OverlayGroup& group : overlay.groups) {
      if (IsListed(group, groups)) group.properties = properties;
    }
  });
}

Status SetOverlayColour(GRImage_struct* image, std::string_view group, RGB_struct colour) {
  return EditAnnotations(image, [&](Annotations& annotations) {
    for (OverlayGroup& candidate : annotations.overlay.groups) {
      // An empty name is an ordinary name here and does not stand for all groups.
      if (candidate.name != group) continue;
      for (OverlayItem& item : candidate.items) item.colour = colour;
    }
  });
}

Status ScaleImOverlays(GRImage_struct* image, double xFactor, double yFactor) {
  // Scales about the origin: factors 2 and 0.5 take (10, 4) to (20, 2).
  return ReplaceOverlay(image, image, [&] { return OverlayMatrix{.xx = xFactor, .yy = yFactor}; });
}

Status CopyAllImageOverlays(const GRImage_struct* source, GRImage_struct* destination) {
  return ShiftAndDuplicateImOverlays(source, destination, {0, 0});
}

Status ShiftAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                   Point_struct shift) {
  return ReplaceOverlay(source, destination, [&] { return Translation(shift.x, shift.y); });
}

Status RotateAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                    float degrees, bool keepSize, int xOffset, int yOffset) {
  return ReplaceOverlay(source, destination, [&] {
    const PointDouble to = CentreOf(destination);
    // A quarter turn maps centre to centre exactly, while its offsets have lost half a pixel.
    const bool quarterTurn = !keepSize && std::abs(std::fmod(degrees, 180.f)) == 90;
    // `from` is the source point that lands on the destination's centre. For a 5 x 4 source turned
    // by 90 degrees into a 4 x 5 image it is (2, 1.5) and goes to (1.5, 2), so the corner (0, 0)
    // ends at (0, 4).
    const PointDouble from =
        quarterTurn ? CentreOf(source) : PointDouble{to.x + xOffset, to.y + yOffset};
    return Translation(-from.x, -from.y).Then(Rotation(degrees)).Then(Translation(to.x, to.y));
  });
}

Status SymmetryAndDuplicateImOverlays(const GRImage_struct* source, GRImage_struct* destination,
                                      uint32_t axis) {
  return ReplaceOverlay(source, destination, [&] {
    // The last pixel's coordinates, not the sizes, so that column 0 and the last column change
    // places exactly.
    const double right = destination->width - 1, bottom = destination->height - 1;
    // Indexed by `axis`: top with bottom, left with right, both, x with y, and the other diagonal.
    // The sizes are the destination's: for a 5 x 3 source and a 3 x 5 destination the last one
    // takes (0, 0) to (2, 4) and (4, 2) to (0, 0).
    const OverlayMatrix mirrors[] = {{1, 0, 0, 0, -1, bottom},
                                     {-1, 0, right, 0, 1, 0},
                                     {-1, 0, right, 0, -1, bottom},
                                     {0, 1, 0, 1, 0, 0},
                                     {0, -1, right, -1, 0, bottom}};
    ThrowUnless(axis < std::size(mirrors), kBadSymmetryAxis);
    return mirrors[axis];
  });
}
