/*
 * Draws one wave in each pass. Wave 3 begins at 106 seconds and ends with the sample 3.
 */
#include "swells.h"

ResumePoint Main(struct QElement* element)
{
    for (number = 0; number < Get_waves(); number++) {
        /* The size of the array leaves out its elements, so two doubles are added. next.y stands
           only within sizeof here and isn't read before it is set. */
        struct Waveform next = {.t0 = {100 + 2 * number, 0}, .dt = 0.5, .y = DSNewHClr(sizeof **next.y + 2 * sizeof(double))};
        if (!next.y)
            return StopWith(kNoMemory, 0);
        (*next.y)->size[0] = 2;
        (*next.y)->items[1] = number;
        Draw_wave(next);
    }
    return RunIsDone();
}
