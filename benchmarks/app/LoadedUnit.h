// A program unit from benchmarks/app/units, in the whole engine.
#pragma once
#include "Engine.h"
#include "app/AppInfo.h"
#include "app/events/MainEvents.h"
#include "app/events/Window.h"
#include "context/ContextApi.h"
#include "support/UnitFiles.h"
#include <benchmark/benchmark.h>

// Null: it did not load, and the state says so.
inline Gexon* Load(benchmark::State& state, const char* name)
{
    static const TempRoot root;
    SetAppFileName("/c/fq-rt/engine.out");
    MgErr err = StartApplication();
    if (!err) {
        gAppInitialized = 1;
        WSetEventProc(wAPPWIND, JQMainEventProc);
        if (Gexon* const unit = LoadUnitFile(name, GetMyComputerJQContext(), &err))
            return unit;
    }
    state.SkipWithError("the unit did not load");
    return nullptr;
}
