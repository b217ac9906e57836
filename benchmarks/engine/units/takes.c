/*
 * Writes a 7 for each round, then parses them back: 3 rounds give "7,7,7," and 21.
 */
#include "unitfile/Files.h"
#include "takes.h"

ResumePoint Main(struct QElement* element)
{
    int sum = 0;
    SetText(&line, "");
    for (number = 0; number < Get_rounds(); number++)
        AddText(&line, "7,");
    place = 0;
    while (TakeValueAt(line, &place, "%d,", number))
        sum += number;
    Set_sum(sum);
    return RunIsDone();
}
