// Default procedures, for units whose code has none of its own. They run on the thread that loads,
// reserves or runs the unit. CodeMsg.h calls them through the unit's table; compiled code calls
// some of them by their numbers.
#pragma once
#include "context/KQTypes.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/panel/DCOTransfer.h"

class IKQErrorNotifyModifyString;

// IsCompiledKind: units with machine code of their own. IsCallableKind: those among them that other
// units can call.
inline bool IsCompiledKind(const DSHeader* header) { return kKQsWithCode.Has(DSUnitKind(header)); }
inline bool IsCallableKind(const DSHeader* header) { return kKQsWithDiagram.Has(DSUnitKind(header)); }

extern "C" {

// Fills the table of procedures. Sets the procedures that control the unit in any case, and the
// others only where an entry is empty.
void KQNormalInitCProcsHelper(DSHeader* header);

// Sets up the header from the initialisation block. Returns kMemErr and marks the unit as bad if
// memory is exhausted or the block is damaged.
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
// Sends the error to the application. The modifier may add to the error's text; null adds nothing.
// It is deleted in any case.
MgErr PostErrorStop(DSHeader* header, int32_t node, MgErr error, Gexon* unit, OrNull<IKQErrorNotifyModifyString*> modifierGivenAway = nullptr);

// Values of panel elements: the unit's own, the panel's (operate values), and the defaults. For the
// transfer modes see DCOTransfer.h.
MgErr NormalKQSetAllDfltsProc(DSHeader* header, Bool32 toDefault);
MgErr NormalKQDCODfltProc(DSHeader* header, int32_t panelElement, Bool32 toDefault);
// Copies a value of the element's type. Code of other units may copy an input's default at any time.
MgErr NormalKQDCOCopyProc(DSHeader* header, const FPDCOInfoTableEntry* element, const uint8_t* source, uint8_t* destination);
MgErr NormalKQDCOCopyToOpProc(DSHeader* header, int32_t panelElement, void* source, TransferMode mode, Bool32 convert);
MgErr NormalKQDCOCopyFrOpProc(DSHeader* header, int32_t panelElement, void* destination, TransferMode mode);
MgErr NormalKQCopyOutIndicators(DSHeader* header);                // call after a run
bool IsOwnParent(const FPDCOInfoTableEntry* element);             // whether it shares its connector slot with no other element
inline int32_t OperateOffset(const FPDCOInfoTableEntry* element)  // offset of the panel's value, or of the unit's own if the panel has none
{
    return element->opDataOffset ? element->opDataOffset : element->dataOffset;
}
void FillArrayView(DSHeader* header, const FPDCOInfoTableEntry* element);            // makes it show the array in the operate value
void PointSlotAtOperateValue(DSHeader* header, const FPDCOInfoTableEntry* element);  // or at its array view, if the element has one

// The first step of initialising an element: finds out from the types where its values lie.
void InitFPDCOInfoEntry(DSHeader* header, FPDCOInfoTableEntry* element);
