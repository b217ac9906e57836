/*
 * Flattens a typed value into one block of bytes: a description of its type, its data, or both,
 * behind a total length. FlexWriter walks the type descriptor twice, once in Type and once in
 * Data, and both walks append to a shared FlexBytes buffer. The two must agree on which one writes
 * a variant's inner type, and that depends on the variant's place and on the stream flag. Errors
 * raised during the walk become a return code in JqVariantFlattenHelper, which sizes and fills the
 * caller's blob only after the whole walk has succeeded. The functions at the end wrap that helper
 * for a raw memory block and for a string handle.
 */
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/FlexData.h"
#include "types/core/variants/FlexFormat.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDString.h"
#include <vector>

namespace {

// Growing output buffer. Multi-byte values go in low byte first whatever the byte order of the
// host, so Put16(0x0102) appends 02 01.
class FlexBytes {
public:
    void Put(const void* bytes, size_t size) { m_bytes.insert(m_bytes.end(), static_cast<const uint8_t*>(bytes), static_cast<const uint8_t*>(bytes) + size); }
    void Put8(uint8_t value) { m_bytes.push_back(value); }
    template <class Word> void PutWord(Word value)
    {
        for (size_t i = 0; i < sizeof value; i++, value >>= sizeof value > 1 ? 8 : 0)
            m_bytes.push_back(uint8_t(value));
    }
    // Takes 32 bits so that counts and tags can be passed without a cast, but only the low 16 bits
    // are kept.
    void Put16(uint32_t value) { PutWord(uint16_t(value)); }
    void Put32(uint32_t value) { PutWord(value); }
    void Put64(uint64_t value) { PutWord(value); }

    size_t Size() const { return m_bytes.size(); }
    const std::vector<uint8_t>& Bytes() const { return m_bytes; }
    // Evenness is measured from `start`, not from the beginning of the buffer, so each item is
    // padded by its own size.
    void PadSince(size_t start)
    {
        if ((m_bytes.size() - start) & 1)
            m_bytes.push_back(0);
    }

    // Reserves a length field, and fills it in at the end of the scope with the size of what was written since.
    class Length {
    public:
        // m_at is taken before the placeholder goes in, so the length counts its own four bytes: a
        // scope that writes just one 16-bit tag ends up with 6.
        explicit Length(FlexBytes& out) : m_out(out), m_at(out.Size()) { out.Put32(0); }
        ~Length()
        {
            uint32_t size = uint32_t(m_out.Size() - m_at);
            for (size_t i = 0; i < 4; i++, size >>= 8)
                m_out.m_bytes[m_at + i] = uint8_t(size);
        }

    private:
        FlexBytes& m_out;
        // An index rather than a pointer, because the vector may move its bytes while the scope is
        // open.
        size_t m_at;
    };

private:
    std::vector<uint8_t> m_bytes;
};

// Returns null for types outside the scalar table; callers then handle the type in a switch of
// their own.
const FlexScalar* FindScalar(TDTypeCode typeCode)
{
    for (const FlexScalar& scalar : kFlexScalars)
        if (scalar.typeCode == PlainTypeCode(typeCode))
            return &scalar;
    return nullptr;
}

// The datum of a variant is a slot holding a pointer to it. Null comes back both when there is no
// datum and when the slot is empty, and the writers treat these alike.
const JqVariant* VariantAt(OrNull<const void*> datum) { return datum ? *static_cast<JqVariant* const*>(datum) : nullptr; }

class FlexWriter {
public:
    explicit FlexWriter(FlexBytes& out, bool forStream) : m_out(out), m_forStream(forStream) {}

    // Where a variant is written. In a container there is only room for one type in front, so
    // each variant writes its own type with its data.
    enum Place { kOnItsOwn, kInContainer };
    // Depths count up from 0, so -1 can't be mistaken for one.
    static constexpr int32_t kNoMark = -1;

