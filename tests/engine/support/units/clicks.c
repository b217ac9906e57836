/*
 * Polls a latched button, and counts its presses until there are enough or the unit is stopped.
 */
#include "clicks.h"

enum { kButton, kWasOn = 1, kReturnsToOff = 0, kMayBeHeldDown = 1 };

/* The panel finds the button's value, and whether it has changed, in the data space. */
static int TakePress(void)
{
    const struct FPDCOInfoTableEntry* button = (struct FPDCOInfoTableEntry*)UNIT_AT(gDataSpace->fpElementTable) + kButton;
    /* The latch is asked only while the button is on. */
    return Get_button() && !LatchedBoolTxDataHasBeenRead(gDataSpace, kButton, UNIT_AT(button->statusOffset), button->transferOffset, 0, 0, (char*)gDataSpace,
                                                        kWasOn | kReturnsToOff, kMayBeHeldDown);
}

static ResumePoint Look(struct QElement* element)
{
    if (TakePress())
        Set_presses(++count);
    return count == Get_enough() || IsStopped() ? RunIsDone() : WaitFor(pause, 1, Look);
}

ResumePoint Main(struct QElement* element)
{
    count = 0;
    /* Look writes this output only after a press, so a former run's count would stay visible until
       then. */
    Set_presses(0);
    pause = NewWaiter(0);
    return Look(element);
}
