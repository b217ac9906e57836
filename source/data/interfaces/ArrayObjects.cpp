/*
 * Implements array objects over two kinds of memory: CJQArray works on a whole array in a handle,
 * and CJQSubArray on a view of elements elsewhere. Both read through StridedData, which gives the
 * address, sizes and strides of the elements. An object has the type that it reports and a storage
 * type for its block, which may lack the element type until SetArrayElementSize or
 * SetArrayElementType supplies more. JQUHandleArrayInterfaceFactory chooses the class and the
 * ownership, and the functions at the end reach into whole arrays through FindArrayStorage. Code
 * that may throw runs inside CodeOf, which returns an error code instead.
 */
#include "data/interfaces/ArrayObjects.h"
#include "core/JQExcept.h"
#include "core/memory/CountedPtr.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/DataObject.h"
#include "data/interfaces/TypeObjects.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/TDBlock.h"
#include <algorithm>

// The id of an interface that only whole arrays have. QueryInterface then returns the address of their
// storage type.
static constexpr _GUID kStorageInside = GuidOf("B7D0C4E9-52A8-4F36-8D1B-0A6E93F5C217");

static int32_t SizeOf(const StridedDimension& dimension) { return dimension.size; }

// Selecting

static bool SelectsAll(const uint32_t* indices, int32_t dimensions)
{
    return std::all_of(indices, indices + dimensions, [](uint32_t index) { return index == kWholeDimension; });
}

// Returns kNoSuchElementErr if an index is too large. Returns kFailureErr if the indices select the whole
// array, although `allowWholeDimensions` is set.
static MgErr CheckIndicesValidity(const StridedData& elements, const uint32_t* indices, bool allowWholeDimensions)
{
    if (!elements.data)
        return kNoSuchElementErr;
    // For sizes 2 and 3, the indices {1, 2} are valid and {2, 0} gives kNoSuchElementErr.
    // kWholeDimension passes if the caller allows it, and otherwise counts as an index that is too
    // large.
    for (int32_t i = 0; i < elements.numDims; i++)
        if (indices[i] >= uint32_t(elements.dims[i].size) && !(allowWholeDimensions && indices[i] == kWholeDimension))
            return kNoSuchElementErr;
    return allowWholeDimensions && SelectsAll(indices, elements.numDims) ? kFailureErr : kNoErr;
}

// Doesn't check the indices, so CheckIndicesValidity has to come first. For 2 by 3 elements of 4
// bytes, the strides are 12 and 4, and {1, 2} leads to byte 12 + 8 = 20.
static uint8_t* AddressAt(const StridedData& elements, const uint32_t* indices)
{
    uint8_t* address = elements.data;
    for (int32_t i = 0; i < elements.numDims; i++)
        address += indices[i] * elements.dims[i].stride;
    return address;
}

// Narrows a view without copying elements. An index moves the start and removes its dimension,
// while kWholeDimension keeps the dimension. For 2 by 3 elements of 4 bytes, {1, kWholeDimension}
// starts at byte 12 and has one dimension of size 3 and stride 4.
static StridedData Select(const StridedData& elements, const uint32_t* indices)
{
    StridedData part = elements;
    part.numDims = 0;
    for (int32_t i = 0; i < elements.numDims; i++) {
        const StridedDimension& all = elements.dims[i];
        if (indices[i] == kWholeDimension)
            part.dims[part.numDims++] = all;
        else
            part.data += indices[i] * all.stride;
    }
    // If each dimension has an index, a single element remains. It becomes an array with one
    // dimension of size 1, because the callers need at least one dimension.
    if (!part.numDims)
        part.dims[part.numDims++] = {1, elements.element->DataSizeCore(nullptr)};
    return part;
}

MgErr MoveElementsForIndexArrayCore(const uint32_t* indicesOrAll, const StridedData& source, const StridedData& destination)
{
    // The indices aren't checked on this path, so the caller must pass valid ones.
    return CopyStrided(Select(source, indicesOrAll), destination, 0);
}

