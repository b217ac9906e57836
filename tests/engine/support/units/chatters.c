/*
 * Prints 3000 long lines, and writes a file only after the last of them.
 */
#include "unitfile/Files.h"
#include "chatters.h"

ResumePoint Main(struct QElement* element)
{
    for (int i = 0; i < 3000; i++)
        Print("%d of 3000 lines that are long enough to fill a pipe", i);
    SetPath(&said, "/c/said.txt");
    SetText(&word, "all");
    (void)WriteText(said, word);
    return RunIsDone();
}
