/*
 * Opens and closes the sessions of instrument refnums, and ends library calls when programs or the
 * engine stop. Opening runs from VisaOpenCore through a VisaOpener, which gives up gRefObjMutex
 * while the library works and then attaches the new session to a refnum. Closing has two steps:
 * the session is detached from its refnum with the mutex held, so that only one thread gets it,
 * and is closed in the library after the mutex is released. Where no program waits for the result,
 * CloseElsewhere leaves the second step to another thread.
 */
#include "instruments/visa/VisaOpening.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "exec/systems/QElement.h"
#include "instruments/ivi/IVIReferences.h"
#include "instruments/visa/VisaReferences.h"
#include "objects/IsARefnum.h"
#include "objects/sessions/Opener.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

// -- What a session is

int32_t VisaGetStringAttr(uint32_t object, uint32_t attribute, LStrHandle* value)
{
    char text[kVisaTextRoom] = {};
    const int32_t status = CallVisa(&VisaCalls::viGetAttribute, object, attribute, static_cast<void*>(text));
    if (HasVisaFailed(status))
        return status;
    const size_t length = std::strlen(text);
    // A text of 256 characters still fits the buffer with its final 0. It is reported, but passed
    // on whole.
    if (length > 255)
        DBG_REPORT(kDWarn, "Attribute string length must be 255 or less");
    const MgErr err = SetLStrHandleText(value, text, int32_t(length));
    return err ? err : status;
}

static int32_t GetShortAttribute(uint32_t session, uint32_t attribute, uint16_t* value)
{
    return CallVisa(&VisaCalls::viGetAttribute, session, attribute, static_cast<void*>(value));
}

// Only GPIB and GPIB-VXI sessions have a board: the number of the interface itself, or that of the
// parent board. For other interfaces, *board stays as it was and the status of the first query is
// returned.
static int32_t GetBoard(uint32_t session, int32_t* board)
{
    uint16_t interface = 0, number = 0;
    int32_t status = GetShortAttribute(session, kVisaInterfaceType, &interface);
    if (status < 0 || (interface != kVisaGPIB && interface != kVisaGPIBVXI))
        return status;
    status = GetShortAttribute(session, interface == kVisaGPIB ? kVisaInterfaceNumber : kVisaParentBoard, &number);
    if (status >= 0)
        *board = number & 0xFF;
    return status;
}

// Describes a session. A session without a name gets an empty one, which is no error.
int32_t VisaDescribe(uint32_t session, VisaSessionFacts* facts, int32_t openStatus)
{
    AutoDSHandle<LStrHandle> name;
    if (const int32_t status = VisaGetStringAttr(session, kVisaResourceName, name.Slot()))
        return status;
    if (LHStrLen(name) <= 0)
        return kNoErr;
    constexpr std::string_view kRemote = "visa://";
    const std::string text = StdStringFromLStr(name);
    facts->isRemote = StdStringEqualNoCase(text.substr(0, kRemote.size()), std::string(kRemote));
    const int32_t status = GetBoard(session, &facts->board);
    // A warning that viOpen gave reaches the caller only if reading the board had nothing to
    // report.
    return status ? status : openStatus;
}

// -- Opening

static void CloseWithProgram(void* refnum);
void VCloseWithProgram(RefObject* refnum)
{
    if (GetSetting("visa.autoClose"))
        VWhenProgramEnds(CloseWithProgram, refnum);
}

void VForgetCleanups(OrNull<RefObject*> refnum)
{
    for (const auto proc : {CloseWithProgram, VDisposeWithProgram})
        VForgetCleanup(proc, refnum);
}

static bool HasName(const RefObject* object) { return LHStrLen(object->name) > 0; }

static int32_t CloseInLibrary(VisaLostSession* lost)
{
    VAwaitRights(*lost);
    const int32_t status = CloseVisaObject(lost->session);
    // The library may still use the memory of a session that it didn't close. VisaMgrUninit frees
    // what is kept here, once the library is unloaded.
    if (status < 0 || status == kResourceNotFoundErr)
        VKeepMemory(lost);
    return status;
}

namespace {

// Owns a new session from viOpen until a refnum takes it, so each early return on the way closes
// it. The destructor calls the library and must therefore run without gRefObjMutex. It does,
// because Open releases the mutex on return and the object outlives that call.
class VisaOpener {
public:
    VisaOpener(uint32_t accessMode, uint32_t timeout, const TDR& type, bool duplicate)
        : m_accessMode(accessMode), m_timeout(timeout), m_type(type), m_duplicate(duplicate)
    {
    }
    ~VisaOpener()
    {
        if (m_session)  // the session was given to no refnum
            (void)CloseVisaObject(m_session);
        if (m_replaced.session)  // the replaced session belongs to no refnum any more
            (void)CloseInLibrary(&m_replaced);
    }
    VisaOpener(const VisaOpener&) = delete;

