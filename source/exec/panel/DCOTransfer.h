// Transfer values: copies of panel elements' values through which the threads that run a unit and
// those that show or change its panel exchange data. Any thread may call these functions. Program
// code in C calls them by their numbers.
#pragma once
#include "core/Types.h"

struct DSHeader;
struct GlobProfRec;
struct QElement;

enum TransferMode : int32_t {
    kTransferCode = 0,   // the code writes for the panel, or reads what the panel has changed
    kTransferPanel = 1,  // the panel writes for the code, or reads what the code has written
    kTransferAlways = 2,
    kTransferForced = 3,  // a write like kTransferCode, even if the panel isn't watched
};

extern "C" {

// If there is no such element, these functions do nothing and return 0. clump and record describe
// an access to a global unit, for execution observers; both may be null. If sourceIsView is set,
// the source is a view of the value, and is converted.
MgErr WriteDCOTransferData(DSHeader* header, int32_t element, const void* source, TransferMode mode, OrNull<QElement*> clump,
                           OrNull<GlobProfRec*> record, Bool32 sourceIsView);
MgErr ReadDCOTransferData(DSHeader* header, int32_t element, void* destination, TransferMode mode, OrNull<QElement*> clump,
                          OrNull<GlobProfRec*> record);

// Faster functions for values without handles.
MgErr WriteFlatTransferData(DSHeader* header, int32_t element, const void* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record) noexcept;
MgErr ReadFlatTransferData(DSHeader* header, int32_t element, void* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record);

// Faster functions for handles whose elements contain no handles. size tells how much is copied:
// - 0: the whole source handle; the other handle is resized.
// - -1 or positive: as much as the sizes in the source say. The caller has made room for it, and a
//   positive number is that room.
// - Below -1: this number of bytes, not counting the highest bit.
MgErr WriteFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                  int32_t size);
MgErr ReadFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                 int32_t size);

}
