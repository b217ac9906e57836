// Works off the properties of a vector, one after the other.
#pragma once
#include "server/CallFrame.h"
#include "text/strings/PString.h"

struct VectorOutcome {  // the caller's, written only for the first entry that fails
    int32_t* error;
    uint32_t* failingIndex;
    PStr errorText;

    void Record(uint32_t i, MgErr err, ConstPStr text) const
    {
        *error = err;
        *failingIndex = i + 1;
        if (errorText)
            PStrCpy(errorText, text);
    }
};

// The step gets an entry and a place for its error text. What could not be read, and what is no longer read, gets defaults. An entry
// that answers later holds up no other.
template <class Step>
void WorkOffVector(uint32_t count, JQObjParamRec* vector, const PropMethOptions& options, const VectorOutcome& outcome, Step step)
{
    const bool goesOn = options.Has(PropMethOptions::kGoOnAfterErrors);
    bool failed = false;
    for (uint32_t i = 0; i < count; i++) {
        uint8_t text[256] = {};
        const MgErr err = vector[i].data ? step(vector[i], text) : kNoErr;
        if (!err || err == kInProgressErr)
            continue;
        if (!std::exchange(failed, true))
            outcome.Record(i, err, text);
        ResetVectToDefault(vector, int32_t(i), int32_t(goesOn ? i + 1 : count));
        if (!goesOn)
            return;
    }
}