    int32_t Open(RefObject* refnum, RefObject** out);

private:
    int32_t OpenFor(RefObject* object, RefObject** out);
    int32_t CallLibrary(const RefObject* object);
    MgErr Register(RefObject* object, RefObject** out);

    const uint32_t m_accessMode, m_timeout;
    const TDR& m_type;
    const bool m_duplicate;
    uint32_t m_session = 0;
    VisaSessionFacts m_facts;
    VisaLostSession m_replaced;
};

int32_t VisaOpener::Open(RefObject* refnum, RefObject** out)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!WaitWhileBusy(refnum))
        return kArgErr;
    if (!HasName(refnum))
        return kVisaInvalidName;
    if (!HasVisaSession(*refnum))
        return OpenFor(refnum, out);
    // The second session is opened from the refnum that RefObjOwnerSession names. That may be a
    // different object, so OpenFor waits and checks the name again.
    if (m_duplicate)
        return OpenFor(RefObjOwnerSession(refnum), out);
    *out = refnum;
    return kNoErr;
}

int32_t VisaOpener::OpenFor(RefObject* object, RefObject** out)
{
    if (!WaitWhileBusy(object) || !HasName(object))
        return kVisaInvalidName;
    // CallLibrary releases the mutex, so this mark is what keeps other threads from opening the
    // same refnum meanwhile. It lasts until Register has attached the session.
    std::optional<BusyRefObj> busy;
    if (!HasVisaSession(*object))  // a program that uses an open session needn't wait for its duplicate
        busy.emplace(object);
    const int32_t status = CallLibrary(object);
    // A status of success or a warning without a session, such as 0 with m_session 0, must not
    // look like success and becomes kVisaInvalidObject.
    if (!m_session)
        return status < 0 || status == kResourceNotFoundErr ? status : int32_t(kVisaInvalidObject);
    // The caller gets an error, and no refnum that it could close.
    if (status < 0 || status == kMemErr)
        return status;
    const MgErr err = Register(object, out);
    return err ? err : status;
}

int32_t VisaOpener::CallLibrary(const RefObject* object)
{
    // Name and record are read before the mutex is released, because other threads may change the
    // object afterwards.
    const std::string name = StdStringFromLStr(object->name);
    const VisaSesnRecord* const record = object->visaRecord;
    const WithoutRefObjMutex unlocked;
    VAwaitCloseOf(record);
    CallThWaitHook();
    const int32_t status = CallVisa(&VisaCalls::viOpen, gDefaultRMSesn.load(), name.c_str(), m_accessMode, m_timeout, &m_session);
    // The library may have written something there in spite of the error, and the destructor would
    // close it.
    if (status < 0)
        m_session = 0;
    // If VisaDescribe fails, m_session remains set. OpenFor then registers nothing, and the
    // destructor closes the session.
    return m_session ? VisaDescribe(m_session, &m_facts, status) : status;
}

MgErr VisaOpener::Register(RefObject* object, RefObject** out)
{
    // The refnum may have been disposed of while the mutex was released.
    if (!RefObjLookupRefnum(object, kLockIsHeld))
        return kArgErr;
    RefObject* target = object;
    // Whether there is a session is tested anew, as it may have been closed meanwhile. Without
    // one, the refnum itself takes the new session, even if a duplicate was asked for.
    if (m_duplicate && HasVisaSession(*object))
        if (const MgErr err = VNewDuplicate(object, m_type, &target))
            return err;
    VAttachSession(target, m_session, m_facts, &m_replaced);
    // The refnum owns the session from here on, so the destructor must not close it.
    m_session = 0;
    *out = target;
    return kNoErr;
}

}  // namespace

int32_t VisaOpenCore(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDR& typeOrNone, RefObject** out, bool duplicate)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    if (!refnum || !out)
        return kArgErr;
    RefObject* opened = nullptr;
    const int32_t status = VisaOpener(accessMode, timeoutMs, typeOrNone, duplicate).Open(refnum, &opened);
    // `opened` tells success from failure, not the status, which may be a warning although the
    // session is open. After a failure *out is unchanged.
    if (!opened)
        return status;
    *out = opened;
    VCloseWithProgram(opened);
    return status;
}

