/*
 * Indexes, resizes, copies and converts data held in reference-counted objects, on behalf of
 * compiled code. An empty slot can receive a new array whose element type is unknown, and
 * SetArrayElementSize then supplies the element size before the array grows. The handle inside an
 * array is reached through OwnedArray and its storage type through FindArrayStorage, so an object
 * must pass the OwnedArray check before its storage type is used. ConvertJQDataToInterface wraps a
 * datum in place. ConvertInterfaceToJQData takes data out again, and moves or copies them
 * depending on who else holds the object.
 */
#include "data/interfaces/ArrayCallbacks.h"
#include "core/DebugStream.h"
#include "core/memory/CountedPtr.h"
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayEdit.h"
#include "data/interfaces/ArrayObjects.h"
#include "data/interfaces/DataObject.h"
#include "data/interfaces/TypeObjects.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/TDArray.h"
#include <algorithm>

// The type of the object's data; null for objects from outside.
static TDR TypeOf(IJQData* object)
{
    IJQTypeDescriptor* typeObject;
    if (object->GetType(&typeObject))
        return TDR();
    // The TDR is copied before the Release, because the pointer from FindTDR may lead into the
    // type object that is given up there.
    const TDR* const type = FindTDR(typeObject);
    const TDR found = type ? *type : TDR();
    typeObject->Release();
    return found;
}

// Returns true for strings and arrays, but not for views.
static bool IsHandle(const TDR& type) { return type.DataShapeZero() && !type.IsSubArrayOnly(); }
// Returns the type of the handle behind the object. For arrays, this is an ordinary array, even if the
// object's type is another kind of array.
static TDR HandleTD(const TDR& type, IJQData* object)
{
    // FindArrayStorage returns null for data that isn't a whole array, and such data keep the type
    // they came with.
    const TDR* const storage = FindArrayStorage(object);
    return storage ? *storage : type;
}

static MgErr CheckOneDimension(IJQArray* array)
{
    uint32_t dimensions;
    const MgErr err = array->GetNumDimensions(&dimensions);
    // An error of the call goes first, because dimensions has no value then. Otherwise 1 gives
    // kNoErr and 2 gives kArgErr.
    return err || dimensions == 1 ? err : kArgErr;
}

// Stores an empty array whose element type isn't known yet.
static MgErr NewArrayIn(IJQArray** slot)
{
    UHandle none = nullptr;
    IJQData* made;
    // The object has to adopt the handle's value. With kReferToDatum it would keep the address of
    // the local variable, which is gone after the return.
    const MgErr err = JQDataInterfaceFactory(GetVoid1DArrayInterfaceTD(), &none, kAdoptDatum, true, &made);
    if (!err)
        *slot = static_cast<IJQArray*>(made);
    return err;
}

// Calls use(*slot), and first makes an object for an empty slot. The slot stays empty if that fails.
template <class Use> static MgErr UseOrMakeArray(IJQArray** slot, Use use)
{
    // An object that was in the slot before stays there even if use fails. The cleanup below
    // applies to an object made here.
    if (*slot)
        return use(*slot);
    if (const MgErr err = NewArrayIn(slot))
        return err;
    const MgErr err = use(*slot);
    if (err)
        std::exchange(*slot, nullptr)->Release();
    return err;
}

// Elements

// Returns the number of bytes from the element to the end of its block. For objects of outside libraries,
// returns the size of the element, because their blocks aren't accessible.
static uint32_t BytesFrom(const uint8_t* element, IJQArray* array)
{
    OwnedArray owned(array);
    const UHandle block = owned.GetError() ? nullptr : *owned.GetSlot();
    // Counts up to the end of the block, not of the element. In a 20-byte block with a 4-byte
    // count and four 4-byte elements, element 0 gives 16 and element 3 gives 4.
    return block ? uint32_t(*block + DSGetHandleSize(block) - element) : GetArrayElementSize(array);
}