// Making arrays

// Returns whether the element type is known. If not, the size of the elements may still be known.
static bool IsTyped(const TDR& array)
{
    // A void element type means that nothing is known about the elements, and an aligned block
    // means that their size is known but not their type.
    const TDR element = TDRArrayBase(array).GetEltTD();
    return !element.IsVoid() && !element.IsAlignedBlock();
}

// Returns whether the block is large enough for the elements that its own sizes announce, if they
// have the given type. A null array has no elements and passes.
static bool HasRoomForElements(const TDR& storage, OrNull<UHandle> array)
{
    const TDRArrayBase type(storage);
    const ArrayBlock elts(*type.Imp());
    const uint32_t blockSize = array ? DSGetHandleSize(array) : 0;
    // The sizes at the start of the block are read below, so the block must at least contain them,
    // with 4 bytes per dimension.
    if (!array || blockSize < 4 * type.GetNumDims())
        return !array;
    const uint32_t count = NArrayElts(type.GetNumDims(), reinterpret_cast<int32_t*>(*array), nullptr);
    // A 20-byte block with the count 4 has room for 4-byte elements after its 4-byte header, but
    // not for 8-byte ones. BlockSize is only called for counts that Fits accepts.
    return !count || (elts.Fits(count) && elts.BlockSize(count) <= blockSize);
}

// Returns whether the size of the elements isn't known yet.
static bool HasUnknownElements(const TDR& storage, OrNull<UHandle> array)
{
    const ArrayBlock elts(*TDRArrayBase(storage).Imp());
    // A block with nothing behind its header has no elements, so their missing size does no harm.
    return array && !elts.size && uint32_t(DSGetHandleSize(array)) > elts.offset;
}

static TDR ArrayStorageTD(const TDR& type) { return type.IsArrayOnly() ? type : TDR(TDRArray(TDRArrayBase(type))); }

static MgErr CopyArray(const TDR& storage, UHandle* source, UHandle* copy)
{
    // Without an element type, the bytes are copied as they are, so handles among them appear in
    // both blocks. A null source leaves the copy null.
    return IsTyped(storage) ? storage.CopyData(source, copy, nullptr, 0) : *source ? DSCopyHandle(copy, *source) : kNoErr;
}

static IJQData* NewArray(IJQTypeDescriptor* typeDesc, const TDR& storage, UHandle array);

// Takes ownership of the array. Releases it after an error.
static MgErr OwnArray(IJQTypeDescriptor* typeDesc, const TDR& storage, UHandle array, IJQData** object)
{
    const MgErr err = CodeOf([&] { *object = NewArray(typeDesc, storage, array); });
    // If making the object throws, nothing else owns the array, so it is freed here. Callers must
    // not release it after this call, whatever the result.
    if (err)
        storage.DeflateDatum(&array, true);
    return err;
}

// Returns the type of a new array with the same elements, but another number of dimensions.
static TDR MakeArrayTypeWithDims(const TDR& type, int32_t dimensions)
{
    // A view's type is first turned into that of an ordinary array, because the new array has its
    // own block. Other kinds of array keep their kind. The changes go to a copy, since the
    // original type is in use elsewhere.
    const TDW copy = (type.IsSubArrayOnly() ? ArrayStorageTD(type) : type).CloneOrCheckOut();
    TDWArrayBase array(copy.GetTDImpPtr());
    OrThrow(array ? array.Imp()->ClearDims() : kMemErr);  // removes declared sizes, because they may belong to other dimensions
    OrThrow(array.SetNumDims(dimensions));
    return array.CheckIn();
}

