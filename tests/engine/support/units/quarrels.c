/*
 * Two chains call Square side by side, with rising positive and falling negative numbers, and
 * check each answer and the panel's text while both write the status. Main sets the shared
 * counters before it starts Other, and the chain that ends last reports the errors.
 */
#include "quarrels.h"

/* A text from the panel is whole if all its letters are the same. */
static int IsWhole(void)
{
    int wrong = 0;
    if (Get_word())
        for (int i = 0; i < (*Get_word())->cnt; i++)
            wrong += (*Get_word())->str[i] != (*Get_word())->str[0];
    Set_said(Get_word());
    return !wrong;
}
static void Check(int isRight) { __atomic_add_fetch(&errors, !isRight, __ATOMIC_RELAXED); }

static ResumePoint End(void)
{
    if (__atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL))
        return 0;
    Set_wrong(errors);
    return RunIsDone();
}
static ResumePoint Mine(struct QElement* element)
{
    Check(Square_square == mine * mine && IsWhole());
    Set_status(SetText(&one, "heating"));
    /* With 3 rounds, 1, 2 and 3 are sent. A stop also goes through End, as the other chain relies
       on the count. */
    return mine++ < Get_rounds() && !IsStopped() ? Call_Square(mine, Mine) : End();
}
static ResumePoint Theirs(struct QElement* element)
{
    Check(Square_square == theirs * theirs && IsWhole());
    Set_status(SetText(&other, "somebody has called"));
    return theirs-- > -Get_rounds() && !IsStopped() ? Call_Square(theirs, Theirs) : End();
}

ResumePoint Other(struct QElement* element) { return Call_Square(theirs, Theirs); }
ResumePoint Main(struct QElement* element)
{
    errors = 0;
    mine = 1;
    theirs = -1;
    running = 2;
    Start_Other();
    return Call_Square(mine, Mine);
}
