/*
 * Keeps a region as a linked list of contours with a tail pointer, a count, a bounding box and the
 * highest identifier given out. The shape adders pack their arguments into 32-bit words and end in
 * Append, which links the contour, numbers it and widens the box. New contours and copies are
 * complete before a region is touched, so short memory leaves it as it was. Linking a contour by
 * hand or adding points to one does not move the box.
 */
#include "platform/services/regions/roi.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"
#include "platform/services/runtime/memory.h"

namespace {

// Zeros; null when memory is short.
template <class T>
T* NewBlock(size_t count = 1) {
  void* block;
  if (AllocateMemory(&block, count * sizeof(T)) != kSuccess) return nullptr;
  return static_cast<T*>(std::memset(block, 0, count * sizeof(T)));
}

// Views points as words without copying, which relies on a point being just two 32-bit integers.
// The view lasts only as long as the points.
std::span<const int32_t> WordsOf(std::span<const Point_struct> points) {
  return {reinterpret_cast<const int32_t*>(points.data()), 2 * points.size()};
}

// Null stands for too many words as well as for short memory. The words are copied, so the caller
// keeps its own.
ROIContour_struct* NewContour(uint32_t kind, std::span<const int32_t> words) {
  if (words.size() > UINT32_MAX) return nullptr;
  ROIContour_struct* contour = CreateROIContour(kind, uint32_t(words.size()));
  if (contour) std::ranges::copy(words, contour->words);
  return contour;
}

// Counts up from the highest identifier so far, so those of destroyed contours are not given out
// again until the numbers run out. Counting stops at 0xFFFFFFFE, because 0xFFFFFFFF stands for all
// contours.
uint32_t NewId(ROI_struct* roi) {
  roi->lastId = std::max(roi->lastId, roi->last ? roi->last->id : 0);
  if (roi->lastId < UINT32_MAX - 1) return ++roi->lastId;

  // Only a stored region gets this far: take the smallest identifier that is free.
  uint32_t id = 1;
  // The list is not sorted by identifier, so each hit raises the candidate and starts again at the
  // head. With 2, 1, 4 in the list, 1 and 2 are hit in turn and 3 is returned.
  for (const ROIContour_struct* contour = roi->first; contour;)
    contour = contour->id == id ? (++id, roi->first) : contour->next;
  return id;
}

// A contour whose extents fail or are empty stays in the list but leaves the box alone. An empty
// box is replaced, not joined: all 0 joined with 10, 10, 20, 20 would wrongly reach back to the
// origin.
void Extend(RectBounds& bounds, const ROIContour_struct* contour) {
  RectBounds extents;
  if (CalcROIContourExtents(contour, &extents) != kSuccess || IsEmpty(extents)) return;
  bounds = IsEmpty(bounds) ? extents : BoxAroundBoth(bounds, extents);
}

// Accepts the null of a failed allocation, so callers can pass a new contour straight on; `added`
// then becomes null too. Clearing the identifier makes the list give a new one, even to a copy.
Status Append(ROI_struct* roi, ROIContour_struct* contour, ROIContour_struct** added) {
  if (added) *added = contour;
  if (!contour) return kOutOfMemory;
  contour->id = 0;
  AddContourToROIContourList(roi, contour);
  Extend(roi->bounds, contour);
  return kSuccess;
}

Status AddBox(ROI_struct* roi, uint32_t kind, const Rect_struct& box, double angle,
              ROIContour_struct** added) {
  int32_t words[] = {box.left, box.top, 0, 0, AngleWord(angle)};
  // Edges are stored instead of sizes, so a sum beyond 32 bits is refused here rather than cut off
  // as BoundsOf does.
  if (__builtin_add_overflow(box.left, box.width, &words[2]) ||
      __builtin_add_overflow(box.top, box.height, &words[3]))
    return kBadRectangle;
  // The kind's minimum count decides how many of the five words are kept, so the angle is dropped
  // for a kind that needs only four.
  return AddROIContour(roi, kind, std::span(words, MinimumWordCount(kind)), added);
}

}  // namespace

ROI_struct* CreateROI() { return NewBlock<ROI_struct>(); }

void DestroyROI(ROI_struct* roi) {
  if (!roi) return;
  ForgetDisposeProc(roi);
  DestroyROIContours(roi);
  (void)DisposeMemory(roi);
}

// The head moves on before its contour is freed, since the link lies in that contour. The highest
// identifier stays, so later contours get new numbers.
void DestroyROIContours(ROI_struct* roi) {
  while (roi->first) DestroyROIContour(std::exchange(roi->first, roi->first->next));
  SetROIBoundingRect(roi, {});
  roi->contourCount = 0;
  roi->last = nullptr;
}