// Copies the selected part into a new array that owns its elements. With 2 by 3 elements and {1,
// kWholeDimension}, the new array has one dimension of size 3. The object reports partType, while
// `storage` describes the block.
static MgErr BuildIndexedArray(const TDR& type, const StridedData& source, const uint32_t* indices, IJQData** object)
{
    const StridedData part = Select(source, indices);
    const TDR partType = MakeArrayTypeWithDims(type, part.numDims);
    // Uses the type of the stored elements, which may differ from the one that the array's type names.
    const TDR storage = TDRArray(part.numDims, TDR(source.element));
    int32_t sizes[kMaxDimensions];
    std::transform(part.dims, part.dims + part.numDims, sizes, SizeOf);
    UHandle array = nullptr;
    const auto& storageTD = static_cast<const TDArrayImp&>(*storage.GetTDImpPtr());
    // A part without elements is represented by a null handle, so no block is made and there is
    // nothing to copy.
    MgErr err = part.CountFrom(0) ? SetArraySizes(&storageTD, part.numDims, &array, sizes) : kNoErr;
    if (!err && array)
        err = CopyStrided(part, StridedData(storageTD, &array), 0);
    IJQTypeDescriptor* typeObject = nullptr;
    if (!err)
        err = JQTypeDescInterfaceFactory(partType, &typeObject);
    // This array isn't owned by an object yet, and it may be filled in part, so it is released
    // here. From OwnArray on, that function takes care of it.
    if (err)
        return storage.DeflateDatum(&array, true), err;
    err = OwnArray(typeObject, storage, array, object);
    // Gives up the reference from the factory. The new object must hold its own.
    typeObject->Release();
    return err;
}

// Resizing

static void MoveRows(const StridedData& from, const uint8_t* source, const StridedData& to, uint8_t* destination, bool exchange,
                     int32_t dimension = 0)
{
    // Elements beyond the smaller size are skipped. From 2 by 3 to 4 by 2, two rows with two
    // elements each are moved.
    const int32_t common = std::min(from.dims[dimension].size, to.dims[dimension].size);
    // Goes down to the last dimension, whose elements lie side by side in both blocks, so each row
    // can be moved in one piece.
    if (dimension < to.numDims - 1) {
        for (int32_t i = 0; i < common; i++)
            MoveRows(from, source + i * from.dims[dimension].stride, to, destination + i * to.dims[dimension].stride, exchange,
                     dimension + 1);
    } else if (exchange) {
        // Elements that hold handles are swapped, so that each handle stays in one block. The
        // caller then frees the old block with the handles that were cut off, and not those that
        // moved.
        SwapBlock(const_cast<uint8_t*>(source), destination, common * to.dims[dimension].stride);
    } else {
        MoveBlock(source, destination, common * to.dims[dimension].stride);
    }
}

// Resizes into a new block, to which the elements that remain are copied.
static MgErr ResizeByMoving(const TDR& storage, UHandle* array, const int32_t* sizes)
{
    const auto& td = static_cast<const TDArrayImp&>(*storage.GetTDImpPtr());
    UHandle resized = nullptr;
    // The existing array hasn't been touched at this point, so it survives if there is no memory
    // for the new one.
    if (const MgErr err = td.TakeSizes(sizes, &resized))
        return storage.DeflateDatum(&resized, true), err;
    const StridedData from(td, array), to(td, &resized);
    // If either side is empty, no elements have to be moved.
    if (from.data && to.data)
        MoveRows(from, from.data, to, to.data, ArrayBlock(td).holdHandles);
    // After the swap, `resized` holds the old block. Releasing it by its type also frees the
    // elements that have no place in the new sizes.
    std::swap(*array, resized);
    storage.DeflateDatum(&resized, true);
    return kNoErr;
}

// The objects

