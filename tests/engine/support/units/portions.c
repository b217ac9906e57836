/*
 * Divides the inputs directly and as unsigned 64-bit numbers, giving quotient and remainder for
 * both.
 */
#include "portions.h"

ResumePoint Main(struct QElement* element)
{
    const unsigned long long whole = Get_whole(), part = Get_part();
    Set_times(Get_whole() / Get_part());
    Set_rest(Get_whole() % Get_part());
    Set_timesU(whole / part);
    Set_restU(whole % part);
    return RunIsDone();
}
