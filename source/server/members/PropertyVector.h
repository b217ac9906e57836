// Processes the properties of a vector, one after the other.
#pragma once
#include "server/CallFrame.h"
#include "text/strings/PString.h"

// Calls step(JQObjParamRec&, PStr errorText) for each entry with data. Values that couldn't be
// read, or aren't read because of an earlier error, are set to defaults. The other entries don't
// wait for one whose answer comes later.
template <class Step> void WorkOffVector(const PropertyCall& call, VectorOutcome* outcome, Step step)
{
    const PropertyVector vector = call.entries;
    const bool goesOn = call.options.Has(PropMethOptions::kGoOnAfterErrors);
    const auto count = uint32_t(vector.size());
    for (uint32_t i = 0; i < count; i++) {
        uint8_t text[256] = {};
        const MgErr err = vector[i].data ? step(vector[i], text) : kNoErr;
        if (!call.caller.StillWaits())
            return;
        if (!err || err == kInProgressErr)
            continue;
        if (!outcome->failingIndex) {
            outcome->error = err;
            outcome->failingIndex = i + 1;
            PStrCpy(outcome->errorText, text);
        }
        ResetVectToDefault(vector.data(), int32_t(i), int32_t(goesOn ? i + 1 : count));
        if (!goesOn)
            return;
    }
}