    // `mark` is the depth of the measurement data whose flavor has been written already: the cluster at that depth doesn't write it again.
    void Type(const TDR& td, OrNull<const void*> datum, Place place, int32_t depth, int32_t mark);
    void Data(const TDR& td, const void* datum, Place place, bool pad);
    // Type and data back to back, as needed wherever a value has to describe itself: attribute
    // values, variant array elements and the contents of nested variants.
    void Value(const TDR& td, const void* datum)
    {
        Type(td, datum, kOnItsOwn, 0, kNoMark);
        Data(td, datum, kOnItsOwn, true);
    }

private:
    void ArrayType(const TDR& td, int32_t depth, int32_t mark);
    void ClusterType(const TDRCluster& td, int32_t depth, int32_t mark);
    void FixedPointType(const TDRFixedPoint& td);
    void MeasureDataType(const TDRMeasureData& td, int32_t depth, int32_t mark);
    void VariantType(OrNull<const JqVariant*> variant, Place place, int32_t depth, int32_t mark);
    void Attributes(const JqVariant& variant);
    void Name(const std::string& name);

    void ScalarData(const FlexScalar& scalar, const void* datum);
    void ExtendedData(const void* datum);
    void TimeData(const void* datum);
    void ArrayData(const TDR& td, OrNull<const void*> datum);
    void FixedPointData(const TDRFixedPoint& td, const void* datum);
    void StringData(const TDR& td, const void* datum);
    void PathData(const void* datum);
    void ImageData(const TDR& td, const void* datum);
    void VariantData(OrNull<const JqVariant*> variant, Place place);

