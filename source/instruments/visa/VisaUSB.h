// Control transfers and interrupts of USB instruments.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"
#include "platform/OutsideApi.h"

using USBField = uint16_t;  // of the set-up packet, as the device wants it

extern "C" {

// The array gets as many bytes as came.
int32_t VisaUSBCtrlIn(RefObject* refnum, USBField value, USBField index, USBField requestType, USBField request, uint16_t size,
                      OrNull<UHandle*> data, OrNull<const DSTM*> map, int32_t typeIndex);
// kVisaInvalidLength: more than 65535 bytes
int32_t VisaUSBCtrlOut(RefObject* refnum, USBField value, USBField index, USBField requestType, USBField request, OrNull<LStrHandle> data,
                       OrNull<const DSTM*> map, int32_t typeIndex);
// What an interrupt brought. event is the library's number; data may be null.
OUTSIDE_API int32_t VisaGetUSBIntData(VisaObject event, OrNull<UHandle*> data);

}