int32_t VisaOpen(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                 RefObject** out, Bool32 duplicate)
{
    return VisaOpenCore(refnum, accessMode, timeoutMs, TypeAt(map, typeIndex), out, duplicate);
}

// -- Closing

static VisaLostSession TakeSessionOf(RefObject* refnum)
{
    VisaLostSession lost;
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(refnum, kLockIsHeld))
        lost = VDetachSession(refnum);
    // Some sessions take their refnum with them. The record goes first, while the object still
    // exists.
    if (lost.session && lost.endsReference) {
        VForgetRecord(refnum);
        RemoveRefObj(refnum, kLockIsHeld);
    }
    return lost;
}

int32_t VisaClose(RefObject* refnum)
{
    if (!gDefaultRMSesn)
        if (const int32_t status = VisaInitRM())
            return status;
    VisaLostSession lost = TakeSessionOf(refnum);
    if (!lost.session)
        return kVisaNullObject;
    // Otherwise the end of the program would try to close the refnum once more.
    VForgetCleanups(refnum);
    return CloseInLibrary(&lost);
}

using LostSessions = std::vector<VisaLostSession>;

static void CloseElsewhere(LostSessions all)
{
    for (VisaLostSession& lost : all)
        if (CodeOf([&] {
                // Allocated before `lost` is moved from, so that if this fails, the call below
                // still finds the session in `lost`. The work holds a shared pointer because
                // std::function copies what it captures.
                const auto closing = std::make_shared<VisaLostSession>();
                *closing = std::move(lost);
                CallVisaElsewhere([closing] {
                    (void)CloseInLibrary(closing.get());
                    // Gives up the mark as soon as the session is closed, however long copies of
                    // the work live on.
                    closing->mark.reset();
                });
            }))
            (void)CloseInLibrary(&lost);  // there is no memory to close it on another thread
}

static void CloseWithProgram(void* refnum)
{
    if (VisaLostSession lost = TakeSessionOf(static_cast<RefObject*>(refnum)); lost.session)
        CloseElsewhere({std::move(lost)});
}

// Detaches all sessions whose record meets the condition. Tests the condition with the mutex held.
template <class Condition> static LostSessions DetachAllThat(Condition condition)
{
    LostSessions all;
    const ThMutexHolder hold(gRefObjMutex);
    for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
        if (RefObject* const object = RefObjAt(i, true); HasVisaSession(*object) && condition(*object->visaRecord))
            all.push_back(VDetachSession(object));
    return all;
}

// An entry without a clump counts as not stopped, so it keeps IsHeldUp from being true for its
// session.
static bool IsStoppedClump(const VisaWaitingClump& clump) { return clump.clump && VIsBeingReset(clump.clump); }

static bool DoOthersAct(const VisaSesnRecord& record)
{
    const ThMutexHolder lock(gRefObjMutex);
    return std::ranges::any_of(record.waiting, [](const VisaWaitingClump& each) { return each.acts && !IsStoppedClump(each); });
}

// Ends the session's calls. No call that acts on the instrument begins meanwhile.
static void EndCalls(const VisaHold& hold)
{
    constexpr uint32_t kAllCalls = 0, kPatienceMs = 3000;
    // Calls of running programs that act on the instrument get up to 3 seconds to finish, since
    // ending the calls would hit them too. After that they are ended with the rest.
    for (const uint32_t begin = MilliSecs(); DoOthersAct(*hold.record) && MilliSecs() - begin < kPatienceMs;)
        ThSleep(1);
    // The session may have been closed during the wait.
    if (!VIsClosed(hold))
        (void)CallVisa(&VisaCalls::viTerminate, hold.session, uint16_t(0), kAllCalls);
    const ThMutexHolder lock(gRefObjMutex);
    // Counted even if nothing was ended, because VisaEndCallsForResets has raised endsBegun for
    // this call.
    hold.record->endsDone++;
}

// Tells whether running transfers should be spared. Ending the calls would end transfers too, and unlike calls that wait, they can't be
// resumed. They get only a limited time, because they may belong to the stopped program itself.
static bool SparesTransfers(const VisaSesnRecord& record)
{
    // While a transfer runs, the first three calls of VisaEndCallsForResets that find a clump
    // stopped raise its count to 1, 2 and 3 and end nothing. The fourth makes it 4, and the
    // transfer is no longer spared.
    constexpr int32_t kPatience = 3;
    return std::ranges::any_of(record.transfers, [](const VisaTransferPtr& each) { return each->phase < VisaTransfer::kEnded; })
        && std::ranges::all_of(record.waiting, [](const VisaWaitingClump& clump) { return clump.timesFoundStopped <= kPatience; });
}

