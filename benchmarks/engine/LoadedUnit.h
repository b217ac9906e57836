// A program unit from benchmarks/engine/units, in the whole engine.
#pragma once
#include "Engine.h"
#include "context/ContextApi.h"
#include "support/UnitFiles.h"

// Null: it did not load, and the state says so.
inline Gexon* Load(benchmark::State& state, const char* name)
{
    if (!StartEngine(state))
        return nullptr;
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile(name, GetMyComputerJQContext(), &err);
    if (!unit)
        state.SkipWithError("the unit did not load");
    return unit;
}
