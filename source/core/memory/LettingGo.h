// Releasing a resource can't fail for lack of memory: no caller would try again, and the resource would never be
// freed. But finding everything that has to be released with it takes lists and posted work, which need memory. So
// some memory is reserved for threads that release resources or announce a change.
//     const LettingGo reserve;  // this thread may use the reserve until the end of the scope
#pragma once
#include <cstdint>

class LettingGo {
public:
    LettingGo();
    ~LettingGo();
    LettingGo(const LettingGo&) = delete;
    LettingGo& operator=(const LettingGo&) = delete;

    static bool IsHere();  // for code that keeps its own reserve for such threads
    // Call before an operation that can't be undone once it is half done. Returns false if the memory that it needs
    // isn't available.
    [[nodiscard]] static bool HasReserve();

    // Create one around other work that the thread does meanwhile: only what releases something may use the reserve.
    class Paused {
    public:
        Paused();
        ~Paused();
        Paused(const Paused&) = delete;
        Paused& operator=(const Paused&) = delete;

    private:
        const int32_t m_scopes;
    };
};