namespace {
// Contains what both classes can do through StridedData alone. Clear does nothing here, and Resize
// and Reshape fail, which is the behavior of views. CJQArray overrides all three.
template <const _GUID& kClassId> class CJQArrayCommonImpl : public CJQDataImpl<IJQArray, IID_IJQArray, kClassId> {
public:
    MgErr GetNumDimensions(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        *count = TDRArrayBase(m_storage).GetNumDims();
        return kNoErr;
    }
    MgErr GetDimensions(uint32_t* sizes) override
    {
        if (!sizes)
            return kArgErr;
        const StridedData elements = Elements();
        std::transform(elements.dims, elements.dims + elements.numDims, sizes, SizeOf);
        return kNoErr;
    }
    MgErr GetNumElements(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        const StridedData elements = Elements();
        *count = elements.data ? elements.CountFrom(0) : 0;
        return kNoErr;
    }
    int32_t IsEmpty() override
    {
        uint32_t count;
        // An array whose elements can't be counted is treated as empty. The call comes first,
        // because it sets count.
        return GetNumElements(&count) || !count;
    }
    void Clear() override {}
    MgErr GetArraySpecifier(OrNull<ArraySpecifier*> specifier) override
    {
        if (!specifier)
            return kNoErr;
        const StridedData elements = Elements();
        // The caller must provide room for all dimensions. Without data, each size is 0 and each
        // stride is the size of an element.
        specifier->dataPtr = elements.data;
        if (elements.data)
            std::copy_n(elements.dims, elements.numDims, specifier->dimensions);
        else
            std::fill_n(specifier->dimensions, elements.numDims, StridedDimension{0, elements.element->DataSizeCore(nullptr)});
        return kNoErr;
    }
    MgErr GetElement(uint32_t* indices, Bool32 makeCopy, IJQData** element) override
    {
        if (!indices || !element)
            return kArgErr;
        *element = nullptr;
        const StridedData elements = Elements();
        // kWholeDimension isn't allowed here, so AddressAt gets a real index for each dimension.
        if (const MgErr err = CheckIndicesValidity(elements, indices, false))
            return err;
        return ObjectOfPart(TDR(elements.element), AddressAt(elements, indices), makeCopy, element);
    }
    MgErr SetElement(uint32_t* indices, IJQData* value) override
    {
        if (!indices || !value)
            return kArgErr;
        const StridedData elements = Elements();
        const MgErr err = CheckIndicesValidity(elements, indices, false);
        return err ? err : StoreValue(TDR(elements.element), AddressAt(elements, indices), value);
    }
    MgErr Resize(uint32_t*) override { return kFailureErr; }
    MgErr Reshape(uint32_t*) override { return kFailureErr; }
    MgErr IndexArray(uint32_t* indices, IJQArray** part) override
    {
        if (!indices || !part)
            return kArgErr;
        *part = nullptr;
        const StridedData elements = Elements();
        // Selecting the whole array gives kFailureErr, because this function is meant for parts.
        // Copy does that job.
        if (const MgErr err = CheckIndicesValidity(elements, indices, true))
            return err;
        return CodeOf([&] {
            IJQData* object = nullptr;
            // Passes the reported type, not m_storage, so that the part reports the same kind of
            // array. The factory refuses descriptors without a TDR, so the result of FindTDR can
            // be dereferenced.
            const MgErr err = BuildIndexedArray(*FindTDR(this->m_typeDesc), elements, indices, &object);
            *part = static_cast<IJQArray*>(object);
            return err;
        });
    }

protected:
    CJQArrayCommonImpl(IJQTypeDescriptor* typeDesc, const TDR& storage, bool ownsData)
        : CJQDataImpl<IJQArray, IID_IJQArray, kClassId>(typeDesc, ownsData), m_storage(storage)
    {
    }
    // Is built anew for each call, because the block can move or be replaced between calls, so the
    // result must not be kept across a change of sizes.
    StridedData Elements() { return StridedData(*TDRArrayBase(m_storage).Imp(), this->GetInternalDataPtr(false)); }

    // For whole arrays, SetArrayElementSize and SetArrayElementType change this type from outside,
    // through the address that QueryInterface returns.
    TDR m_storage;  // type of the block or the view that contains the elements
};

// `Stored` is the handle, or the address of the engine's slot for it.
template <class Stored> class CJQArray final : public CJQArrayCommonImpl<IID_CJQArray> {
public:
    // data is the address of a handle in both cases. With UHandle, the object takes over the
    // handle's value. With UHandle*, it remembers the address and sees later changes of the slot.
    CJQArray(IJQTypeDescriptor* typeDesc, const TDR& storage, void* data, bool ownsData, bool resizable = true)
        : CJQArrayCommonImpl(typeDesc, storage, ownsData), m_data(data), m_resizable(resizable)
    {
    }

    int32_t QueryInterface(const _GUID& id, OrNull<void**> object) override
    {
        if (!object || id != kStorageInside)
            return CJQArrayCommonImpl::QueryInterface(id, object);
        // Returns the address of a field and counts no reference, so the caller must not release
        // it, and may use it as long as the object exists.
        return *object = &m_storage, 0;
    }
    MgErr Copy(IJQData** copy) override
    {
        if (!copy)
            return kArgErr;
        *copy = nullptr;
        // A null slot means that the object has no place for a handle, which is an error. A null
        // handle in the slot is an empty array and can be copied.
        if (!Slot())
            return kArgErr;
        return CodeOf([&] {
            UHandle array = nullptr;
            // CopyArray can fail after it has copied some elements, so the incomplete copy is
            // released.
            if (const MgErr err = CopyArray(m_storage, Slot(), &array))
                return m_storage.DeflateDatum(&array, true), err;
            return OwnArray(m_typeDesc, m_storage, array, copy);
        });
    }

    void Clear() override
    {
        // An array that isn't resizable keeps its elements, and the caller isn't told.
        if (m_resizable && Slot())
            m_storage.DeflateDatum(Slot(), true);
    }
    MgErr Resize(uint32_t* sizes) override
    {
        return ChangeSizes(sizes, [this](const int32_t* newSizes) {
            // If only the first size changes, the elements can remain in their block.
            const StridedData old = Elements();
            bool keepsOrder = IsVariable();
            // From 2 by 3 to 4 by 3, each row keeps its place. From 2 by 3 to 2 by 4, the second
            // row of 4-byte elements would have to move from byte 12 to byte 16, so a new block is
            // needed.
            for (int32_t i = 1; i < old.numDims; i++)
                keepsOrder &= newSizes[i] == old.dims[i].size;
            return keepsOrder ? StoreSizes(newSizes) : ResizeByMoving(m_storage, Slot(), newSizes);
        });
    }
    MgErr Reshape(uint32_t* sizes) override
    {
        // Writes new sizes and leaves the elements in their order. From 2 by 3 to 3 by 2, the
        // element {1, 0} is still the fourth one, and is now found at {1, 1}.
        return ChangeSizes(sizes, [this](const int32_t* newSizes) { return StoreSizes(newSizes); });
    }

    MgErr SetInternalDataPtr(void* datum) override
    {
        // An object that refers to a slot can switch to another one. An object that holds the
        // handle itself leaves the answer to the base class.
        if constexpr (decltype(m_data)::kRefers)
            return m_data.Set(datum), kNoErr;
        else
            return CJQArrayCommonImpl::SetInternalDataPtr(datum);
    }
    void* GetInternalDataPtr(bool release) override
    {
        // Ownership can be given up but not regained. After that, the destructor leaves the handle
        // alone, and whoever made this call must see to it.
        m_ownsData = m_ownsData && !release;
        return Slot();
    }

private:
    // Is private, so that the object ends through Release and not through delete in other code.
    ~CJQArray() override
    {
        if (m_ownsData)
            m_storage.DeflateDatum(Slot(), true);
    }

    UHandle* Slot() { return m_data.Get(); }
    const TDArrayImp& Storage() const { return static_cast<const TDArrayImp&>(*m_storage.GetTDImpPtr()); }
    bool IsVariable() const { return Storage().GetCapacity().kind == ArrayCapacity::kVariable; }
    bool MayHaveSizes(const int32_t* sizes) const
    {
        for (uint32_t i = 0; i < Storage().NumDims(); i++) {
            const int32_t declared = Storage().GetDimSize(i), limit = DeclaredCapacity(declared);
            // A dimension of variable size accepts any size. One declared as fixed at 4 accepts 4
            // alone, and one declared with a maximum of 4 accepts 0 to 4. The unsigned comparison
            // refuses negative sizes there.
            if (declared != kVariableSize && (IsFixedSize(declared) ? sizes[i] != limit : uint32_t(sizes[i]) > uint32_t(limit)))
                return false;
        }
        return true;
    }
    MgErr StoreSizes(const int32_t* sizes) { return Storage().TakeSizes(sizes, Slot()); }
    // Does the checks that Resize and Reshape share, and calls `change` when the new sizes are
    // allowed and there are elements to keep room for.
    template <class Change> MgErr ChangeSizes(const uint32_t* sizes, Change change)
    {
        if (!sizes || !Slot())
            return kArgErr;
        if (!m_resizable)
            return kFailureErr;
        const auto* const newSizes = reinterpret_cast<const int32_t*>(sizes);
        if (!MayHaveSizes(newSizes))
            return kFailureErr;
        int32_t overflow;
        const int32_t count = NArrayElts(Storage().NumDims(), newSizes, &overflow);
        // The count is meaningless after an overflow, so this test has to come before the count is
        // used.
        if (overflow)
            return kMemErr;
        // An array without elements gives up its whole block, so the other sizes are lost as well.
        // The sizes {0, 3} leave an empty array and not 0 by 3.
        if (!count)
            return Clear(), kNoErr;
        // Without the size of the existing elements, neither their places nor the size of the new
        // block can be worked out.
        if (HasUnknownElements(m_storage, *Slot()))
            return kFailureErr;
        return CodeOf([&] { return change(newSizes); });
    }

    DatumPlace<UHandle, Stored> m_data;
    const bool m_resizable;
};

// Works on a view whose elements belong to another array. It never owns data, and its sizes can't
// be changed because it inherits the functions that refuse this.
class CJQSubArray final : public CJQArrayCommonImpl<IID_CJQSubArray> {
public:
    CJQSubArray(IJQTypeDescriptor* typeDesc, const TDR& type, void* data) : CJQArrayCommonImpl(typeDesc, type, false), m_data(data) {}

