#include "services/timedloops/TimedLoops.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Lock.h"
#include "exec/dataspace/DSHeader.h"
#include "external/ModuleEntries.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <iterator>

// -- The library

namespace {

struct Routines {
    int32_t (*wait)(TimedLoopDataNode*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t);
    void (*newMicrosecondSource)(uint32_t argument, TimingSourceRecord*, ErrorIOClust*);
    void (*newMillisecondSource)(uint32_t argument, TimingSourceRecord*, ErrorIOClust*);
    void (*newAlarm)(const char* name, uint32_t argument, TimedLoopAlarmRecord*, ErrorIOClust*);
    void (*deleteSource)(uint32_t argument, TimingSourceRecord*, ErrorIOClust*);
    void (*deleteAlarm)(TimedLoopAlarmRecord*, ErrorIOClust*);
    int32_t (*activate)(TimedLoopAlarmRecord*, TimedLoopDataNode*, int32_t primary, int32_t secondary, int32_t mode, int32_t isClone);
    int32_t (*deactivate)(uint32_t, uint32_t);
    int32_t (*abort)(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t);
};
constexpr const char* kRoutineNames[] = {  // in the order of the members of Routines
    "Wait80__TARSENIC_jqalarms", "TSrcNewTSC__TARSENIC_jqalarms", "TSrcNewTickTimer__TARSENIC_jqalarms", "AlarmNew__TARSENIC_jqalarms",
    "TSrcDeleteName__TARSENIC_jqalarms", "AlarmDeleteRef__TARSENIC_jqalarms", "AlarmActivate80__TARSENIC_jqalarms", "DeactivateAlarm__TARSENIC_jqalarms",
    "AbortAlarm__TARSENIC_jqalarms"};
static_assert(sizeof(Routines) == std::size(kRoutineNames) * sizeof(void*));

// Protects RTDLLHandle and gLibraryCount, and the routines as long as the status isn't 0.
constinit Lock<"timed loops"> gLibraryLock;
ExtLib_t* RTDLLHandle = nullptr;
int32_t gLibraryCount = 0;
constinit std::atomic<MgErr> gLibraryError = kTimedLoopsNotLoadedErr;
Routines gRoutines;

}  // namespace

static MgErr LoadLibrary()
{
    if (OpenModuleOfResDir("jqalarms.dll", &RTDLLHandle))
        return kTimedLoopsNotLoadedErr;
    auto** const routines = reinterpret_cast<void**>(&gRoutines);
    for (size_t i = 0; i < std::size(kRoutineNames); i++)
        if (!(routines[i] = FindExternalFunc(kRoutineNames[i], RTDLLHandle)))
            return kTimedLoopsNotLoadedErr;
    return kNoErr;
}

// After a failure, loading isn't tried again until all users have unloaded the library.
void TimedLoopLoadLibrary()
{
    const std::lock_guard lock(gLibraryLock);
    if (++gLibraryCount == 1)
        gLibraryError = LoadLibrary();
}

void TimedLoopUnloadLibrary()
{
    const std::lock_guard lock(gLibraryLock);
    if (gLibraryCount <= 0 || --gLibraryCount)
        return;
    gLibraryError = kTimedLoopsNotLoadedErr;
    UnloadExternalLib(std::exchange(RTDLLHandle, nullptr));
}

// -- The controller engine

namespace {

struct ControllerEngine {
    int32_t (*reserve)(uint32_t controller);
    int32_t (*unreserve)(uint32_t controller);
    int32_t (*state)(uint32_t controller, int32_t* status);
};

// Doesn't load the controller engine: returns an error unless another part of the program has loaded it.
MgErr FindControllerEngine(ControllerEngine* engine)
{
    void* found[3];
    ExtLib_t* program = nullptr;
    MgErr err = LoadExternalLib("Quormex", &program);
    const char* const names[] = {"fqJQCtrlEngineReserveProc", "fqJQCtrlEngineUnreserveProc", "fqJQCtrlGetControllerState"};
    for (size_t i = 0; i < std::size(names) && !err; i++)
        err = LoadExternalFunc(names[i], &program, &found[i]);
    if (!err)
        MoveBlock(found, engine, sizeof *engine);
    return err;
}

}  // namespace

static int32_t ReserveController(uint32_t controller, bool reserves)
{
    ControllerEngine engine;
    if (!controller)
        return 0;
    if (FindControllerEngine(&engine))
        return kNoControllerEngineErr;
    if (reserves)
        return engine.reserve(controller) ? int32_t(kControllerReserveErr) : 0;
    return engine.unreserve(controller) ? int32_t(kControllerReleaseErr) : 0;
}

