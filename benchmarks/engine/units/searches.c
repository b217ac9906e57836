/*
 * Looks rounds times for a word behind 1000 letters of other text, and replaces it with itself so
 * that the text stays the same.
 */
#include "unitfile/Files.h"
#include "searches.h"

enum { kLetters = 1000 };

ResumePoint Main(struct QElement* element)
{
    int count = 0, behind = 0;
    SetText(&line, "");
    while (TextLength(line) < kLetters)
        AddText(&line, "haystack, ");
    AddText(&line, "needle");
    for (left = Get_rounds(); left > 0; left--)
        SearchReplaceString(&line, "needle", 6, "needle", 6, 0, 0, 0, &count, &behind);
    Set_found(behind);
    return RunIsDone();
}
