/* draw_pictures [DEGREES]: draws the pictures of the demo into the current folder. The part is a
 * brushed bearing plate on a dark belt. Lengths are millimetres from its centre, with y down. */

#include <math.h>
#include <string.h>
#include <zint.h>

#include "../check.h"
#include "truth.h"

enum { kCameraWidth = 960, kCameraHeight = 720, kMasterWidth = 785, kMasterHeight = 455 };
enum { kInk = 38, kSteel = 178, kBelt = 30, kFontSize = 44, kCodeModules = 16 };
static const double kPi = 3.14159265358979323846;

typedef PointDouble Point;

typedef struct Part {
  Point centre;   /* in the picture, in pixels */
  double degrees; /* counter-clockwise */
  double width, bore;
  int damaged;
  struct zint_symbol* code; /* this and the next are NULL on the master, which is not marked yet */
  GRImage_struct* print;
} Part;

/* ---- Shapes, as distances from their outlines that are negative inside; textures ---- */

static double Mix(double from, double to, double share) { return from + (to - from) * share; }
static double Ramp(double value) {
  /* Eases in and out between 0 and 1: 0.25 gives 0.16, 0.5 gives 0.5, and values outside are held
     at the ends. */
  const double t = fmin(fmax(value, 0), 1);
  return t * t * (3 - 2 * t);
}
/* The share of a slightly blurred pixel that lies inside. */
static double Inside(double distance) { return Ramp(0.5 - distance / (2.4 * kPixelSize)); }

static Point From(Point p, double x, double y) { return (Point){p.x - x, p.y - y}; }
static double Length(Point p) { return sqrt(p.x * p.x + p.y * p.y); }
static Point Turned(Point p, double degrees) {
  /* With y down, these signs turn counter-clockwise as seen: (1, 0) by 90 degrees becomes (0, -1),
     which points up. */
  const double c = cos(degrees * kPi / 180), s = sin(degrees * kPi / 180);
  return (Point){c * p.x + s * p.y, c * p.y - s * p.x};
}

static double RoundedBox(Point p, double length, double width, double radius) {
  /* The absolute values fold the box into one quarter. For 64 by 36 with radius 5, the point (32,
     0) gives x = 5 and y = -13, so 5 + 0 - 5 = 0, on the outline; the centre gives -18. */
  const double x = fabs(p.x) - length / 2 + radius, y = fabs(p.y) - width / 2 + radius;
  return Length((Point){fmax(x, 0), fmax(y, 0)}) + fmin(fmax(x, y), 0) - radius;
}

/* From -1 to 1. */
static double Random(int x, int y) {
  /* Depends on x and y alone, with unsigned arithmetic that may wrap. The same place therefore
     gets the same grain in each run, in whatever order pixels are drawn. */
  uint32_t bits = (uint32_t)x * 0x9E3779B1u + (uint32_t)y * 0x7FEB352Du;
  bits = (bits ^ bits >> 15) * 0x846CA68Bu;
  return (bits ^ bits >> 16) / 2147483648.0 - 1;
}

static double Smoothly(double (*lattice)(const void*, int, int), const void* of, Point p) {
  /* Rounds down and not towards zero, so that shares stay between 0 and 1 left of the origin: -0.3
     lies in cell -1 with a share of 0.7. */
  const int x = (int)floor(p.x), y = (int)floor(p.y);
  return Mix(Mix(lattice(of, x, y), lattice(of, x + 1, y), p.x - x),
             Mix(lattice(of, x, y + 1), lattice(of, x + 1, y + 1), p.x - x), p.y - y);
}

static double RandomAt(const void* nothing, int x, int y) {
  (void)nothing;
  return Random(x, y);
}
static double Grain(double x, double y) { return Smoothly(RandomAt, NULL, (Point){x, y}); }

static double PrintAt(const void* print, int x, int y) {
  PixelValue value;
  /* Reading outside the lettering fails and counts as no ink, so the text needs no bounds here. */
  return ovraGetPixel(print, (Point_struct){x, y}, &value) ? value.grey / 255 : 0;
}

static double ModuleAt(const void* code, int x, int y) {
  /* Four lattice steps make one module, so the blur between points is a quarter module wide. The
     sign is tested on x and y themselves, because -3 / 4 is 0. Column 10 is bit 2 of byte 1. */
  const int column = x / 4, row = y / 4;
  if (x < 0 || y < 0 || column >= kCodeModules || row >= kCodeModules) return 0;
  return ((const struct zint_symbol*)code)->encoded_data[row][column / 8] >> column % 8 & 1;
}

/* ---- The part ---- */

