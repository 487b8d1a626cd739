/*
 * Builds one picture, with the inspected image on the left and a panel of results on the right,
 * and prints the same results as text. BeginReport makes the picture, Report adds a row, the mark
 * functions point out the latest result in the image, and EndReport adds the verdict, halves the
 * picture and writes it. The calls need that order, because picture, value, colour and tilt are
 * static state that one call leaves for the next. The counters are not reset, so this state serves
 * one report per run.
 */
#include "report.h"

#include <math.h>
#include <stdarg.h>
#include <time.h>

#include "check.h"

/* All is drawn at twice the size and then halved, which makes the lines smooth. */
enum { kZoom = 2, kPen = 5 };
enum { kPanelWidth = 360, kMargin = 26, kIndent = 18, kFirstRow = 84, kRowHeight = 76 };
enum { kLabelSize = 21 };
static const double kDegree = 3.14159265358979323846 / 180;
static const Rect_struct kWhole = {0, 0, INT32_MAX, INT32_MAX};
#define RGB(r, g, b) \
  { .red = r, .green = g, .blue = b }
static const RGB_struct kColours[] = {
    [kInfo] = RGB(80, 190, 255), [kGood] = RGB(40, 215, 115), [kBad] = RGB(255, 85, 80)};
static const RGB_struct kDark = RGB(16, 20, 28), kWhite = RGB(240, 244, 250),
                        kGrey = RGB(165, 177, 195);
/* Overlay groups are painted in the order in which they were made. */
static const char kShapes[] = "shapes", kTexts[] = "texts";

static GRImage_struct* picture;
/* The size is that of the inspected image, without zoom or panel, so the panel begins at x =
   width. */
static int width, height, rows, faults;
static double started, total; /* milliseconds */
static double tilt;           /* of the labels: that of the last box, in degrees */
static char value[64];        /* of the last result */
static const RGB_struct* colour;

/* ---- The list ---- */

static double Now(void) {
  struct timespec now;
  timespec_get(&now, TIME_UTC);
  return now.tv_sec * 1e3 + now.tv_nsec / 1e6;
}

void StartClock(void) { started = Now(); }

/* `x` counts from the panel's left side, or when it is negative from its right side. */
static void Write(int x, int y, const char* text, int size, const RGB_struct* ink) {
  /* The address of the ink decides on bold, not its value: whatever is not drawn with &kGrey
     itself is bold. */
  const OverlayTextOptions_struct style = {.fontSize = kZoom * size,
                                           .bold = ink != &kGrey,
                                           .alignment = x < 0 ? OVRA_TEXT_RIGHT : OVRA_TEXT_LEFT,
                                           .background.alpha = 1};
  /* With x = 26 a text starts at width + 26; with x = -26 it ends at width + 360 - 26. */
  const Point_struct origin = {kZoom * (width + (x < 0 ? kPanelWidth : 0) + x), kZoom * y};
  Check(ovraOverlayText(picture, origin, text, ink, &style, kTexts));
}

static void Fill(int x, int y, int across, int down, const RGB_struct* paint) {
  /* The rectangle takes top and left, then height and width, so the pairs are swapped against the
     parameters. */
  const Rect_struct box = {kZoom * y, kZoom * (width + x), kZoom * down, kZoom * across};
  Check(ovraOverlayRect(picture, box, paint, OVRA_DRAW_FILL, kShapes));
}

void BeginReport(GRImage_struct* image) {
  Check(ovraGetImageSize(image, &width, &height));
  GRImage_struct* large = NewImage(OVRA_IMAGE_U8);
  Check(ovraScale(large, image, kZoom, kZoom, OVRA_SCALE_LARGER, kWhole));
  Check(ovraCast(large, large, OVRA_IMAGE_RGB32, NULL, 0));
  picture = NewImage(OVRA_IMAGE_RGB32);
  Check(ovraSetImageSize(picture, kZoom * (width + kPanelWidth), kZoom * height));
  Check(ovraCopyRect(picture, large, kWhole, (Point_struct){0, 0}));
  ovraDispose(large);
  /* The shapes group has to be made before the first text, or this background would cover the
     texts. */
  Fill(0, 0, kPanelWidth, height, &kDark);
  Write(kMargin, 24, "Bearing plate", 30, &kWhite);
}