    MgErr Copy(IJQData** copy) override
    {
        if (!copy)
            return kArgErr;
        *copy = nullptr;
        if (!m_data)
            return kArgErr;
        return CodeOf([&] {
            uint32_t all[kMaxDimensions];
            std::fill_n(all, kMaxDimensions, kWholeDimension);
            // Selecting each dimension as a whole gathers the scattered elements in a new block of
            // their own. The call bypasses CheckIndicesValidity, which would answer this selection
            // with kFailureErr.
            return BuildIndexedArray(m_storage, Elements(), all, copy);
        });
    }
    MgErr SetInternalDataPtr(void* datum) override { return m_data = datum, kNoErr; }
    // The parameter is ignored, because there is no ownership to give up.
    void* GetInternalDataPtr(bool) override { return m_data; }

private:
    void* m_data;
};
}

static IJQData* NewArray(IJQTypeDescriptor* typeDesc, const TDR& storage, UHandle array)
{
    // The address of the parameter can be passed, because this kind of object stores the handle's
    // value.
    return new CJQArray<UHandle>(typeDesc, storage, &array, true);
}

static IJQData* NewReference(IJQTypeDescriptor* typeDesc, const TDR& type, void* data, bool resizable)
{
    if (type.IsSubArrayOnly())
        return new CJQSubArray(typeDesc, type, data);
    // The block is described as an ordinary array, while typeDesc continues to report the original
    // kind of array.
    return new CJQArray<UHandle*>(typeDesc, ArrayStorageTD(type), data, false, resizable);
}

