#include "platform/Console.h"
#include "platform/Clock.h"
#include "platform/FileSystem.h"
#include "platform/Modules.h"
#include "platform/Processor.h"
#include "platform/RoundingInstructions.h"
#include "platform/TextConversion.h"
#include <algorithm>
#include <asm/ptrace.h>
#include <atomic>
#include <bit>
#include <chrono>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <iterator>
#include <poll.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <thread>
#include <ucontext.h>
#include <unistd.h>

namespace {

constexpr int kCrashes[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT};
constexpr size_t kRoomForCrash = 64 << 10;
struct sigaction gFormerActions[std::size(kCrashes)];
const ucontext_t* gCrash;  // registers of the thread whose crash is being described
bool gHasUsedNullAddress;
void (*gDescribeCrash)();

void TellThatDescriptionFailed()
{
    constexpr std::string_view kText = "The engine crashed, and can't tell where: its memory is damaged.\n";
    WriteToCrashFile(kText);
    WriteToConsoleFromHandler(kText, 1000);
}

void Crashed(int signal, siginfo_t* info, void* context)
{
    if (signal == SIGILL && ReplaceRoundingInstruction(context))
        return;
    static std::atomic<pid_t> describing;
    pid_t first = 0;
    if (describing.compare_exchange_strong(first, gettid())) {
        constexpr uintptr_t kFirstPage = 4096;
        gCrash = static_cast<const ucontext_t*>(context);
        gHasUsedNullAddress = signal == SIGSEGV && info->si_code > 0 && reinterpret_cast<uintptr_t>(info->si_addr) < kFirstPage;
        gDescribeCrash();
    }
    // Wait here if another thread has crashed: the process ends in a moment. The same thread comes here again
    // if its crash description crashes.
    while (first && first != gettid())
        pause();
    for (size_t i = 0; i < std::size(kCrashes); i++)
        sigaction(kCrashes[i], &gFormerActions[i], nullptr);
    if (first)
        TellThatDescriptionFailed();
    if (getpid() == 1)  // as in a container. Linux ignores the signal by which another process would end now
        _exit(128 + signal);
    if (info->si_code <= 0)  // sent by a process; otherwise the instruction runs again and fails again
        raise(signal);
}

}  // namespace

static char gErrorRoom[StreamQueue::kRoom], gOutputRoom[StreamQueue::kRoom];
static constinit StreamQueue gErrors(STDERR_FILENO, gErrorRoom), gOutput(STDOUT_FILENO, gOutputRoom);

// Returns how many bytes the text's first character has in UTF-8, or 0 if the text doesn't begin with one.
static size_t SizeOfCharacter(std::string_view text)
{
    constexpr uint32_t kLeast[] = {0x80, 0x800, 0x10000};  // with 2, 3 and 4 bytes
    const auto size = size_t(std::countl_one(uint8_t(text[0])));
    if (!size)
        return 1;
    if (size == 1 || size > 4 || size > text.size())
        return 0;
    uint32_t character = uint8_t(text[0]) & (0x7Fu >> size);
    for (const char byte : text.substr(1, size - 1)) {
        if ((byte & 0xC0) != 0x80)
            return 0;
        character = character << 6 | (byte & 0x3F);
    }
    const bool isSurrogate = character >= 0xD800 && character < 0xE000;
    return character >= kLeast[size - 2] && character <= 0x10FFFF && !isSurrogate ? size : 0;
}

// Writes a character of Windows-1252 in UTF-8, and returns the place behind it.
static char* WriteCharacter(char byte, char* to)
{
    char16_t wide = 0;
    (void)MultiByteToWideChar(0, 0, &byte, 1, &wide, 1);  // takes any byte
    if (wide < 0xA0)
        wide = 0xFFFD;  // the code page has no such character, and the journal would hide the line
    return PutUtf8(wide, to);
}

constexpr size_t kLongest = 3;  // bytes of a converted character

// Copies the text, and returns the place behind it. The service manager's journal hides lines that aren't UTF-8, but some names of units are in
// Windows-1252, and so is what programs print from some files and machines.
static char* WriteInUtf8(std::string_view text, char* to)
{
    while (!text.empty()) {
        const size_t size = SizeOfCharacter(text);
        to = size ? std::copy_n(text.data(), size, to) : WriteCharacter(text[0], to);
        text.remove_prefix(std::max<size_t>(size, 1));
    }
    return to;
}

static void Write(StreamQueue* stream, std::string_view text, TextKind kind)
{
    size_t place = 0;
    for (size_t size = 1; place < text.size() && (size = SizeOfCharacter(text.substr(place))); place += size) {}
    // Without memory, the text is written as it is. Operator new would rather use the reserve that programs need then.
    char* const converted = place < text.size() ? static_cast<char*>(malloc(kLongest * text.size())) : nullptr;
    stream->Write(converted ? std::string_view(converted, WriteInUtf8(text, converted)) : text, kind);
    free(converted);
}

