// Control transfers and interrupts of USB instruments.
#pragma once
#include "objects/RefObject.h"

extern "C" {

// The array gets as many bytes as came.
int32_t VisaUSBCtrlIn(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, uint16_t length,
    OrNull<UHandle*> data,
                      OrNull<const DSTM*> map, int32_t typeIndex);
// kVisaInvalidLength: more than 65535 bytes
int32_t VisaUSBCtrlOut(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, OrNull<LStrHandle> data,
    OrNull<const DSTM*> map,
                       int32_t typeIndex);
// What an interrupt brought. event is the library's number; data may be null.
int32_t VisaGetUSBIntData(uint32_t event, OrNull<UHandle*> data);

}
