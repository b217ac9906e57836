#include "loops.h"

/* Until the network has brought the number back. */
static ResumePoint Poll(struct QElement* element)
{
    const double found = Read_Rate();
    Set_rate(found);
    Set_rateError(Rate_error);
    return found || Rate_error || !left-- || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Poll);
}

ResumePoint Pass(struct QElement* element)
{
    Write_Cell(Get_number());
    Set_last(Read_Cell());
    Set_cellError(Cell_error);
    Write_Buffer(Get_number());
    Write_Buffer(Get_number() + 1);
    Set_first(Read_Buffer());
    Set_bufferError(Buffer_error);
    Write_Rate(Get_number());
    pause = NewWaiter(0);
    left = 30000;
    return Poll(element);
}
