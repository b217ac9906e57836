/*
 * Builds an array, a grid and a word, calls All with them and some plain numbers, and hands out
 * the five results.
 */
#include "strays.h"

static ResumePoint End(struct QElement* element)
{
    struct LStr** copy = 0;
    /* given gets a copy, so that it doesn't share a text with All. */
    CopyLStr(All_given, &copy);
    Set_given(copy);
    Set_sum(All_sum);
    Set_cells(All_cells);
    Set_moved(All_moved);
    Set_others(All_others);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    const double numbers[] = {1.5, 2.5};
    const int cells[] = {1, 2, 3, 4, 5, 6};
    /* The grid has 2 rows of 3, so it needs room for 6 elements. The sizes and elements may only
       be written once the room is there. */
    if (FlatHandleResize(1, sizeof(int[2]), &speeds, 2, sizeof(double)) || FlatHandleResize(2, sizeof(int[2]), &grid, 6, sizeof(int)))
        return StopWith(kNoMemory, 0);
    (*speeds)->size[0] = 2;
    memcpy((*speeds)->items, numbers, sizeof numbers);
    (*grid)->size[0] = 2;
    (*grid)->size[1] = 3;
    memcpy((*grid)->items, cells, sizeof cells);
    SetText(&word, "called");
    return Call_All(1, &speeds, &grid, 3, &word, (struct Point){7, 8}, 1, 2, 3, 4, 5, End);
}
