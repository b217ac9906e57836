// Timed loops: a timing source starts each iteration. The sources, and the alarms that wake the loops, are in an external
// library, "jqalarms.dll". Compiled code calls it through these functions. They also reach the controller engine, whose
// scans can be a timing source.
#pragma once
#include "services/errors/ErrorClusters.h"

constexpr MgErr kTimedLoopsNotLoadedErr = -823, kTimedLoopRoutineErr = -822, kBadTimingSourceErr = -817, kNoControllerEngineErr = -7,
                kControllerReserveErr = -840, kControllerStateErr = -841, kControllerReleaseErr = -842, kNoControllerErr = -843;

// Each loop has one, in its data space. Only compiled code and the library use the fields called wordsA, byteA, keptA and so
// on.
struct TimedLoopDataNode {
    uint32_t wordsA[4];
    uint8_t byteA, keptA[7];
    uint32_t wordsB[4];
    uint8_t byteB, keptB[7];
    uint32_t wordsC[8];
    LStrHandle sourceName;
    LStrHandle name;
    uint32_t times[11];
    uint32_t wordD;
    ErrorIOClust error;
    LStrHandle primary, secondary;  // the kinds of the timing sources, as decimal numbers
    uint32_t keptC;
    uint32_t wordsE[8];
    uint32_t wordF, wordG;
};
static_assert(offsetof(TimedLoopDataNode, sourceName) == 0x50 && offsetof(TimedLoopDataNode, error) == 0x88 && sizeof(TimedLoopDataNode) == 0xC8);

struct TimedLoopAlarmRecord {
    uint32_t words[2];
    int32_t reference;  // negative if there is no alarm
};

struct TimingSourceRecord {
    uint32_t words[2];
    UHandle left;  // left by the library; the caller disposes of it
};

enum TimingSource : int32_t {
    kNoSource = 0, kMillisecondSource = 1, kMicrosecondSource = 2, kSourceOfStructure = 3, kExistingSource = 4, kScanEngineSource = 5, kFirstOther = 6,
    kSecondOther = 7, kMillisecondSourceAlways = 8,
};

void TimedLoopLoadLibrary();    // counts its calls
void TimedLoopUnloadLibrary();

// Returns the library's result, or kTimedLoopsNotLoadedErr.
int32_t ScheduleWait(TimedLoopDataNode* node, uint32_t unused, uint32_t libraryWord1, uint32_t libraryWord2, uint32_t libraryWord3,
                     uint32_t libraryWord4);
// Reserves or releases the timing source of a loop. Errors are returned in the cluster: kNotFoundErr means that the library
// or the controller engine is missing. sourceKind is a TimingSource in decimal digits. alarmWord and sourceWord are passed
// to the library. controllerRefOrNone may be 0.
int32_t TimedLoopReserveUnreserveProc(OrNull<const char*> name, TimedLoopAlarmRecord* alarmInOut, ErrorIOClust* error, uint32_t alarmWord,
                                      int32_t namePrefix, uint32_t sourceWord, OrNull<const char*> sourceKind, Bool32 skipsSource,
                                      Bool32 reserves, uint32_t controllerRefOrNone);
// `mode` 1 and 2 mean that the loop has a secondary timing source. The library interprets the other values.
int32_t TimedLoopActivateAlarm(TimedLoopAlarmRecord* alarm, TimedLoopDataNode* node, int32_t mode, DSHeader** dataSpace, Bool32 keepsName);
int32_t TimedLoopDeActivateAlarm(uint32_t libraryWord1, uint32_t libraryWord2);
int32_t TimedLoopAbortAlarm(uint32_t libraryWord1, uint32_t libraryWord2, uint32_t libraryWord3, uint32_t libraryWord4, uint32_t libraryWord5,
                            uint32_t libraryWord6);
int32_t TimedLoopIOScanUpdate(uint32_t controllerRef, int32_t* status);

int32_t DataNodeSpecialCopy(const TimedLoopDataNode* from, TimedLoopDataNode* toInOut, Bool32 all);  // always returns 0
