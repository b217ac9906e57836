#include "instruments/visa/VisaSession.h"
#include "context/JQContext.h"
#include "core/threads/ThEvent.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "exec/systems/UnitAccess.h"
#include "instruments/OpenSessionFlags.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaReferences.h"
#include "objects/sessions/Opener.h"
#include "text/strings/LString.h"
#include <utility>

VisaSesnRecord::VisaSesnRecord()
{
    if (ThMutexCreate(&rights, "VisaSession"))
        throw std::bad_alloc();
}

VisaSesnRecord::~VisaSesnRecord()
{
    if (turn) {
        SetUnitAccessAvailable(turn, false);
        DisposeUnitAccessRecord(turn);
    }
    ThMutexDestroy(rights);
}

// -- Finding

static void Hold(const RefObject* refnum, VisaHold* hold)
{
    hold->record = refnum->visaRecord;
    hold->session = hold->record ? hold->record->session : 0;
}

// Finds the refnum's session. Returns false if the refnum doesn't exist. While the refnum is being opened, it has no session yet.
static bool FindSession(const RefObject* refnum, bool waitsForOpening, VisaHold* hold)
{
    const ThMutexHolder lock(gRefObjMutex);
    if (waitsForOpening ? !WaitWhileBusy(refnum) : !RefObjLookupRefnum(refnum, kLockIsHeld))
        return false;
    Hold(refnum, hold);
    return true;
}

int32_t VGetSesnRecord(RefObject* refnum, const TDR& typeOrNone, VisaHold* hold)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    const bool opens = typeOrNone && typeOrNone.IsVisaRef();
    if (!FindSession(refnum, opens, hold))
        return kVisaInvalidObject;
    if (hold->session)
        return kNoErr;
    if (!opens)
        return kVisaInvalidObject;
    RefObject* opened = nullptr;
    const int32_t status = VisaOpenCore(refnum, kVisaLoadConfig, 0, typeOrNone, &opened, false);
    if (status < 0)
        return status;
    if (!FindSession(refnum, false, hold) || !hold->session)
        return kVisaInvalidObject;
    return status == kVisaConfigNotLoaded ? int32_t(kNoErr) : status;
}

int32_t VGetSession(RefObject* refnum, const TDR& typeOrNone, uint32_t* session)
{
    VisaHold hold;
    const int32_t status = VGetSesnRecord(refnum, typeOrNone, &hold);
    *session = hold.session;
    return status;
}

bool VIsClosed(const VisaHold& hold)
{
    const ThMutexHolder lock(gRefObjMutex);
    return hold.record->session != hold.session;
}

// -- Opening and closing: the engine's records

VisaSesnRecord* VNeedRecord(RefObject* object)
{
    if (!object->visaRecord) {
        object->visaRecord = new VisaSesnRecord;
        object->visaRecord->AddRef();
    }
    return object->visaRecord;
}

static VisaLostSession TakeSession(RefObject* object)
{
    object->windowAddress = nullptr;
    object->windowSize = 0;
    object->windowSwapsBytes = 0;
    VisaSesnRecord* const record = object->visaRecord;
    if (!record)
        return {};
    VisaLostSession lost = {.record = record,
                            .session = std::exchange(record->session, 0),
                            .transfers = std::exchange(record->transfers, {}),
                            .endsReference = std::exchange(record->endsReference, false)};
    record->facts = {};
    record->window = {};
    record->events.clear();
    record->earlyEnds.clear();
    record->queuesCompletions = false;
    return lost;
}

void VAttachSession(RefObject* object, uint32_t session, const VisaSessionFacts& facts, VisaLostSession* lost)
{
    VisaSesnRecord* const record = VNeedRecord(object);
    *lost = TakeSession(object);
    record->session = session;
    record->facts = facts;
    ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, kVISASessions);
}

static constinit BeingClosed<const VisaSesnRecord*> gSessionsBeingClosed;
void VAwaitCloseOf(OrNull<const VisaSesnRecord*> record) { gSessionsBeingClosed.Await(record); }

VisaLostSession VDetachSession(RefObject* object)
{
    VisaLostSession lost = TakeSession(object);
    VForgetDuplicate(object);
    if (!lost.session)
        return lost;
    (void)CodeOf([&] { lost.mark = gSessionsBeingClosed.Begin(lost.record); });  // if this fails, other threads don't wait for the end
    ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, kVISASessions);
    return lost;
}

static constinit std::vector<VisaTransferPtr> gKeptTransfers;  // guarded by gRefObjMutex

static void Keep(VisaTransfers* transfers)
{
    const MgErr err = CodeOf([=] { gKeptTransfers.insert(gKeptTransfers.end(), transfers->begin(), transfers->end()); });
    if (err)  // without memory for the list, the transfers are never deleted
        for (const VisaTransferPtr& each : *transfers)
            each->AddRef();
    *transfers = {};
}

