#include "ways.h"

/* People may set a gain of at most 10, and a word that begins with a capital letter. Cells are shown by tens. */
int ToPanel_gain(struct DSHeader* dataSpace, double* value) { return 0; }
int FromPanel_gain(struct DSHeader* dataSpace, double* value)
{
    if (*value > 10)
        *value = 10;
    return 0;
}
int ToPanel_word(struct DSHeader* dataSpace, struct LStr*** value) { return 0; }
int FromPanel_word(struct DSHeader* dataSpace, struct LStr*** value)
{
    if (*value && (**value)->cnt && (**value)->str[0] >= 'a')
        (**value)->str[0] -= 'a' - 'A';
    return 0;
}
int ToPanel_cells(struct DSHeader* dataSpace, int* value) { return *value = *value / 10 * 10, 0; }
int FromPanel_cells(struct DSHeader* dataSpace, int* value) { return 0; }

int Copy_word(struct DSHeader* dataSpace, void* element, struct LStr** const* from, struct LStr*** to) { return CopyLStr(*from, to); }
int Copy_point(struct DSHeader* dataSpace, void* element, struct Point const* from, struct Point* to) { return *to = *from, 0; }
int Copy_moved(struct DSHeader* dataSpace, void* element, struct Point const* from, struct Point* to) { return *to = *from, 0; }

static double SumOfSpeeds(void)
{
    const struct DBLView* view = Get_speeds();
    double sum = 0;
    for (int i = 0; i < view->of[0].size; i++)
        sum += ITEM(view, i);
    return sum;
}
static int SumOfCells(void)
{
    const struct I32View* view = Get_grid();
    int sum = 0;
    for (int row = 0; row < view->of[0].size; row++)
        for (int column = 0; column < view->of[1].size; column++)
            sum += *(int*)((char*)view->items + row * view->of[0].stride + column * view->of[1].stride);
    return sum;
}

ResumePoint Main(struct QElement* element)
{
    if (!Get_go() && !IsStopped())
        return Main;
    struct LStr **word = Get_word(), **copy = 0;
    CopyLStr(word, &copy);
    CopyLStr(word, &notes);
    Set_given(copy);
    Set_sum(SumOfSpeeds() * Get_gain());
    Set_cells(SumOfCells());
    Set_moved((struct Point){Get_point().y, Get_point().x});
    Set_others((((Get_far() * 10 + Get_late()) * 10 + Get_last()) * 10 + Get_whole()) * 10 + Get_none());
    return RunIsDone();
}
