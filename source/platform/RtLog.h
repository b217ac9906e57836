// The target's list of what went wrong, which development hosts fetch. It keeps the newest entries. Any task may call.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

struct RtLogMessage {
    uint32_t size;       // of this record
    uint32_t number;     // counts all entries that there ever were, from 1
    uint32_t severity;   // 0 to 3
    int32_t code;
    uint32_t source;     // the module that reported it
    uint32_t time[4];    // 64 bits of seconds since 1970-01-01 00:00 UTC, then their fraction
};
static_assert(sizeof(RtLogMessage) == 36);

constexpr uint32_t kMostRtLogMessages = 1000;

// The texts may be null. 0, or -1 without memory.
// severity: from 0 to 3, the worst.
int32_t RtLog_listLog(uint32_t severity, int32_t code, uint32_t moduleNumber, OrNull<const char*> info, OrNull<const char*> context);

int32_t RtLog_countAfter(uint32_t entryNumberOrNone);  // how many entries a copy would have

// A copy of the entries behind that number, which becomes the newest one's. Null without memory.
struct RtLogList;
RtLogList* RtLog_listCopy(uint32_t* afterInOut);  // *afterInOut 0: all
void RtLog_listDelete(OrNull<RtLogList*> list);
int32_t RtLog_listMessageCount(const RtLogList* list);
uint32_t RtLog_listStringCount(const RtLogList* list);  // characters of all texts

// Null: the list has no entry of that index.
const RtLogMessage* RtLog_listMessage(const RtLogList* list, int32_t index);
const char* RtLog_listMessageInfo(const RtLogList* list, int32_t index);
const char* RtLog_listMessageContext(const RtLogList* list, int32_t index);
