/*
 * Checks that copied values share no memory, and that a called unit returns what it was given.
 * After a wait that is set up by hand, it has up to 50 turns of calling, comparing and changing.
 */
#include "Checks.h"
#include "copiers.h"

enum { kTurns = 50 };

static void ChangeCopies(void)
{
    CHECK(!CopyValue(mine, Get_name()) && !CopyValue(best.name, word) && !CopyValue(best.values, numbers) && !CopyValue((*lines)->items[1], word));
    /* This changes a copy and the next lines change originals, so sharing shows in either
       direction. */
    SetText(&mine, "Alice");
    SetText(&word, "another word");
    (*numbers)->items[1] = 0;
    CHECK(IsText(Get_name(), "Bob") && IsText(best.name, "a word") && IsText((*lines)->items[1], "a word"));
    /* Still 2.5, although the second original is 0 by now. */
    CHECK(HAS_REALS(best.values, (2), 1, 2.5));
}

static ResumePoint Answered(struct QElement* element);
static ResumePoint Ask(void)
{
    /* ChangeCopies has altered these, so each turn needs them anew. */
    SetText(&word, "a word");
    SetText(&fault.source, "a reader");
    fault.code = 7;
    (*numbers)->items[0] = 1;
    (*numbers)->items[1] = 2.5;
    return Call_Repeat(&word, &fault, Answered);
}
static ResumePoint Answered(struct QElement* element)
{
    CHECK(IsText(Repeat_said, "a word") && Repeat_error_out.code == 7 && IsText(Repeat_error_out.source, "a reader"));
    Set_answer(Repeat_said);
    Set_trouble(Repeat_error_out);
    /* Both were passed by address, and must come back unchanged. */
    CHECK(IsText(word, "a word") && IsText(fault.source, "a reader"));
    ChangeCopies();
    return ++turns < kTurns && !IsStopped() ? Ask() : ChecksAreDone();
}

/* Waits like compiled code, which first notes where it goes on, and then reads an input. */
static ResumePoint Begin(struct QElement* element) { return Ask(); }
static ResumePoint WaitByHand(void)
{
    gElement->resumePoint = Begin;
    CHECK(IsText(Get_name(), "Bob"));
    /* If there is nothing to wait for it goes on at once, otherwise the engine resumes it at
       Begin. */
    return OnOccurrenceWithTimeoutForExec(NewWaiter(0), 0, 1, gElement) ? Begin : 0;
}

ResumePoint Main(struct QElement* element)
{
    turns = 0;
    /* 4 bytes hold a text's handle, 8 a real number. */
    CHECK(!FlatVectorResize(4, 4, &lines, SIZED(2)) && !FlatVectorResize(8, 8, &numbers, SIZED(2)));
    return WaitByHand();
}
