/*
 * Passes on a reading with its level doubled, its unchanged name, and an array holding one number.
 */
#include "plucks.h"

ResumePoint Main(struct QElement* element)
{
    struct Reading now = Get_reading();
    now.level *= 2;
    Set_changed(now);
    Set_name(Get_reading().name);
    ResizeArray(&made, 1);
    (*made)->items[0] = Get_number();
    Set_renewed(made);
    Place_span()->high++;
    return RunIsDone();
}