MgErr JQUHandleArrayInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                     bool resizable, IJQData** object)
{
    // A copy or an owned datum needs data to start from. An object that just refers may begin
    // without data and get them through SetInternalDataPtr.
    if (!object || !typeDesc || ((makeCopy || interfaceOwnsData) && !dataToKeep))
        return kArgErr;
    const TDR* const type = FindTDR(typeDesc);
    if (!type)
        return kFailureErr;
    if (makeCopy && !interfaceOwnsData)
        DBG_REPORT(kDWarnInternal, "JQUHandleArrayInterfaceFactory : Invalid to makeCopy and !interfaceOwnsData");
    if (resizable && type->IsSubArrayOnly() && !makeCopy)
        DBG_REPORT(kDWarnInternal, "Cannot create resizable interface from a subarray. The inplacer did something wrong.");
    return CodeOf([&]() -> MgErr {
        if (makeCopy) {
            const CountedPtr<IJQData> source(NewReference(typeDesc, *type, dataToKeep, false));
            // The object starts with one reference and `source` adds another. Releasing the first
            // leaves `source` as the only owner, so the temporary object ends with this block. It
            // doesn't own the datum, which therefore stays intact.
            source->Release();
            return source->Copy(object);
        }
        // Views take the other branch even if interfaceOwnsData is set, because their elements
        // belong to another array.
        if (interfaceOwnsData && !type->IsSubArrayOnly())
            *object = new CJQArray<UHandle>(typeDesc, ArrayStorageTD(*type), dataToKeep, true, resizable);
        else
            *object = NewReference(typeDesc, *type, dataToKeep, resizable);
        return kNoErr;
    });
}

