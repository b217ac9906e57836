#include "rigs.h"

static ResumePoint EndOne(struct QElement* element)
{
    Set_one(One_place);
    return ClumpIsDone(&running);
}
static ResumePoint EndTwo(struct QElement* element)
{
    Set_two(Two_place);
    return ClumpIsDone(&running);
}

ResumePoint Other(struct QElement* element) { return Call_Two(60, Get_watcher(), 0, EndTwo); }

ResumePoint Main(struct QElement* element)
{
    running = 2;
    Start_Other();
    return Call_One(40, Get_watcher(), 0, EndOne);
}