void Report(Verdict verdict, const char* name, const char* format, ...) {
  char time[32] = "";
  /* Zero means that no clock runs. The start is cleared after use, so a StartClock counts for one
     result; a result without one shows no time and adds nothing to the total. */
  if (started) {
    const double elapsed = Now() - started;
    snprintf(time, sizeof time, "%.1f ms", elapsed);
    total += elapsed;
    started = 0;
  }
  va_list arguments;
  va_start(arguments, format);
  /* Longer results are cut to 63 characters. The text stays in value because Label draws it again
     beside the mark. */
  vsnprintf(value, sizeof value, format, arguments);
  va_end(arguments);
  faults += verdict == kBad;
  colour = &kColours[verdict];

  printf("%9s  %-4s  %-12s %s\n", time, verdict == kBad ? "FAIL" : "ok", name, value);
  /* The third result finds rows at 2, so its top is 84 + 76 * 2 = 236. */
  const int top = kFirstRow + kRowHeight * rows++;
  Fill(kMargin, top + 2, 5, 56, colour);
  Write(kMargin + kIndent, top, name, 20, &kGrey);
  Write(-kMargin, top, time, 20, &kGrey);
  Write(kMargin + kIndent, top + 27, value, 27, colour);
}

void EndReport(const char* path) {
  enum { kBanner = 64 };
  const char* verdict = faults ? "REJECT" : "ACCEPT";
  char time[32];
  snprintf(time, sizeof time, "%.1f ms", total);
  printf("%9s  %s\nPicture: %s\n", time, verdict, path);
  const int top = height - kMargin - kBanner;
  Fill(kMargin, top, kPanelWidth - 2 * kMargin, kBanner, &kColours[faults ? kBad : kGood]);
  Write(kMargin + kIndent, top + 13, verdict, 32, &kDark);
  Write(-kMargin - kIndent, top + 20, time, 22, &kDark);

  /* The overlay becomes pixels first, so that the halving below smooths lines and texts along with
     the image. */
  Check(ovraMergeOverlay(picture, picture, NULL, 0, NULL));
  Check(ovraResample(picture, picture, width + kPanelWidth, height, /*method=*/1, kWhole));
  Check(ovraWritePNGFile(picture, path, /*effort=*/900, NULL));
  ovraDispose(picture);
}

/* ---- The marks ---- */

static PointFloat Towards(PointFloat from, double degrees, double distance) {
  /* Angles run counter-clockwise while y grows downwards, hence the minus: from (5, 5), 90 degrees
     and a distance of 2 lead to (5, 3). */
  return (PointFloat){from.x + distance * cos(degrees * kDegree),
                      from.y - distance * sin(degrees * kDegree)};
}

static double Bearing(PointFloat from, PointFloat to) {
  return atan2(from.y - to.y, to.x - from.x) / kDegree;
}

static PointFloat Middle(PointFloat a, PointFloat b) {
  return (PointFloat){(a.x + b.x) / 2, (a.y + b.y) / 2};
}

static PointFloat Zoomed(PointFloat p) {
  /* Whole coordinates are pixel centres. Pixel 10 becomes the doubled pixels 20 and 21, whose
     common centre is 2 * 10.5 - 0.5 = 20.5. */
  return (PointFloat){kZoom * (p.x + 0.5f) - 0.5f, kZoom * (p.y + 0.5f) - 0.5f};
}

static void Line(PointFloat from, PointFloat to) {
  const PointFloat ends[] = {Zoomed(from), Zoomed(to)};
  Check(ovraOverlayLines3(picture, ends, 2, 0, colour, kShapes, 0, kPen));
}

