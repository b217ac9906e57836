// Using an invalid handle stops the engine, because it would corrupt other memory. Code that only releases data may
// skip invalid handles instead:
//     const StrayHandles strays;  // this thread skips invalid handles until the end of the scope
#pragma once

class StrayHandles {
public:
    StrayHandles();
    ~StrayHandles();
    StrayHandles(const StrayHandles&) = delete;
    StrayHandles& operator=(const StrayHandles&) = delete;

    bool WereMet() const { return m_wereMet; }
    static bool MeetOne();  // for the memory manager; returns false if the invalid handle has to be reported

private:
    StrayHandles* const m_outer;
    bool m_wereMet = false;
};
