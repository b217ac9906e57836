#include "unitfile/References.h"
#include "picks.h"

static ResumePoint Go(struct QElement* element)
{
    if (!IsStopped() && !ReferenceError() && done++ < Get_rounds()) {
        left = sum;
        return CallUnit(tool, TERMINALS(&left, Get_alone() ? 0 : &right, &sum, &count), Go);
    }
    Set_total(sum);
    Set_error(ReferenceError());
    Set_number(tool);
    CloseUnit(&tool);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    done = sum = 0;
    right = 5;
    FStringToPath(Get_file(), &place);
    return Get_port() ? OpenUnitAt(Get_machine(), Get_port(), 60000, place, tool, Go) : OpenUnit(place, tool, Go);
}