void WriteToConsole(std::string_view text, TextKind kind) { Write(&gErrors, text, kind); }
void WriteToOutput(std::string_view text) { Write(&gOutput, text, TextKind::kMustBeRead); }

void WriteToConsoleFromHandler(std::string_view text, int32_t mostMs)
{
    constexpr size_t kMost = 1024;  // a handler can't allocate memory, and longer lines name no unit
    char converted[kLongest * kMost];
    gErrors.WriteFromHandler(text.size() <= kMost ? std::string_view(converted, WriteInUtf8(text, converted)) : text, mostMs);
}

void PrintConsoleLine(TextKind kind, const char* format, ...)
{
    char line[4096 + 2];  // the text and its line end
    va_list args;
    va_start(args, format);
    const int length = std::vsnprintf(line, sizeof line - 1, format, args);
    va_end(args);
    const size_t end = size_t(std::clamp<int>(length, 0, sizeof line - 2));
    line[end] = '\n';
    WriteToConsole({line, end + 1}, kind);
}

void WhenReaderGoes(void (*act)())
{
    std::thread([act] {
        pollfd readers[] = {{STDOUT_FILENO, 0, 0}, {STDERR_FILENO, 0, 0}};
        for (pollfd& reader : readers)
            if (struct stat status; fstat(reader.fd, &status) || !S_ISFIFO(status.st_mode))
                reader.fd = -1;  // poll ignores it
        while (poll(readers, std::size(readers), -1) <= 0) {}
        act();
    }).detach();
}

static std::atomic<int> gCrashFile = -1;

void KeepCrashesIn(OrNull<const char*> path)
{
    FILE* const file = path ? target::fopenPrivate(path, "a") : nullptr;
    const int former = gCrashFile.exchange(file ? fcntl(fileno(file), F_DUPFD_CLOEXEC, 0) : -1);
    if (file)
        (void)target::fclose(file);
    if (former >= 0)
        close(former);
    RememberTimeZone();
}

static target::TimeSpec TimeNow()
{
    target::TimeSpec now{};
    (void)target::clock_gettime(target::kRealTimeClock, &now);  // there is such a clock
    return now;
}

static std::atomic<int32_t> gSecondsAheadOfUtc;

void RememberTimeZone()
{
    const time_t now = TimeNow().seconds;
    if (tm local; localtime_r(&now, &local))
        gSecondsAheadOfUtc = int32_t(local.tm_gmtoff);
}

// Writes the time as the log's other lines have it. strftime and its like take a lock, which the thread that crashed may hold.
static size_t WriteTime(char (&text)[64])
{
    using namespace std::chrono;
    const target::TimeSpec now = TimeNow();
    const sys_time<milliseconds> local(seconds(int64_t(now.seconds) + gSecondsAheadOfUtc) + round<milliseconds>(nanoseconds(now.nanoseconds)));
    const year_month_day date(floor<days>(local));
    const hh_mm_ss time(local - floor<days>(local));
    return size_t(std::snprintf(text, sizeof text, "%02u/%02u/%02d %02d:%02d:%02d.%03u %s  ", unsigned(date.month()), unsigned(date.day()), int(date.year()) % 100,
                                int(make12(time.hours()).count()), int(time.minutes().count()), int(time.seconds().count()), unsigned(time.subseconds().count()),
                                is_am(time.hours()) ? "AM" : "PM"));
}

void WriteToCrashFile(std::string_view line)
{
    char time[64];
    const iovec parts[] = {{time, WriteTime(time)}, {const_cast<char*>(line.data()), line.size()}};
    if (const int file = gCrashFile; file >= 0 && writev(file, parts, std::size(parts)) < 0)
        return;  // the console has shown it
}

void FinishConsole()
{
    int32_t milliseconds = 60'000;
    gErrors.Finish(&milliseconds);
    gOutput.Finish(&milliseconds);
}

static struct LastLines {
    ~LastLines() { FinishConsole(); }
} gLastLines;

void DescribeCrashes(void (*describe)())
{
    gDescribeCrash = describe;
    struct sigaction action {};
    action.sa_sigaction = Crashed;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;  // also called for a crash while describing the crash
    for (size_t i = 0; i < std::size(kCrashes); i++)
        sigaction(kCrashes[i], &action, &gFormerActions[i]);
}

static std::atomic<bool> gMayExit;
void AllowExit() { gMayExit = true; }

void TakeExitForCrash()
{
    static const pid_t self = getpid();
    std::atexit([] {
        if (!gMayExit && getpid() == self)  // a process that a library has forked may end like that
            std::abort();
    });
}

