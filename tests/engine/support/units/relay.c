#include "relay.h"

ResumePoint Ping(struct QElement* element)
{
    if (turns < Get_rounds() && !IsStopped()) {
        turns++;
        Start_Pong();
        return 0;
    }
    Set_total(turns);
    turns = 0;
    return RunIsDone();
}

ResumePoint Pong(struct QElement* element)
{
    Start_Ping();
    return 0;
}
