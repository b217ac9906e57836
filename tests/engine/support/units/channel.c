/*
 * Writes the valve, reads the heat even if that failed, and outputs the first error.
 */
#include "channel.h"

ResumePoint Use(struct QElement* element)
{
    Write_Valve(Get_valve());
    Set_error(Valve_error);
    Set_heat(Read_Heat());
    if (!Valve_error)
        Set_error(Heat_error);
    return RunIsDone();
}
