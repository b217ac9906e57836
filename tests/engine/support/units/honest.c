#include "honest.h"

ResumePoint Main(struct QElement* element)
{
    struct I32Array** list = *Place_list();
    const int count = list ? (*list)->size[0] : 0;
    int wrong = 0;
    for (int i = 0; i < count; i++) {
        wrong += (*list)->items[i] != count;
        (*list)->items[i] = -1;
    }
    Set_wrong(wrong);
    return RunIsDone();
}
