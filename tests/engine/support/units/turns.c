#include "turns.h"

static ResumePoint Waited(struct QElement* element)
{
    Set_halted(Wait_result);
    return RunIsDone();
}

static ResumePoint Turned(struct QElement* element)
{
    Set_place(Turn_result);
    Set_error(Turn_error);
    return Get_waits() ? Call_Wait(Waited) : RunIsDone();
}

static ResumePoint Shown(struct QElement* element) { return Call_Turn(Get_degrees(), 1.5, Turned); }

ResumePoint Main(struct QElement* element) { return Call_Show(Get_watcher(), Shown); }