// Compiled code passes memory for kResultSize bytes, although elements may have any size. Larger ones are
// cut off.
MgErr IndexArrayInterface(OrNull<IJQArray**> vectorSlot, uint32_t index, OrNull<void*> result)
{
    if (!result)
        return kNoErr;
    constexpr uint32_t kResultSize = 8;
    // Clearing comes before all checks of the array, so the result is zero after an error and for
    // a missing array too.
    ClearMem(result, kResultSize);
    if (!vectorSlot || !*vectorSlot)
        return kNoErr;
    uint8_t* element;
    MgErr err = CheckOneDimension(*vectorSlot);
    if (!err)
        err = GetArrayElementAddress(*vectorSlot, &index, &element);
    // An index outside the array isn't an error for the program. Index 5 in an array of 3 elements
    // returns kNoErr and leaves the 8 zero bytes.
    if (err)
        return err == kNoSuchElementErr ? kNoErr : err;
    if (index && HasUndescribedElements(*vectorSlot))
        return kFailureErr;  // the size of the elements isn't known, so only the first one can be found
    // The end of the block limits the copy, so it can run into the next element. With four 4-byte
    // elements, index 0 copies 8 bytes, of which the last 4 are element 1, and index 3 copies just
    // 4. Callers may use no more than the size of their element.
    MoveBlock(element, result, std::min(BytesFrom(element, *vectorSlot), kResultSize));
    return kNoErr;
}

MgErr ResizeArrayInterface(uint32_t eltSizeOrNone, uint32_t headerSize, IJQArray** vectorSlot, OrNull<uint32_t**> countPtr)
{
    if (!vectorSlot)
        return kArgErr;
    // Only the first word of the block is read. A null address or a null handle counts as an empty
    // array and gives the size 0.
    uint32_t count = countPtr && *countPtr ? **countPtr : 0;
    // Keeps the elements below 1 GB. With 8-byte elements, a count of 134217728 or more is
    // refused. The test for zero comes first, because the size is also the divisor.
    if (eltSizeOrNone && count >= 0x40000000 / eltSizeOrNone)
        return kMemErr;
    return UseOrMakeArray(vectorSlot, [&](IJQArray* array) {
        MgErr err = CheckOneDimension(array);
        // The element size has to be set before Resize, which refuses to work on existing elements
        // of unknown size. The dimensions are checked even earlier, because Resize reads one size
        // per dimension and &count provides a single one.
        if (!err)
            err = SetArrayElementSize(array, eltSizeOrNone, headerSize);
        return err ? err : array->Resize(&count);
    });
}

MgErr InsertIntoArrayInterface(IJQArray** filledSlot, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                               int32_t count)
{
    if (!filledSlot || !*filledSlot) {
        DBG_REPORT(kDWarnInternal, "InsertIntoArrayInterface : NULL arrayIn");
        return kArgErr;
    }
    OwnedArray array(*filledSlot);
    if (array.GetError()) {
        DBG_REPORT(kDWarnInternal, "InsertIntoArrayInterface : arrayIn was not a CJQArray");
        return array.GetError();
    }
    // An array that was made without an element type learns its element size here, so that the
    // comparison below can succeed.
    if (const MgErr err = SetArrayElementSize(*filledSlot, eltSize, headerSize))
        return err;
    const TDRArrayBase storage(*FindArrayStorage(*filledSlot));
    const ArrayBlock elts(*storage.Imp());
    // InsertIntoArray works on the raw block with the caller's numbers, so they must match the
    // storage. SetArrayElementSize doesn't ensure this: for a typed array of 4-byte elements it
    // accepts an eltSize of 8 and changes nothing, and this test then refuses the call.
    if (storage.GetNumDims() != uint32_t(dimensions) || elts.size != uint32_t(eltSize) || elts.offset != uint32_t(headerSize))
        return kArgErr;
    return InsertIntoArray(array.GetSlot(), dimensions, eltSize, headerSize, dimension, position, count);
}

// Copies

MgErr CopyArrayInterfaceToInterface(int32_t, IJQData* source, IJQData** slot)
{
    if (!source || !slot)
        return kArgErr;
    IJQData* copy;
    // The copy is made before the old object is released, so a failure leaves the slot unchanged,
    // and source may be the object in the slot.
    if (const MgErr err = source->Copy(&copy))
        return err;
    if (IJQData* const old = std::exchange(*slot, copy))
        old->Release();
    return kNoErr;
}

// Stores a copy of the array in place of the existing value, which is released.
static MgErr StoreArrayCopy(const TDR& storage, IJQData* source, UHandle* array)
{
    IJQData* copy;
    if (const MgErr err = source->Copy(&copy))
        return err;
    OwnedArray owned(copy);
    copy->Release();  // `owned` keeps the object alive
    if (!owned.GetError()) {
        // The old array is released once the copy exists, so a failed copy leaves the destination
        // as it was. The exchange then empties the slot of the temporary object, which would
        // otherwise free the array that the caller just received.
        storage.DeflateDatum(array, true);
        *array = std::exchange(*owned.GetSlot(), nullptr);
    }
    return owned.GetError();
}