MgErr NewArrayObject(const TDR& arrayType, OrNull<UHandle> arrayGivenAway, IUnknown** object)
{
    IJQData* made;
    const MgErr err = JQDataInterfaceFactory(arrayType, &arrayGivenAway, kAdoptDatum, true, &made);
    if (!err)
        *object = made;
    return err;
}

MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** slot)
{
    if (!array || !slot)
        return kArgErr;
    // The slot remains part of the array, so the caller must keep a reference to the array while
    // it uses the slot. After an error, the caller's variable is unchanged.
    OwnedArray owned(array);
    if (owned.GetError())
        DBG_REPORT(kDWarnInternal, "GetUHandleFromJQArrayHack : jqArray was not a CJQArray");
    else
        *slot = owned.GetSlot();
    return owned.GetError();
}

// Returns null for views and for objects of other libraries. Otherwise the result is the object's
// own field, so an assignment to it changes how the object reads its block.
TDR* FindArrayStorage(IUnknown* array)
{
    void* storage = nullptr;
    return array->QueryInterface(kStorageInside, &storage) ? nullptr : static_cast<TDR*>(storage);
}

MgErr SetArrayElementSize(IJQArray* array, uint32_t eltSizeOrNone, uint32_t headerSize)
{
    TDR* const storage = FindArrayStorage(array);
    // If the element type is known, or the object isn't a whole array, the caller's size is
    // ignored without an error. Callers that depend on the size have to compare it themselves.
    if (!storage || IsTyped(*storage))
        return kNoErr;
    OwnedArray owned(array);
    const UHandle block = *owned.GetSlot();
    const TDRArrayBase old(*storage);
    const uint32_t oldSize = old.GetEltTD().DataSize();
    // There is no new size to store. This is fine unless the block already contains elements whose
    // size is still unknown.
    if (!eltSizeOrNone || oldSize == eltSizeOrNone)
        return HasUnknownElements(*storage, block) ? kArgErr : kNoErr;
    // A known size can be replaced as long as there is no block. Going from 4 to 8 bytes works for
    // a null handle, but fails once elements of 4 bytes may be stored.
    if (eltSizeOrNone > INT32_MAX || (oldSize && block))
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        const TDRArray sized(old.GetNumDims(), TDR(TDImpPtr(new TDAlignedBlockImp(eltSizeOrNone, headerSize == 8 ? 8 : 4))));
        // The size comes from the caller, so it is compared with the block before it is stored. A
        // size that is too large would lead later accesses beyond the end of the block.
        if (!HasRoomForElements(sized, block))
            return kArgErr;
        *storage = sized;
        return kNoErr;
    });
}

