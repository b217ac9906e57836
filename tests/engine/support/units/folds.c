/*
 * Reports the number after passing it through Fold, which comes from Folding.h.
 */
#include "folds.h"
#include "Folding.h"

ResumePoint Main(struct QElement* element)
{
    Set_twofold(Fold(Get_number()));
    return RunIsDone();
}
