#include "Checks.h"
#include "muses.h"

enum { kTurns = 8 };

ResumePoint Prepare(struct QElement* element)
{
    SetText(&prepared, Get_title());
    return RunIsDone();
}

static ResumePoint Read(struct QElement* element);
/* The row is as long as the titles, so it may get the memory of a former one. */
static ResumePoint MakeRow(struct QElement* element)
{
    if (seen < turns && !IsStopped())
        return WaitFor(0, 1, MakeRow);
    CHECK((*Get_mark())->str[9] == 'a' + turns % 26);
    AddText(&line, "my own row");
    CHECK(IsText(line, "my own row"));
    Set_row(line);
    CHECK(!line);
    return turns < kTurns && !IsStopped() ? Read : ChecksAreDone();
}
static ResumePoint Read(struct QElement* element)
{
    CHECK(turns == 0 || TextLength(Get_title()) == 10);
    Set_turn(++turns);
    return MakeRow(element);
}

/* The last letter of a title tells its turn. */
ResumePoint Other(struct QElement* element)
{
    if (TextLength(Get_title()) == 10 && (*Get_title())->str[9] == 'a' + turns % 26)
        seen = turns;
    return IsStopped() ? 0 : WaitFor(0, 1, Other);
}

ResumePoint Main(struct QElement* element)
{
    turns = seen = 0;
    CHECK(!LHStrCmp(prepared, Get_title()));
    Start_Other();
    return Read(element);
}
