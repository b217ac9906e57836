// Who gives something back can't be told that memory is short: nobody would try again, and what he had would stay for ever. But to
// find out what goes with it takes lists, and posted work. So some memory is kept for those threads that let go, or tell of a change.
//     const LettingGo reserve;  // for all that this thread does in this scope, also below
#pragma once

class LettingGo {
public:
    LettingGo();
    ~LettingGo();
    LettingGo(const LettingGo&) = delete;
    LettingGo& operator=(const LettingGo&) = delete;

    static bool IsHere();  // for those who keep something themselves for such threads
    // Asked before what can't be taken back when it is half done. False: it would need memory that isn't there.
    [[nodiscard]] static bool HasReserve();
};
