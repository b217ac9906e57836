/*
 * Names the service and makes it depend on the occurrence manager.
 */
#include "app/events/BGAppTask.h"
#include "core/signals/Occurrence.h"

BGAppTask_Default::BGAppTask_Default() : BasicService("BGAppTaskControl", {OccurrenceManagerService()}) {}
