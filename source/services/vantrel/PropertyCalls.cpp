/*
 * Carries out the calls by which programs read and set the properties of a file, a group or a
 * channel. Both work inside CallVantrelFile, find the object by its group and channel names, and
 * let the type of the value decide between a list and a single property. Reading narrows the
 * file's buffer to the one object and adds facts that aren't stored as properties, such as the
 * length of a channel. Writing creates missing objects, sets values through SetVantrelProperty and
 * flushes the buffer before the call ends.
 */
#include "services/vantrel/PropertyCalls.h"
#include "core/JQExcept.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Names.h"
#include "services/vantrel/Properties.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TypeAt.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariantInterface.h"
#include <algorithm>

// -- All properties

static uint64_t CountAllValues(int32_t file, int32_t object) { return CountVantrelValues(file, object, VantrelRange(nullptr, nullptr)); }

static void ResizeLists(OrNull<void*> names, OrNull<void*> values, const TDR& valuesTD, uint32_t count, LStrHandle** firstName,
                        JqVariant*** firstValue)
{
    // The type is checked even if `values` is null, so a wrong type throws before either array is
    // resized. An output that isn't wanted gets a null pointer, which callers must not use.
    const TDRArray list(valuesTD);
    if (list.GetNumDims() != 1 || !list.GetEltTD().IsJqVariant())
        throw vntException(kVntPropertyTypeErr);
    *firstName = names ? ResizeVantrelOutput<LStrHandle>(names, TDRArray(GetStr1DTD()), count) : nullptr;
    *firstValue = values ? ResizeVantrelOutput<JqVariant*>(values, list, count) : nullptr;
}

static void ListProperties(OrNull<void*> names, OrNull<void*> values, const TDR& valuesTD, int32_t file, int32_t object)
{
    int32_t stored = 0;
    gVantrel.VntObjGetPropCnt(&stored, file, object);
    const uint64_t length = CountAllValues(file, object);
    LStrHandle* name;
    JqVariant** value;
    // The size must equal the number of calls to `add` below, which write without a check. A
    // channel with 3 stored properties and 10 values gets 5 entries, as its length and data type
    // are added; an object without values gets 3. A negative count is taken as 0.
    ResizeLists(names, values, valuesTD, std::max(stored, 0) + (length ? 2 : 0), &name, &value);
    // Writes one entry into both lists and moves on, which keeps each name at the same index as
    // its value. A list that wasn't asked for is skipped, and its value isn't read.
    const auto add = [&](const std::string& itsName, auto store) {
        if (names)
            StoreVantrelText(itsName, name++);
        if (values)
            store(value++);
    };
    if (length) {
        const auto type = uint16_t(VantrelStoredType(file, object));
        add(kVntChannelLength, [&](JqVariant** slot) { OrThrow(SetJqVariantSlotContents(slot, &length, GetuQ())); });
        add(kVntDataTypeName, [&](JqVariant** slot) { OrThrow(SetJqVariantSlotContents(slot, &type, GetuW())); });
    }
    for (int32_t i = 0; i < stored; i++)
        add(VantrelProperty(file, object, i).Name(), [&](JqVariant** slot) { PropertyToVariant(slot, file, object, i); });
}

// -- A single property

static void ClearValue(OrNull<void*> value, const TDR& type)
{
    // Values of other types are left untouched.
    if (value && (type.IsJqVariant() || type.IsNumeric() || type.IsBool() || type.IsTimestamp() || type.IsStringOnly()))
        OrThrow(type.ResetToDefaultData(value));
}

// Handles settings and facts that programs read like properties, as numbers. Returns false if there is none of that name.
static bool GetFact(const std::string& name, uint64_t* value, int32_t file, int32_t object)
{
    // The kind limits the names: length, data type and minimum buffer size exist only for
    // channels, while the disk settings belong to the whole file and are answered for the file and
    // its groups.
    int32_t kind = -1;
    uint32_t number = 0;
    gVantrel.VntObjGetType(&kind, file, object);
    // Returns directly, because a length has 64 bits and wouldn't fit into `number`.
    if (kind == kVntChannel && name == kVntChannelLength)
        return *value = CountAllValues(file, object), true;
    if (kind == kVntChannel && name == kVntDataTypeName)
        number = uint16_t(VantrelStoredType(file, object));
    else if (kind == kVntChannel && name == kVntMinimumBufferSize)
        gVantrel.VntObjRawMinBufSizeGet(&number, file, object);
    else if (kind != kVntChannel && name == kVntDiskCacheSize)
        gVantrel.VntFileDiskPropGet(kVntCacheSize, &number, file);
    else if (kind != kVntChannel && name == kVntDiskGapSize)
        gVantrel.VntFileDiskPropGet(kVntGapSize, &number, file);
    else
        return false;
    *value = number;
    return true;
}