static Point FromBore(Point p) { return From(p, -14, 0); }
static double ScrewHole(Point p) {
  /* The absolute values fold four holes at 27 and 13 mm from the axes into one. */
  return Length(From((Point){fabs(p.x), fabs(p.y)}, 27, 13)) - 1.8;
}
static double Plate(const Part* part, Point p) { return RoundedBox(p, 64, part->width, 5); }
static double Bore(const Part* part, Point p) { return Length(FromBore(p)) - part->bore / 2; }
static double Boss(Point p) { return Length(FromBore(p)) - 12; }
static double Outline(const Part* part, Point p) {
  /* Inside the plate and outside the holes. At the bore's centre the plate gives -18 and a bore of
     14 gives -7, so the result is 7: not metal. */
  return fmax(Plate(part, p), -fmin(Bore(part, p), ScrewHole(p)));
}

/* From -1 to 1: how much a chamfer along the outline faces the lamp. */
static double Facing(const Part* part, Point p) {
  const double step = 0.01;
  /* A difference quotient along a direction of length 1. It is positive where a step up and to the
     left leads out of the metal. */
  return (Outline(part, From(p, 0.6 * step, 0.8 * step)) - Outline(part, p)) / step;
}

static double Metal(const Part* part, Point p) {
  const double brushed = 7 * Grain(p.x / 9, p.y * 5) + 4 * Grain(p.x / 2.5, p.y * 7 + 50);
  double grey = kSteel + brushed + 16 * cos((p.x + 0.6 * p.y - 12) / 11);

  const Point spoke = FromBore(p);
  /* The angle 0.93 is that of the direction (0.6, 0.8) in Facing, so the boss and the chamfers are
     lit from the same side. */
  const double bearing = atan2(spoke.y, spoke.x), towardsLamp = -cos(bearing - 0.93);
  const double sheen = pow(fabs(towardsLamp), 5), grooves = Grain(Length(spoke) * 6, 0);
  /* Later layers cover earlier ones, so the shadow of the boss goes under the boss itself. It is
     shifted right and down, away from the lamp, and fades out within 1.1 mm. */
  grey *= 1 - 0.5 * Ramp(1 - Boss(From(p, 0.4, 0.55)) / 1.1);
  grey = Mix(grey, 165 + 70 * towardsLamp, Inside(Boss(p)));
  grey = Mix(grey, 150 + 78 * sheen + 11 * grooves, Inside(Boss(p) + 0.5));

  /* Negative in a band along each outline: 0.6 mm at the plate's edge, 0.8 mm around the bore and
     1.3 mm around the screw holes. */
  const double chamfer = fmin(fmin(-Plate(part, p) - 0.6, Bore(part, p) - 0.8), ScrewHole(p) - 1.3);
  return Mix(grey, 182 + 62 * Facing(part, p), Inside(chamfer));
}

static double Marked(const Part* part, Point p, double grey) {
  const double quarterModule = 0.16;
  const Point inCode = From(p, 6, -13.5), inPrint = From(p, 5.5, 2);
  /* The sum stays within 1 because the two do not meet: 16 modules of 0.64 mm end at -13.5 + 10.24
     = -3.26, and the print begins at 2. */
  const double ink =
      Smoothly(ModuleAt, part->code, (Point){inCode.x / quarterModule, inCode.y / quarterModule}) +
      Smoothly(PrintAt, part->print, (Point){inPrint.x / kPixelSize, inPrint.y / kPixelSize});
  return Mix(grey, kInk + 12 * Grain(p.x * 5, p.y * 5), ink);
}

static double Damaged(Point p, double grey) {
  Point along = Turned(From(p, 13, 14), 4);
  /* Bends the scratch by bending its coordinates: 5 mm from its middle the square adds 0.3 mm. */
  along.y += 0.012 * along.x * along.x + 0.05 * Grain(along.x, 7);
  const double scratch = RoundedBox(along, kScratchLength, 0.3 + 0.07 * Grain(along.x * 2, 3), 0.1);
  /* The bright ridge goes first, so that the dark groove covers the part they share. */
  grey = Mix(grey, 250, 0.7 * Inside(RoundedBox(From(along, 0, 0.25), kScratchLength, 0.15, 0.07)));
  grey = Mix(grey, 70 + 20 * Grain(along.x * 3, 9), Inside(scratch));

  const Point spot = From(p, 24, -4.2);
  const double bearing = atan2(spot.y, spot.x);
  const double lobes =
      1 + 0.16 * sin(2 * bearing + 1) + 0.1 * sin(3 * bearing) + 0.04 * sin(7 * bearing);
  /* The lobes swing around the radius of a circle of kStainArea. Their squares add about 2 percent
     to the area, so the drawn stain comes close to that figure. */
  const double stain = Length(spot) - sqrt(kStainArea / kPi) * lobes;
  const double driedRim = Ramp(1 + stain / 0.6);
  /* Darkens by about 0.34 in the middle and 0.48 at the rim, and fades over 0.4 mm across the
     outline. */
  return grey * (1 - Ramp(0.5 - stain / 0.4) * (0.34 + 0.14 * driedRim + 0.06 * Grain(p.x, p.y)));
}

