/* The results of an inspection, as lines of text and as one labelled picture. */
#pragma once

#include <ovra.h>

/* Gives a result its colour. One that is kBad rejects the part. */
typedef enum Verdict { kInfo, kGood, kBad } Verdict;

void BeginReport(GRImage_struct* image);
/* Gives the verdict and writes the picture. */
void EndReport(const char* path);

/* Prints a result and lists it beside the picture, with the time since a StartClock before it. */
void StartClock(void);
void Report(Verdict verdict, const char* name, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

/* These mark the last result in the picture and label it. Corners run clockwise from the top left;
 * the ends of a width lie on its two edges. */
void MarkBox(const PointFloat* corners);
void MarkCircle(PointFloat centre, double radius);
void MarkWidth(PointDouble first, PointDouble second);
void MarkSpot(double x, double y);
/* Draws a line around the pixels of the mask that are not 0. */
void Encircle(GRImage_struct* mask);
