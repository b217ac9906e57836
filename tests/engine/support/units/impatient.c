#include "impatient.h"

static ResumePoint End(void)
{
    Set_skipped(missed);
    Set_wrong(faults);
    return ClumpIsDone(&running);
}
static int Is(struct LStr** text, const char* expected)
{
    int i = 0;
    while (expected[i] && text && i < (*text)->cnt && (*text)->str[i] == expected[i])
        i++;
    return !expected[i];
}

static ResumePoint HastyDone(struct QElement* element);
/* Gives the other clump time to call the subroutine. */
static ResumePoint CallHastySoon(struct QElement* element)
{
    return (int)MilliSecs() - due < 0 && !IsStopped() ? CallHastySoon : Call_Hasty(number, HastyDone);
}
static ResumePoint HastyDone(struct QElement* element)
{
    const int isSkipped = Hasty_next == -5;
    missed += isSkipped;
    faults += isSkipped ? !Is(Hasty_word, "busy") || Hasty_square != -25 : Hasty_next != number + 1 || !Is(Hasty_word, "done") || Hasty_square != number * number;
    number++;
    due = MilliSecs() + 2;
    return number < Get_calls() && !IsStopped() ? CallHastySoon : End();
}
static ResumePoint PatientDone(struct QElement* element)
{
    faults += Patient_next != left + 1 || !Is(Patient_word, "done");
    return --left > 0 && !IsStopped() ? Call_Patient(left, 10, PatientDone) : End();
}
ResumePoint Other(struct QElement* element) { return Call_Patient(left, 10, PatientDone); }
ResumePoint Main(struct QElement* element)
{
    number = missed = faults = 0;
    left = Get_calls();
    running = 2;
    Start_Other();
    return Call_Hasty(number, HastyDone);
}
