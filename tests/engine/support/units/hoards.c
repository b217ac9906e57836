#include "unitfile/Files.h"
#include "hoards.h"
ResumePoint Main(struct QElement* element)
{
    Set_length(TextLength(Get_text()));
    return RunIsDone();
}
