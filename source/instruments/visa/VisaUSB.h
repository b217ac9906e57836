// Control transfers and interrupts of USB instruments.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"
#include "platform/OutsideApi.h"

extern "C" {

// value, index, requestType and request are fields of the set-up packet, in the form that the
// device expects.

// Reads data; the array gets the size that was received.
int32_t VisaUSBCtrlIn(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, uint16_t size,
                      OrNull<UHandle*> data, OrNull<const DSTM*> map, int32_t typeIndex);
// Returns kVisaInvalidLength for more than 65535 bytes.
int32_t VisaUSBCtrlOut(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, OrNull<LStrHandle> data,
                       OrNull<const DSTM*> map, int32_t typeIndex);
// Gives the data of an interrupt. `event` is the library's number for it; `data` may be null.
OUTSIDE_API int32_t VisaGetUSBIntData(uint32_t event, OrNull<UHandle*> data);

}