    FlexBytes& m_out;
    // When set, a variant's type is always the bare variant tag, and its attributes and real type
    // move into its data.
    bool m_forStream;
};

// Types

FlexTag TagOf(const TDR& td)
{
    const TDTypeCode code = td.GetTypeCode();
    if (const FlexScalar* const scalar = FindScalar(code))
        return scalar->tag;
    switch (PlainTypeCode(code)) {
    case kTCBoolean: return kFlexBoolean;
    case kTCBooleanU16: return kFlexI16;
    case kTCFloatExt: return kFlexEXT;
    case kTCComplexExt: return kFlexCXT;
    case kTCString: case kTCTag: case kTCSubString: return kFlexString;
    case kTCPict: return kFlexPicture;
    case kTCPath: return kFlexPath;
    case kTCMeasureData: return kFlexTime;
    // A refnum can be flattened only if it is the image type of the vision helper; any other one
    // falls through to the refusal below.
    case kTCRefnum:
        if (gVisionHelper && gVisionHelper->GetImageTD() == td)
            return kFlexImage;
        break;
    case kTCFunction: DBG_REPORT(kDWarn, "Really? There's a functionCode in here?"); break;
    case kTCPolyKQ: DBG_REPORT(kDWarn, "Really? There's a polyKQCode in here?"); break;
    default: break;
    }
    // Must not return, since there is no tag to give back for an unsupported type.
    RefuseFlex();
}

void FlexWriter::Type(const TDR& td, OrNull<const void*> datum, Place place, int32_t depth, int32_t mark)
{
    // The variant and measurement checks come before the switch because TagOf would refuse a
    // variant and would give kFlexTime to any measurement data, which is right for timestamps
    // only.
    if (td.IsJqVariant())
        return VariantType(VariantAt(datum), place, depth, mark);
    if (td.IsMDT() && !td.IsTimestamp())
        return MeasureDataType(TDRMeasureData(td), depth, mark);
    switch (td.GetTypeCode()) {
    case kTCArray: case kTCSubArray: return ArrayType(td, depth, mark);
    case kTCCluster: return ClusterType(TDRCluster(td), depth, mark);
    case kTCFixedPoint: return FixedPointType(TDRFixedPoint(td));
    default: m_out.Put16(TagOf(td));
    }
}

void FlexWriter::ArrayType(const TDR& td, int32_t depth, int32_t mark)
{
    const TDRArrayBase array(td);
    if (array.GetNumDims() > kFlexMaxDims) {
        DBG_REPORT(kDWarn, "JqVariantFlattenHelper: nDims too large.");
        RefuseFlex();
    }
    m_out.Put16(kFlexArray);
    m_out.Put16(array.GetNumDims());
    const FlexBytes::Length length(m_out);
    // Element types are described without a datum, so a variant element yields just the variant
    // tag and its actual type follows with each element's data.
    Type(array.GetEltTD(), nullptr, kInContainer, depth + 1, mark);
}

void FlexWriter::ClusterType(const TDRCluster& td, int32_t depth, int32_t mark)
{
    m_out.Put16(kFlexCluster);
    m_out.Put16(td.GetNumElts());
    for (uint32_t i = 0; i < td.GetNumElts(); i++) {
        // One length per element, closed at the end of each pass. An element described by a tag
        // alone takes 4 + 2 = 6 bytes.
        const FlexBytes::Length length(m_out);
        Type(td.GetEltTD(i), nullptr, kInContainer, depth + 1, mark);
    }
}

void FlexWriter::FixedPointType(const TDRFixedPoint& td)
{
    m_out.Put16(kFlexFixedPoint);
    m_out.Put8(td.Imp()->IsSigned() ? 0xFF : 0);
    m_out.Put8(td.IncludesOverflowStatus() ? 0xFF : 0);
    m_out.Put16(td.Imp()->WordLength());
    m_out.Put32(td.Imp()->IntegerWordLength());
}

void FlexWriter::MeasureDataType(const TDRMeasureData& td, int32_t depth, int32_t mark)
{
    // Writes the flavor as an attribute in front of the element type, unless an enclosing
    // measurement has already set the mark.
    if (mark == kNoMark) {
        mark = depth;
        m_out.Put16(kFlexAttribute);
        const FlexBytes::Length length(m_out);
        Name(kFlexMeasureDataMark);
        // The attribute's value is spelled out by hand: first the type, a cluster of a string and
        // an I16, then the data. Each 6 is an element length, four bytes for itself and two for
        // the tag.
        for (uint32_t part : {uint32_t(kFlexCluster), 2u})
            m_out.Put16(part);
        for (uint32_t part : {uint32_t(kFlexString), uint32_t(kFlexI16)}) {
            m_out.Put32(6);
            m_out.Put16(part);
        }
        m_out.Put32(3);
        // Four bytes for a string of length 3: the literal's terminating zero doubles as the pad
        // byte that keeps the data even.
        m_out.Put("MDT", 4);
        m_out.Put16(td.GetFlavor());
    }
    // With an outer measurement at depth 0, mark becomes 0 and is passed on. A measurement at
    // depth 2 inside it then writes no flavor, but as 2 > 0 it passes on kNoMark, so one nested
    // deeper still writes its own.
    Type(td.GetMDTElement(), nullptr, kInContainer, depth + 1, depth > mark ? kNoMark : mark);
}

void FlexWriter::Name(const std::string& name)
{
    m_out.Put16(kFlexAttributeName);
    const FlexBytes::Length length(m_out);
    m_out.Put16(kFlexString);
    m_out.Put32(uint32_t(name.size()));
    const size_t start = m_out.Size();
    m_out.Put(name.data(), name.size());
    // The pad byte counts in the enclosing length but not in the character count: "abc" stores 3
    // as its count, and the length is 4 + 2 + 4 + 4 = 14.
    m_out.PadSince(start);
}

void FlexWriter::Attributes(const JqVariant& variant)
{
    // Attributes go out in the reverse of the container's order.
    for (auto item = variant.GetAttributes().rbegin(); item != variant.GetAttributes().rend(); ++item) {
        m_out.Put16(kFlexAttribute);
        const FlexBytes::Length length(m_out);
        Name(item->first);
        const JqVariant* const value = item->second.get();
        // Value expects the address of a variant slot, hence the pointer to the local pointer. A
        // null value is written as an empty variant.
        Value(GetJqVariantTD(), &value);
    }
}

void FlexWriter::VariantType(OrNull<const JqVariant*> variant, Place place, int32_t depth, int32_t mark)
{
    // In these cases VariantData writes the inner type along with the data, so the conditions here
    // and there have to change together.
    if (place == kInContainer || m_forStream || !variant) {
        m_out.Put16(kFlexVariant);
        return;
    }
    Attributes(*variant);
    if (variant->GetType().IsJqVariant() || variant->GetType().IsVoid())
        m_out.Put16(kFlexVariant);
    else
        Type(variant->GetType(), variant->GetData(), kOnItsOwn, depth + 1, mark);
}

// Data

void FlexWriter::ScalarData(const FlexScalar& scalar, const void* datum)
{
    const auto* bytes = static_cast<const uint8_t*>(datum);
    for (int32_t word = 0; word < scalar.words; word++, bytes += scalar.wordSize)
        for (int32_t i = scalar.wordSize; i > 0; i--)
            m_out.Put8(bytes[i - 1]);
}

void FlexWriter::ExtendedData(const void* datum)
{
    // Extended numbers are held in memory as doubles and widened to 16 bytes only on output.
    uint8_t extended[16];
    Float64ToFloatExt(static_cast<const double*>(datum), extended);
    m_out.Put(extended, sizeof extended);
}

void FlexWriter::TimeData(const void* datum)
{
    const auto* const halves = static_cast<const uint64_t*>(datum);
    // The second 64-bit half goes first, then the first one.
    m_out.Put64(halves[1]);
    m_out.Put64(halves[0]);
}

void FlexWriter::FixedPointData(const TDRFixedPoint& td, const void* datum)
{
    uint64_t word = td.Imp()->Value(datum).Bits();
    // Only as many low bytes as the word length calls for are written, so the count may be odd;
    // Data adds the padding if asked to.
    for (int32_t left = FlexFixedPointBytes(td.Imp()->WordLength()); left > 0; left--, word >>= 8)
        m_out.Put8(uint8_t(word));
    if (td.IncludesOverflowStatus())
        m_out.Put8(td.GetOverflowStatus(datum) ? 0xFF : 0);
}

void FlexWriter::StringData(const TDR& td, const void* datum)
{
    LStrHandle own = nullptr;
    LStrHandle text = *static_cast<const LStrHandle*>(datum);
    // A substring has no string handle of its own to read, so it is first converted into a
    // temporary one, which this method must dispose of.
    if (td.IsSubStringOnly()) {
        OrThrow(td.CopyDataConvert(GetStringTD(), datum, &own, 0));
        text = own;
    }
    // Appending can throw when the buffer grows. The error is caught as a code so that the
    // temporary handle is disposed of first, and is raised again afterwards.
    const MgErr err = CodeOf([&] {
        m_out.Put32(LHStrLen(text));
        m_out.Put(LHStrBuf(text), LHStrLen(text));
        return kNoErr;
    });
    DSDisposeHandle(reinterpret_cast<UHandle>(own));
    OrThrow(err);
}

void FlexWriter::PathData(const void* datum)
{
    const ConstPath path = *static_cast<const ConstPath*>(datum);
    // A negative depth is treated as a path without names.
    const int32_t names = std::max(FDepth(path), 0);
    if (names > INT16_MAX)
        DBG_REPORT(kDWarn, "FlattenToKQFlexDataWorker: Path cnt too big for an int16");
    m_out.Put16(PathTypeCode(path));
    m_out.Put16(names);
    for (int32_t i = 0; i < names; i++) {
        uint8_t name[256];
        OrThrow(FGetPathComponent(path, i, name));
        // Each name is a Pascal string: the first byte holds the length, so a name of 5 characters
        // takes 6 bytes, and 256 bytes hold the longest possible one.
        m_out.Put(name, 1 + name[0]);
    }
}

void FlexWriter::ImageData(const TDR& td, const void* datum)
{
    std::string bytes;
    // TagOf itself refuses unsupported types, and it returns kFlexImage only when gVisionHelper is
    // set, so the order of this test protects the call after it.
    if (TagOf(td) != kFlexImage || gVisionHelper->FlattenImage(datum, &bytes))
        RefuseFlex();
    m_out.Put32(uint32_t(bytes.size()));
    m_out.Put(bytes.data(), bytes.size());
}

void FlexWriter::ArrayData(const TDR& td, OrNull<const void*> datum)
{
    const StridedData array(static_cast<const TDArrayBaseImp&>(*td.GetTDImpPtr()), datum);
    const TDR element(array.element);
    // All dimension sizes come first, then the elements without any count or separator between
    // them.
    for (int32_t i = 0; i < array.numDims; i++)
        m_out.Put32(array.dims[i].size);
    ForEachFlexElement(array, [&](const uint8_t* elt) {
        if (element.IsJqVariant()) {
            const FlexBytes::Length length(m_out);
            Value(element, elt);
        } else {
            // Elements such as booleans are packed without padding; Data evens out the array as a
            // whole. Three booleans in one dimension take 4 + 3 = 7 bytes, plus one pad byte.
            Data(element, elt, kInContainer, false);
        }
        return true;
    });
}

// Counterpart of VariantType. A missing or void variant becomes an empty value, 10 bytes long if
// it has no attributes: length, kFlexNothing and a zero. The last branch writes bare data, because
// there the inner type is already in the type description.
void FlexWriter::VariantData(OrNull<const JqVariant*> variant, Place place)
{
    if (!variant || variant->GetType().IsVoid()) {
        const FlexBytes::Length length(m_out);
        if (variant)
            Attributes(*variant);
        m_out.Put16(kFlexNothing);
        m_out.Put32(0);
    } else if (place == kInContainer || m_forStream || variant->GetType().IsJqVariant()) {
        const FlexBytes::Length length(m_out);
        if (place == kInContainer || m_forStream)
            Attributes(*variant);  // in these cases they weren't written with the type
        Value(variant->GetType(), variant->GetData());
    } else {
        Data(variant->GetType(), variant->GetData(), kOnItsOwn, true);
    }
}

// `pad` matters only for scalars, booleans and fixed-point numbers, which array elements leave
// unpadded. Strings, paths, images and arrays reach the end of the method and are always made
// even.
void FlexWriter::Data(const TDR& td, const void* datum, Place place, bool pad)
{
    const size_t start = m_out.Size();
    if (const FlexScalar* const scalar = FindScalar(td.GetTypeCode())) {
        ScalarData(*scalar, datum);
        if (pad)
            m_out.PadSince(start);
        return;
    }
    switch (PlainTypeCode(td.GetTypeCode())) {
    case kTCBoolean:
    case kTCFixedPoint:
        if (td.IsFixedPoint())
            FixedPointData(TDRFixedPoint(td), datum);
        else
            m_out.Put8(*static_cast<const uint8_t*>(datum) ? 0xFF : 0);
        if (pad)
            m_out.PadSince(start);
        return;
    case kTCBooleanU16: return m_out.Put16(*static_cast<const uint16_t*>(datum));
    case kTCFloatExt: return ExtendedData(datum);
    case kTCComplexExt:
        ExtendedData(datum);
        return ExtendedData(static_cast<const double*>(datum) + 1);
    case kTCJqVariant: return VariantData(VariantAt(datum), place);
    case kTCMeasureData:
        // Measurement data other than timestamps is written exactly as its underlying element; the
        // flavor appears only in the type.
        return td.IsTimestamp() ? TimeData(datum) : Data(TDRMeasureData(td).GetMDTElement(), datum, kInContainer, pad);
    case kTCCluster: {
        const TDRCluster cluster(td);
        // Cluster elements are each padded, even when the cluster is itself an array element.
        for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
            Data(cluster.GetEltTD(i), cluster.GetEltDataPtr(i, datum), kInContainer, true);
        return;
    }
    case kTCArray: case kTCSubArray: ArrayData(td, datum); break;
    case kTCString: case kTCTag: case kTCSubString: case kTCPict: StringData(td, datum); break;
    case kTCPath: PathData(datum); break;
    default: ImageData(td, datum);
    }
    m_out.PadSince(start);
}

}  // namespace

