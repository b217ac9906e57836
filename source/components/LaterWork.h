// What the start leaves to the main loop, so that programs don't wait for it. Without a main loop it is done at once.
#pragma once
#include "components/IJQMain.h"
#include "core/JQExcept.h"

template <auto kWork> void LeaveToMainLoop()
{
    constexpr PostedProc kCall = [](void*, void*, void*, void*) { (void)CodeOf([] { return kWork(); }); };
    if (Component<IJQMain>::Get().WPostUserProc({.proc = kCall, .disturbs = Disturbs::kEvents}))
        kCall(nullptr, nullptr, nullptr, nullptr);
}
