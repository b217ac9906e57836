// Procedures that program code may only call on the main thread, inside its event loop: opening
// references, reading properties, dialogs. The clump that calls one waits on an occurrence until
// the procedure has finished.
#pragma once
#include "core/Types.h"
#include "components/Forward.h"
#include "core/lists/PtrCache.h"

enum PostedTargetKind : uint32_t;

struct EContext;
class LinkObjWatcher;
struct ExecPostedProcRec;

// The parameters that compiled code passes. The fields "ofProcedures" belong to the procedures.
struct ExecPostedProcPB {
    uint32_t occurrence;  // fires when the procedure has finished
    uint32_t resumption;  // handler of that occurrence, which queues the waiting clump again
    QElement* clump;
    ExecPostedProcRec* record;
    uint32_t ofProcedures[4];
    PostedTargetKind targetKind;  // how target names a unit: kTargetPath, or another
    const void* target;
    uint32_t ofProceduresToo[4];
    uint32_t appRef;
};
enum PostedTargetKind : uint32_t { kTargetPath = 0, kTargetKQ = 2 };

// Returns 0 if it has finished. Otherwise it continues in the background, and ends with calls of
// Signal and Dispose.
using ExecPostedProc = int32_t (*)(void* parameters);

// A call in progress.
struct ExecPostedProcRec {
    ExecPostedProc proc;
    ExecPostedProcPB* pb;
    uint32_t occurrence;
    DataSpace* dataSpace;  // null if it doesn't matter whether the data space still exists
    LinkObjWatcher* unitWatch;
    uint32_t runSeq;  // the data space's call counter at the time of the call

    static bool StillValid(const ExecPostedProcRec* record);  // whether the run that made the call is still going on. Main thread
    static void Signal(const ExecPostedProcRec* record);
    static void Dispose(ExecPostedProcRec* record);
};

// Call before program code runs. Returns kArgErr for a null procedure. Registering a number again
// replaces its procedure. `selector` is the procedure's number in compiled code; the component that
// implements the procedure registers it.
// When memory is too short to post a call, `refuse` is called instead of `proc`, so that it can report
// the error to the caller. Without `refuse` the caller can't be informed; therefore such calls may
// use the memory that LettingGo reserves.
[[nodiscard]] MgErr RegisterExecPostedProc(int32_t selector, ExecPostedProc proc, OrNull<ExecPostedProc> refuse = nullptr);
void InitEPPCache();             // throws JQExcept
void UninitEPPCache();

// Returns 0 if the clump continues: because the procedure has finished, because it can't be called
// (which is reported), or because the clump is being stopped and wouldn't wait for it. Otherwise
// the clump waits. loopKind is a LoopKind, and tells which event loops may run the procedure; with
// bit 31 set, the procedure never runs inside this call.
extern "C" int32_t ExecPostedProcRecPost(OrNull<DSHeader*> header, ExecPostedProcPB* pb, int32_t selector, uint32_t loopKind);
