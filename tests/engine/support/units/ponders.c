/*
 * Keeps the processor busy for the given milliseconds, and only then sets its outputs.
 */
#include "ponders.h"

ResumePoint Main(struct QElement* element)
{
    const int begin = MilliSecs();
    while ((int)MilliSecs() - begin < Get_ms()) {
    }
    struct LStr** text = 0;
    Set_next(Get_number() + 1);
    Set_word(SetText(&text, "done"));
    Set_square(Get_number() * Get_number());
    return RunIsDone();
}
