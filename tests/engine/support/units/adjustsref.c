#include "unitfile/References.h"
#include "adjustsref.h"

static ResumePoint Called(struct QElement* element)
{
    Set_error(ReferenceError());
    Set_total(sum);
    Set_note(said);
    Set_list(numbers);
    said = 0;
    numbers = 0;
    Set_peak(highest);
    Set_alarm(warning);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    given = Get_amount();
    sum = highest = warning = -7;
    SetText(&word, "mine");
    if (Get_few())
        return CallUnit(Get_target(), TERMINALS(0, 0, 0, &sum, &said, 0, &highest, &warning, 0), Called);
    return CallUnit(Get_target(), TERMINALS(&given, &word, &numbers, &sum, &said, &numbers, &highest, &warning, 0), Called);
}
