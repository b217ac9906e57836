#include "app/events/BGAppTask.h"
#include "core/signals/Occurrence.h"

BGAppTask_Default::BGAppTask_Default() : BasicService("BGAppTaskControl", {OccurrenceManagerService()}) {}

BGAppTask_Default* BGAppTask_Default::Inst()
{
    static BGAppTask_Default instance;
    return &instance;
}
