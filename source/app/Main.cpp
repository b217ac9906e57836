#include "app/events/BGAppTask.h"
#include "app/events/MainLoop.h"
#include "app/events/PendingWork.h"
#include "app/start/CrashReport.h"
#include "app/start/StartUp.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "external/DeviceCalls.h"
#include "files/manager/FileStream.h"
#include "platform/Console.h"
#include "platform/FileSystem.h"
#include "platform/Modules.h"
#include "platform/Tasks.h"
#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <thread>

static constexpr char kUse[] =
    "engine [FOLDER [ends-unread]]: runs the engine.\n"
    "FOLDER holds its disk: settings, programs, data and logs. It is made on first use; without it that is ~/.local/share/fq-engine.\n"
    "With ends-unread the engine ends as with Ctrl-C when nobody reads what it says any more.\n";

// Returns an empty path if the user has no home folder. A folder that all users share, such as /tmp, could
// hold another user's programs.
static std::filesystem::path DefaultFolder()
{
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && data[0])
        return std::filesystem::path(data) / "fq-engine";
    const char* home = std::getenv("HOME");
    return home && home[0] ? std::filesystem::path(home) / ".local/share/fq-engine" : std::filesystem::path();
}

// `why` is for the log, and must be a literal.
static void Stop(const char* why)
{
    WriteToConsoleFromHandler("\nStopping. Ctrl-C again, after a pause of a second, ends the engine at once, also if a program doesn't stop.\n", 1000);
    QuitBecause(why);
}

// True once the main loop can be stopped by a signal. Before that the engine has nothing to stop: it only waits for its folder.
static std::atomic<bool> gCanStop = false;

// Handles signals that ask the engine to end. The first signal stops the program units and then the engine; a later
// one ends the process at once, without waiting for units that don't end. SIGHUP never counts as the second: a closing
// terminal sends it more than once.
//
// Nor does a signal that comes within a second of the one before. People press Ctrl-C twice in a fright, or hold it
// down, and scripts and commands such as "timeout" pass on what the engine has got itself. That mustn't cost the programs
// their last steps.
static void Interrupted(int signal)
{
    constexpr int32_t kRepeatedWithinMs = 1000;
    static std::atomic<uint32_t> latest = 0;  // its time. Two signals can reach two threads at once
    if (!gCanStop)
        std::_Exit(0);
    const uint32_t now = MilliSecs() | 1;  // not 0
    const uint32_t before = signal == SIGHUP ? 0 : latest.exchange(now);
    if (!before)
        Stop(signal == SIGINT ? "it received SIGINT, as by Ctrl-C" : signal == SIGTERM ? "it received SIGTERM, as from a service manager" :
                                                                                          "it received SIGHUP, as from a terminal that closes");
    else if (int32_t(now - before) >= kRepeatedWithinMs)  // less than 0 if the other thread has read the clock later
        std::_Exit(128 + signal);
}

static void HandleInterrupt(int signal)
{
    struct sigaction action {};
    action.sa_handler = Interrupted;
    action.sa_flags = SA_RESTART;
    sigaction(signal, &action, nullptr);
}

static bool IsIgnored(int signal)
{
    struct sigaction present {};
    return sigaction(signal, nullptr, &present) == 0 && present.sa_handler == SIG_IGN;
}

static bool gOutlivesTerminal;  // started with SIGHUP ignored, as nohup does

// Handles the signals again if an outside library has taken them for itself. The engine couldn't be ended any more, or
// would end without the programs' last steps.
static void TakeSignalsBack()
{
    constexpr uint32_t kEachMs = 1000;
    static uint32_t last;
    if (MilliSecs() - last < kEachMs)
        return;
    last = MilliSecs();
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (!IsIgnored(signal) && !(signal == SIGHUP && gOutlivesTerminal))
            HandleInterrupt(signal);
}
static constexpr PendingWork kSignals = {.doPending = TakeSignalsBack};

static void EndUnread()
{
    if (!gCanStop)
        std::_Exit(128 + SIGINT);
    Stop("nobody reads its output any more");
}

// Ends the process without destroying its static objects: other threads are inside calls that wait for
// devices, and may still use them.
static void EndAtOnce()
{
    WriteOutAllStreams();
    std::fflush(stdout);
    FinishConsole();
    std::_Exit(0);
}

