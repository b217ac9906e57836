// Ends posted procedures whose answer comes later. There is a TakeAnswer for each kind of block.
#pragma once
#include "core/DebugStream.h"
#include "exec/posted/ExecPostedProc.h"
#include "server/AsyncRef.h"
#include "server/ServerCalls.h"

// Whether the program that posted the request still waits for it. Ask after each step that may have let the main loop run: a program that
// was stopped has freed its block, where results are only written if this returns true. Call on the main thread.
inline bool IsAwaited(OrNull<const void*> record)  // record: an ExecPostedProcRec*
{
    return !record || ExecPostedProcRec::StillValid(static_cast<const ExecPostedProcRec*>(record));
}

inline Caller ClientOf(const PostedRefPB& pb) { return {.isLocal = true, .mayBeHost = true, .isAwaited = IsAwaited, .waiter = pb.record}; }

// Passes the answer to the program that waits for it. If that program has ended, its block was
// freed, and what was opened for it is released. Call on the main thread.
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

// Has the asynchronous reference call answered, and returns 1, the procedure's result for "not
// finished yet".
template <class Block, class Ref>
int32_t WaitForAnswer(Block* pb, ExecPostedProcRec* record, Ref* ref, void (*answered)(Ref*, void*) = FinishPosted<Block, Ref>)
{
    ref->cbak = answered;
    ref->uDat = record;
    ref->isAwaited = IsAwaited;
    if (IsAwaited(record))
        pb->reply = ref;
    return 1;
}
