// Regions of interest: lists of contours that add pixels or take them away, in list order.
//
// A region has no lock, so only calls that read it may overlap. roi_shapes.h measures and moves
// contours, roi_pixels.h turns them into pixels.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "gw/regions.h"
#include "platform/services/runtime/status.h"

// Contours come from files and from the host too: the kind may be unknown and the words too few.
struct ROIContour_struct {
  uint32_t excluded;  // 1: takes its inside away from the region
  uint32_t kind;      // ContourKind_enum
  uint32_t wordCount;
  uint32_t reserved[2];  // copied and stored unchanged
  int32_t* words;        // an AllocateMemory block, or null
  ROIContour_struct* next;
  RGB_struct colour;
  uint32_t id;  // within its region; 0 stands for none, 0xFFFFFFFF for all
};
static_assert(sizeof(ROIContour_struct) == 48);

// A record of zeros is an empty region.
struct ROI_struct {
  RectBounds bounds;  // right and bottom lie outside
  uint32_t contourCount;
  ROIContour_struct* first;
  ROIContour_struct* last;
  RGB_struct colour;
  uint32_t lastId;
};
static_assert(sizeof(ROI_struct) == 48);

// Null when memory is short.
ROI_struct* CreateROI();
// Null is allowed.
void DestroyROI(ROI_struct* roi);
// Leaves an empty region, which keeps its colour.
void DestroyROIContours(ROI_struct* roi);
// Replaces everything, identifiers included, or appends the contours under new identifiers.
// A failure changes nothing.
Status CopyROI(const ROI_struct* source, ROI_struct* destination, bool append = false);

// Owns a region for a scope. A null region throws `failure`, and short memory kOutOfMemory.
class AutoROI {
 public:
  AutoROI() : AutoROI(CreateROI(), kOutOfMemory) {}
  AutoROI(ROI_struct* adopted, Status failure) : roi_(adopted) { ThrowUnless(adopted, failure); }
  explicit AutoROI(const GW_ROI* hostRegion, Status failure = kBadRegion);
  static AutoROI OrEmpty(const GW_ROI* hostRegion) {
    return hostRegion ? AutoROI(hostRegion) : AutoROI();
  }

  ROI_struct* get() const { return roi_.get(); }
  ROI_struct* operator->() const { return get(); }
  operator ROI_struct*() const { return get(); }
  ROI_struct* release() { return roi_.release(); }

 private:
  struct Destroyer {
    void operator()(ROI_struct* roi) const { DestroyROI(roi); }
  };
  std::unique_ptr<ROI_struct, Destroyer> roi_;
};

// Null for a null pointer and when memory is short.
ROI_struct* CreateFromGWROI(const GW_ROI* hostRegion);
// Replaces what `hostRegion` held; a failure changes nothing.
Status ConvertToGWROI(const ROI_struct* roi, GW_ROI* hostRegion);
// Leaves two null handles.
Status DisposeGWROI(GW_ROI* hostRegion);

// for (const ROIContour_struct& contour : ContoursOf(roi)); a null region has none.
template <class Contour>
struct ContourRange {
  Contour* current;

  ContourRange begin() const { return *this; }
  ContourRange end() const { return {nullptr}; }
  Contour& operator*() const { return *current; }
  void operator++() { current = current->next; }
  bool operator==(const ContourRange&) const = default;
};
inline ContourRange<const ROIContour_struct> ContoursOf(const ROI_struct* roi) {
  return {roi ? roi->first : nullptr};
}
inline ContourRange<ROIContour_struct> WritableContoursOf(ROI_struct* roi) {
  return {roi ? roi->first : nullptr};
}

inline uint32_t GetROIContourCount(const ROI_struct* roi) { return roi ? roi->contourCount : 0; }
// Walks the list. Null past the end.
ROIContour_struct* GetROIContour(const ROI_struct* roi, uint32_t index);
// Null and kContourNotInRegion when no contour has this identifier.
Status FindContour(const ROI_struct* roi, uint32_t id, ROIContour_struct** found);
inline uint32_t GetROIType(const ROIContour_struct* contour) { return contour->kind; }

