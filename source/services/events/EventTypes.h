// Converts event codes to the numbers by which programs know the events of panels and of the application.
#pragma once
#include "core/Types.h"
#include <cstdint>

extern "C" {

// Returns the event's ordinal in the enumeration "Event Type" (jqeventtype.ctl). The upper three bits of the code are
// ignored. An unknown code is reported and gives 0.
void EventToEventTypeEnum(uint32_t eventCode, uint32_t* ordinal);

}
