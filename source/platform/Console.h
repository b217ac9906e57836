// Lines for the person who started the process, on its error stream. Nobody waits until they are read (StreamQueue.h). Who has a log calls
// TellUser.
#pragma once
#include "platform/OrNull.h"
#include "platform/StreamQueue.h"

void WriteToConsole(std::string_view text, TextKind kind = TextKind::kMustBeRead);
// One line, whose end is added. It is cut at 4096 characters, and needs no memory.
[[gnu::format(printf, 2, 3)]] void PrintConsoleLine(TextKind kind, const char* format, ...);
void WriteToOutput(std::string_view text);  // what can do without a reader, on the process's output
void FinishConsole();  // who reads slowly still gets the last lines. The process's usual end does this by itself
// For when the reader of the process's output or error stream has gone: of a pipe, as files and terminals have none. On a thread of its own, once
void WhenReaderGoes(void (*act)());
// For signals' handlers. It takes no longer than that.
void WriteToConsoleFromHandler(std::string_view text, int32_t mostMs);

// A file at whose end a crash is described, too; null: none. Any number of times, on one thread.
void KeepCrashesIn(OrNull<const char*> path);
void WriteToCrashFile(std::string_view text);  // for signals' handlers

// A thread that makes the process crash first says where it was; then the process ends as it would have. The description is made
// on that thread, within a signal's handler, and memory may be in disorder: it makes no new objects and takes no locks.
void DescribeCrashes(void (*describe)());
// For that description: the outside library in which the thread was, or which it had called when the engine's own code failed. False: it came from
// a program or the engine.
bool NameLibraryThatCrashed(char* name, size_t size);

// Room for that on a thread whose stack is full, for as long as this lives there.
class RoomForCrash {
public:
    RoomForCrash();
    ~RoomForCrash();
    RoomForCrash(const RoomForCrash&) = delete;

private:
    void* m_stack;  // null: there is none, or the thread has had one already
};
