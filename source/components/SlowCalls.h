// When a program has ended, the main loop gives back what it has left open in outside code: sessions, files, connections. A device that was
// unplugged, or a server that is gone, may keep such a call for long, and the main loop serves everybody.
#pragma once
#include "components/Component.h"
#include "core/JQExcept.h"
#include <functional>

class ISlowCalls {
public:
    // Mostly it has been made when this returns, as whoever starts the program anew counts on that. From the main loop another thread makes
    // it, and may go on with it afterwards: so it has all that it needs.
    virtual void Make(const std::function<void()>& call) { call(); }
};

template <class Call> void MakeSlowCall(Call call)  // it is copied, and gets nothing
{
    std::function<void()> kept;
    if (CodeOf([&] { kept = call; }))
        call();  // there is no memory for another thread either
    else
        Component<ISlowCalls>::Get().Make(kept);
}