// Replaces the block instead of resizing it, so the old contents are lost. A smaller size without
// `shrink` keeps the block and the recorded size as they are. Size 0 leaves no block and returns
// kNoMemoryResult, as a failed allocation does.
int32_t CFQLBlobNoDispose::SetSize(int32_t size, bool shrink)
{
    if (size == m_size || (size < m_size && !shrink))
        return m_block ? 0 : kNoMemoryResult;
    // Checked only once the block really has to be replaced; a foreign block that is already large
    // enough can still be used.
    if (m_isForeign) {
        DBG_REPORT(kDWarnInternal, "CFQLBlobNoDispose::SetSize(): Trying to free a pointer we didn't allocate");
        return kFailedResult;
    }
    DSDisposePtr(m_block);
    m_block = size > 0 ? DSNewPtr(size) : nullptr;
    m_size = m_block ? size : 0;
    return m_block ? 0 : kNoMemoryResult;
}

std::string FlexTypeOfMeasureData(const TDR& measureDataTD)
{
    FlexBytes out;
    // Depth 1 and mark 0 are what MeasureDataType passes down from depth 0, so the result equals
    // the part of a full description that follows the flavor attribute.
    FlexWriter(out, false).Type(TDRMeasureData(measureDataTD).GetMDTElement(), nullptr, FlexWriter::kInContainer, 1, 0);
    return {out.Bytes().begin(), out.Bytes().end()};
}

