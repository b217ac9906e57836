/*
 * Calls Measure, and then Review unless Measure failed or a stop came. groups is set only behind
 * Review.
 */
#include "surveys.h"

static ResumePoint Reviewed(struct QElement* element)
{
    Set_failed(Review_failed);
    Set_groups(Review_groups);
    return RunIsDone();
}
static ResumePoint Measured(struct QElement* element)
{
    Set_failed(Measure_failed);
    return Measure_failed || IsStopped() ? RunIsDone() : Call_Review(Reviewed);
}
ResumePoint Main(struct QElement* element) { return Call_Measure(Measured); }
