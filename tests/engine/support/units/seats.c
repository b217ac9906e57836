#include "seats.h"

ResumePoint Main(struct QElement* element)
{
    int all = 0;
    for (int i = 0; i < 3; i++)
        all += ++(*Place_row()->places)->items[i];
    Set_taken(*Place_row());
    Set_sum(all);
    return RunIsDone();
}
