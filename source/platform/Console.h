// Lines for the person who started the process, on its error stream. Signals' handlers may write them, too. Who has a log calls TellUser.
#pragma once
#include <string_view>

void WriteToConsole(std::string_view text);

// A thread that makes the process crash first says where it was; then the process ends as it would have. The description is made
// on that thread, within a signal's handler, and memory may be in disorder: it makes no new objects and takes no locks.
void DescribeCrashes(void (*describe)());

// Room for that on a thread whose stack is full, for as long as this lives there.
class RoomForCrash {
public:
    RoomForCrash();
    ~RoomForCrash();
    RoomForCrash(const RoomForCrash&) = delete;

private:
    void* m_stack;  // null: there is none, or the thread has had one already
};
