#include "dictates.h"

enum { kIsInLibrary = 1, kHasNext };

static ResumePoint Heard(struct QElement* element)
{
    Set_heard(Hear_result);
    return ClumpIsDone(&running);
}

ResumePoint Other(struct QElement* element)
{
    const int now = __atomic_load_n(&stage, __ATOMIC_SEQ_CST);
    Set_state(now);
    if ((now != kIsInLibrary || (*Get_word())->str[0] == 'o') && !IsStopped())
        return WaitFor(0, 1, Other);
    const unsigned begun = MilliSecs();
    Start_Main();  /* does nothing, as that clump is in the library until it gets the next stage */
    Set_delay(MilliSecs() - begun);
    SetText(&note, "any");  /* takes the former text's memory if that is free */
    __atomic_store_n(&stage, kHasNext, __ATOMIC_SEQ_CST);
    return ClumpIsDone(&running);
}

ResumePoint Main(struct QElement* element)
{
    running = 2;
    stage = 0;
    Start_Other();
    return Call_Hear(Get_word(), (unsigned)&stage, Heard);
}
