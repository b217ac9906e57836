#include "seedbed.h"

#define CALL_FROM(Clump, number)                             \
    static ResumePoint End##number(struct QElement* element) \
    {                                                        \
        Set_result##number(Sprout##number##_result);         \
        return ClumpIsDone(&running);                        \
    }                                                        \
    ResumePoint Clump(struct QElement* element) { return Call_Sprout##number(End##number); }

CALL_FROM(Clump2, 2)
CALL_FROM(Clump3, 3)
CALL_FROM(Clump4, 4)
CALL_FROM(Clump5, 5)
CALL_FROM(Clump6, 6)
CALL_FROM(Clump1, 1)

ResumePoint Main(struct QElement* element)
{
    running = 6;
    Start_Clump2();
    Start_Clump3();
    Start_Clump4();
    Start_Clump5();
    Start_Clump6();
    return Clump1(element);
}
