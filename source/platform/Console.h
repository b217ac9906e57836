// Writes lines for the person who started the process to its error stream. Never waits for the reader (see
// StreamQueue.h). Code that has a log calls TellUser instead.
#pragma once
#include "platform/OrNull.h"
#include "platform/StreamQueue.h"

void WriteToConsole(std::string_view text, TextKind kind = TextKind::kMustBeRead);
// Writes one line and ends it. It is cut at 4096 characters. Needs no memory.
[[gnu::format(printf, 2, 3)]] void PrintConsoleLine(TextKind kind, const char* format, ...);
void WriteToOutput(std::string_view text);  // for text that needs no reader, to the process's output
void FinishConsole();  // Gives a slow reader time for the last lines. Called automatically when the process ends normally.
// Sets a function to call when the reader of the process's output or error stream has closed it. Only pipes have
// such a reader, not files and terminals. It is called once, on a thread of its own.
void WhenReaderGoes(void (*act)());
// For signal handlers. Takes at most mostMs milliseconds.
void WriteToConsoleFromHandler(std::string_view text, int32_t mostMs);

// Also writes descriptions of crashes to the end of this file; null stops that. May be called repeatedly, always
// on the same thread.
void KeepCrashesIn(OrNull<const char*> path);
void WriteToCrashFile(std::string_view line);  // for signal handlers; begins the line with the local time
// Call it now and then, since a signal handler can't find out whether summer time has begun.
void RememberTimeZone();

// Sets a function that describes where the thread was if the process crashes; the process then ends as usual. The
// function runs in a signal handler on the thread that crashed, and memory may be damaged: it must not allocate
// objects or take locks.
void DescribeCrashes(void (*describe)());
// From now on a call of exit is a crash: an outside library may call it, for example because something is missing. It
// would destroy what the other threads use, and they would crash anywhere. Call AllowExit before main returns.
void TakeExitForCrash();
void AllowExit();
// For the description of a crash. Names the outside library in which the thread was, or which it had called when
// the engine's own code failed. Returns false if the crash came from a program or the engine.
bool NameLibraryThatCrashed(char* name, size_t size);
// For the same. Returns whether the thread used the memory at address 0, or just behind it.
bool HasUsedNullAddress();
// For the same. Returns a line with the addresses at which the thread was: the instruction's, the link register's, and
// those of the callers. In an outside library they count from its beginning. docs/service.md shows how to name the
// lines of the engine's code.
std::string_view WhereItCrashed();

// Gives the thread a spare stack for the description of a crash, in case its own is full. Lasts as long as this
// object, which must live on that thread.
class RoomForCrash {
public:
    RoomForCrash();
    ~RoomForCrash();
    RoomForCrash(const RoomForCrash&) = delete;

private:
    void* m_stack;  // null if memory runs out, or if the thread has a spare stack already
};
