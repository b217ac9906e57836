// Closes what a program has left open in outside code when it ends: sessions, files, connections. If a device was
// unplugged, or a server can't be reached, such a call can take long, and the main loop must not wait for it.
#pragma once
#include "components/Component.h"
#include "core/JQExcept.h"
#include <functional>

class ISlowCalls {
public:
    // Makes the call. It has usually finished when this returns, since people expect that when they start the
    // program again. If the main loop calls this, another thread makes the call and may continue with it later: so
    // the call must own everything that it uses.
    virtual void Make(const std::function<void()>& call) { call(); }
};

template <class Call> void MakeSlowCall(Call call)  // the call is copied, and called without arguments
{
    std::function<void()> kept;
    if (CodeOf([&] { kept = call; }))
        call();  // there is no memory for another thread either
    else
        Component<ISlowCalls>::Get().Make(kept);
}
