#include "app/start/SilentDevices.h"
#include "app/events/EventLoop.h"
#include "app/events/MainLoop.h"
#include "app/start/StartupSettings.h"
#include "components/SlowCalls.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystemTable.h"
#include "external/DeviceCalls.h"
#include "external/DeviceManager.h"
#include "instruments/visa/VisaLibrary.h"
#include "net/Errands.h"
#include "platform/Modules.h"
#include "platform/Tasks.h"
#include "services/external/ExtFuncCalls.h"
#include "services/vantrel/FileRefs.h"
#include "units/Gexon.h"
#include <algorithm>
#include <utility>
#include <vector>

// Returns the clumps that wait for silent devices. The list is also empty if any other clump is running, since that
// one ends by itself.
static std::vector<QElement*> ClumpsAtDevices(uint32_t silentMs)
{
    std::vector<QElement*> clumps;
    bool doOthersRun = false;
    ForEachEContext([&](EContext* runner) {
        QElement* const clump = runner->OnUISystem() ? nullptr : runner->running.Get();
        if (clump && DeviceCallOf(runner->task, silentMs))
            clumps.push_back(clump);
        else
            doOthersRun = doOthersRun || clump;
    });
    return doOthersRun ? std::vector<QElement*>() : clumps;
}

static void Tell(const QElement* clump)
{
    const Gexon* const unit = clump->dataSpace ? clump->dataSpace->unit : nullptr;
    TellUser((unit ? unit->FileName() : "A program") + " waits for a device that doesn't answer. The engine ends without it.", kDWarn);
}

// Ends the process after a while, because a clean-up may wait for a thread that never returns from its
// device.
static int32_t EndAfterAWhile(void*)
{
    constexpr uint32_t kPatience = 3000;
    ThSleep(kPatience);
    GetProcessEnd()();
    return 0;
}

void EndWithoutSilentDevices(uint32_t silentMs)
{
    const ProcessEnd end = GetProcessEnd();
    if (!end || !MainLoop_Default::Inst()->WasStopped())
        return;
    const std::vector<QElement*> clumps = ClumpsAtDevices(silentMs);
    // the thread that closes the files would not return, and it holds the module's lock
    if (clumps.empty() || AreVantrelFilesBeingClosed())
        return;
    std::ranges::for_each(clumps, Tell);
    ThThread limit = nullptr;
    (void)ThThreadCreate(&limit, EndAfterAWhile, nullptr, "Quormex End Thread");
    Component<ISlowCalls>::Provide(nullptr);  // only this thread returns from slow calls
    LeaveOutsideCalls();
    LetCallVisa(kVisaOnlyItsEnd);
    CallCleanupProcs(nullptr);  // closes the programs' files
    SaveChangedSettings();
    ReleaseDbgInfoSettings(&gDbgInfoSettings);
    end();
}

// -- Slow calls of the main thread itself, for a program that it runs or for a data feed

namespace {

// Measures a wait by the time between checks, not by the clock: the clock continues while the machine is
// suspended or a debugger holds the engine.
class Patience {
public:
    constexpr explicit Patience(uint32_t ms) : m_most(ms) {}
    // `present` stands for what the main thread waits for; 0 if it doesn't wait.
    bool IsOverFor(uint32_t present, uint32_t sinceLastCheckMs)
    {
        m_waited = present && present == m_last ? m_waited + sinceLastCheckMs : 0;
        m_last = present;
        return m_waited > m_most;
    }

private:
    const uint32_t m_most;
    uint32_t m_last = 0, m_waited = 0;
};

// Names an outside library whose own code keeps the main thread from its event loops: the code that runs when the
// library is loaded or unloaded, or when a program that uses it gets ready or has ended. Libraries may rely on the
// main thread there, so no other thread can take that over.
class LibraryWatch {
public:
    void Check(uint32_t sinceLastCheckMs)
    {
        const LibraryChange change = LibraryChangeIn(kAnyTask);  // the main thread may be waiting to load another library
        const MainThreadsCallback callback = GetMainThreadsCallback();
        const bool isInside = change.number || callback.function;
        const uint32_t present = isInside ? kIsInside | (change.number + callback.number + gLoopPasses) : 0;
        const bool wasOver = std::exchange(m_isOver, m_patience.IsOverFor(present, sinceLastCheckMs));
        if (!m_isOver || wasOver)
            return;
        if (change.number)
            Tell("The library " + change.name + ", which is being loaded or unloaded,");
        else  // on another thread: the name may have to wait for a library that is being loaded
            (void)CodeOf([&] { SendOnErrand([=] { Tell(NameFunctionAt(callback.function)); }, nullptr, ErrandFor::kDevices); });
    }

private:
    static void Tell(const std::string& what)
    {
        TellUser((what.empty() ? "An outside library" : what) + " has kept the engine waiting for 5 s. Until it returns, no client or host is served.", kDWarn);
    }

    static constexpr uint32_t kIsInside = 0x80000000;  // makes the number differ from 0
    Patience m_patience{5000};
    bool m_isOver = false;
};

}  // namespace

// Names libraries that hold up the main thread. While the engine is to end, also ends the process if that thread
// doesn't return from a device, or if no program has ended for long: it waits for them in many places. The wait is
// long enough for calls that are only slow, such as a read that reaches its time-out, and for programs that stop a
// machine before they end. Ending the process skips the rest of the shutdown, including the clean-ups of all programs.
static int32_t GuardMainThread(int32_t mainThread, uint32_t patienceWithProgramsMs)
{
    Patience withDevices(5000), withPrograms(patienceWithProgramsMs);
    const auto endWith = [](const char* reason) {
        TellUser(reason, kDWarn);
        GetProcessEnd()();
    };
    constexpr uint32_t kIsEnding = 0x80000000;  // makes the number of ended programs differ from 0
    LibraryWatch libraries;
    for (uint32_t pauseMs = 0;; ThSleep(pauseMs)) {
        libraries.Check(pauseMs);
        const bool isEnding = MainLoop_Default::Inst()->WasStopped();
        if (withDevices.IsOverFor(isEnding ? DeviceCallOf(mainThread) : 0, pauseMs))
            endWith("The engine waits for a device that doesn't answer, and ends without it.");
        if (withPrograms.IsOverFor(isEnding ? EndedResets() | kIsEnding : 0, pauseMs))
            endWith("A program was stopped, but doesn't end. The engine ends without it.");
        pauseMs = isEnding ? 20 : 200;
    }
}

static int32_t gGuard = -1;

void BeginGuardOfMainThread(uint32_t patienceWithProgramsMs)
{
    constexpr int32_t kPriority = 90;
    constexpr uint32_t kStack = 64 << 10;
    if (GetProcessEnd())
        gGuard = taskSpawn("Quormex End Guard", kPriority, kTaskFloatingPoint, kStack,
                           [=, mainThread = taskIdSelf()] { return GuardMainThread(mainThread, patienceWithProgramsMs); });
}

void EndGuardOfMainThread()
{
    if (const int32_t guard = std::exchange(gGuard, -1); guard != -1)
        (void)taskDelete(guard);
}

void CloseDevicesElsewhere()
{
    (void)CodeOf([] {  // calls that remain are closed with their manager
        for (const DevRef device : GetOpenDevices())
            SendOnErrand([=] { (void)DevClose(device); }, nullptr, ErrandFor::kDevices);
    });
}
