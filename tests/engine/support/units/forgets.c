/*
 * Sets values of several types if sets is true. Otherwise it returns without setting one, so a
 * caller can see what they hold then.
 */
#include "forgets.h"

ResumePoint Main(struct QElement* element)
{
    if (!Get_sets())
        return RunIsDone();
    Set_number(2.5);
    SetText(&text, "a note");
    Set_note(text);
    ResizeArray(&lines, 2);
    SetText(&(*lines)->items[1], "the second row");
    Set_rows(lines);
    trouble.code = 7;
    SetText(&trouble.source, "a source");
    Set_fault(trouble);
    Set_mode(3);
    Set_level(5);
    SetText(&text, "a word");
    Set_word(text);
    Set_port(other);
    return RunIsDone();
}
