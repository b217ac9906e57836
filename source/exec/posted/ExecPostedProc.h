// Procedures that program code may only call on the main thread, inside its event loop: opening references, reading
// properties, dialogs. The clump that asks for one waits on an occurrence until it is done.
#pragma once
#include "core/Types.h"
#include "components/Forward.h"
#include "core/lists/PtrCache.h"

enum PostedTargetKind : uint32_t;

struct EContext;
class LinkObjWatcher;
struct ExecPostedProcRec;

// What compiled code hands over. The procedures know the rest of it.
struct ExecPostedProcPB {
    uint32_t occurrence;         // fires when the procedure is done
    uint32_t resumption;         // the occurrence handler that queues the waiting clump again
    QElement* clump;
    ExecPostedProcRec* record;
    uint32_t ofProcedures[4];
    PostedTargetKind targetKind;  // of a reference to a unit: kTargetPath, or another
    const void* target;
    uint32_t ofProceduresToo[4];
    uint32_t appRef;
};
enum PostedTargetKind : uint32_t { kTargetPath = 0, kTargetKQ = 2 };

using ExecPostedProc = int32_t (*)(void* parameters);  // not 0: it goes on in the background, and ends with Signal and Dispose

// A call that is under way.
struct ExecPostedProcRec {
    ExecPostedProc proc;
    ExecPostedProcPB* pb;
    uint32_t occurrence;
    DataSpace* dataSpace;        // null: nobody asks whether it still exists
    LinkObjWatcher* unitWatch;
    uint32_t runSeq;             // the data space's call counter, when it asked

    static bool StillValid(const ExecPostedProcRec* record);  // the run that asked goes on. On the main thread
    static void Signal(const ExecPostedProcRec* record);
    static void Dispose(ExecPostedProcRec* record);
};

// Before program code runs. kArgErr: no procedure. A number that is known gets the new one. Refuse answers in its place when there is no
// memory to ask it. Without one, its callers can't be told, and have the memory that is kept for those who let go.
// selector: which procedure, as compiled code numbers them. Who has one registers it.
[[nodiscard]] MgErr RegisterExecPostedProc(int32_t selector, ExecPostedProc proc, OrNull<ExecPostedProc> refuse = nullptr);
void InitEPPCache();             // throws JQExcept
void UninitEPPCache();

// 0: the clump goes on, since the procedure is done, or cannot be called, which is reported, or the clump is being stopped and
// would not wait for it. Else it waits. The loop kind is that of the event loops which may run it; with bit 31 it never runs at once.
// loopKind: a LoopKind; with bit 31 set the procedure never runs at once.
extern "C" int32_t ExecPostedProcRecPost(OrNull<DSHeader*> header, ExecPostedProcPB* pb, int32_t selector, uint32_t loopKind);
