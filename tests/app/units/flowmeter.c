#include "flowmeter.h"

ResumePoint Use(struct QElement* element)
{
    Write_Flow(1.5);
    Set_write(Flow_error);
    Read_Flow();
    Set_read(Flow_error);
    return RunIsDone();
}
