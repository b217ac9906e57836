// The only way to the procedures of a unit's code. Each message looks the procedure up in the data space's table and
// does nothing harmful to a unit whose code is missing or bad: it answers kMemErr (2) then, or null, and kArgErr when
// the code doesn't have that procedure.
//
// Messages take no lock. They come from the thread that loads, resets or runs the unit.
#pragma once
#include "exec/dataspace/AlignedBlock.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOTransfer.h"
#include "platform/OutsideApi.h"

// What stands at the start of a unit's code, and what its word endRecord leads to.
struct CodeEntry {
    int32_t initCodePtrs;        // offset of the routine that fills the procedure table
    QuadChar platform;           // "POWE"
    int32_t routineRefs;         // offset of the reference list; 0: none
    int32_t features;
    QuadChar oldPlatform;
    QuadChar verifier;           // "code"
    Gexon* unit;
    int32_t endRecord;
};
struct CodeEnd {
    QuadChar verifier;           // "CODE"
    Gexon* unit;
    uint32_t reserved;
    DSTM* typeMap;
    int32_t backDistance;        // to the start
};
static_assert(sizeof(CodeEntry) == 32 && sizeof(CodeEnd) == 20);

// Loading, in this order. The code block is a record of NewCodeBlock; the unit owns it, and its execution state
// answers with it (CodeBlock).
// kMemErr: it is damaged, or names routines that the engine doesn't have; the unit is bad then.
[[nodiscard]] MgErr CodeAttachCodeMsg(AlignedBlock* codeBlock, DataSpace* dataSpace);
void CodeInitCodePtrsMsg(DataSpace* dataSpace);                   // gives the data space its procedure table
[[nodiscard]] MgErr CodeSetExecSystemMsg(DataSpace* dataSpace);   // and initialises it
int32_t CodeConstantMsg(DataSpace* dataSpace);                    // not 0: the constants are to be computed again
[[nodiscard]] MgErr CodeLoadMsg(DataSpace* dataSpace);
void CodeDisposeMsg(DataSpace* dataSpace);                        // only what was initialised
void CodeDisposeCodePtrs(DSHeader* header);                       // a shared table stays

// Running.
void CodeGoMsg(DataSpace* dataSpace);                             // prepares the go element
QElement* CodeRetryMsg(DataSpace* dataSpace);
QElement* CodeResumeMsg(DataSpace* dataSpace);
// Takes the element out of the unit. Null: nothing of the data space runs any more; else its header, or that of a clone.
DSHeader* CodeResetMsg(DataSpace* dataSpace, OrNull<QElement*> clump);
// Stops the caller, or tells the application for a unit that nobody called.
// node: where a run stopped: a node's number; 0: at none; below 0: an element of the panel, negated.
void CodeErrorStopMsg(DataSpace* dataSpace, int32_t node, MgErr error, Gexon* unit);

// Values of panel elements. The mode is that of transfer values (see DCOTransfer.h).
OUTSIDE_API int32_t CodeSetDefaultsMsg(DataSpace* dataSpace, Bool32 toDefault);
[[nodiscard]] MgErr CodeSetAllDfltsMsg(DataSpace* dataSpace, Bool32 toDefault);
[[nodiscard]] MgErr CodeDCODfltMsg(DataSpace* dataSpace, int32_t element, bool toDefault);
[[nodiscard]] MgErr CodeDCOCopyToOpMsg(DataSpace* dataSpace, int32_t element, void* source);
[[nodiscard]] MgErr CodeDCOCopyFrOpMsg(DataSpace* dataSpace, int32_t element, void* destination, TransferMode mode);
OUTSIDE_API int32_t CodeCompareMsg(DataSpace* dataSpace, void* a, void* b, void* argument);
[[nodiscard]] MgErr CallFPDCOCopyProc(DataSpace* dataSpace, int32_t element, void* source, void* destination);

// Tables that units share: those shown from elsewhere, and those made from dialog resources.
extern CodeProc gKQFPClientCodePtrs[kCodeProcs];
extern CodeProc gDialogKQCodePtrs[kCodeProcs];
void InitFPClientCodePtrs();                                      // once, before the first such unit
inline bool KQUsesDialogCodePtrs(const DSHeader* header) { return header->procs == gDialogKQCodePtrs; }