int32_t TimedLoopIOScanUpdate(uint32_t controllerRef, int32_t* status)
{
    ControllerEngine engine;
    if (!status)
        return int32_t(controllerRef);
    if (const MgErr err = FindControllerEngine(&engine)) {
        *status = kNoControllerEngineErr;
        return err;
    }
    if (!controllerRef) {
        *status = kNoControllerErr;
        return 0;
    }
    const int32_t answer = engine.state(controllerRef, status);
    if (answer)
        *status = kControllerStateErr;
    return answer;
}

// -- Reserving a loop: its timing source and its alarm

static void Report(ErrorIOClust* error, MgErr code, OrNull<const char*> source)
{
    (void)SetErrorIOClust(error, true, code, kErrSourceCStr, source, nullptr, 0);
}

static bool HasOwnSource(TimingSource kind) { return kind == kMillisecondSource || kind == kMicrosecondSource || kind == kMillisecondSourceAlways; }

// Returns 0, or another value if the loop can't be reserved at all.
static int32_t MakeSource(TimingSource kind, bool skips, uint32_t argument, TimingSourceRecord* source, ErrorIOClust* error)
{
    ControllerEngine engine;
    if (kind == kMillisecondSourceAlways || (kind == kMillisecondSource && !skips))
        gRoutines.newMillisecondSource(argument, source, error);
    else if (kind == kMicrosecondSource && !skips)
        gRoutines.newMicrosecondSource(argument, source, error);
    else if (kind == kScanEngineSource && !skips)
        if (const MgErr err = FindControllerEngine(&engine)) {
            Report(error, err, "Loading fqjqce_library");
            return kNotFoundErr;
        }
    return 0;
}

// Values in place of an alarm's reference. They keep a release from deleting anything twice: references are used again, for the loops of
// other programs.
enum : int32_t { kNoAlarm = -1, kNothingReserved = -2 };

static void MakeAlarm(OrNull<const char*> name, int32_t number, uint32_t argument, TimedLoopAlarmRecord* alarm, ErrorIOClust* error)
{
    // On the stack, so that no allocation can fail: the timing source exists already, and would not be released.
    char whole[256];
    if (error->status)
        return;
    std::snprintf(whole, sizeof whole, "%d%s", int(number), name ? name : "");
    gRoutines.newAlarm(whole, argument, alarm, error);
    if (error->status)
        alarm->reference = kNoAlarm;
}

int32_t TimedLoopReserveUnreserveProc(OrNull<const char*> name, TimedLoopAlarmRecord* alarmInOut, ErrorIOClust* error, uint32_t alarmWord,
                                      int32_t namePrefix, uint32_t sourceWord, OrNull<const char*> sourceKind, Bool32 skipsSource,
                                      Bool32 reserves, uint32_t controllerRefOrNone)
{
    error->status = 0;
    error->code = kNoErr;
    if (reserves)
        alarmInOut->reference = kNothingReserved;
    if (const MgErr err = gLibraryError) {
        Report(error, err, "Loading tlsched_library");
        return kNotFoundErr;
    }
    TimingSourceRecord source{};
    const auto kind = TimingSource(int32_t(std::strtol(sourceKind ? sourceKind : "", nullptr, 10)));
    if (reserves) {
        if (!skipsSource && uint32_t(kind) > kMillisecondSourceAlways) {
            Report(error, kBadTimingSourceErr, "Invalid timing source type");
            return 0;
        }
        if (const int32_t answer = MakeSource(kind, skipsSource, sourceWord, &source, error))
            return answer;
        MakeAlarm(name, namePrefix, alarmWord, alarmInOut, error);
    } else {
        if (!skipsSource && alarmInOut->reference != kNothingReserved && HasOwnSource(kind))
            gRoutines.deleteSource(sourceWord, &source, error);
        if (alarmInOut->reference >= 0)
            gRoutines.deleteAlarm(alarmInOut, error);
        alarmInOut->reference = kNothingReserved;
    }
    DSDisposeHandle(source.left);
    return ReserveController(controllerRefOrNone, reserves);
}

// -- Running loops

