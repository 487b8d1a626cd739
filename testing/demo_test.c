/* Reads what the demo prints, and holds it against what its pictures were drawn with. */

#include <math.h>
#include <ovra.h>
#include <string.h>

#include "../examples/pictures/truth.h"
#include "c_check.h"

/* What the next line, which must have this verdict and name, says after them. */
static const char* Next(const char* verdict, const char* name) {
  static char line[4096];
  CHECK(fgets(line, sizeof line, stdin) != NULL);
  fputs(line, stdout);
  line[strcspn(line, "\n")] = 0;
  const char* found = strstr(line, name);
  CHECK(found && strstr(line, verdict));
  found += strlen(name);
  return found + strspn(found, " ");
}

static int Near(const char* text, double truth, double tolerance) {
  return fabs(atof(text + strcspn(text, "0123456789")) - truth) <= tolerance;
}

int main(void) {
  const double gauged = kPixelSize / 5;
  CHECK(Near(Next("ok", "Part"), kShippedAngle, 0.11));
  CHECK(Near(Next("ok", "Bore"), kBoreDiameter, gauged));
  CHECK(Near(Next("ok", "Width"), kPartWidth, gauged));
  CHECK(!strcmp(Next("ok", "Data Matrix"), kCode));
  CHECK(!strcmp(Next("ok", "Lot number"), kLot));
  CHECK(Near(Next("FAIL", "Stain"), kStainArea, 1)); /* its rim fades over five pixels */
  CHECK(Near(Next("FAIL", "Scratch"), kScratchLength, 3 * kPixelSize));
  Next("", "REJECT");

  GRImage_struct* picture = ovraCreateImage(OVRA_IMAGE_RGB32, 0);
  CHECK(ovraReadFile(picture, Next("", "Picture:"), NULL, NULL) && ovraDispose(picture));
  return 0;
}
