/*
 * Prepare sets the level and counts its runs; Main reports both, and how often First_Table let it
 * in.
 */
#include "prepares.h"

ResumePoint Prepare(struct QElement* element)
{
    level = 42;
    prepared++;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Begin_Runs();
    Set_known(level);
    Set_times(prepared);
    if (First_Table()) {
        Begin_Tables();
        done++;
        End_Tables();
    }
    Set_firsts(done);
    End_Runs();
    return RunIsDone();
}
