// The numbers by which programs know the events of panels and of the application.
#pragma once
#include "core/Types.h"
#include <cstdint>

extern "C" {

// The ordinal in the enumeration "Event Type" (jqeventtype.ctl); 0, reported, for a code outside. Its upper three bits don't count.
void EventToEventTypeEnum(uint32_t eventCode, uint32_t* ordinal);

}
