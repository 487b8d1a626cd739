/* Following objects through a film of U8, I16, U16, RGB32 or HSL32 frames of one size and type.
 *
 * An object is known by the histogram of its grey values, or of its hues and saturations, so it
 * must differ from its surroundings in those. Follow what is black, grey or white in U8 frames: its
 * hue is noise. Of three people in dark coats, colour frames lost two within four steps, and grey
 * ones none in twenty. From frame to frame an object may move by about half its size. Mean shift
 * follows its centre with a window of fixed size; extended mean shift also follows its length,
 * breadth and angle.
 *
 * Centres are whole pixels: that of an object with an even number of columns or rows lies half a
 * pixel to the right or below.
 *
 * Calls on one session take turns; different sessions work side by side. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef struct ObjectTrackingRefnum ObjectTrackingRefnum;

typedef enum TrackingAlgorithm_enum {
  OVRA_TRACK_MEAN_SHIFT = 0,
  OVRA_TRACK_EXTENDED_MEAN_SHIFT = 1
} TrackingAlgorithm_enum;

/* A session for mean shift with 8 bins, an update rate of 10 and 15 iterations. Close it, or give
 * it to ovraDispose. */
OVRA_API ObjectTrackingRefnum* ovraObjectTrackingCreateSession(void);
OVRA_API int ovraObjectTrackingCloseSession(ObjectTrackingRefnum* session);

/* The algorithm is the one chosen last, although the switch to it may still be pending. */
OVRA_API int ovraObjectTrackingGetSessionInfo(ObjectTrackingRefnum* session, uint32_t* algorithm,
                                              uint32_t* objectCount);

/* Reads the options of mean shift or, with `set`, writes them AND CHOOSES THAT ALGORITHM. Only the
 * options of a running or chosen algorithm can be read.
 *
 * bins           2 to 256 (255 for colour) over the whole range of the type: 12-bit pixels in a
 *                16-bit image fill only a sixteenth of them
 * updateRate     0 to 100: the percentage of each frame's histogram that is blended into the model,
 *                BUT ONLY WITH A MINIMUM SCORE OF 0
 * maxIterations  0 or more, for each object and frame; at most 1000 are taken
 *
 * While there are objects, other bins or another algorithm wait for the end of the next step, which
 * learns every object anew where it was last found: whatever hides it then is learnt in its place.
 * All objects change, or none. If one cannot be learnt the change stays pending, and the step fails
 * if that object was found. The last call counts, so the present values cancel a change. Deleting
 * the last object forgets other bins that still wait: set them again. */
OVRA_API int ovraObjectTrackingMeanShiftOptions(ObjectTrackingRefnum* session, uint32_t set,
                                                int32_t* bins, double* updateRate,
                                                int32_t* maxIterations);

/* The same for extended mean shift, with how much may change from one frame to the next: length and
 * breadth (0 to 100 percent), the angle (0 to 180 degrees), and the ratio of length to breadth
 * (0 to 100 percent). Sizes are whole pixels, so a tolerance of less than a pixel lets nothing
 * grow. 10, 10 and 20 are a good start. */
OVRA_API int ovraObjectTrackingEMeanShiftOptions(ObjectTrackingRefnum* session, uint32_t set,
                                                 int32_t* bins, double* updateRate,
                                                 int32_t* maxIterations, double* scaleTolerance,
                                                 double* maxAngleChange,
                                                 double* aspectRatioTolerance);

/* Learns an object from the region's first contour: a plain or rotated rectangle or a polygon of
 * four corners, at least 10 pixels wide and high. Draw it tight, or the ground is followed: round
 * an object of 49 x 29 pixels, 8 more on each side did mean shift no harm and 20 lost it, but
 * extended mean shift strayed from 4 on; give that 2 or 3 less. If a part of two colours turns,
 * give extended mean shift its main colour alone: with the other on a fifth of the part it strayed
 * by over 12 pixels in 17 of 40 films, and in none when that fifth was left out. One of a single
 * colour that its surroundings share is refused as lost. The first object fixes the size of the
 * frames. Indexes count from 0 in the order of adding, and close up when an object is deleted. */
OVRA_API int ovraObjectTrackingAddObject(ObjectTrackingRefnum* session, const GRImage_struct* frame,
                                         const ROI_struct* roi, const char* label);
OVRA_API int ovraObjectTrackingDeleteObject(ObjectTrackingRefnum* session, int32_t index);
OVRA_API int ovraObjectTrackingRenameObjectLabel(ObjectTrackingRefnum* session, int32_t index,
                                                 const char* label);

/* `image` takes the type and pixels of the object as it was added, straightened. Give the label to
 * ovraDispose. */
OVRA_API int ovraObjectTrackingGetObjectInfo(ObjectTrackingRefnum* session, int32_t index,
                                             GRImage_struct* image, char** label,
                                             PointDouble* position, double* angle);

/* Where in the frame the next search begins. Mean shift ignores the angle. */
OVRA_API int ovraObjectTrackingSetInitialObjectPosition(ObjectTrackingRefnum* session,
                                                        int32_t index, double x, double y,
                                                        double angle);

/* An object that was not found has the score 0, NaN for angle and centre, and no corners. */
typedef struct ObjectTrackReport_struct {
  char* label;
  int32_t score; /* 0 to 1000: how alike the histograms are */
  double angle;  /* of the length, 0 to 180 degrees counter-clockwise; mean shift has 0 in pixels */
  double x, y;
  /* Four, and the first again; they may lie outside the frame. Mean shift gives its window. The
   * extended rectangle measures four standard deviations each way: the size of an ellipse, and 15 %
   * more than that of a rectangle. */
  PointDouble* corners;
  uint32_t cornerCount;
  uint32_t found;
} ObjectTrackReport_struct;

typedef struct ObjectTrackingResult_struct {
  uint32_t objectCount;
  ObjectTrackReport_struct* pixelReports;
  ObjectTrackReport_struct* realWorldReports; /* the same if the frame has no calibration */
} ObjectTrackingResult_struct;

/* One step: looks for each object around its last place. Give the result to ovraDispose.
 *
 * An object is not found if it scores below `minimumScore` (0 to 1000; 500 is a good start) or no
 * pixel looks like it; by mean shift, also when more than a quarter of its window has left the
 * frame. It is then looked for at the same place in the next frame. In RGB32 frames only its window
 * and a margin of half the longer side are searched.
 *
 * In uneven light take a minimum score of 0, which lets the model follow. A plain part is lost
 * where its grey passes from one bin into the next: on a belt along which the light changed by up
 * to 16 %, 75 of 501 at a score of 500, and 2 at 0. With 0 the extended tracker updates its model
 * even when it has not found the object. It scores the upright box around the object: for an oblong
 * that turns, start with 300. */
OVRA_API ObjectTrackingResult_struct* ovraObjectTrackingTrackObjects(ObjectTrackingRefnum* session,
                                                                     const GRImage_struct* frame,
                                                                     uint32_t minimumScore);

/* Stores the session with a text of at most 255 bytes. An object's position is stored as where it
 * was last found. */
OVRA_API int ovraObjectTrackingWriteSessionInfoToFile(ObjectTrackingRefnum* session,
                                                      const char* path, const char* info);
/* Replaces all that the session holds. Give the text to ovraDispose; a 0 follows it, outside its
 * length. The algorithm is the running one, whatever switch is pending. */
OVRA_API int ovraObjectTrackingReadSessionInfoFromFile(ObjectTrackingRefnum* session,
                                                       const char* path, char** info,
                                                       uint32_t* infoLength, uint32_t* algorithm,
                                                       uint32_t* objectCount);

OVRA_END