namespace {

// Copies memory that may not exist: a program can damage its stack before it crashes. The system itself reads the
// memory for a pipe, and refuses wrong addresses.
class CarefulReader {
public:
    CarefulReader()
    {
        if (pipe2(m_ends, O_CLOEXEC | O_NONBLOCK))
            m_ends[0] = m_ends[1] = -1;
    }
    ~CarefulReader()
    {
        for (const int end : m_ends)
            close(end);
    }
    CarefulReader(const CarefulReader&) = delete;
    template <class T> bool Read(uintptr_t address, T* to) const
    {
        return write(m_ends[1], reinterpret_cast<const void*>(address), sizeof(T)) == sizeof(T) && read(m_ends[0], to, sizeof(T)) == sizeof(T);
    }

private:
    int m_ends[2];
};

// Each stack frame begins with these words.
struct FrameHead {
    uintptr_t callersFrame, returnAddress;
};

// Calls the visitor with each return address on the stack of the thread that crashed, the latest first, until the
// visitor returns false or the stack is damaged.
template <class Visitor> void VisitReturnAddresses(Visitor visit)
{
    constexpr int32_t kMostFrames = 64;
    constexpr uintptr_t kLongestFrame = 8 << 20;  // size of a whole stack
    const CarefulReader stack;
    uintptr_t frame = gCrash->uc_mcontext.uc_regs->gregs[PT_R1];
    FrameHead own, callers;
    for (int32_t i = 0; i < kMostFrames && stack.Read(frame, &own); i++) {
        const bool isSound = own.callersFrame > frame && own.callersFrame - frame <= kLongestFrame && own.callersFrame % alignof(uintptr_t) == 0;
        if (!isSound || !stack.Read(own.callersFrame, &callers) || !visit(callers.returnAddress))
            return;
        frame = own.callersFrame;
    }
}

}  // namespace

bool NameLibraryThatCrashed(char* name, size_t size)
{
    if (!gCrash)
        return false;
    const auto* const registers = gCrash->uc_mcontext.uc_regs->gregs;
    const auto isIn = [=](uintptr_t address) { return NameLibraryAt(reinterpret_cast<const void*>(address), name, size) != 0; };
    if (IsCodeMemory(reinterpret_cast<const void*>(registers[PT_NIP])))
        return false;
    bool isFound = isIn(registers[PT_NIP]) || isIn(registers[PT_LNK]);
    if (!isFound)
        VisitReturnAddresses([&](uintptr_t address) {
            isFound = isIn(address);
            return !isFound && !IsCodeMemory(reinterpret_cast<const void*>(address));
        });
    if (const char* const changed = isFound ? nullptr : LibraryChangedHere()) {
        std::snprintf(name, size, "%s", changed);
        return true;
    }
    return isFound;
}

bool HasUsedNullAddress() { return gHasUsedNullAddress; }

std::string_view WhereItCrashed()
{
    constexpr int32_t kMostCallers = 20;
    constexpr uintptr_t kInstruction = 4;  // a call returns to the instruction behind it
    static char line[2048];                // has room for all of them
    size_t length = 0;
    const auto add = [&](uintptr_t address) {
        char library[60];
        const uintptr_t begin = NameLibraryAt(reinterpret_cast<const void*>(address), library, sizeof library);
        length += size_t(begin ? std::snprintf(line + length, sizeof line - length, " %s+%x", library, unsigned(address - begin)) :
                                 std::snprintf(line + length, sizeof line - length, " %x", unsigned(address)));
    };
    length = size_t(std::snprintf(line, sizeof line, "Crashed at"));
    add(gCrash->uc_mcontext.uc_regs->gregs[PT_NIP]);
    add(gCrash->uc_mcontext.uc_regs->gregs[PT_LNK] - kInstruction);
    int32_t callers = 0;
    VisitReturnAddresses([&](uintptr_t address) {
        if (address)  // the outermost frame has none
            add(address - kInstruction);
        return ++callers < kMostCallers;
    });
    line[length++] = '\n';
    return {line, length};
}

RoomForCrash::RoomForCrash() : m_stack(nullptr)
{
    stack_t stack{};
    if (sigaltstack(nullptr, &stack) || !(stack.ss_flags & SS_DISABLE))
        return;
    void* const memory = mmap(nullptr, kRoomForCrash, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        return;
    m_stack = stack.ss_sp = memory;
    stack.ss_size = kRoomForCrash;
    stack.ss_flags = 0;
    sigaltstack(&stack, nullptr);
}

RoomForCrash::~RoomForCrash()
{
    if (!m_stack)
        return;
    stack_t none{};
    none.ss_flags = SS_DISABLE;
    sigaltstack(&none, nullptr);
    munmap(m_stack, kRoomForCrash);
}
