/* What the training tools need beyond gw/classification.h. */
#pragma once

#include "gw/classification.h"

OVRA_BEGIN

/* The mean of the class's feature vectors, as doubles. */
OVRA_API void Priv_GetClassMeanFeature(const ClassificationSessionNumber* session,
                                       GWHandle className, GWHandle mean, GW_Error_struct* error);

/* Also gives the largest distance of a misclassified sample to the first class; 0 for a
 * support-vector machine of several classes. */
OVRA_API void Priv_ClassificationCrossValidationAccuracy(const ClassificationSessionNumber* session,
                                                         int32_t foldCount, double* accuracy,
                                                         double* largestDistance,
                                                         GW_Error_struct* error);

/* Shows what a particle session sees; a region that is one upright rectangle is cut out. The
 * destination has the source's type, and with erosions a border. `range` gets the grey values of
 * the particles, or -1 twice from a local threshold. The three names are one function. */
OVRA_API void Priv_ClassificationPrivateParticleBinarize(const ClassificationSessionNumber* session,
                                                         const GW_GRImage_struct* source,
                                                         GW_GRImage_struct* destination,
                                                         const GW_ROI* roi, GW_FloatRange* range,
                                                         GW_Error_struct* error);
OVRA_API void PKRCPPB(const ClassificationSessionNumber* session, const GW_GRImage_struct* source,
                      GW_GRImage_struct* destination, const GW_ROI* roi, GW_FloatRange* range,
                      GW_Error_struct* error);
OVRA_API void Ord_318(const ClassificationSessionNumber* session, const GW_GRImage_struct* source,
                      GW_GRImage_struct* destination, const GW_ROI* roi, GW_FloatRange* range,
                      GW_Error_struct* error);

/* Would classify a list of samples, which no kind of session does: it fails, and looks at no
 * further argument. */
OVRA_API int Ord_312(const ClassificationSessionHandle* session);

OVRA_END
