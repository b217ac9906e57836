// The target's list of errors and warnings, which development hosts fetch. It keeps the newest entries. Any task
// may call.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

struct RtLogMessage {
    uint32_t size;       // size of this record
    uint32_t number;     // number of the entry since the start, from 1
    uint32_t severity;   // 0 to 3
    int32_t code;
    uint32_t source;     // number of the module that reported it
    uint32_t time[4];    // 64 bits of seconds since 1970-01-01 00:00 UTC, then the fraction of a second
};
static_assert(sizeof(RtLogMessage) == 36);

constexpr uint32_t kMostRtLogMessages = 1000;

// Adds an entry. severity is 0 to 3, with 3 the worst. The texts may be null. Returns 0, or -1 if memory runs out.
int32_t RtLog_listLog(uint32_t severity, int32_t code, uint32_t moduleNumber, OrNull<const char*> info, OrNull<const char*> context);

int32_t RtLog_countAfter(uint32_t entryNumberOrNone);  // number of entries that RtLog_listCopy would copy

// Copies the entries with a greater number than *afterInOut (0 copies all), and sets *afterInOut to the newest
// number. Returns null if memory runs out.
struct RtLogList;
RtLogList* RtLog_listCopy(uint32_t* afterInOut);
void RtLog_listDelete(OrNull<RtLogList*> list);
int32_t RtLog_listMessageCount(const RtLogList* list);
uint32_t RtLog_listStringCount(const RtLogList* list);  // number of characters in all texts

// Return null if the list has no entry with that index.
const RtLogMessage* RtLog_listMessage(const RtLogList* list, int32_t index);
const char* RtLog_listMessageInfo(const RtLogList* list, int32_t index);
const char* RtLog_listMessageContext(const RtLogList* list, int32_t index);
