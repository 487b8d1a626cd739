// Overlays become pixels: in a merged image, and in a window.
#pragma once

#include "platform/services/attachments/overlays.h"
#include "platform/services/images/palettes.h"

class Sketch;

// `view` leads from the coordinates of the items' image to those of `canvas`, an RGB32 image. With
// a sketch, they are drawn there, and the items have to outlive it.
void PaintOverlayItems(std::span<const OverlayItem> items, const OverlayMatrix& view,
                       GRImage_struct* canvas, Sketch* sketch = nullptr);

// `destination`, which may be the source, becomes an RGB32 image of what a window would show: the
// source in the palette's colours with the groups painted on. It has no overlay itself.
Status MergeOverlays(const GRImage_struct* source, GRImage_struct* destination,
                     const FullPalette& palette, OverlayGroupNames groups = {});
