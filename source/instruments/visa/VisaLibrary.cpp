/*
 * Loads the VISA library, fills gVisaLib with its functions and opens the two resource managers
 * when they are first needed. StartVisaLibrary must come before that, because it creates
 * gVisaRights, under which loading and opening happen. Calls are counted in gCallsInside for as
 * long as their VisaCallScope lives, and gCallers decides whether a scope is let in.
 * StopVisaLibrary relies on both: it narrows gCallers, waits for the count to reach 0, closes the
 * managers, and unloads the library only if no call remained inside.
 */
#include "instruments/visa/VisaLibrary.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "external/ModuleEntries.h"
#include "net/Errands.h"
#include <algorithm>
#include <iterator>
#include <utility>

constinit VisaCalls gVisaLib = {};
constinit std::atomic<uint32_t> gDefaultRMSesn = 0, gVISATagRMSesn = 0;
constinit ThMutex gFindRsrcRights = nullptr;
static constinit ThMutex gVisaRights = nullptr;  // held while the library is loaded, and while managers are opened
static constinit ExtLib_t* gVLibHandle = nullptr;
static constinit std::atomic<VisaCallers> gCallers = kVisaServesAll;
static constinit std::atomic<int32_t> gCallsInside = 0;

static constexpr const char* kNames[] = {
#define VISA_CALL_NAME(name, result, parameters) #name,
    VISA_CALLS(VISA_CALL_NAME)
#undef VISA_CALL_NAME
};
// LoadVisa fills gVisaLib as if it were an array of pointers, in the order of kNames, so the
// struct may contain nothing but the entries of VISA_CALLS.
static_assert(sizeof gVisaLib == std::size(kNames) * sizeof(void*));

// Counts the call before it tests whether calls are allowed. Code that forbids calls does the reverse: it forbids them first, then looks at
// the count.
VisaCallScope::VisaCallScope(VisaCallers last)
{
    gCallsInside++;
    // While gCallers is kVisaOnlyCloses (1), a call with `last` kVisaServesAll (0) is refused,
    // since 1 <= 0 is false, but one with kVisaOnlyCloses gets in.
    m_isLetIn = gCallers <= last;
}
VisaCallScope::~VisaCallScope() { gCallsInside--; }
void LetCallVisa(VisaCallers callers) { gCallers = callers; }

void CallVisaElsewhere(const std::function<void()>& work) noexcept
{
    if (CodeOf([&] { SendOnErrand(work, nullptr, ErrandFor::kDevices); }))
        (void)CodeOf([&] { work(); });
}

bool AwaitVisaElsewhere()
{
    constexpr int32_t kLongest = 10'000;
    const auto haveEnded = [=](ErrandFor whom) { return AwaitErrandThreads(whom, std::min(DeviceWaitLeft(), kLongest)); };
    return haveEnded(ErrandFor::kSearches) && haveEnded(ErrandFor::kDevices);
}

static MgErr LoadVisa(bool isNeeded)
{
    static constexpr char kLibrary[] = "visa32.out";
    if (gVLibHandle)
        return kNoErr;
    if (const MgErr err = isNeeded ? OpenModuleAnywhere(kLibrary, &gVLibHandle) : LoadExternalLib(kLibrary, &gVLibHandle))
        return err;
    void** entry = reinterpret_cast<void**>(&gVisaLib);
    // CallVisaInScope tests the entry for null at every call, so a function that is missing
    // doesn't make loading fail.
    for (const char* name : kNames)
        *entry++ = FindExternalFunc(name, gVLibHandle);
    return kNoErr;
}

// Returns kVisaNoLibrary in place of errors that aren't passed on to programs.
static int32_t NoLibraryUnlessOpened(int32_t status)
{
    return status == kNoErr || status == kVisaConfigNotLoaded ? int32_t(kNoErr) : int32_t(kVisaNoLibrary);
}

static int32_t OpenManager(std::atomic<uint32_t>* manager)
{
    uint32_t opened = 0;
    const int32_t status = CallVisa(&VisaCalls::viOpenDefaultRM, &opened);
    // Pairs with the acquire in VisaNeedRM: a thread that sees the manager there without the lock
    // also sees the filled gVisaLib.
    manager->store(opened, std::memory_order_release);
    return status;
}

int32_t VisaInitRM(bool isNeeded)
{
    const VisaCallScope scope(kVisaServesAll);  // keeps the lock from being deleted
    if (!scope.IsLetIn())
        return kVisaNoLibrary;
    const ThMutexHolder hold(gVisaRights);
    // Another thread may have opened it between the test in VisaNeedRM and the lock.
    if (gDefaultRMSesn)
        return kNoErr;
    return LoadVisa(isNeeded) ? int32_t(kVisaNoLibrary) : NoLibraryUnlessOpened(OpenManager(&gDefaultRMSesn));
}

int32_t VisaInitTagRM()
{
    if (const int32_t status = VisaNeedRM(false))
        return status;
    const VisaCallScope scope(kVisaServesAll);
    if (!scope.IsLetIn())
        return kVisaNoLibrary;
    const ThMutexHolder hold(gVisaRights);
    return gVISATagRMSesn ? int32_t(kNoErr) : OpenManager(&gVISATagRMSesn);
}

MgErr StartVisaLibrary()
{
    LetCallVisa(kVisaServesAll);
    const MgErr err = ThMutexCreate(&gVisaRights, "gVisaRights");
    return err ? err : ThMutexCreate(&gFindRsrcRights, "gFindRsrcRights");
}

// Returns false if some call doesn't end.
static bool WaitForCallsInside()
{
    for (int32_t waits = 0; gCallsInside && waits < 1000 && DeviceWaitLeft(); waits++)
        ThSleep(1);
    return !gCallsInside;
}

static void CloseManagers()
{
    for (std::atomic<uint32_t>* const manager : {&gVISATagRMSesn, &gDefaultRMSesn})
        if (const uint32_t session = manager->exchange(0))
            (void)CallVisaUntil(kVisaOnlyItsEnd, &VisaCalls::viClose, session);
}

bool StopVisaLibrary()
{
    LetCallVisa(kVisaOnlyItsEnd);
    const bool wasEmpty = WaitForCallsInside();
    CallVisaElsewhere(CloseManagers);
    // AwaitVisaElsewhere stands first so that it waits even if wasEmpty is false.
    const bool isEmpty = AwaitVisaElsewhere() && wasEmpty;
    ExtLib_t* const library = std::exchange(gVLibHandle, nullptr);
    const ThMutex locks[] = {std::exchange(gVisaRights, nullptr), std::exchange(gFindRsrcRights, nullptr)};
    // A call that is still inside may use the library and the locks, so neither is released then.
    if (!isEmpty)
        return false;
    UnloadExternalLib(library);
    for (const ThMutex lock : locks)
        ThMutexDestroy(lock);
    return true;
}