// Against the sound of the names, the point count is that of the words and the coordinate count
// that of the (x, y) pairs. Both data start at the first word.
inline uint32_t GetROIContourPointCount(const ROIContour_struct* contour) {
  return contour->words ? contour->wordCount : 0;
}
inline uint32_t GetROIContourCoordinateCount(const ROIContour_struct* contour) {
  return GetROIContourPointCount(contour) / 2;
}
inline int32_t* GetROIContourPointData(const ROIContour_struct* contour) { return contour->words; }
inline Point_struct* GetROIContourCoordinateData(const ROIContour_struct* contour) {
  return reinterpret_cast<Point_struct*>(contour->words);
}
// Data and count in one, which is the handier form.
inline std::span<int32_t> ContourWords(const ROIContour_struct* contour) {
  return {GetROIContourPointData(contour), GetROIContourPointCount(contour)};
}
inline std::span<Point_struct> ContourPoints(const ROIContour_struct* contour) {
  return {GetROIContourCoordinateData(contour), GetROIContourCoordinateCount(contour)};
}

// Whether the kind stores its first point again at the end.
inline bool HasClosingPoint(uint32_t kind) {
  return kind == OVRA_CONTOUR_POLYGON || kind == OVRA_CONTOUR_CLOSED_PATH;
}
// Whether every contour has an inside.
bool ROIIsClosed(const ROI_struct* roi);

// The union of the contours' extents; all 0 when they cover nothing.
RectBounds CalcROIExtents(const ROI_struct* roi, bool withHoles = true);
inline void SetROIBoundingRect(ROI_struct* roi, const RectBounds& bounds) { roi->bounds = bounds; }
// Due after contours were changed or moved; the shape adders and copies keep the bounds right.
inline void UpdateROIBoundingRect(ROI_struct* roi) { SetROIBoundingRect(roi, CalcROIExtents(roi)); }

// Contours outside any region; new words are 0. Null when memory is short.
ROIContour_struct* CreateROIContour(uint32_t kind, uint32_t wordCount);
inline ROIContour_struct* CreateEmptyROIContour() { return CreateROIContour(0, 0); }
ROIContour_struct* CopyROIContour(const ROIContour_struct* contour);
// Null is allowed.
void DestroyROIContour(ROIContour_struct* contour);
// Replaces kind and data; `points` may be the contour's own. A failure changes nothing.
Status SetROIContourPoints(ROIContour_struct* contour, uint32_t kind,
                           std::span<const Point_struct> points);

// The region takes the contour over, and gives it an identifier if it has none. The bounds stay.
void AddContourToROIContourList(ROI_struct* roi, ROIContour_struct* contour);

// Appends a contour without points, in the region's colour. Null when memory is short.
ROIContour_struct* AddGrowableROIContour(ROI_struct* roi, bool excluded, uint32_t kind);
// Appends points from elsewhere to any contour, in constant time each on average. A failure
// changes nothing. The region's bounds stay: UpdateROIBoundingRect is due after the last point.
Status AddROIContourCoordinate(ROIContour_struct* contour, std::span<const Point_struct> points);

// Each of these appends one contour, extends the bounds and tells the contour in `added`, if given.
// A copy keeps its colour and may be excluded; any other is included and has the region's colour.
Status CopyContour(ROI_struct* roi, const ROIContour_struct* contour,
                   ROIContour_struct** added = nullptr);
Status AddROIContour(ROI_struct* roi, uint32_t kind, std::span<const int32_t> words,
                     ROIContour_struct** added = nullptr);
// The points as they are, for any kind that is a list of points.
Status AddPointListContour(ROI_struct* roi, uint32_t kind, std::span<const Point_struct> points,
                           ROIContour_struct** added = nullptr);
Status AddPointContour(ROI_struct* roi, Point_struct point, ROIContour_struct** added = nullptr);
Status AddLineContour(ROI_struct* roi, Point_struct start, Point_struct end,
                      ROIContour_struct** added = nullptr);
// kBadRectangle when an edge lies beyond 32 bits.
Status AddRectContour(ROI_struct* roi, const Rect_struct& rect,
                      ROIContour_struct** added = nullptr);
Status AddOvalContour(ROI_struct* roi, const Rect_struct& box, ROIContour_struct** added = nullptr);
Status AddRotatedRectContour(ROI_struct* roi, const RotatedRect& rect,
                             ROIContour_struct** added = nullptr);
Status AddGWRotatedRectContour(ROI_struct* roi, const GW_RotatedRect& rect,
                               ROIContour_struct** added = nullptr);
Status AddAnnulusContour(ROI_struct* roi, const Annulus& annulus,
                         ROIContour_struct** added = nullptr);
// A polygon; the first point is repeated at the end unless it stands there already.
Status AddClosedContour(ROI_struct* roi, std::span<const Point_struct> points,
                        ROIContour_struct** added = nullptr);
Status AddOpenContour(ROI_struct* roi, std::span<const Point_struct> points,
                      ROIContour_struct** added = nullptr);