MgErr SetArrayElementType(IUnknown* array, int32_t dimensions, const TDR& element)
{
    TDR* const storage = FindArrayStorage(array);
    // Only arrays whose elements are entirely unknown are described. Others keep their storage
    // type, even if just the element size is known, and kNoErr is returned, so callers can't tell
    // from the result whether the type was used.
    if (!storage || !HasUndescribedElements(array) || TDRArrayBase(*storage).GetNumDims() != uint32_t(dimensions))
        return kNoErr;
    OwnedArray owned(array);
    const UHandle block = *owned.GetSlot();
    return CodeOf([&]() -> MgErr {
        const TDRArray described(dimensions, element);
        if (!HasRoomForElements(described, block))
            return kArgErr;
        // Strings that were copied in before their type was known also belong to other owners, so the object
        // must not release them.
        if (!block || !ArrayBlock(*described.Imp()).holdHandles)
            *storage = described;
        return kNoErr;
    });
}

bool HasUndescribedElements(IUnknown* array)
{
    const TDR* const storage = FindArrayStorage(array);
    // Is false for elements of known size but unknown type, because their storage has an aligned
    // block as element type.
    return storage && TDRArrayBase(*storage).GetEltTD().IsVoid();
}

uint32_t GetArrayElementSize(IJQArray* array)
{
    // The storage type goes first, because it may know a size that the reported type lacks.
    if (const TDR* const storage = FindArrayStorage(array))
        return TDRArrayBase(*storage).GetEltTD().DataSize();
    IJQTypeDescriptor* typeObject;
    // Here 0 means that the size couldn't be found.
    if (array->GetType(&typeObject))
        return 0;
    const TDR* const type = FindTDR(typeObject);
    const uint32_t size = type ? TDRArrayBase(*type).GetEltTD().DataSize() : 0;
    typeObject->Release();
    return size;
}

MgErr CopyIntoArrayObject(OrNull<UHandle> source, IJQArray* array)
{
    OwnedArray owned(array);
    if (owned.GetError())
        return owned.GetError();
    const TDR* const storage = FindArrayStorage(array);
    if (!storage)
        return kFailureErr;
    // With a known type, CopyData can also copy what the elements refer to. Otherwise the bytes
    // are copied as they are, after a test that the source has room for elements of the size known
    // so far.
    if (IsTyped(*storage))
        return storage->CopyData(&source, owned.GetSlot(), nullptr, 0);
    return HasRoomForElements(*storage, source) ? DSCopyHandle(owned.GetSlot(), source) : kArgErr;
}

MgErr GetArrayElementAddress(OrNull<IJQArray*> array, OrNull<const uint32_t*> indices, OrNull<uint8_t**> address)
{
    if (!address)
        return kNoErr;
    *address = nullptr;
    if (!array)
        return kNoErr;
    uint32_t dimensions;
    if (const MgErr err = array->GetNumDimensions(&dimensions))
        return err;
    // The structure below has room for kMaxDimensions, and GetArraySpecifier would write beyond it
    // for a larger count.
    if (dimensions > kMaxDimensions)
        return kArgErr;
    // Has the layout of an ArraySpecifier, with space for the largest number of dimensions. This
    // function uses just the methods of IJQArray, so it also works for views and objects of other
    // libraries.
    struct {
        uint8_t* data = nullptr;
        StridedDimension dimensions[kMaxDimensions] = {};
    } view;
    if (const MgErr err = array->GetArraySpecifier(reinterpret_cast<ArraySpecifier*>(&view)))
        return err;
    uint8_t* found = view.data;
    for (uint32_t i = 0; indices && i < dimensions; i++) {
        // In an empty array each size is 0, so any index ends here. Without indices the loop
        // doesn't run, and the result is the start of the data, or null if there are none.
        if (indices[i] >= uint32_t(view.dimensions[i].size))
            return kNoSuchElementErr;
        found += indices[i] * view.dimensions[i].stride;
    }
    *address = found;
    return kNoErr;
}
