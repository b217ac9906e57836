/*
 * Multiplies the hours by the int at the start of the pump's data, say 3 * 4 = 12, and hands on a
 * copy of the pump.
 */
#include "flow.h"

ResumePoint Main(struct QElement* element)
{
    Set_flow(Get_hours() * *(int*)Get_pump()->data);
    struct ClassValue* given = Get_pump();
    UDClassInstCopy(&given, &copy);
    Set_same(copy);
    copy = 0;
    return RunIsDone();
}