// Call when all data is saved, and before the process destroys its static objects. Threads of outside libraries may
// still use them: then the process could crash, or an object could wait for such a thread for ever.
static void EndDespiteLibraries()
{
    constexpr std::chrono::seconds kPatience(5);
    constexpr auto end = [] {
        FinishConsole();
        std::_Exit(0);
    };
    DescribeCrashes(end);
    (void)CodeOf([=] {
        std::thread([=] {
            std::this_thread::sleep_for(kPatience);
            end();
        }).detach();
    });
}

// Waits until no other engine uses this folder, since both would drive the same machine. The system drops the
// lock when the process ends. The lock has its own file because the folder itself is locked while settings
// are changed. Returns false if the lock file can't be opened, so that another engine couldn't be detected.
static bool WaitForTheFolder()
{
    constexpr int32_t kReadOnlyDisk = 0x8000 + EROFS;  // another engine couldn't write there either
    const int32_t file = target::open("/c/fq-rt/engine.lock", target::kReadWrite | target::kCreate, 0600);
    if (file < 0 && errnoGet() != kReadOnlyDisk) {
        const std::string folder = RootFolder();
        WriteToConsole("The engine doesn't start: it can't write " + folder + "/c/fq-rt/engine.lock (" + target::strerror(errnoGet()) +
                       "), by which two engines in one folder know of each other. Perhaps another user has started one there. This gives the folder back: "
                       "sudo chown -R USER '" + folder + "', where USER is the one who runs the engine.\n");
        return false;
    }
    if (file < 0 || target::tryLock(file))
        return true;
    WriteToConsole("Another engine uses " + RootFolder() + ". This one starts when that has ended.\n");
    target::lock(file);
    return true;
}

static int ShowUse(int status)
{
    std::fputs(kUse, status ? stderr : stdout);
    return status;
}

// Returns 0 if the engine has run and ended without an error.
static int Run(int argc, char** argv)
{
    // Programs keep running when the reader of the engine's output has closed its pipe. Not by SIG_IGN: commands that
    // outside libraries start would inherit that, and run on when nobody reads what they print.
    std::signal(SIGPIPE, [](int) {});
    constexpr int kWrongUse = 2;
    const std::string_view first = argc > 1 ? argv[1] : "";
    if (first.starts_with('-'))
        return ShowUse(first == "--help" || first == "-h" ? 0 : kWrongUse);
    const std::filesystem::path folder = first.empty() ? DefaultFolder() : std::filesystem::path(first);
    if (folder.empty()) {
        std::fputs("Name the folder for the engine's disk: HOME, in which it would be, isn't set.\n", stderr);
        return ShowUse(kWrongUse);
    }
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error || SetRootFolder(folder)) {
        const std::string why = error ? error.message() : target::strerror(errnoGet());
        std::fprintf(stderr, "The folder for the engine's files cannot be used: %s (%s)\n", folder.c_str(), why.c_str());
        return 1;
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);  // a reader behind a pipe also gets each line at once
    if (argc > 2 && argv[2] == std::string_view("ends-unread"))
        WhenReaderGoes(EndUnread);
    HandleInterrupt(SIGINT);
    HandleInterrupt(SIGTERM);
    gOutlivesTerminal = IsIgnored(SIGHUP);
    if (!gOutlivesTerminal)
        HandleInterrupt(SIGHUP);
    if (!WaitForTheFolder())
        return 1;
    (void)MainLoop_Default::Inst();  // made now, because a signal handler must not create it
    (void)GetBGAppTask();
    gCanStop = true;
    DescribeCrashes(DescribeCrash);
    SetProcessEnd(EndAtOnce);
    RegisterPendingWork(&kSignals);
    TakeExitForCrash();
    if (EmbeddedAppRun("/c/fq-rt/fq-rt") == 0) {  // programs, libraries and targets are looked for in the folder of this path
        if (AnyDeviceCalls())
            EndAtOnce();
        if (DoesAnyModuleStay())
            EndDespiteLibraries();
        return 0;
    }
    StartFailure failure = GetStartFailure();
    std::fprintf(stderr, "The engine did not start: %s failed with error %d\n", failure.step ? failure.step : "it", int(failure.err));
    return 1;
}

int main(int argc, char** argv)
{
    int status = 1;
    if (const MgErr err = CodeOf([&] { status = Run(argc, argv); }))
        std::fprintf(stderr, "The engine did not start: error %d\n", int(err));
    AllowExit();
    return status;
}
