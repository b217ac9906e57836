/*
 * Multiplies the hours by the int that begins the pump's data.
 */
#include "surge.h"

ResumePoint Main(struct QElement* element)
{
    Set_flow(Get_hours() * *(int*)Get_pump()->data);
    return RunIsDone();
}
