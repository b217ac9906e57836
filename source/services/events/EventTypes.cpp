/*
 * Looks up the ordinal of an event code in a table that is indexed by the code without its upper
 * three bits.
 */
#include "services/events/EventTypes.h"
#include "core/DebugStream.h"
#include <iterator>

static constexpr uint8_t gEventTypeMap[] = {
    0,  1,  59, 42, 3,  32, 31, 34, 38, 37,  // 0
    24, 26, 27, 28, 36, 35, 58, 56, 33, 43,  // 10
    54, 52, 50, 23, 25, 41, 2,  30, 53, 51,  // 20
    57, 55, 29, 0,  0,  0,  0,  45, 44, 8,   // 30
    7,  9,  10, 19, 20, 14, 18, 11, 12, 13,  // 40
    22, 46, 49, 48, 47, 6,  5,  15, 17, 39,  // 50
    40, 16, 21, 0,  0,  0,  0,  0,  0,  0,   // 60
    0,  0,  0,  0,  0,  0,  4,               // 70
};
static_assert(std::size(gEventTypeMap) == 77);

void EventToEventTypeEnum(uint32_t eventCode, uint32_t* ordinal)
{
    // 0xE0000003, for example, becomes 3. The highest index is 76; a larger code is reported. A
    // code whose table entry is 0 also gives 0, but without a report.
    eventCode &= 0x1FFFFFFF;
    if (!ordinal)
        return;
    *ordinal = 0;
    if (eventCode < std::size(gEventTypeMap))
        *ordinal = gEventTypeMap[eventCode];
    else
        DBG_REPORT(kDWarn, "Event out of range " << DbgFmtHex(eventCode));
}
