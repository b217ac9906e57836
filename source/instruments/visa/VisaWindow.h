// Registers of an instrument, mapped into the memory: one window for each session. Where the library allows it, they are read
// and written without calling it.
#pragma once
#include "objects/RefObject.h"

extern "C" {

// kVisaWindowMapped: it has a window.
int32_t VisaMapAddress(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t size, int32_t access, uint32_t suggested, const DSTM* map,
                       int32_t index);
int32_t VisaMapAddressEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t size, int32_t access,
    uint32_t suggested, const DSTM* map,
                         int32_t index);
int32_t VisaUnmapAddress(RefObject* refnum);  // kVisaWindowNotMapped

// width: the type code of an unsigned number; others do nothing. After an error the value read is 0; a null one that is written
// counts as 0. kVisaInvalidOffset: not inside the window. kVisaWindowNotMapped
int32_t VisaPeekXX(RefObject* refnum, uint32_t offset, OrNull<void*> value, int32_t width);
int32_t VisaPokeXX(RefObject* refnum, uint32_t offset, OrNull<const void*> value, int32_t width);

}