// Returns the type that a stored value has. The file doesn't store the unit of a number, so that is taken from `type`.
static const TDR& StoredAs(const TDR& type, const VantrelProperty& property)
{
    // With the module's descriptor alone, a number with a unit would be compared and converted as
    // if it had none. The result may refer to `type`, so it must not outlive it.
    return type.IsNumeric() && type.GetTypeCode() == property.StoredType() ? type : property.Type();
}

static bool FitsInto(const TDR& type, const VantrelProperty& property)
{
    const TDR& stored = StoredAs(type, property);
    // Numbers may differ in type as long as they can be converted, so an int32 property can be
    // read as a double. A stored string never fits a number.
    if (type.IsNumeric())
        return stored.IsNumeric() && !(type.CmpTD(stored, kCmpConvertible) & kDiffNotConvertible);
    // Other types must match exactly. The last case stands for strings, since GetProperty lets
    // only these types get this far.
    return property.StoredType() == (type.IsBool() ? kVntBoolean : type.IsTimestamp() ? kVntTime : kVntString);
}

// Returns true if there is a property whose value fits the type. Otherwise clears the value and returns false.
static bool GetProperty(const std::string& name, OrNull<void*> value, const TDR& type, int32_t file, int32_t object)
{
    const int32_t index = name.empty() ? -1 : FindVantrelProperty(name.c_str(), file, object);
    uint64_t fact = 0;
    // A stored property takes precedence over a fact of the same name. The fact is converted to
    // the program's type: a length of 10 read as a double gives 10.0.
    if (index == -1 && type.IsNumeric() && GetFact(name, &fact, file, object)) {
        if (value)
            JQDataPtr(type, value).ConvertNumFrom(GetuQ(), &fact);
        return true;
    }
    if (index == -1)
        return ClearValue(value, type), false;
    // A variant takes on the type of the stored value, so it needs no test for a fit.
    if (type.IsJqVariant()) {
        if (value)
            PropertyToVariant(static_cast<JqVariant**>(value), file, object, index);
        return true;
    }
    if (!type.IsNumeric() && !type.IsBool() && !type.IsTimestamp() && !type.IsStringOnly())
        return true;
    VantrelProperty property(file, object, index);
    if (!FitsInto(type, property))
        return ClearValue(value, type), false;
    // A null `value` only asks whether the property exists and fits; the answer is the same
    // without the copy.
    if (value)
        OrThrow(StoredAs(type, property).CopyDataConvert(type, property.Read(), value, 0));
    return true;
}

// -- The calls

static void ClearVantrelPropertyOutputs(OrNull<void*> names, OrNull<void*> value, const TDR& type)
{
    // The type of the value also decides what `names` points to: an array of strings if a list is
    // wanted, otherwise one Boolean byte that tells whether the property was found. A count of 0
    // empties both lists.
    if (type.IsArrayOnly()) {
        LStrHandle* name;
        JqVariant** variant;
        return ResizeLists(names, value, type, 0, &name, &variant);
    }
    if (names)
        *static_cast<uint8_t*>(names) = false;
    ClearValue(value, type);
}

MgErr VNTFileGetProperties(uint32_t refnum, OrNull<LStrHandle*> group, OrNull<LStrHandle*> channel, OrNull<void*> namesOrFound,
                           OrNull<void*> value, OrNull<LStrHandle> name, OrNull<const DSTM*> map, int32_t valueTypeIndex)
{
    const TDR& type = TypeAt(map, valueTypeIndex);
    return CallVantrelFile(refnum, FileBuffer::kEndsReading, [&](int32_t file) {
        // Missing names leave out their part of the path, so without a group and a channel the
        // properties are those of the file.
        const std::string path = MakeVantrelObjPath(VantrelName(group ? *group : nullptr), VantrelName(channel ? *channel : nullptr));
        uint32_t flags = 0;
        gVantrel.VntFileBufIteratorSet(0, nullptr, file);
        gVantrel.VntFileBufFilterClear(file);
        gVantrel.VntFileBufFilterAddA(path.c_str(), kVntThisPath, file);
        gVantrel.VntFileBufRead(kVntReadObjects, &flags, file);
        int32_t count = 0, object = -1;
        gVantrel.VntFileBufGetObjCnt(&count, file);
        if (!count) {
            // Must come before the throw, which ends the work on this file; otherwise the program
            // would keep the values of an earlier call along with the error.
            ClearVantrelPropertyOutputs(namesOrFound, value, type);
            throw vntException(kVntNoObjectErr);
        }
        gVantrel.VntFileBufGetFirstObjId(&object, file);
        if (object == -1)
            return;
        if (type.IsArrayOnly())
            return ListProperties(namesOrFound, value, type, file, object);
        const bool found = GetProperty(VantrelName(name), value, type, file, object);
        if (namesOrFound)
            *static_cast<uint8_t*>(namesOrFound) = found;
    });
}