Status CopyROI(const ROI_struct* source, ROI_struct* destination, bool append) {
  if (!source || !destination) return kNullPointer;
  if (source == destination && !append) return kSuccess;

  // The count starts at 0 because linking each twin raises it. Building aside also lets a region
  // be appended to itself: the walk over the source ends before the destination grows.
  ROI_struct copy{source->bounds, 0, nullptr, nullptr, source->colour, source->lastId};
  for (const ROIContour_struct& contour : ContoursOf(source)) {
    ROIContour_struct* twin = CopyROIContour(&contour);
    if (!twin) return DestroyROIContours(&copy), kOutOfMemory;
    AddContourToROIContourList(&copy, twin);
  }
  if (append) {
    // Append overwrites the link to the next contour, so the head has to be moved on first. It
    // cannot fail here, as the contour exists.
    while (copy.first)
      (void)Append(destination, std::exchange(copy.first, copy.first->next), nullptr);
  } else {
    DestroyROIContours(destination);
    *destination = copy;
  }
  return kSuccess;
}

ROIContour_struct* GetROIContour(const ROI_struct* roi, uint32_t index) {
  ROIContour_struct* contour = roi ? roi->first : nullptr;
  for (; contour && index > 0; --index) contour = contour->next;
  return contour;
}

Status FindContour(const ROI_struct* roi, uint32_t id, ROIContour_struct** found) {
  *found = roi ? roi->first : nullptr;
  while (*found && (*found)->id != id) *found = (*found)->next;
  return *found ? kSuccess : kContourNotInRegion;
}

// A null or empty region counts as closed. The range test relies on the order of the kinds'
// values, from rectangle to annulus.
bool ROIIsClosed(const ROI_struct* roi) {
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    const bool closed =
        (contour.kind >= OVRA_CONTOUR_RECT && contour.kind <= OVRA_CONTOUR_ANNULUS) ||
        contour.kind == OVRA_CONTOUR_ROTATED_RECT;
    if (!closed) return false;
  }
  return true;
}

RectBounds CalcROIExtents(const ROI_struct* roi, bool withHoles) {
  RectBounds bounds{};
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    if (withHoles || !contour.excluded) Extend(bounds, &contour);
  }
  return bounds;
}

ROIContour_struct* CreateROIContour(uint32_t kind, uint32_t wordCount) {
  auto* contour = NewBlock<ROIContour_struct>();
  if (!contour) return nullptr;
  contour->kind = kind;
  contour->wordCount = wordCount;
  if (wordCount == 0) return contour;
  contour->words = NewBlock<int32_t>(wordCount);
  // Without its words the record is given back too, so no half-made contour gets out.
  return contour->words ? contour : (DestroyROIContour(contour), nullptr);
}

// The copy belongs to no list but keeps the identifier, which CopyROI preserves and Append
// replaces.
ROIContour_struct* CopyROIContour(const ROIContour_struct* contour) {
  ROIContour_struct* copy = NewContour(contour->kind, ContourWords(contour));
  if (!copy) return nullptr;
  copy->excluded = contour->excluded;
  std::ranges::copy(contour->reserved, copy->reserved);
  copy->colour = contour->colour;
  copy->id = contour->id;
  return copy;
}

// Does not unlink, so a contour in a list has to be taken out first.
void DestroyROIContour(ROIContour_struct* contour) {
  if (contour) (void)DisposeMemory(contour->words);
  (void)DisposeMemory(contour);
}

Status SetROIContourPoints(ROIContour_struct* contour, uint32_t kind,
                           std::span<const Point_struct> points) {
  ROIContour_struct* other = NewContour(kind, WordsOf(points));
  if (!other) return kOutOfMemory;
  contour->kind = kind;
  contour->wordCount = other->wordCount;
  // The swap hands the old words to the temporary contour, which frees them. Identifier, colour
  // and place in the list stay.
  std::swap(contour->words, other->words);
  DestroyROIContour(other);
  return kSuccess;
}

void AddContourToROIContourList(ROI_struct* roi, ROIContour_struct* contour) {
  if (contour->id == 0) contour->id = NewId(roi);
  // A contour that brings its own identifier raises the mark as well: after 7, the next new one is
  // 8.
  roi->lastId = std::max(roi->lastId, contour->id);
  contour->next = nullptr;
  (roi->last ? roi->last->next : roi->first) = contour;
  roi->last = contour;
  ++roi->contourCount;
}

ROIContour_struct* AddGrowableROIContour(ROI_struct* roi, bool excluded, uint32_t kind) {
  ROIContour_struct* contour = nullptr;
  if (AddROIContour(roi, kind, {}, &contour) == kSuccess) contour->excluded = excluded;
  return contour;
}

