// Messages to a unit's compiled code; its procedures must not be called in any other way. Each
// message looks the procedure up in the data space's table. If the unit's code is missing or bad,
// the message does nothing and returns kMemErr (2) or null; if the code lacks the procedure, it
// returns kArgErr.
//
// Messages take no lock. Only the thread that loads, resets or runs the unit may send them.
#pragma once
#include "exec/dataspace/AlignedBlock.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOTransfer.h"
#include "platform/OutsideApi.h"

// The records at the start and at the end of a unit's code. The word endRecord of the first leads
// to the second.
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
    int32_t backDistance;  // distance back to the start of the code
};
static_assert(sizeof(CodeEntry) == 32 && sizeof(CodeEnd) == 20);

// Call these functions in this order to load a unit's code. The code block is a record of
// NewCodeBlock; the unit owns it, and its execution state returns it as CodeBlock.
// CodeAttachCodeMsg returns kMemErr and marks the unit as bad if the code is damaged or refers to
// routines that the engine doesn't have.
[[nodiscard]] MgErr CodeAttachCodeMsg(AlignedBlock* codeBlock, DataSpace* dataSpace);
void CodeInitCodePtrsMsg(DataSpace* dataSpace);                  // gives the data space its table of procedures
[[nodiscard]] MgErr CodeSetExecSystemMsg(DataSpace* dataSpace);  // sets its execution system and initialises it
int32_t CodeConstantMsg(DataSpace* dataSpace);                   // other than 0: the constants have to be computed again
[[nodiscard]] MgErr CodeLoadMsg(DataSpace* dataSpace);
void CodeDisposeMsg(DataSpace* dataSpace);   // disposes only of what was initialised
void CodeDisposeCodePtrs(DSHeader* header);  // a table that units share isn't disposed of

// Running.
void CodeGoMsg(DataSpace* dataSpace);  // prepares the element that starts the unit
QElement* CodeRetryMsg(DataSpace* dataSpace);
QElement* CodeResumeMsg(DataSpace* dataSpace);
// Removes the element from the unit's run. Returns null if nothing of the data space is running any
// more; otherwise the header of the data space, or of a clone that is still running.
DSHeader* CodeResetMsg(DataSpace* dataSpace, OrNull<QElement*> clump);
// Reports an error that ends a run: stops the caller, or notifies the application if the unit has
// no caller. node tells where in the diagram the run stopped; 0 stands for no node, and a negative
// number for a panel element.
void CodeErrorStopMsg(DataSpace* dataSpace, int32_t node, MgErr error, Gexon* unit);

// Values of panel elements. For the transfer mode see DCOTransfer.h.
CPP_API int32_t CodeSetDefaultsMsg(DataSpace* dataSpace, Bool32 toDefault);
[[nodiscard]] MgErr CodeSetAllDfltsMsg(DataSpace* dataSpace, Bool32 toDefault);
[[nodiscard]] MgErr CodeDCODfltMsg(DataSpace* dataSpace, int32_t element, bool toDefault);
[[nodiscard]] MgErr CodeDCOCopyToOpMsg(DataSpace* dataSpace, int32_t element, void* source);
[[nodiscard]] MgErr CodeDCOCopyFrOpMsg(DataSpace* dataSpace, int32_t element, void* destination, TransferMode mode);
CPP_API int32_t CodeCompareMsg(DataSpace* dataSpace, void* a, void* b, void* argument);
[[nodiscard]] MgErr CallFPDCOCopyProc(DataSpace* dataSpace, int32_t element, void* source, void* destination);

// Tables of procedures that many units share: one for panels of units that run elsewhere, one for
// units made from dialog resources.
extern CodeProc gKQFPClientCodePtrs[kCodeProcs];
extern CodeProc gDialogKQCodePtrs[kCodeProcs];
void InitFPClientCodePtrs();  // call once, before the first panel of a unit that runs elsewhere
inline bool KQUsesDialogCodePtrs(const DSHeader* header) { return header->procs == gDialogKQCodePtrs; }
