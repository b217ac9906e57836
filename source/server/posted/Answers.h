// The end of a posted procedure whose answer came later. For each kind of block there is a TakeAnswer.
#pragma once
#include "core/DebugStream.h"
#include "exec/posted/ExecPostedProc.h"
#include "server/AsyncRef.h"

// On the main thread. The program that asked may have ended: then nobody reads the answer, and its block is gone. What was opened
// for it goes, too.
template <class Block, class Ref> void FinishPosted(Ref* ref, void* postedGivenAway)  // postedGivenAway: an ExecPostedProcRec*
{
    auto* const record = static_cast<ExecPostedProcRec*>(postedGivenAway);
    if (ExecPostedProcRec::StillValid(record)) {
        auto* const pb = reinterpret_cast<Block*>(record->pb);
        if (pb->reply != ref)
            DBG_REPORT(kDWarn, ref->GetClassString() << " : async ref mismatch");
        pb->reply = nullptr;
        TakeAnswer(pb, *ref);
        ExecPostedProcRec::Signal(record);
    } else {
        ref->ReleaseOpened();
    }
    ExecPostedProcRec::Dispose(record);
}

// The procedure's answer to its caller. 1: it waits for the reference.
template <class Block, class Ref> int32_t WaitForAnswer(Block* pb, Ref* ref, void (*answered)(Ref*, void*) = FinishPosted<Block, Ref>)
{
    ref->cbak = answered;
    ref->uDat = pb->record;
    ref->isAwaited = [](const void* record) { return ExecPostedProcRec::StillValid(static_cast<const ExecPostedProcRec*>(record)); };
    pb->reply = ref;
    return 1;
}
