// Registers of an instrument, mapped into the memory: one window for each session. Where the library allows it, they are read
// and written without calling it.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"

extern "C" {

// kVisaWindowMapped: it has a window.
int32_t VisaMapAddress(RefObject* refnum, VisaValue16 space, uint32_t offset, uint32_t size, Bool32 owns, uint32_t suggestedAddressOrNone,
                       OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMapAddressEx(RefObject* refnum, VisaValue16 space, OrNull<const uint64_t*> offset, uint32_t size, Bool32 owns,
                         uint32_t suggestedAddressOrNone, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaUnmapAddress(RefObject* refnum);  // kVisaWindowNotMapped

// typeCode: that of an unsigned number; others do nothing. After an error the value read is 0; a null one that is written
// counts as 0. kVisaInvalidOffset: not inside the window. kVisaWindowNotMapped
int32_t VisaPeekXX(RefObject* refnum, uint32_t offset, OrNull<void*> value, RegisterTypeCode typeCode);
int32_t VisaPokeXX(RefObject* refnum, uint32_t offset, OrNull<const void*> value, RegisterTypeCode typeCode);

}
