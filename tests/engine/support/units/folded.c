#include "Folding.h"
#include "folded.h"

static ResumePoint Called(struct QElement* element)
{
    Set_result(Behind_total);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element) { return Call_Behind(Fold(Get_number()), Called); }