int32_t ScheduleWait(TimedLoopDataNode* node, uint32_t, uint32_t libraryWord1, uint32_t libraryWord2, uint32_t libraryWord3, uint32_t libraryWord4)
{
    if (const MgErr err = gLibraryError)
        return err;
    const int32_t answer = gRoutines.wait(node, libraryWord1, libraryWord1, libraryWord2, libraryWord3, libraryWord4);
    if (answer && !node->error.status) {
        node->error.code = answer;
        node->error.status = 1;
    }
    return answer;
}

static TimingSource KindOf(OrNull<LStrHandle> text) { return TimingSource(std::atoi(StdStringFromLStr(text).c_str())); }

static int32_t PrimaryCode(TimingSource kind)
{
    switch (kind) {
    case kSourceOfStructure: return -2;
    case kExistingSource: return -1;
    case kFirstOther: return 1;
    case kSecondOther: return 2;
    default: return 0;
    }
}

// Returns -1 if this kind of source can't be a secondary one.
static int32_t SecondaryCode(OrNull<LStrHandle> kind, int32_t mode)
{
    enum { kAbsent = 3, kUnused = 4 };
    if (mode != 1 && mode != 2)
        return kUnused;
    if (!LHStrLen(kind))
        return kAbsent;
    const TimingSource number = KindOf(kind);
    return number == kFirstOther ? 1 : number == kSecondOther ? 2 : -1;
}

int32_t TimedLoopActivateAlarm(TimedLoopAlarmRecord* alarm, TimedLoopDataNode* node, int32_t mode, DSHeader** dataSpace, Bool32 keepsName)
{
    static constexpr char kScanEngine[] = "Synchronize to Scan Engine";
    if (const MgErr err = gLibraryError)
        return err;
    const int32_t kind = KindOf(node->primary), secondary = SecondaryCode(node->secondary, mode);
    if (kind == kScanEngineSource)
        if (const MgErr err = SetLStrHandleText(&node->sourceName, kScanEngine, sizeof kScanEngine - 1))
            return err;
    if (secondary < 0) {
        Report(&node->error, kBadTimingSourceErr, "Bad secondary timing source");
        return kBadTimingSourceErr;
    }
    const Gexon* const unit = (*dataSpace)->unit;
    const bool renames = unit && unit->IsClone() && !keepsName;
    if (renames)  // each clone has a loop of its own, which needs its own name
        if (const MgErr err = LStrAppendCStr(&node->name, (":" + std::to_string(alarm->reference)).c_str()))
            return err;
    (void)gRoutines.activate(alarm, node, PrimaryCode(TimingSource(kind)), secondary, mode, renames);
    return 0;
}

int32_t TimedLoopDeActivateAlarm(uint32_t libraryWord1, uint32_t libraryWord2)
{
    DBG_REPORT(kDPrintf, "DEACTIVATE");
    if (const MgErr err = gLibraryError)
        return err;
    (void)gRoutines.deactivate(libraryWord1, libraryWord2);
    return 0;
}

int32_t TimedLoopAbortAlarm(uint32_t libraryWord1, uint32_t libraryWord2, uint32_t libraryWord3, uint32_t libraryWord4, uint32_t libraryWord5,
                            uint32_t libraryWord6)
{
    if (const MgErr err = gLibraryError)
        return err;
    (void)gRoutines.abort(libraryWord1, libraryWord2, libraryWord3, libraryWord4, libraryWord5, libraryWord6);
    return 0;
}

// -- The loop's data

static void CopyError(const ErrorIOClust& from, ErrorIOClust* to)
{
    to->status = from.status;
    to->code = from.code;
    if (from.status || from.code)
        (void)SetLStrHandleText(&to->source, LHStrBuf(from.source), LHStrLen(from.source));
    else if (to->source)
        (*to->source)->cnt = 0;
}

int32_t DataNodeSpecialCopy(const TimedLoopDataNode* from, TimedLoopDataNode* toInOut, Bool32 all)
{
    std::ranges::copy(from->times, toInOut->times);
    toInOut->wordF = from->wordF;
    CopyError(from->error, &toInOut->error);
    if (!all)
        return 0;
    std::ranges::copy(from->wordsA, toInOut->wordsA);
    std::ranges::copy(from->wordsB, toInOut->wordsB);
    std::ranges::copy(from->wordsC, toInOut->wordsC);
    std::ranges::copy(from->wordsE, toInOut->wordsE);
    toInOut->byteA = from->byteA;
    toInOut->byteB = from->byteB;
    toInOut->wordD = from->wordD;
    toInOut->wordG = from->wordG;
    return 0;
}