static void SetOne(const std::string& name, const void* value, const TDR& type, int32_t file, int32_t object)
{
    // An empty name is passed over without an error, so a list of names may have gaps.
    if (name.empty())
        return;
    if (!type.IsJqVariant())
        return SetVantrelProperty(name, value, type, file, object);
    // The slot holds a pointer to the variant. If it is null there is nothing to set; otherwise
    // the property gets the type of the variant's content.
    if (const JqVariant* const variant = *static_cast<JqVariant* const*>(value))
        SetVantrelProperty(name, variant->GetData(), variant->GetType(), file, object);
}

static void SetAll(OrNull<const void*> names, const TDR& namesTD, const void* values, const TDR& valuesTD, int32_t file, int32_t object)
{
    const bool isList = valuesTD.IsArrayOnly() || valuesTD.IsSubArrayOnly();
    // Names and values must have the same shape: a list of values needs an array of strings, a
    // single value one string.
    if (!(isList ? TDRArrayBase(namesTD).GetEltTD() : namesTD).IsStringOnly())
        throw vntException(kArgErr);
    const std::vector<std::string> list = ListVantrelNames(names, namesTD);
    if (!isList)
        return SetOne(list.empty() ? std::string() : list.front(), values, valuesTD, file, object);
    const StridedData value(*TDRArrayBase(valuesTD).Imp(), values);
    // The shorter list decides: 3 names and 2 values set 2 properties. The stride finds each value
    // even in a subarray, whose elements may lie apart.
    for (int32_t i = 0; i < std::min(int32_t(list.size()), value.CountFrom(0)); i++)
        SetOne(list[i], value.data + i * value.dims[0].stride, TDR(value.element), file, object);
}

static int32_t EnsureObject(const std::string& group, const std::string& channel, int32_t file)
{
    // Without a channel the names mean the group, and without both the file itself. No default
    // name is used here.
    if (channel.empty())
        return EnsureVantrelObject(MakeVantrelObjPath(group, ""), group.empty() ? kVntFileObject : kVntGroup, file);
    // The group is ensured before its channel. For an empty group both calls use the same default
    // name, so the channel lands in the group made here.
    EnsureVantrelGroup(group, file);
    return EnsureVantrelObject(MakeVantrelObjPathWithDefaults(group, channel), kVntChannel, file);
}

MgErr VNTFileSetProperties(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<LStrHandle*> groupOut,
                           OrNull<LStrHandle*> channelOut, OrNull<const void*> names, OrNull<const void*> values, OrNull<const DSTM*> map,
                           int32_t valuesTypeIndex, int32_t namesTypeIndex)
{
    // Returning this early also means that a call with nothing to set creates no group or channel.
    if (!names || !values)
        return kNoErr;
    return CallVantrelFile(refnum, FileBuffer::kEndsWriting, [=](int32_t file) {
        const int32_t object = EnsureObject(VantrelName(group), VantrelName(channel), file);
        // If one property can't be set, the exception also skips the flush below.
        SetAll(names, TypeAt(map, namesTypeIndex), values, TypeAt(map, valuesTypeIndex), file, object);
        // The names are read back from the object, so a program that passed an empty group with a
        // channel learns which default name it got.
        if (groupOut)
            StoreVantrelText(VantrelGroupName(file, object), groupOut);
        if (channelOut)
            StoreVantrelText(VantrelChannelName(file, object), channelOut);
        // Asked before the flush, so that the answer describes the buffer as this call filled it.
        // The commit is made only if paths were added or changed.
        const bool hasNewNames = gVantrel.VntFileBufHasPathUpdate(file);
        gVantrel.VntFileBufFlush(kVntKeep, file);  // otherwise the end of the call would clear the data
        if (hasNewNames)
            CommitVantrelFileBuffer(file);
    });
}