void VForgetRecord(RefObject* object)
{
    VisaSesnRecord* const record = std::exchange(object->visaRecord, nullptr);
    if (!record)
        return;
    Keep(&record->transfers);
    record->Release();
}

void VAwaitRights(const VisaLostSession& lost)
{
    if (lost.record)
        const ThMutexHolder hold(lost.record->rights);
}

void VKeepMemory(VisaLostSession* lost)
{
    if (lost->transfers.empty())
        return;
    const ThMutexHolder hold(gRefObjMutex);
    Keep(&lost->transfers);
}

void VFreeKeptMemory()
{
    const ThMutexHolder hold(gRefObjMutex);
    std::exchange(gKeptTransfers, {});
}

// -- Duplicates

MgErr VAppendSesnNum(LStrHandle* nameInOut, OrNull<const char*> text, int32_t number)
{
    return CodeOf([&] { OrThrow(LStrAppendCStr(nameInOut, ((text ? text : "") + (" (" + std::to_string(number) + ")")).c_str())); });
}

static MgErr FindOrCreateNumbered(const RefObject& original, int32_t number, const TDR& type, RefObject** duplicate)
{
    AutoDSHandle<LStrHandle> name;
    MgErr err = DSCopyHandle(name.Slot(), original.name);
    if (!err)
        err = VAppendSesnNum(name.Slot(), nullptr, number);
    return err ? err : RefObjFindOrCreate(*name.Get(), duplicate, type, kLockIsHeld, nullptr, gMyComputerJQContext);
}

MgErr VNewDuplicate(RefObject* original, const TDR& type, RefObject** duplicate)
{
    return CodeOf([&] {
        std::vector<RefObject*>& all = original->duplicates;
        size_t place = 0;
        for (;; place++) {
            if (place < all.size() && all[place])
                continue;
            all.reserve(place + 1);
            OrThrow(FindOrCreateNumbered(*original, int32_t(place + 1), type, duplicate));
            if (!HasInstrumentSession(**duplicate))  // programs may have chosen such a name themselves
                break;
        }
        all.resize(std::max(all.size(), place + 1));
        all[place] = *duplicate;
        (*duplicate)->owner = original;
    });
}

void VForgetDuplicate(RefObject* duplicate)
{
    if (!RefObjLookupRefnum(duplicate->owner, kLockIsHeld))
        return;
    std::vector<RefObject*>& all = duplicate->owner->duplicates;
    std::ranges::replace(all, duplicate, nullptr);
    while (!all.empty() && !all.back())
        all.pop_back();
}

void VWhenProgramEnds(void (*proc)(void*), OrNull<void*> argument)
{
    if (GetCurrentQElement())
        (void)RTSetCleanupProc(proc, argument, kCleanupOnIdle);
}
void VForgetCleanup(void (*proc)(void*), OrNull<void*> argument)
{
    while (RTSetCleanupProc(proc, argument, kCleanupRemove)) {
    }
}

// -- Calls that may last

bool VIsBeingReset(const QElement* clump) { return IsStopped(*clump); }

VisaWait::VisaWait(OrNull<VisaSesnRecord*> record, Kind kind)
    : m_record(record), m_clump(record ? GetCurrentQElement() : nullptr), m_isListed(record && (m_clump || kind == kActs))
{
    constexpr int32_t kMostMs = 5000;  // the library may block while it ends them
    CallThWaitHook();
    for (int32_t ms = 0; m_record && !TryEnter(kind, ms == kMostMs || IsStopped()); ms++)
        ThSleep(1);
}

// Returns false if the session's calls are about to be ended, so that a new call isn't ended with them.
bool VisaWait::TryEnter(Kind kind, bool atOnce)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (kind == kActs && !atOnce && m_record->endsBegun != m_record->endsDone)
        return false;
    m_endsSeen = m_record->endsDone;
    if (m_isListed)
        m_record->waiting.push_back({.clump = m_clump, .acts = kind == kActs, .lastStep = IsStopped() ? std::optional(MilliSecs()) : std::nullopt});
    return true;
}

bool VisaWait::WasEndedForOthers()
{
    if (!m_record || IsStopped())
        return false;
    const ThMutexHolder hold(gRefObjMutex);
    return std::exchange(m_endsSeen, m_record->endsDone) != m_record->endsBegun;
}

bool VisaWait::GoesOnAfter(int32_t status, const VisaHold& hold)
{
    return status == kVisaAborted && WasEndedForOthers() && !VIsClosed(hold);
}

VisaWait::~VisaWait()
{
    if (!m_isListed)
        return;
    const ThMutexHolder hold(gRefObjMutex);
    std::vector<VisaWaitingClump>& waiting = m_record->waiting;
    waiting.erase(std::ranges::find(waiting, m_clump, &VisaWaitingClump::clump));
}
