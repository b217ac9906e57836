// Registers of an instrument that are mapped into memory, in one window for each session. Where the library allows it, they are read
// and written without calling it.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"

extern "C" {

// Returns kVisaWindowMapped if the session has a window already.
int32_t VisaMapAddress(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t size, Bool32 owns, uint32_t suggestedAddressOrNone,
                       OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMapAddressEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t size, Bool32 owns,
                         uint32_t suggestedAddressOrNone, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaUnmapAddress(RefObject* refnum);  // returns kVisaWindowNotMapped if there is none

// typeCode is that of an unsigned number; others do nothing. After an error, a value to read becomes 0. A null value is written as 0.
// Returns kVisaInvalidOffset if the offset isn't inside the window, and kVisaWindowNotMapped if there is no window.
int32_t VisaPeekXX(RefObject* refnum, uint32_t offset, OrNull<void*> value, int32_t typeCode);
int32_t VisaPokeXX(RefObject* refnum, uint32_t offset, OrNull<const void*> value, int32_t typeCode);

}
