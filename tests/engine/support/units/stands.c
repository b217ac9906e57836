/*
 * Hands out a word, then waits in short steps until go is set or a stop comes.
 */
#include "stands.h"

static ResumePoint Stand(struct QElement* element) { return Get_go() || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Stand); }

ResumePoint Main(struct QElement* element)
{
    struct LStr** said = 0;
    Set_word(SetText(&said, "written"));
    pause = NewWaiter(0);
    return Stand(element);
}
