// Leaves work of the engine's start to the main loop, so that programs don't wait for it. Without a main loop the
// work is done at once.
#pragma once
#include "components/PostWork.h"
#include "core/JQExcept.h"

template <auto kWork> void DoCatchingErrors() { (void)CodeOf([] { return kWork(); }); }

template <auto kWork> void LeaveToMainLoop()
{
    if (PostWork<DoCatchingErrors<kWork>>({.disturbs = Disturbs::kEvents}))
        DoCatchingErrors<kWork>();
}
