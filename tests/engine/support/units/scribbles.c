#include "unitfile/Files.h"
#include "scribbles.h"

static ResumePoint End(void)
{
    if (__atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL))
        return 0;
    Set_errors(failed);
    return RunIsDone();
}
static void Note(int error) { __atomic_add_fetch(&failed, error != 0, __ATOMIC_RELAXED); }

static ResumePoint WriteTwo(struct QElement* element)
{
    Note(Get_appends() ? AppendText(path, two) : WriteText(path, two));
    return ++twos < Get_times() ? WriteTwo : End();
}
ResumePoint Other(struct QElement* element) { return WriteTwo(element); }

static ResumePoint WriteOne(struct QElement* element)
{
    Note(Get_appends() ? AppendText(path, one) : WriteText(path, one));
    return ++ones < Get_times() ? WriteOne : End();
}
ResumePoint Main(struct QElement* element)
{
    ones = twos = failed = 0;
    running = 2;
    SetPath(&path, "/c/scribbles.txt");
    SetText(&one, "one\n");
    SetText(&two, "the other\n");
    Start_Other();
    return WriteOne(element);
}