MgErr CopyArrayInterfaceToHandle(int32_t, IJQData* source, UHandle* array)
{
    if (!source || !array) {
        DBG_REPORT(kDWarnInternal, "CopyArrayInterfaceToHandle : NULL destArray not handled");
        return kArgErr;
    }
    // This object is used for the test alone. It has to succeed before FindArrayStorage is
    // dereferenced below.
    if (const MgErr err = OwnedArray(source).GetError()) {
        DBG_REPORT(kDWarnInternal, "CopyArrayInterfaceToHandle : aSrcIn was not a CJQArray");
        return err;
    }
    return StoreArrayCopy(*FindArrayStorage(source), source, array);
}

MgErr CopyArrayHandleToInterface(int32_t, OrNull<UHandle> source, IJQArray** slot)
{
    if (!slot) {
        DBG_REPORT(kDWarnInternal, "CopyArrayHandleToInterface : Unhandled NULL apIn");
        return kArgErr;
    }
    return UseOrMakeArray(slot, [&](IJQArray* array) {
        const MgErr err = OwnedArray(array).GetError();
        if (err)
            DBG_REPORT(kDWarnInternal, "CopyArrayHandleToInterface : apIn was not a CJQArray");
        // CopyIntoArrayObject copies by type if the array's element type is known, and as plain
        // bytes otherwise, as in an array just made for an empty slot.
        return err ? err : CopyIntoArrayObject(source, array);
    });
}

// Sizes

MgErr GetArrayInterfaceDataPtr(OrNull<IJQArray*> array, OrNull<uint8_t**> first)
{
    if (!first)
        return kNoErr;
    *first = nullptr;
    // Null indices ask for the first element. An empty array may still have a block, so IsEmpty
    // decides here and not the handle.
    return array && !array->IsEmpty() ? GetArrayElementAddress(array, nullptr, first) : kNoErr;
}

// `sizes` must have room for kMaxDimensions.
static MgErr GetArrayInterfaceDims(IJQArray* array, uint32_t dimensions, uint32_t* sizes)
{
    uint32_t count;
    if (const MgErr err = array->GetNumDimensions(&count))
        return err;
    // The count is compared before GetDimensions writes, because it writes one entry per dimension
    // and the buffer ends at kMaxDimensions.
    return count == dimensions && count && count <= kMaxDimensions ? array->GetDimensions(sizes) : kArgErr;
}

MgErr GetArrayInterfaceDimSize(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<uint32_t*> firstSize)
{
    if (!firstSize)
        return kNoErr;
    if (!array)
        return *firstSize = 0, kNoErr;
    uint32_t sizes[kMaxDimensions];
    const MgErr err = GetArrayInterfaceDims(array, dimensions, sizes);
    if (!err)
        *firstSize = sizes[0];
    return err;
}

MgErr FlatArrayInterfaceResize(IJQArray** filledSlot, IJQArray* sizesOf)
{
    if (!filledSlot || !*filledSlot || !sizesOf)
        return kArgErr;
    uint32_t dimensions, sizes[kMaxDimensions];
    MgErr err = (*filledSlot)->GetNumDimensions(&dimensions);
    // The array to be resized decides how many dimensions the other one must have, so its count is
    // read first.
    if (!err)
        err = GetArrayInterfaceDims(sizesOf, dimensions, sizes);
    // The program writes the new elements itself, and their size isn't known, so make room for them.
    if (!err && !sizesOf->IsEmpty() && HasUndescribedElements(*filledSlot))
        err = kFailureErr;
    return err ? err : (*filledSlot)->Resize(sizes);
}

MgErr GetArraySpecifier(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<ArraySpecifier*> specifier)
{
    if (!specifier)
        return kNoErr;
    // Clears the 4 bytes of the data pointer and 8 bytes for each dimension, which is 20 bytes for
    // two dimensions.
    if (!array || array->IsEmpty())
        return ClearMem(specifier, 4 + 8 * dimensions), kNoErr;
    uint32_t count;
    if (const MgErr err = array->GetNumDimensions(&count))
        return err;
    return count == dimensions ? array->GetArraySpecifier(specifier) : kArgErr;
}

// Data of any type

