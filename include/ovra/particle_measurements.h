/* What can be measured of a particle (ovra/particles.h). These numbers are not those of
 * ovraCalcCoeff, and the values may differ a little from its.
 *
 * In pixels, areas count pixels and sums run over their centres; the convex hull is the pixels
 * within that of the centres. Outlines and diameters run through the pixels' corners, where (x, y)
 * is the upper left corner of pixel (x, y). A perimeter joins every fourth to eighth corner of the
 * outline, which smooths its stairs but cuts sharp corners: that of one pixel is 2.
 *
 * Calibrated, each corner, half a pixel from the centres, is converted to the real world, and all
 * is taken from the resulting polygons; the hull's perimeter is exact. Counts and what is marked
 * (p) stay in pixels.
 *
 * Angles are degrees from the x axis towards falling y: in pixels counter-clockwise on the screen,
 * and clockwise under a calibration whose y axis points up. */
#pragma once

typedef enum ParticleMeasurement_enum {
  OVRA_PARTICLE_CENTRE_X = 0, /* of mass */
  OVRA_PARTICLE_CENTRE_Y = 1,
  OVRA_PARTICLE_FIRST_PIXEL_X = 2, /* the leftmost of the top row */
  OVRA_PARTICLE_FIRST_PIXEL_Y = 3,
  OVRA_PARTICLE_LEFT = 4, /* of the box; in pixels, right and bottom lie outside */
  OVRA_PARTICLE_TOP = 5,
  OVRA_PARTICLE_RIGHT = 6,
  OVRA_PARTICLE_BOTTOM = 7,
  OVRA_PARTICLE_FERET_START_X = 8, /* the end with the smaller y, or else the larger x */
  OVRA_PARTICLE_FERET_START_Y = 9,
  OVRA_PARTICLE_FERET_END_X = 10,
  OVRA_PARTICLE_FERET_END_Y = 11,
  OVRA_PARTICLE_LONGEST_RUN_LEFT = 12,  /* (p) its first column */
  OVRA_PARTICLE_LONGEST_RUN_RIGHT = 13, /* (p) its last column */
  OVRA_PARTICLE_LONGEST_RUN_ROW = 14,   /* (p) */
  OVRA_PARTICLE_WIDTH = 16,
  OVRA_PARTICLE_HEIGHT = 17,
  OVRA_PARTICLE_DIAGONAL = 18,
  OVRA_PARTICLE_PERIMETER = 19, /* P */
  OVRA_PARTICLE_HULL_PERIMETER = 20,
  OVRA_PARTICLE_HOLES_PERIMETER = 21,
  OVRA_PARTICLE_FERET_DIAMETER = 22, /* D, between the two farthest corners */
  /* Of the ellipse and the rectangle with the same A and P; equal sides where there is none. */
  OVRA_PARTICLE_ELLIPSE_MAJOR_AXIS = 23,
  OVRA_PARTICLE_ELLIPSE_MINOR_AXIS = 24,
  OVRA_PARTICLE_FERET_ELLIPSE_MINOR_AXIS = 25, /* 4 H / (pi D) */
  OVRA_PARTICLE_RECT_LONG_SIDE = 26,
  OVRA_PARTICLE_RECT_SHORT_SIDE = 27,
  OVRA_PARTICLE_RECT_DIAGONAL = 28,
  OVRA_PARTICLE_FERET_RECT_SHORT_SIDE = 29, /* H / D */
  OVRA_PARTICLE_MEAN_HORIZONTAL_RUN = 30,
  OVRA_PARTICLE_MEAN_VERTICAL_RUN = 31,
  OVRA_PARTICLE_AREA_BY_PERIMETER = 32,
  OVRA_PARTICLE_DISC_DIAMETER = 33, /* of the disc with the same A */
  OVRA_PARTICLE_AREA = 35,          /* A, without the holes */
  OVRA_PARTICLE_HOLES_AREA = 36,    /* with all that lies in them */
  OVRA_PARTICLE_AREA_WITH_HOLES = 37,
  OVRA_PARTICLE_HULL_AREA = 38, /* H */
  OVRA_PARTICLE_IMAGE_AREA = 39,
  OVRA_PARTICLE_HOLE_COUNT = 41,
  OVRA_PARTICLE_HORIZONTAL_RUN_COUNT = 42,
  OVRA_PARTICLE_VERTICAL_RUN_COUNT = 43,
  OVRA_PARTICLE_ORIENTATION = 45,       /* of the long axis, in [0, 180) */
  OVRA_PARTICLE_FERET_ORIENTATION = 46, /* in (0, 180]; of a bar, that of its diagonal */
  OVRA_PARTICLE_PERCENT_OF_IMAGE = 48,
  OVRA_PARTICLE_PERCENT_OF_AREA_WITH_HOLES = 49,
  OVRA_PARTICLE_ELLIPSE_AXIS_RATIO = 50,
  OVRA_PARTICLE_RECT_SIDE_RATIO = 51,
  OVRA_PARTICLE_ELONGATION = 53,   /* D^2 / H */
  OVRA_PARTICLE_BOX_FILL = 54,     /* A / area of the box */
  OVRA_PARTICLE_CIRCULARITY = 55,  /* P / that of the disc with the same A */
  OVRA_PARTICLE_MOMENT_RATIO = 56, /* A^2 / (4 pi sqrt(XX YY)), central; 0 to 1 */
  OVRA_PARTICLE_SUM_X = 58,        /* over the pixels; calibrated, integrals over the area */
  OVRA_PARTICLE_SUM_Y = 59,
  OVRA_PARTICLE_SUM_XX = 60,
  OVRA_PARTICLE_SUM_XY = 61,
  OVRA_PARTICLE_SUM_YY = 62,
  OVRA_PARTICLE_SUM_XXX = 63,
  OVRA_PARTICLE_SUM_XXY = 64,
  OVRA_PARTICLE_SUM_XYY = 65,
  OVRA_PARTICLE_SUM_YYY = 66,
  OVRA_PARTICLE_CENTRAL_XX = 68, /* the same about the centre of mass */
  OVRA_PARTICLE_CENTRAL_XY = 69,
  OVRA_PARTICLE_CENTRAL_YY = 70,
  OVRA_PARTICLE_CENTRAL_XXX = 71,
  OVRA_PARTICLE_CENTRAL_XXY = 72,
  OVRA_PARTICLE_CENTRAL_XYY = 73,
  OVRA_PARTICLE_CENTRAL_YYY = 74,
  OVRA_PARTICLE_NORMALISED_XX = 75, /* central / A^2, and / A^2.5 for the third order */
  OVRA_PARTICLE_NORMALISED_XY = 76,
  OVRA_PARTICLE_NORMALISED_YY = 77,
  OVRA_PARTICLE_NORMALISED_XXX = 78,
  OVRA_PARTICLE_NORMALISED_XXY = 79,
  OVRA_PARTICLE_NORMALISED_XYY = 80,
  OVRA_PARTICLE_NORMALISED_YYY = 81,
  OVRA_PARTICLE_HU_1 = 82, /* Hu's invariants; mirroring changes the last one's sign */
  OVRA_PARTICLE_HU_2 = 83,
  OVRA_PARTICLE_HU_3 = 84,
  OVRA_PARTICLE_HU_4 = 85,
  OVRA_PARTICLE_HU_5 = 86,
  OVRA_PARTICLE_HU_6 = 87,
  OVRA_PARTICLE_HU_7 = 88
} ParticleMeasurement_enum;
