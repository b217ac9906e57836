#include "instruments/visa/VisaUSB.h"
#include "instruments/visa/VisaArrays.h"
#include "instruments/visa/VisaSession.h"
#include "types/core/descriptors/TDTypeCode.h"

int32_t VisaUSBCtrlOut(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, OrNull<LStrHandle> data,
                       OrNull<const DSTM*> map, int32_t typeIndex)
{
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (found < 0 || !hold.session)  // a session that was opened with a warning can be used
        return found;
    const int32_t length = LHStrLen(data);
    if (uint32_t(length) > UINT16_MAX)
        return kVisaInvalidLength;
    return ActByVisa(hold, &VisaCalls::viUsbControlOut, int16_t(requestType), int16_t(request), value, index, uint16_t(length),
                           static_cast<const uint8_t*>(length ? LHStrBuf(data) : nullptr));
}

int32_t VisaUSBCtrlIn(RefObject* refnum, uint16_t value, uint16_t index, uint16_t requestType, uint16_t request, uint16_t size,
                      OrNull<UHandle*> data, OrNull<const DSTM*> map, int32_t typeIndex)
{
    AutoDSHandle<UHandle> unwanted;
    UHandle* const array = data ? data : unwanted.Slot();
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    const int32_t err = found < 0 ? found : SetVisaArraySize(kTCUInt8, array, size);
    uint16_t came = 0;
    const int32_t status = err ? err : ActByVisa(hold, &VisaCalls::viUsbControlIn, int16_t(requestType), int16_t(request), value, index, size,
                                                 size ? FirstOf<uint8_t>(*array) : nullptr, &came);
    if (err || came < size)
        (void)SetVisaArraySize(kTCUInt8, array, came);  // only fails if there is no array, which is as good
    return status;
}

int32_t VisaGetUSBIntData(uint32_t event, OrNull<UHandle*> data)
{
    (void)VisaNeedRM();  // if this fails, the calls report it as well
    AutoDSHandle<UHandle> unwanted;
    UHandle* const array = data ? data : unwanted.Slot();
    uint16_t size = 0;
    int32_t status = event ? CallVisa(&VisaCalls::viGetAttribute, event, uint32_t(kVisaUSBInterruptSize), static_cast<void*>(&size)) : kVisaInvalidObject;
    if (!status)
        status = SetVisaArraySize(kTCUInt8, array, size);
    if (!status)
        status = CallVisa(&VisaCalls::viGetAttribute, event, uint32_t(kVisaUSBInterruptData), static_cast<void*>(FirstOf<uint8_t>(*array)));
    if (status)
        (void)SetVisaArraySize(kTCUInt8, array, 0);
    return status;
}