// Tells whether only calls of stopped programs remain, and one of them goes on although it was ended.
static bool IsHeldUp(const VisaSesnRecord& record)
{
    return std::ranges::any_of(record.waiting, &VisaWaitingClump::wasTold) && std::ranges::all_of(record.waiting, IsStoppedClump) && !SparesTransfers(record);
}

// Notes which calls belong to stopped programs. Returns true if there are such calls and they may be ended now. The answer to a
// question of a program's last steps may be on its way, so such a call has a second, too.
static bool TellThoseBeingReset(VisaSesnRecord* record)
{
    constexpr uint32_t kAlmostASecond = 900;
    bool any = false;
    for (VisaWaitingClump& clump : record->waiting)
        if (IsStoppedClump(clump) && !(clump.lastStep && MilliSecs() - *clump.lastStep < kAlmostASecond)) {
            clump.timesFoundStopped++;
            any = true;
        }
    if (!any || SparesTransfers(*record))
        return false;
    // Ending applies to the whole session, so stopped clumps that the loop above passed over for
    // their last step count as told, too.
    for (VisaWaitingClump& clump : record->waiting)
        clump.wasTold = IsStoppedClump(clump);
    return true;
}

// Tells whether there is a stopped program's call that hasn't been ended yet.
static bool HasNewStop(const VisaSesnRecord& record)
{
    return std::ranges::any_of(record.waiting, [](const VisaWaitingClump& each) { return IsStoppedClump(each) && !each.wasTold; });
}

// The sessions stay open, because other programs use them, too, with the settings made there.
bool VisaEndCallsForResets()
{
    // Must come before clumps are told below. A clump told in this call would otherwise be taken
    // for held up at once, with no time to end.
    LostSessions heldUp = DetachAllThat(IsHeldUp);
    bool mayStillEnd = !heldUp.empty();
    CloseElsewhere(std::move(heldUp));
    std::vector<VisaHold> waiting;
    {
        const ThMutexHolder hold(gRefObjMutex);
        for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
            if (RefObject* const object = RefObjAt(i, true); HasVisaSession(*object)) {
                // Asked before TellThoseBeingReset, which sets wasTold and so would hide the new
                // stops.
                mayStillEnd = mayStillEnd || HasNewStop(*object->visaRecord);
                if (!TellThoseBeingReset(object->visaRecord))
                    continue;
                waiting.push_back({object->visaRecord, object->visaRecord->session});
                // Raised under the same lock under which the clumps were told, so the pending end
                // is on record before another thread gets to EndCalls.
                object->visaRecord->endsBegun++;
            }
    }
    // The mutex is released by now. EndCalls takes it itself, and runs on this thread if the work
    // can't be sent to another.
    for (const VisaHold& hold : waiting)
        CallVisaElsewhere([hold] { EndCalls(hold); });
    return mayStillEnd;
}

// -- The manager

static MgErr RegisterIsARefnumFunctions()
{
    for (const int32_t kind : {kRefVisa, kRefIVI})
        if (const MgErr err = RegisterIsARefnumFunction(kind, IsVisaOrIVIReqRefNum))
            return err;
    return kNoErr;
}

MgErr VisaMgrInit()
{
    const MgErr err = StartVisaLibrary();
    return err ? err : RegisterIsARefnumFunctions();
}

void VisaMgrEndWaits()
{
    CloseElsewhere(DetachAllThat([](const VisaSesnRecord& record) { return !record.waiting.empty(); }));
}

static void ForgetRecords()
{
    const ThMutexHolder hold(gRefObjMutex);
    for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
        VForgetRecord(RefObjAt(i, true));
}

void VisaMgrUninit()
{
    // From here on no session can be opened, so none appears after all have been detached. Closing
    // is still allowed.
    LetCallVisa(kVisaOnlyCloses);
    CloseElsewhere(DetachAllThat([](const VisaSesnRecord&) { return true; }));
    (void)AwaitVisaElsewhere();
    // Comes before StopVisaLibrary, which then refuses even calls that close sessions.
    IVIUninit();
    const bool hasGone = StopVisaLibrary();
    ForgetRecords();
    // If a call is still inside the library, it may yet write to this memory, which is then never
    // freed.
    if (hasGone)
        VFreeKeptMemory();
}
