/* inspect RESULT.png: one whole inspection of a bearing plate. Run it in examples/pictures.
 *
 * The station learns once: millimetres from grid.png, the part from master.png and the characters
 * from font.png. Then it finds the part in part.png, however it lies, gauges it, reads its marks
 * and looks for damage. NULL in place of options stands for their defaults. */

#include <math.h>
#include <ovra.h>
#include <string.h>

#include "check.h"
#include "report.h"

/* Where to look, in the master's pixels. These regions follow the part from kMaster to its pose. */
static const CoordinateSystem kMaster = {.origin = {392, 227}};
/* The ring has to hold the bore's edge. Bore and part centre are 165 pixels or 14 mm apart, so a
   radius of 7 mm is about 82 pixels, midway between 60 and 105. */
static const Annulus kBore = {.centre = {227, 227}, .innerRadius = 60, .outerRadius = 105};
/* At 90 degrees the 490 runs down the master, across the plate. At 165 pixels to 14 mm, 36 mm take
   about 424 pixels, which leaves some belt at both ends. */
static const RotatedRect kWidth = {
    .top = 177, .left = 197, .height = 100, .width = 490, .angle = 90};
static const Rect_struct kCode = {.top = 48, .left = 440, .height = 165, .width = 165};
/* The right end of kPrint; both stop at 738. The 108 pixels before it hold "LOT " at 27 pixels a
   character, letters that the font is not trained on. */
static const Rect_struct kLot = {.top = 250, .left = 562, .height = 60, .width = 176};
static const Rect_struct kPrint = {.top = 250, .left = 454, .height = 60, .width = 284};
static const RotationAngleRange kAnyAngle = {0, 360};

/* A file that cannot be read ends the program in Check, so callers need not test the result. They
   own the image. */
static GRImage_struct* Load(const char* name) {
  GRImage_struct* image = NewImage(OVRA_IMAGE_U8);
  Check(ovraReadFile(image, name, NULL, NULL));
  return image;
}

/* ---- Once, when the station starts. An image carries what was learnt from it. ---- */

static GRImage_struct* LearnMillimetres(void) {
  GRImage_struct* grid = Load("grid.png");
  /* The spacing of the dots in millimetres, which is what makes later real-world results
     millimetres. It has to agree with the drawn grid. */
  const CalibrationGrid dots = {.xStep = 5, .yStep = 5};
  Check(ovraLearnCalibrationGrid(grid, NULL, NULL, &dots, NULL, NULL, NULL));
  return grid;
}

static GRImage_struct* LearnPart(void) {
  GRImage_struct* master = Load("master.png");
  LearnPattern4Results learnt;
  Check(ovraLearnPattern4(master, NULL, OVRA_LEARN_GREY_VALUES, &kAnyAngle, NULL, 0, &learnt));

  /* Damage is sought neither on edges (1) nor where each part has marks of its own (2). */
  GRImage_struct* skip = NewImage(OVRA_IMAGE_U8);
  Check(ovraEdgeFilter(skip, master, OVRA_EDGE_SOBEL, NULL));
  /* Turns edge strengths from 30 up into 1. The shapes with 2 have to be drawn after this, for a 2
     lies below 30 and would not survive the threshold; drawn last, they also cover the edges
     within them. */
  Check(ovraThreshold(skip, skip, 30, 255, /*useNewValue=*/1, 1));
  Check(ovraDrawShapeOnImage(skip, skip, kCode, OVRA_DRAW_FILL, OVRA_SHAPE_RECT, 2));
  Check(ovraDrawShapeOnImage(skip, skip, kPrint, OVRA_DRAW_FILL, OVRA_SHAPE_RECT, 2));
  Check(ovraLearnGoldenTemplate(master, /*originOffset=*/(PointFloat){0, 0}, skip));
  ovraDispose(skip);
  return master;
}

static CharSet_struct* LearnFont(void) {
  GRImage_struct* sample = Load("font.png");
  CharSet_struct* font = Checked(ovraCreateCharSet());
  /* The string names the characters in the order in which font.png shows them. */
  Check(ovraTrainChars2(sample, font, OVRA_ALL_CHARACTERS, "0123456789ABCDEF", NULL, NULL, NULL));
  ovraDispose(sample);
  return font;
}

/* ---- For each part ---- */