Status AddROIContourCoordinate(ROIContour_struct* contour, std::span<const Point_struct> points) {
  const size_t before = GetROIContourCoordinateCount(contour), count = before + points.size();
  // The limit is on words, whose count has 32 bits, so a contour holds at most 2,147,483,647
  // points.
  if (2 * count > UINT32_MAX) return kCountTooLarge;
  // The record has no field for the capacity, so the block is asked.
  const uint64_t bytes = count * sizeof(Point_struct), capacity = BlockCapacity(contour->words);
  // At least doubling the block keeps the average cost per point constant: a ninth point in a full
  // block of 64 bytes needs 72 and asks for 128.
  if (bytes > capacity) {
    void* block = contour->words;
    if (const Status status = ReallocateMemory(&block, std::max(bytes, 2 * capacity)))
      return status;
    // Stored only after success, so a failure leaves the contour with its old block. The block may
    // have moved, which is why `points` must not lie in it.
    contour->words = static_cast<int32_t*>(block);
  }
  std::ranges::copy(points, GetROIContourCoordinateData(contour) + before);
  contour->wordCount = uint32_t(2 * count);
  return kSuccess;
}

Status CopyContour(ROI_struct* roi, const ROIContour_struct* contour, ROIContour_struct** added) {
  return roi && contour ? Append(roi, CopyROIContour(contour), added) : kNullPointer;
}

// Does not check the words against the kind.
Status AddROIContour(ROI_struct* roi, uint32_t kind, std::span<const int32_t> words,
                     ROIContour_struct** added) {
  if (!roi) return kNullPointer;
  ROIContour_struct* contour = NewContour(kind, words);
  if (contour) contour->colour = roi->colour;
  return Append(roi, contour, added);
}

Status AddPointListContour(ROI_struct* roi, uint32_t kind, std::span<const Point_struct> points,
                           ROIContour_struct** added) {
  return AddROIContour(roi, kind, WordsOf(points), added);
}

Status AddPointContour(ROI_struct* roi, Point_struct point, ROIContour_struct** added) {
  return AddPointListContour(roi, OVRA_CONTOUR_POINT, {&point, 1}, added);
}

Status AddLineContour(ROI_struct* roi, Point_struct start, Point_struct end,
                      ROIContour_struct** added) {
  const Point_struct ends[] = {start, end};
  return AddPointListContour(roi, OVRA_CONTOUR_LINE, ends, added);
}

Status AddRectContour(ROI_struct* roi, const Rect_struct& rect, ROIContour_struct** added) {
  return AddBox(roi, OVRA_CONTOUR_RECT, rect, 0, added);
}

Status AddOvalContour(ROI_struct* roi, const Rect_struct& box, ROIContour_struct** added) {
  return AddBox(roi, OVRA_CONTOUR_OVAL, box, 0, added);
}

Status AddRotatedRectContour(ROI_struct* roi, const RotatedRect& rect, ROIContour_struct** added) {
  return AddBox(roi, OVRA_CONTOUR_ROTATED_RECT, {rect.top, rect.left, rect.height, rect.width},
                rect.angle, added);
}

// The edges are given, so there is no sum that could overflow.
Status AddGWRotatedRectContour(ROI_struct* roi, const GW_RotatedRect& rect,
                               ROIContour_struct** added) {
  const int32_t words[] = {rect.left, rect.top, rect.right, rect.bottom, AngleWord(rect.angle)};
  return AddROIContour(roi, OVRA_CONTOUR_ROTATED_RECT, words, added);
}

// Radii are words 2 and 3, the angles words 4 and 5, where AnnulusSpans reads them.
Status AddAnnulusContour(ROI_struct* roi, const Annulus& annulus, ROIContour_struct** added) {
  const auto [centre, inner, outer, start, end] = annulus;
  const int32_t words[] = {centre.x, centre.y, inner, outer, AngleWord(start), AngleWord(end)};
  return AddROIContour(roi, OVRA_CONTOUR_ANNULUS, words, added);
}

Status AddClosedContour(ROI_struct* roi, std::span<const Point_struct> points,
                        ROIContour_struct** added) {
  return StatusOf([&] {
    std::vector<Point_struct> closed(points.begin(), points.end());
    // Points (0,0), (4,0), (4,3) are stored as four. A single point is its own last point and is
    // not doubled.
    if (!points.empty() && !SamePixel(points.front(), points.back())) closed.push_back(points[0]);
    return AddPointListContour(roi, OVRA_CONTOUR_POLYGON, closed, added);
  });
}

Status AddOpenContour(ROI_struct* roi, std::span<const Point_struct> points,
                      ROIContour_struct** added) {
  return AddPointListContour(roi, OVRA_CONTOUR_POLYLINE, points, added);
}
