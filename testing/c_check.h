/* The assertion of the tests that are written in C. */
#pragma once

#include <ovra/errors.h>
#include <stdio.h>
#include <stdlib.h>

#define CHECK(holds) Check(holds, #holds, __LINE__)

static inline void Check(int holds, const char* what, int line) {
  if (holds) return;
  fprintf(stderr, "line %d: %s (last error 0x%X)\n", line, what, (unsigned)ovraGetLastError());
  exit(1);
}
