/*
 * Tries four shared variables: Cell and Buffer are read back at once, while Poll keeps looking for
 * Rate and Far until both have a number or an error.
 */
#include "loops.h"

/* Steps back from the error field to the start of the record around it. */
#define RECORD_OF(name) ((struct UnitVariable*)((char*)&name##_error - __builtin_offsetof(struct UnitVariable, error)))

/* Waits until the network has brought the number back from both. */
static ResumePoint Poll(struct QElement* element)
{
    /* A number found is kept and not read again; 0 counts as not there yet. */
    rateFound = rateFound ? rateFound : Read_Rate();
    farFound = farFound ? farFound : Read_Far();
    Set_rate(rateFound);
    Set_rateError(Rate_error);
    Set_far(farFound);
    Set_farError(Far_error);
    const int isDone = (rateFound || Rate_error) && (farFound || Far_error);
    /* Gives up after 30000 more looks. */
    return isDone || !left-- || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Poll);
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
    for (int held = 1; held < 4; held++)
        Write_Buffer(held);
    /* A fourth write is made only if the third gave no error. */
    if (!Buffer_error)
        Write_Buffer(Get_number());
    Set_fullError(Buffer_error);
    SetText(&place, "");
    SharedVariableRTSharedGenErrorString(RECORD_OF(Rate)->access[0], &place);
    Set_source(place);
    Write_Rate(Get_number());
    Write_Far(Get_number());
    rateFound = farFound = 0;
    pause = NewWaiter(0);
    left = 30000;
    return Poll(element);
}
