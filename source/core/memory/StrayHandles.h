// Whoever goes on with what is no handle would spoil others' memory: that stops the engine. Who only lets go of data leaves it alone.
//     const StrayHandles strays;  // for what this thread lets go of in this scope
#pragma once

class StrayHandles {
public:
    StrayHandles();
    ~StrayHandles();
    StrayHandles(const StrayHandles&) = delete;
    StrayHandles& operator=(const StrayHandles&) = delete;

    bool WereMet() const { return m_wereMet; }
    static bool MeetOne();  // for the memory manager. False: it is for the one who has it to answer for

private:
    StrayHandles* const m_outer;
    bool m_wereMet = false;
};
