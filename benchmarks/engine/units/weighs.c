/*
 * Adds grams to the int that scale's data points to.
 */
#include "weighs.h"

ResumePoint Add(struct QElement* element)
{
    Set_total(*(int*)Get_scale()->data + Get_grams());
    return RunIsDone();
}
