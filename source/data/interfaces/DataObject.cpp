#include "data/interfaces/DataObject.h"
#include "core/JQExcept.h"
#include "core/memory/CountedPtr.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/TypeObjects.h"
#include "data/space/CompareData.h"
#include "types/kinds/containers/TDArray.h"
#include <algorithm>
#include <cstring>

static MgErr FindDatum(IJQData* object, void** datum)
{
    JQDataInterfaceBase* data;
    if (const MgErr err = QueryInterfaceAsMgErr(object, IID_JQDataInterfaceBase, &data)) {
        DBG_REPORT(kDWarnInternal, "CJQDataImpl::Equals : data input was not a JQDataInterfaceBase");
        return err;
    }
    *datum = data->GetInternalDataPtr(false);
    return *datum ? kNoErr : kArgErr;
}

// Returns whether both blocks begin with equally many elements of unknown type. There may be unused room
// behind them.
static bool IsSameBlock(OrNull<UHandle> a, OrNull<UHandle> b)
{
    return !a || !b || !memcmp(*a, *b, std::min(DSGetHandleSize(a), DSGetHandleSize(b)));
}

static bool IsSameDatum(const TDR& type, void* a, void* b)
{
    if (type.IsClust())  // the objects keep the cluster's address
        return IsEqualData(type, *static_cast<void**>(a), *static_cast<void**>(b));
    if (type.IsBool())  // compares the stored bytes: 1 and 255 are different
        return *static_cast<uint8_t*>(a) == *static_cast<uint8_t*>(b);
    if (type.IsArrayInterface()) {  // the data are handles of arrays, not objects
        const TDRArray array{TDRArrayBase(type)};
        return IsEqualData(array, a, b) && (!array.GetEltTD().IsVoid() || IsSameBlock(*static_cast<UHandle*>(a), *static_cast<UHandle*>(b)));
    }
    return IsEqualData(type, a, b);
}

static MgErr CompareObjects(IJQData* object, IJQData* other, Bool32* equal)
{
    IJQTypeDescriptor *type, *otherType;
    if (const MgErr err = other->GetType(&otherType))
        return err;
    const CountedPtr<IJQTypeDescriptor> kept(otherType);
    otherType->Release();
    if (const MgErr err = object->GetType(&type))
        return err;
    type->Release();  // the object has its own reference
    int32_t difference;
    if (const MgErr err = type->Compare(otherType, &difference); err || difference)
        return err;
    const TDR* const td = FindTDR(type);
    void *datum, *otherDatum;
    if (const MgErr err = td ? FindDatum(object, &datum) : kFailureErr)
        return err;
    if (const MgErr err = FindDatum(other, &otherDatum))
        return err;
    *equal = IsSameDatum(*td, datum, otherDatum);
    return kNoErr;
}

MgErr DataObjectEquals(IJQData* object, IJQData* other, Bool32* equal)
{
    if (!other || !equal)
        return kArgErr;
    *equal = 0;
    return CodeOf([=] { return CompareObjects(object, other, equal); });
}

MgErr ObjectOfPart(const TDR& type, void* datum, bool makeCopy, IJQData** object)
{
    if (!type.IsArrayInterface())
        return JQDataInterfaceFactory(type, datum, makeCopy ? kCopyDatum : kReferToDatum, true, object);
    IJQData* const part = *static_cast<IJQData**>(datum);
    if (!part || makeCopy)
        return part ? part->Copy(object) : kFailureErr;
    part->AddRef();
    *object = part;
    return kNoErr;
}

static MgErr CheckType(const TDR& type, IJQData* value)
{
    IJQTypeDescriptor* valueType;
    if (const MgErr err = value->GetType(&valueType))
        return err;
    const CountedPtr<IJQTypeDescriptor> kept(valueType);
    valueType->Release();
    const TDR* const td = FindTDR(valueType);
    return !td ? kFailureErr : td->CmpTD(type, 0) ? kArgErr : kNoErr;
}

MgErr StoreValue(const TDR& type, void* datum, IJQData* value)
{
    if (const MgErr err = CodeOf([&] { return CheckType(type, value); }))
        return err;
    IJQData* copy = nullptr;
    if (const MgErr err = value->Copy(&copy))
        return err;
    if (type.IsArrayInterface()) {
        type.DeflateDatum(datum, true);
        *static_cast<IJQData**>(datum) = copy;
        return kNoErr;
    }
    JQDataInterfaceBase* data;
    const MgErr err = QueryInterfaceAsMgErr(copy, IID_JQDataInterfaceBase, &data);
    if (!err) {
        type.DeflateDatum(datum, true);
        MoveBlock(data->GetInternalDataPtr(true), datum, type.DataSize());
    }
    copy->Release();
    return err;
}

bool OwnsDatum(IJQData* object)
{
    void* owns = nullptr;
    return !object->QueryInterface(kOwnershipInside, &owns) && owns && *static_cast<bool*>(owns);
}
