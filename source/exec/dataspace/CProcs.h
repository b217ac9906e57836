// The procedures of units whose code brings none of its own. They run on the thread that loads, reserves or runs the unit;
// CodeMsg.h calls them through the unit's table, and compiled code calls some by their numbers.
#pragma once
#include "context/KQTypes.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOTransfer.h"

class IKQErrorNotifyModifyString;

// Units with machine code of their own; and those among them that others call as sub-units.
inline bool IsCompiledKind(const DSHeader* header) { return kKQsWithCode.Has(DSUnitKind(header)); }
inline bool IsCallableKind(const DSHeader* header) { return kKQsWithDiagram.Has(DSUnitKind(header)); }

extern "C" {

// Fills the table: what drives the unit always, the rest where it is empty.
void KQNormalInitCProcsHelper(DSHeader* header);

// Makes the header agree with the initialisation block. kMemErr: no memory, or the block is damaged; the unit is bad then.
MgErr NormalKQInitProc(DSHeader* header);
int32_t NormalKQDisposeProc(DSHeader* header);
MgErr NormalKQLoadProc(DSHeader* header);
int32_t NormalKQReserveUnReserveProc(DSHeader* header);
MgErr WriteJQGlobal(DSHeader* header, int32_t element, void* data, OrNull<QElement*> clump, OrNull<GlobProfRec*> record);
SubKQCallClass GetSubKQCallClass(DSHeader* header);

}

int32_t NormalKQGoProc(DSHeader* header);
QElement* NormalKQResumeProc(DSHeader* header);
QElement* NormalKQRetryProc(DSHeader* header);
DSHeader* NormalKQResetProc(DSHeader* header, OrNull<QElement*> clump);  // see CodeResetMsg
int32_t NormalKQErrorStopProc(DSHeader* header, int32_t node, MgErr error, Gexon* unit);
// To the application. The modifier may add to the text about the error; null: none. It is deleted then, in any case.
MgErr PostErrorStop(DSHeader* header, int32_t node, MgErr error, Gexon* unit, OrNull<IKQErrorNotifyModifyString*> modifierGivenAway = nullptr);

// Values of panel elements: the unit's, the panel's (operate values), and the defaults. Modes are those of DCOTransfer.h.
MgErr NormalKQSetAllDfltsProc(DSHeader* header, Bool32 toDefault);
MgErr NormalKQDCODfltProc(DSHeader* header, int32_t panelElement, Bool32 toDefault);
MgErr NormalKQDCOCopyToOpProc(DSHeader* header, int32_t panelElement, void* source, TransferMode mode, Bool32 convert);
MgErr NormalKQDCOCopyFrOpProc(DSHeader* header, int32_t panelElement, void* destination, TransferMode mode);
MgErr NormalKQCopyOutIndicators(DSHeader* header);                 // after a run
bool IsOwnParent(const FPDCOInfoTableEntry* element);              // it shares no connector slot with another
inline int32_t OperateOffset(const FPDCOInfoTableEntry* element)   // without a value for the panel: the unit's
{
    return element->opDataOffset ? element->opDataOffset : element->dataOffset;
}
void FillArrayView(DSHeader* header, const FPDCOInfoTableEntry* element);  // from the operate value
void PointSlotAtOperateValue(DSHeader* header, const FPDCOInfoTableEntry* element);  // or at the view of it

// What the initialisation does for one element before anything else: where its values lie, by their types.
void InitFPDCOInfoEntry(DSHeader* header, FPDCOInfoTableEntry* element);