static double Scene(const void* what, int x, int y) {
  const Part* part = what;
  const Point onBelt = {(x - part->centre.x) * kPixelSize, (y - part->centre.y) * kPixelSize};
  /* Turns the pixel back into the part's own coordinates, so that the shapes above can be
     described upright. */
  const Point p = Turned(onBelt, -part->degrees);
  /* The shift is made before the turn, so the shadow falls to the same side of the picture however
     the part lies. */
  const double shadow = Outline(part, Turned(From(onBelt, 0.9, 1.3), -part->degrees));
  const double belt = (kBelt + 14 - Length(onBelt) / 4) * (0.45 + 0.55 * Ramp(0.5 + shadow / 3));
  const double share = Inside(Outline(part, p));
  if (share == 0) return belt;
  double grey = Metal(part, p);
  if (part->code) grey = Marked(part, p, grey);
  if (part->damaged) grey = Damaged(p, grey);
  return Mix(belt, grey, share);
}

/* ---- The pictures ---- */

/* Dots 5 mm apart. */
static double Grid(const void* nothing, int x, int y) {
  (void)nothing;
  /* The remainder is the distance to the nearest dot centre, from -2.5 to 2.5, so one dot of
     radius 1 serves for the whole grid. */
  const Point p = {remainder(x * kPixelSize - 3.3, 5), remainder(y * kPixelSize - 3.1, 5)};
  return Mix(230, kInk, Inside(Length(p) - 1));
}

static void Save(GRImage_struct* image, const char* name) {
  /* Disposes the image after writing, so callers can pass a fresh picture and must not use it
     again. */
  Check(ovraWritePNGFile(image, name, /*effort=*/1000, NULL));
  ovraDispose(image);
}

static GRImage_struct* Blank(int width, int height, float grey) {
  GRImage_struct* image = NewImage(OVRA_IMAGE_U8);
  Check(ovraSetImageSize(image, width, height));
  Check(ovraFillImage(image, (PixelValue){grey}, NULL));
  return image;
}

static GRImage_struct* Picture(int width, int height, double (*grey)(const void*, int, int),
                               const void* of) {
  GRImage_struct* image = Blank(width, height, 0);
  for (int y = 0; y < height; ++y) {
    uint8_t* row = Checked(ovraGetPixelAddress(image, (Point_struct){0, y}));
    /* The limit of 255 keeps highlights from wrapping round in the byte, where 260 would become 4. */
    for (int x = 0; x < width; ++x) row[x] = (uint8_t)lround(fmin(grey(of, x, y), 255));
  }
  return image;
}

static GRImage_struct* Lettering(const char* text, float paper, TextColourMode_enum ink) {
  const DrawTextOptions_struct font = {"DejaVu Sans Mono", kFontSize, .bold = 1, .colourMode = ink};
  /* Allows 27 pixels a character and 8 on each side: ten characters make a picture of 286 by 60. */
  GRImage_struct* image = Blank(27 * (int)strlen(text) + 16, kFontSize + 16, paper);
  Check(ovraDrawTextOnImage(image, image, (Point_struct){8, 4}, text, &font, NULL));
  return image;
}

int main(int argc, char** argv) {
  /* Members that are not named are zero, so the master is upright, undamaged and unmarked. Its
     centre, 392 and 227 after whole-number division, is the origin of kMaster in inspect.c. */
  const Part master = {{kMasterWidth / 2, kMasterHeight / 2}, .width = 36, .bore = 14};
  Save(Picture(kMasterWidth, kMasterHeight, Scene, &master), "master.png");
  Save(Picture(kCameraWidth, kCameraHeight, Grid, NULL), "grid.png");
  Save(Lettering("0 1 2 3 4 5 6 7 8 9 A B C D E F", kSteel, OVRA_TEXT_BLACK), "font.png");

  char print[32];
  snprintf(print, sizeof print, "LOT %s", kLot);
  const Part part = {.centre = {481.3, 362.6},
                     .degrees = argc > 1 ? atof(argv[1]) : kShippedAngle,
                     .width = kPartWidth,
                     .bore = kBoreDiameter,
                     .damaged = 1,
                     .code = ZBarcode_Create(),
                     .print = Lettering(print, 0, OVRA_TEXT_WHITE)};
  part.code->symbology = BARCODE_DATAMATRIX;
  /* The size has to agree with kCodeModules, which bounds ModuleAt. */
  part.code->option_2 = 4; /* 16 x 16 */
  /* A length of 0 tells the library that the text ends with a NUL. */
  if (ZBarcode_Encode(part.code, (const unsigned char*)kCode, 0)) return 1;
  /* Scene reads the code and the lettering while drawing, so both are freed after this. */
  Save(Picture(kCameraWidth, kCameraHeight, Scene, &part), "part.png");
  ZBarcode_Delete(part.code);
  ovraDispose(part.print);
  return 0;
}