static PatternMatchRecord4* Search(GRImage_struct* image, GRImage_struct* master, int32_t* found) {
  enum { kSubpixel = 103, kSubpixelSteps = 104, kPartlyOutside = 109 };
  const AdvancedSetupDataOption_struct options[] = {
      {kSubpixel, 1}, {kSubpixelSteps, 100}, {kPartlyOutside, 0}};
  /* The 3 is the number of entries in options and has to change with it. */
  return Checked(ovraMatchPattern4(image, master, OVRA_LEARN_GREY_VALUES, /*requested=*/1,
                                   /*minimumScore=*/700, &kAnyAngle, 1, NULL, options, 3, found));
}

static int FindPart(GRImage_struct* image, GRImage_struct* master, CoordinateSystem* pose) {
  /* The first search near an angle is slow: it turns the master, which keeps the turned copies.
   * The time that is shown is that of a running line. */
  int32_t found;
  ovraDispose(Search(image, master, &found));
  StartClock();
  PatternMatchRecord4* match = Search(image, master, &found);
  /* A missing part is a finding and not an error. The pose then stays unset, and main skips the
     steps that would read it. */
  if (found) {
    *pose = (CoordinateSystem){.origin = match->position, .angle = match->rotation};
    Report(kInfo, "Part", "turned %.1f°", pose->angle);
    MarkBox(match->corner);
  } else {
    Report(kBad, "Part", "not found");
  }
  ovraDispose(match);
  return found;
}

static Verdict Judge(double measured, double nominal) {
  const double tolerance = 0.05; /* mm */
  /* The limits are included, and a measurement that is NaN fails the comparison and so counts as
     bad. */
  return fabs(measured - nominal) <= tolerance ? kGood : kBad;
}

static void GaugeBore(GRImage_struct* image, const CoordinateSystem* pose) {
  StartClock();
  /* Seen from the middle, the edge goes from the dark belt in the hole to bright steel, hence
     outwards and rising. */
  const FindEdgeOptions darkToBright = {
      .direction = OVRA_OUTWARDS,
      .edgeOptions = {OVRA_POLARITY_RISING, .kernelSize = 5, .width = 3, .minThreshold = 40,
                      .interpolationType = 1}};
  ROI_struct* ring = Checked(ovraCreateROI());
  Check(ovraAddAnnulusContour(ring, kBore));
  CircularEdgeReport* bore =
      Checked(ovraFindCircularEdge2(image, ring, &kMaster, pose, &darkToBright, NULL));
  /* The real radius is in millimetres and is judged; the plain centre and radius are in pixels and
     serve for drawing. */
  const double diameter = 2 * bore->result.realRadius;
  Report(Judge(diameter, 14), "Bore", "Ø %.2f mm", diameter);
  MarkCircle(bore->result.center, bore->result.radius);
  ovraDispose(bore);
  ovraDispose(ring);
}

static void GaugeWidth(GRImage_struct* image, const CoordinateSystem* pose) {
  StartClock();
  ROI_struct* strip = Checked(ovraCreateROI());
  Check(ovraAddRotatedRectContour(strip, kWidth));
  /* Passing kMaster and pose lets the call move the strip itself, so it is drawn in the master's
     coordinates, as the ring is. */
  ClampMaxReport* clamp = Checked(ovraClampMax3(image, strip, &kMaster, pose, NULL, NULL, NULL));
  const double width = clamp->measurement.realWorldDistance;
  Report(Judge(width, 36), "Width", "%.2f mm", width);
  MarkWidth(clamp->segment.first, clamp->segment.second);
  ovraDispose(clamp);
  ovraDispose(strip);
}

/* For readers that take a region but no coordinate systems: the rectangle is moved from the master
   to the part beforehand. The caller disposes the region. */
static ROI_struct* OnPart(Rect_struct inMaster, const CoordinateSystem* pose) {
  ROI_struct* region = Checked(ovraCreateROI());
  Check(ovraAddRectContour(region, inMaster));
  Check(ovraTransformROI2(region, &kMaster, pose));
  return region;
}

static void ReadCode(GRImage_struct* image, const CoordinateSystem* pose) {
  StartClock();
  ROI_struct* region = OnPart(kCode, pose);
  DataMatrixReport_struct* code = Checked(
      ovraReadDataMatrixBarcode2(image, region, OVRA_DATA_MATRIX_READ_ONLY, NULL, NULL, NULL));
  Report(code->found ? kGood : kBad, "Data Matrix", "%s", code->found ? (char*)code->data : "none");
  /* The corners belong to the report, so they are marked before it is disposed. */
  if (code->found) MarkBox(code->corners);
  ovraDispose(code);
  ovraDispose(region);
}