MgErr ConvertJQDataToInterface(const DSTM* map, int32_t tmi, OrNull<void*> datum, IJQData** object, TrueIfOne resizable)
{
    // The object refers to the datum and doesn't own it, so the datum must outlive the object or
    // be replaced with SetInterfaceDataPtr. Values of resizable other than 1 count as false.
    return map && object ? JQDataInterfaceFactory(map->GetTME(tmi).GetTD(), datum, kReferToDatum, resizable == 1, object) : kArgErr;
}

static MgErr StoreHandle(const TDR& type, IJQData* object, bool isShared, JQDataInterfaceBase* data, UHandle* datum)
{
    auto* const slot = static_cast<UHandle*>(data->GetInternalDataPtr(false));
    // The destination already has this handle, so there is nothing to move. The object must still
    // give up its ownership, or it would free the handle when it ends.
    if (slot == datum || *slot == *datum)
        return data->GetInternalDataPtr(true), kNoErr;
    // The handle can't be taken away from an object that others still use, or from one that
    // doesn't own it, so the destination gets a copy.
    if (isShared || !OwnsDatum(object))
        return type.IsArray() ? StoreArrayCopy(type, object, datum) : type.CopyData(slot, datum, nullptr, 0);
    type.DeflateDatum(datum, true);
    // Ends the object's ownership, so that the handle has one owner after the assignment and the
    // object's end doesn't free it.
    data->GetInternalDataPtr(true);
    *datum = *slot;
    return kNoErr;
}

// Releases what a handle holds instead of overwriting the variable, because the block would
// otherwise be left without an owner.
static void ClearDatum(const TDR& type, void* datum)
{
    if (IsHandle(type))
        type.DeflateDatum(datum, true);
    else
        ClearMem(datum, std::min(type.DataSize(), 4));
}

static MgErr StoreDatum(const TDR& type, IJQData* object, bool isShared, void* datum)
{
    JQDataInterfaceBase* data;
    if (const MgErr err = QueryInterfaceAsMgErr(object, IID_JQDataInterfaceBase, &data)) {
        DBG_REPORT(kDWarnInternal, "ConvertInterfaceToJQData : Unable to get JQDataInterfaceBase from IJQData");
        return err;
    }
    void* const source = data->GetInternalDataPtr(false);
    if (!source) {
        DBG_REPORT(kDWarnInternal, "ConvertInterfaceToJQData : Internal data ptr was NULL. This should not happen.");
        return kFailureErr;
    }
    if (!type)
        return kFailureErr;
    if (type.IsClust() || type.IsMDT())
        return kNoErr;
    if (IsHandle(type))
        return StoreHandle(type, object, isShared, data, static_cast<UHandle*>(datum));
    // Views come here too, because IsHandle excludes them.
    MoveBlock(source, datum, type.DataSize());
    return kNoErr;
}

MgErr ConvertInterfaceToJQData(IJQData* objectGivenAway, void* datum)
{
    if (!objectGivenAway || !datum)
        return kArgErr;
    const CountedPtr<IJQData> kept(objectGivenAway);
    // The count includes the reference in `kept`. If the caller was the only owner, the count goes
    // from 1 to 2 and back to 1, so the object isn't shared. With one more owner, it ends at 2.
    // `kept` keeps the object alive until its data are stored.
    const bool isShared = objectGivenAway->Release() > 1;  // other owners of the object continue to use its data
    const TDR type = HandleTD(TypeOf(objectGivenAway), objectGivenAway);
    const MgErr err = StoreDatum(type, objectGivenAway, isShared, datum);
    // After an error, the program would go on with the old value of the datum, so it is emptied if
    // its type is known.
    if (err && type)
        ClearDatum(type, datum);
    return err;
}

int32_t ReleaseInterfaceToData(OrNull<IJQData**> slot)
{
    // The slot is emptied before the Release, so it doesn't hold the address of an object that may
    // be gone.
    return slot && *slot ? std::exchange(*slot, nullptr)->Release() : 0;
}

MgErr SetInterfaceDataPtr(IJQData* object, void* datumToKeep)
{
    if (!object) {
        DBG_REPORT(kDWarn, "Invalid interface pointer in SetInterfaceDataPtr");
        return kArgErr;
    }
    JQDataInterfaceBase* data;
    if (!QueryInterfaceAsMgErr(object, IID_JQDataInterfaceBase, &data))
        return data->SetInternalDataPtr(datumToKeep);
    DBG_REPORT(kDWarn, "Invalid interface passed to SetInterfaceDataPtr");
    return kArgErr;
}