static void Label(PointFloat centre) {
  /* The remainder lies between -90 and 90 degrees, so a label is not upside down: a tilt of 170
     gives -10. */
  const OverlayTextOptions_struct style = {.fontSize = kZoom * kLabelSize,
                                           .bold = 1,
                                           .alignment = OVRA_TEXT_CENTRE,
                                           .background = kDark,
                                           .angle = remainder(tilt, 180)};
  /* A thin space takes 3 bytes in UTF-8, so 63 characters, two spaces and the final zero need 70
     of the 72 bytes. */
  char text[sizeof value + 8];
  snprintf(text, sizeof text, "\u2009%s\u2009", value); /* between thin spaces */
  const PointFloat top = Zoomed(Towards(centre, style.angle + 90, 0.58 * kLabelSize));
  Check(ovraOverlayText(picture, (Point_struct){top.x, top.y}, text, colour, &style, kTexts));
}

void MarkBox(const PointFloat* corners) {
  enum { kAir = 8 };
  /* Labels of later circles, widths and spots keep this tilt until the next box. */
  tilt = Bearing(corners[0], corners[1]);
  PointFloat wider[4];
  /* Moves each corner outwards, at 135, 45, -45 and -135 degrees to the top side. This holds only
     for corners that run clockwise from the top left. */
  for (int i = 0; i < 4; ++i) wider[i] = Towards(corners[i], tilt + 135 - 90 * i, kAir);
  for (int i = 0; i < 4; ++i) Line(wider[i], wider[(i + 1) % 4]);
  Label(Towards(Middle(wider[0], wider[1]), tilt + 90, 17));
}

void MarkCircle(PointFloat centre, double radius) {
  for (int at = 0; at < 360; at += 4)
    Line(Towards(centre, at, radius), Towards(centre, at + 4, radius));
  Label(centre);
}

static void Jaw(PointFloat tip, double inwards) {
  /* Each side gets a long stroke across the measured direction and a short one slanting inwards,
     which together make an arrowhead against a bar. */
  for (int side = -1; side <= 1; side += 2) {
    Line(tip, Towards(tip, inwards + 90 * side, 45));
    Line(tip, Towards(tip, inwards + 22 * side, 22));
  }
}

void MarkWidth(PointDouble first, PointDouble second) {
  const PointFloat from = {first.x, first.y}, to = {second.x, second.y};
  Line(from, to);
  Jaw(from, Bearing(from, to));
  Jaw(to, Bearing(to, from));
  /* The bearing from the second edge to the first leads on past the first, so the label lies
     outside the width. */
  Label(Towards(from, Bearing(to, from), 40));
}

void MarkSpot(double x, double y) { Label(Towards((PointFloat){x, y}, tilt + 90, 44)); }

static void Grow(GRImage_struct* mask, MorphologyOperation_enum operation) {
  enum { kSide = 2 * kPen + 1 };
  int32_t disc[kSide * kSide];
  /* A square of 11 by 11 in which offsets shorter than 5.3 count: (5, 1) at 5.1 is in, (5, 2) at
     5.4 is out. */
  for (int i = 0; i < kSide * kSide; ++i)
    disc[i] = hypot(i % kSide - kPen, i / kSide - kPen) < kPen + 0.3;
  Check(ovraMorphology(mask, mask, operation, &(StructuringElement_struct){kSide, kSide, 0, disc}));
}

/* Two dilations leave a gap of about 10 doubled pixels around the mask, and the outer gradient
   keeps just the ring beyond it. The ring goes straight into the picture's pixels, so overlay
   shapes and texts lie over it, and it has the colour of kBad whatever the last verdict was. */
void Encircle(GRImage_struct* mask) {
  GRImage_struct* line = Checked(ovraCreateImage(OVRA_IMAGE_U8, /*border=*/kPen));
  Check(ovraScale(line, mask, kZoom, kZoom, OVRA_SCALE_LARGER, kWhole));
  Grow(line, MorphDilation);
  Grow(line, MorphDilation);
  Grow(line, MorphOuterGradient);
  Check(ovraFillImage(picture, (PixelValue){.rgb = kColours[kBad]}, line));
  ovraDispose(line);
}
