/*
 * Appends the numbers below rounds to one text: 3 rounds give "0,1,2," and length 6.
 */
#include "unitfile/Files.h"
#include "grows.h"

ResumePoint Main(struct QElement* element)
{
    SetText(&line, "");
    for (number = 0; number < Get_rounds(); number++)
        AddValue(&line, "%d,", number);
    Set_length(TextLength(line));
    return RunIsDone();
}
