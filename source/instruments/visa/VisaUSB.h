// Control transfers and interrupts of USB instruments.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"
#include "platform/OutsideApi.h"

using USBField = uint16_t;  // a field of the set-up packet, in the form that the device expects

extern "C" {

// Reads data; the array gets the size that was received.
int32_t VisaUSBCtrlIn(RefObject* refnum, USBField value, USBField index, USBField requestType, USBField request, uint16_t size,
                      OrNull<UHandle*> data, OrNull<const DSTM*> map, int32_t typeIndex);
// Returns kVisaInvalidLength for more than 65535 bytes.
int32_t VisaUSBCtrlOut(RefObject* refnum, USBField value, USBField index, USBField requestType, USBField request, OrNull<LStrHandle> data,
                       OrNull<const DSTM*> map, int32_t typeIndex);
// Gives the data of an interrupt. `event` is the library's number for it; `data` may be null.
OUTSIDE_API int32_t VisaGetUSBIntData(VisaObject event, OrNull<UHandle*> data);

}
