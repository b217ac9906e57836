#include "data/interfaces/JQDataInterface.h"
#include "core/DebugStream.h"
#include "core/memory/CountedPtr.h"
#include "data/interfaces/ArrayObjects.h"
#include "data/interfaces/ClusterObjects.h"
#include "data/interfaces/NumericObjects.h"
#include "data/interfaces/StringObjects.h"
#include "data/interfaces/TypeObjects.h"
#include "types/core/descriptors/TDTypeCode.h"

// Stores the type code. Returns an error if the type object lacks the functions of its kind,
// because data objects call them.
static MgErr FindKind(IJQTypeDescriptor* type, int16_t* typeCode)
{
    if (const TDR* const own = FindTDR(type))
        return *typeCode = own->GetTypeCode(), kNoErr;
    if (const MgErr err = type->GetTypeCode(typeCode))
        return err;
    const int16_t code = *typeCode;
    const _GUID* const kind = TypeInterfaceOf(TDTypeCode(code));
    if (!kind) {
        DBG_REPORT(kDWarnInternal, "JQDataInterfaceFactory : Unable to Handle Type Code = " << code);
        return kNotImplementedErr;
    }
    IJQTypeDescriptor* found;
    const MgErr err = QueryInterfaceAsMgErr(type, *kind, &found);
    if (!err)
        found->Release();
    return err;
}

MgErr JQDataInterfaceFactory(IJQTypeDescriptor* type, OrNull<void*> datum, DataObjectMode mode, bool resizable, IJQData** object)
{
    if (!object || !type)
        return kArgErr;
    *object = nullptr;
    int16_t code;
    if (const MgErr err = FindKind(type, &code))
        return err;
    const bool makeCopy = mode == kCopyDatum, ownsData = mode != kReferToDatum;
    switch (code) {
    case kTCBoolean:
        return JQBooleanInterfaceFactory(type, datum, makeCopy, object);
    case kTCString:
        return JQStringInterfaceFactory(type, datum, makeCopy, ownsData, object);
    case kTCArray:
    case kTCSubArray:
    case kTCArrayInterface:
        return JQUHandleArrayInterfaceFactory(type, datum, makeCopy, ownsData, resizable, object);
    case kTCCluster:
        return JQClusterInterfaceFactory(type, datum, makeCopy, ownsData, object);
    }
    return JQNumericInterfaceFactory(code, type, datum, makeCopy, object);
}

MgErr JQDataInterfaceFactory(const TDR& type, OrNull<void*> datum, DataObjectMode mode, bool resizable, IJQData** object)
{
    if (!object)
        return kArgErr;
    *object = nullptr;
    IJQTypeDescriptor* typeObject;
    if (const MgErr err = JQTypeDescInterfaceFactory(type, &typeObject))
        return err;
    const MgErr err = JQDataInterfaceFactory(typeObject, datum, mode, resizable, object);
    typeObject->Release();
    return err;
}
