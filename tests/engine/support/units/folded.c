/*
 * Calls Behind with the folded number, then passes its total through Limits_top to the result.
 */
#include "Folding.h"
#include "folded.h"

static ResumePoint Called(struct QElement* element)
{
    Write_Limits_top(Behind_total);
    Set_result(Read_Limits_top());
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Behind(Fold(Get_number()), Called); }
