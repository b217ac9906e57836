// Transfer values: where the threads that run a unit and those that show or change its panel hand values to each other.
// Any thread may call. Program code in C knows these routines by their numbers.
#pragma once
#include "core/Types.h"

struct DSHeader;
struct GlobProfRec;
struct QElement;

enum TransferMode : int32_t {
    kTransferCode = 0,    // the code writes for the panel; reads what the panel has changed
    kTransferPanel = 1,   // the panel writes for the code; reads what the code has written
    kTransferAlways = 2,
    kTransferForced = 3,  // a write as kTransferCode, also when nobody watches
};

extern "C" {

// An index outside, or a data space without elements: 0, and nothing happens. The element and the record are those of
// the access to a global unit, for execution observers; both may be null.
// A source that is a view of such a value is converted.
MgErr WriteDCOTransferData(DSHeader* header, int32_t element, const void* source, TransferMode mode, OrNull<QElement*> clump,
                           OrNull<GlobProfRec*> record, Bool32 sourceIsView);
MgErr ReadDCOTransferData(DSHeader* header, int32_t element, void* destination, TransferMode mode, OrNull<QElement*> clump,
                          OrNull<GlobProfRec*> record);

// For values without handles.
MgErr WriteFlatTransferData(DSHeader* header, int32_t element, const void* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record) noexcept;
MgErr ReadFlatTransferData(DSHeader* header, int32_t element, void* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record);

// For handles whose elements hold none. Size 0: what the source has, and the other handle is resized. -1 and positive:
// what the sizes in the source say, for which the caller has made room; positive is that room. Below -1: so many bytes,
// without the highest bit.
// size: how much of a handle goes over. 0: all that it has, and the other handle is resized. -1 and positive: what the sizes in it say, for which there is room already. Below -1: so many bytes, without the highest bit.
MgErr WriteFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                  int32_t size);
MgErr ReadFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                 int32_t size);

}
