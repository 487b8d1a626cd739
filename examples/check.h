/* A call that fails returns 0 or NULL. The examples then end with the library's own words. */
#pragma once

#include <ovra.h>
#include <stdio.h>
#include <stdlib.h>

static inline void Check(int succeeded) {
  if (succeeded) return;
  fprintf(stderr, "%s: %s\n", ovraGetLastErrorFunc(), ovraGetErrorText(ovraGetLastError()));
  exit(1);
}

static inline void* Checked(void* result) {
  Check(result != NULL);
  return result;
}

/* Filters need a border around the pixels; 3 serves most. */
static inline GRImage_struct* NewImage(ImageType_enum type) {
  return Checked(ovraCreateImage(type, /*border=*/3));
}