static void ReadLot(GRImage_struct* image, CharSet_struct* font, const CoordinateSystem* pose) {
  static const TextReadOptions fine = {
      .substitution = '?', .acceptanceLevel = 700, .featureMode = OVRA_OCR_FINE};
  StartClock();
  ROI_struct* region = OnPart(kLot, pose);
  TextReadReport2* lot = Checked(ovraReadText2(image, font, region, &fine, NULL, NULL));
  /* An unreadable character comes back as '?', so a full lot number has six characters and no '?'
     among them. The count also makes index 5 below valid. */
  const int whole = lot->count == 6 && !strchr(lot->text, '?');
  Report(whole ? kGood : kBad, "Lot number", "%s", lot->text);
  if (whole) {
    const PointFloat *first = lot->characters[0].corners, *last = lot->characters[5].corners;
    /* Joins the outer corners of the first and the last character into one box around all six. */
    MarkBox((PointFloat[]){first[0], last[1], last[2], first[3]});
  }
  ovraDispose(lot);
  ovraDispose(region);
}

/* Damage is what is darker than the master, and more than a speck. */
static void FindDamage(GRImage_struct* image, GRImage_struct* master,
                       const CoordinateSystem* pose) {
  StartClock();
  const PatternMatchRecord where = {pose->origin, pose->angle, .scale = 100};
  const GoldenCompareOptions darker = {
      .edgeThickness = 5, .brightThreshold = 35, .darkThreshold = 35, .thresholdDefects = 1};
  const ParticleRangeCriterion2_struct large = {OVRA_PARTICLE_AREA, .lower = 30, .upper = INFINITY};
  GRImage_struct* damage = NewImage(OVRA_IMAGE_U8);
  /* Damage receives the dark differences; the NULL before it leaves out the bright ones. The
     result is filtered in place, so that what follows sees the larger spots alone. */
  Check(ovraCompareGoldenTemplate(image, master, NULL, damage, &where, &darker));
  Check(ovraParticleFilter4(damage, damage, &large, 1, NULL, NULL, NULL));

  /* These index the columns of the table and must keep the order of wanted; kCount is their
     number. */
  enum { kX, kY, kLength, kArea, kCount };
  const uint32_t wanted[kCount] = {OVRA_PARTICLE_CENTRE_X, OVRA_PARTICLE_CENTRE_Y,
                                   OVRA_PARTICLE_FERET_DIAMETER, OVRA_PARTICLE_AREA};
  ParticleMeasurementTable_struct* spots =
      Checked(ovraMeasureParticles(damage, OVRA_PARTICLE_UNITS_BOTH, wanted, kCount));
  if (spots->particleCount == 0) Report(kGood, "Surface", "clean");
  for (size_t i = 0; i < spots->particleCount; ++i) {
    const double *pixels = spots->pixelRows[i], *mm = spots->calibratedRows[i];
    const double breadth = mm[kArea] / mm[kLength];
    /* Breadth is the mean one, area over length. A spot 10 mm long with 4 mm² is 0.4 mm broad, and
       10 > 4 makes it a scratch; 5 mm with 12 mm² gives 2.4, and 5 is not above 24, so it is a
       stain. */
    if (mm[kLength] > 10 * breadth) {
      Report(kBad, "Scratch", "%.1f mm long", mm[kLength]);
    } else {
      Report(kBad, "Stain", "%.1f mm²", mm[kArea]);
    }
    MarkSpot(pixels[kX], pixels[kY]);
  }
  Encircle(damage);
  ovraDispose(spots);
  ovraDispose(damage);
}

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s RESULT.png\n", argv[0]);
    return 2;
  }
  GRImage_struct* grid = LearnMillimetres();
  GRImage_struct* master = LearnPart();
  CharSet_struct* font = LearnFont();

  GRImage_struct* image = Load("part.png");
  /* Has to come before the gauges, whose real-world results rest on it. The grid picture and the
     part picture have the same size and scale. */
  Check(ovraCopyCalibrationInfo(image, grid));
  BeginReport(image);
  CoordinateSystem pose;
  if (FindPart(image, master, &pose)) {
    GaugeBore(image, &pose);
    GaugeWidth(image, &pose);
    ReadCode(image, &pose);
    ReadLot(image, font, &pose);
    FindDamage(image, master, &pose);
  }
  /* Runs whether or not the part was found, so that a missing part also leaves a report. The exit
     code does not tell the verdict. */
  EndReport(argv[1]);

  ovraDispose(image);
  ovraDispose(font);
  ovraDispose(master);
  ovraDispose(grid);
  return 0;
}