MgErr JqVariantFlattenHelper(IFQBlob* blob, const TDR& type, OrNull<const void*> data, FlexParts parts)
{
    if (!blob || !(parts & (kFlexType | kFlexData)))
        return kArgErr;
    FlexBytes out;
    const MgErr err = CodeOf([&] {
        // The total length is filled in when the lambda ends, which has to happen before the
        // buffer is measured and copied below.
        const FlexBytes::Length length(out);
        FlexWriter writer(out, parts & kFlexStream);
        if (parts & kFlexType)
            writer.Type(type, data, FlexWriter::kOnItsOwn, 0, FlexWriter::kNoMark);
        if (parts & kFlexData)
            writer.Data(type, data, FlexWriter::kOnItsOwn, true);
        return kNoErr;
    });
    if (err)
        return err;
    // The blob isn't touched until flattening has succeeded, so a refused type leaves its contents
    // alone.
    if (const int32_t result = blob->SetSize(int32_t(out.Size()), true))
        return FlexErrorOf(result);
    void* const to = blob->GetWritePtr();
    if (!to)
        return kFailureErr;
    MoveBlock(out.Bytes().data(), to, out.Size());
    return kNoErr;
}

int32_t JqVariant::GetFlexDataStr(IFQBlob* packet) const
{
    // Flattens the held value under its own type, not as a variant around it, so this variant's
    // own attributes aren't included.
    return FlexResultOf(JqVariantFlattenHelper(packet, m_type, m_data, kFlexType | kFlexData));
}

MgErr JqVarToHYXFlex(const JqVariant* variant, void** block, OrNull<int32_t*> size)
{
    if (!variant || !block)
        return kArgErr;
    // The pointer handed out is used after this local blob is gone, so the function relies on the
    // blob type leaving its block allocated. On failure neither *block nor *size is set.
    CFQLBlobNoDispose blob;
    if (const int32_t result = variant->GetFlexDataStr(&blob))
        return result;
    *block = blob.GetWritePtr();
    if (size)
        *size = blob.GetSize();
    return kNoErr;
}

MgErr FlattenToKQFlexDataDLL(JqVariant** filledSlot, LStrHandle* text)
{
    if (!filledSlot || !*filledSlot || !text)
        return kArgErr;
    CFQLBlob blob(nullptr);
    if (const int32_t result = (*filledSlot)->GetFlexDataStr(&blob))
        return result;
    // Reached only after successful flattening, so an error leaves the caller's string as it was.
    return SetLStrHandleText(text, blob.GetReadPtr(), blob.GetSize());
}
