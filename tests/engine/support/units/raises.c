/*
 * Writes a text and an array, each filled with one letter, to Limits and reads them back, counting
 * those that come back mixed. Round and Raised take turns until `left` is used up or the unit is
 * stopped; Round then sets the outputs.
 */
#include "raises.h"

/* The text and the array are whole if all elements of each are the same. */
static int IsWhole(void)
{
    /* Null, empty and single-element values count as whole, as comparing starts at the second
       element. */
    for (int i = 1; word && i < (*word)->cnt; i++)
        if ((*word)->str[i] != (*word)->str[0])
            return 0;
    for (int i = 1; numbers && i < (*numbers)->size[0]; i++)
        if ((*numbers)->items[i] != (*numbers)->items[0])
            return 0;
    return 1;
}

static void Name(int length)
{
    if (FlatHandleResize(1, sizeof(struct LStr), &word, length, 1) ||
        FlatHandleResize(sizeof(double), __builtin_offsetof(struct DBLArray, items), &numbers, length, 1))
        return;
    (*word)->cnt = (*numbers)->size[0] = length;
    for (int i = 0; i < length; i++) {
        (*word)->str[i] = (char)Get_letter();
        (*numbers)->items[i] = Get_letter();
    }
    Write_Limits_name(&word);
    Write_Limits_speeds(&numbers);
}

static ResumePoint Round(struct QElement* element);

static ResumePoint Raised(struct QElement* element)
{
    Write_Limits_top(Raise_total);
    /* The length changes from round to round between 1 and 50: 120 left gives 21. */
    Name(1 + left % 50);
    Read_Limits_name(&word);
    Read_Limits_speeds(&numbers);
    bad += !IsWhole();
    return Round;
}

static ResumePoint Round(struct QElement* element)
{
    if (left-- > 0 && !IsStopped())
        return Call_Raise(Read_Limits_top(), 1, Raised);
    Set_top(Read_Limits_top());
    Set_damaged(bad);
    Read_Limits_name(&word);
    Set_name(word);
    /* The next run must not reuse the handle given to Set_name. */
    word = 0;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    left = Get_rounds();
    bad = 0;
    return Round;
}
