/*
 * Rebuilds typed values from packets of the flex format. FlexReader first turns the type
 * description into a tree of FlexNode and then walks this tree to read the data into a cleared
 * datum, so ReadType has to come before ReadData. Attributes met among the types are only
 * remembered and are read when AttachAttributes runs. A variant inside the data gets a reader of
 * its own, one level deeper. Damaged input is refused by throwing; the entry points at the end
 * turn this into an error code, and values are built in temporary objects before the caller gets
 * them.
 */
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "hyx/StringBase.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/FlexData.h"
#include "types/core/variants/FlexFormat.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDString.h"
#include <utility>
#include <vector>

namespace {

// A part of a packet. Reading past its end is refused.
class FlexCursor {
public:
    // The cursor only points into the packet, so the bytes must outlive it and all parts taken
    // from it.
    FlexCursor(const uint8_t* bytes, size_t size) : m_at(bytes), m_end(bytes + size) {}

    const uint8_t* Take(uint64_t size)
    {
        // Comparing with the rest avoids computing an address past the end, which a large size
        // could make wrap around.
        if (size > Left())
            RefuseFlex(kCorruptErr);
        return std::exchange(m_at, m_at + size);
    }
    uint64_t TakeWord(int32_t size)
    {
        const uint8_t* const bytes = Take(size);
        uint64_t word = 0;
        // Goes from the last byte to the first, whatever the byte order of the machine: the bytes
        // 34 12 become 0x1234. At most 8 bytes fit.
        for (int32_t i = size; i > 0; i--)
            word = word << 8 | bytes[i - 1];
        return word;
    }
    uint8_t Take8() { return *Take(1); }
    uint16_t Take16() { return uint16_t(TakeWord(2)); }
    uint32_t Take32() { return uint32_t(TakeWord(4)); }
    // Takes a part that starts with its own length. The length includes the length field.
    FlexCursor TakePart()
    {
        const uint32_t size = Take32();
        // A length of 10 leaves 6 bytes of content. Below 4, the unsigned subtraction would wrap
        // around to a huge size.
        if (size < 4)
            RefuseFlex(kCorruptErr);
        return FlexCursor(Take(size - 4), size - 4);
    }
    // Skips the pad byte after an odd number of bytes. It may be missing at the end of a packet.
    void SkipPadSince(const uint8_t* start) { m_at += (m_at - start) & 1 && Left(); }
    const uint8_t* At() const { return m_at; }
    size_t Left() const { return m_end - m_at; }

private:
    const uint8_t *m_at, *m_end;
};

// A type as the packet describes it. Data of one descriptor can have several forms in the stream, so the tag is kept, too.
struct FlexNode {
    explicit FlexNode(FlexTag itsTag, const TDR& itsTD = TDR(), uint32_t size = 0) : tag(itsTag), td(itsTD), leastSize(size) {}

    FlexTag tag;
    TDR td;
    // ReadArray multiplies this by the number of elements to refuse impossible sizes before it
    // allocates, so it must never be too high. Too low is allowed.
    uint32_t leastSize;  // least size of the data in the stream
    const FlexScalar* scalar = nullptr;
    std::vector<FlexNode> parts;
};

struct FlexAttribute {
    std::string name;
    // Still unread. AttachAttributes moves this cursor, so it can run only once for each reader.
    FlexCursor value;
};

class FlexReader {
public:
    FlexReader(FlexReading options, int32_t level) : m_options(options), m_level(level)
    {
        // Variants and attributes can contain each other, so the level grows with each reader that
        // another one creates. This stops a small packet from using up the stack.
        if (level > kMaxDataLevels)
            RefuseFlex(kCorruptErr);
    }

    FlexNode ReadType(FlexCursor& types, int32_t depth = 0);
    // `datum` must be cleared.
    void ReadData(const FlexNode& node, FlexCursor& data, void* datum, bool pad);
    void AttachAttributes(JqVariant* owner);

private:
    void ReadExtensions(FlexCursor& types, int32_t* flavor);
    bool ReadFlavor(FlexCursor value, int32_t* flavor);
    FlexNode ReadArrayType(FlexCursor& types, int32_t depth);
    FlexNode ReadClusterType(FlexCursor& types, int32_t depth, int32_t flavor);
    FlexNode ReadFixedPointType(FlexCursor& types);

    void ReadScalar(const FlexScalar& scalar, FlexCursor& data, void* datum);
    void ReadExtended(FlexCursor& data, void* datum);
    void ReadText(FlexTag tag, FlexCursor& data, void* datum);
    void ReadPath(FlexCursor& data, void* datum);
    void ReadImage(FlexCursor& data, void* datum);
    void ReadArray(const FlexNode& node, FlexCursor& data, void* datum);
    void ReadFixedPoint(const FlexNode& node, FlexCursor& data, void* datum);
    void ReadVariant(FlexCursor& data, void* datum);

    FlexReading m_options;
    int32_t m_level;
    std::vector<FlexAttribute> m_attributes;
};

constexpr int32_t kMaxTypeDepth = 100;

// Types

const FlexScalar* FindFlexScalar(FlexTag tag)
{
    // These tags have no entry in the table and borrow one: 0x0303 is read as I32 and 0x0410 as
    // DBL. The node keeps the original tag.
    switch (int32_t(tag)) {  // other components distinguish these types
    case 0x0303: case 0x0304: case 0x0306: case 0x0307: tag = kFlexI32; break;
    default:
        if (tag >= 0x0404 && tag <= 0x04FF)
            tag = kFlexDBL;
    }
    for (const FlexScalar& scalar : kFlexScalars)
        if (scalar.tag == tag)
            return &scalar;
    return nullptr;
}

TDR ScalarTD(TDTypeCode typeCode)
{
    switch (typeCode) {
#define SCALAR_TD(Kind, Get) case kTC##Kind: return Get();
    TD_BASIC_NUMERIC_KINDS(SCALAR_TD)
#undef SCALAR_TD
    default: return TDR();
    }
}

FlexNode Leaf(FlexTag tag, const TDR& td, uint32_t leastSize)
{
    if (!td)
        RefuseFlex(kMemErr);
    return FlexNode(tag, td, leastSize);
}

FlexNode FlexReader::ReadType(FlexCursor& types, int32_t depth)
{
    // Counts arrays and clusters inside one type. Variants are counted by m_level instead, because
    // their types are part of the data.
    if (depth > kMaxTypeDepth)
        RefuseFlex(kCorruptErr);
    int32_t flavor = 0;
    ReadExtensions(types, &flavor);
    const FlexTag tag = FlexTag(types.Take16());
    if (const FlexScalar* const scalar = FindFlexScalar(tag)) {
        FlexNode node = Leaf(tag, ScalarTD(TDTypeCode(scalar->typeCode)), scalar->wordSize * scalar->words);
        node.scalar = scalar;
        return node;
    }
    switch (tag) {
    case kFlexVoid: case kFlexNothing: return Leaf(tag, GetVoidTD(), 0);
    case kFlexBoolean: return Leaf(tag, GetBoolTD(), 1);
    case kFlexBooleanU16: return Leaf(tag, TDRBooleanU16(nullptr), 2);
    case kFlexEXT: return Leaf(tag, GetfX(), 16);
    case kFlexCXT: return Leaf(tag, GetcX(), 32);
    case kFlexTime: return Leaf(tag, GetAbsTimeTD(), 16);
    case kFlexBytes16: return Leaf(tag, GetStringTD(), 16);
    case kFlexString: case kFlexOtherString: case kFlexWideString: return Leaf(tag, GetStringTD(), 4);
    case kFlexPicture: return Leaf(tag, GetPictTD(), 4);
    case kFlexPath: return Leaf(tag, GetPathTD(), 4);
    case kFlexVariant: return Leaf(tag, GetJqVariantTD(), 4);
    case kFlexArray: return ReadArrayType(types, depth);
    case kFlexCluster: return ReadClusterType(types, depth, flavor);
    case kFlexFixedPoint: return ReadFixedPointType(types);
    case kFlexImage:
        if (gVisionHelper)
            return Leaf(tag, gVisionHelper->GetImageTD(), 4);
        break;
    default: break;
    }
    if (tag >> 8 == 0x08)
        DBG_REPORT(kDWarn, "Can't handle other special types.");
    RefuseFlex();
}

// Reads the attributes before a type. The one that marks measurement data belongs to the type
// that follows, not to the variant, and sets `flavor`.
void FlexReader::ReadExtensions(FlexCursor& types, int32_t* flavor)
{
    // Looks ahead with a copy of the cursor, so `types` still stands in front of the tag when no
    // addition follows. ReadType takes that tag next.
    for (FlexCursor ahead = types; ahead.Left() >= 2 && ahead.Take16() & kFlexExtension; ahead = types) {
        const FlexTag tag = FlexTag(types.Take16());
        FlexCursor item = types.TakePart();
        if (tag != kFlexAttribute || item.Take16() != kFlexAttributeName)
            continue;
        FlexCursor name = item.TakePart();
        if (name.Take16() != kFlexString)
            continue;
        const uint32_t length = name.Take32();
        const std::string text(reinterpret_cast<const char*>(name.Take(length)), length);
        // ReadFlavor gets a copy of the cursor. If the value has another form, `item` is still
        // unread and is stored as an ordinary attribute.
        if (text == kFlexMeasureDataMark && ReadFlavor(item, flavor))
            continue;
        m_attributes.push_back({text, item});
    }
}

bool FlexReader::ReadFlavor(FlexCursor value, int32_t* flavor)
{
    // A reader of its own keeps attributes inside the value out of m_attributes, and the higher
    // level limits the recursion through ReadExtensions.
    FlexReader reader(m_options, m_level + 1);
    const FlexNode type = reader.ReadType(value);
    // The expected form is a cluster of a string and a 16-bit integer. The string is skipped, and
    // the integer is the flavor.
    if (type.tag != kFlexCluster || type.parts.size() != 2 || type.parts[0].tag != kFlexString || !type.parts[1].scalar ||
        type.parts[1].scalar->wordSize != 2)
        return false;
    const uint32_t length = value.Take32();
    const uint8_t* const start = value.Take(length);
    value.SkipPadSince(start);
    *flavor = value.Take16();
    return true;
}

FlexNode FlexReader::ReadArrayType(FlexCursor& types, int32_t depth)
{
    const int32_t dims = types.Take16();
    if (dims < 1 || dims > kFlexMaxDims) {
        DBG_REPORT(kDWarn, "JqVariantUnFlattenHelper: nDims too large.");
        RefuseFlex();
    }
    FlexCursor part = types.TakePart();
    // Even an empty array has one 4-byte size for each dimension, so three dimensions need at
    // least 12 bytes.
    FlexNode node(kFlexArray, TDR(), 4 * dims);
    node.parts.push_back(ReadType(part, depth + 1));
    node.td = TDRArray(dims, node.parts[0].td);
    return node;
}

// Returns the measurement type of that flavor, or `cluster` if the type in the stream has another form. Measurement data inside
// other measurement data have no mark of their own, so only the form in the stream decides.
static TDR MeasureDataTD(const TDR& cluster, int32_t flavor, std::string_view typeInStream)
{
    IMDTManagerForTDCore* const manager = gMDTManagerForTDCore;
    const TDR td = manager && manager->ToMDT(MeasureDataFlavor(int16_t(flavor))) ? manager->GetMeasureFlavoredTDR(MeasureDataFlavor(int16_t(flavor))) : TDR();
    if (!td)
        DBG_REPORT(kDWarnInternal, "Invalid flavor " << DbgFmtHex(uint16_t(flavor), "0x%04x"));
    // ReadData pairs the parts of the node with the fields of this type, so the measurement type
    // may be used only if its description equals the stream byte for byte.
    return td && FlexTypeOfMeasureData(td) == typeInStream ? td : cluster;
}

FlexNode FlexReader::ReadClusterType(FlexCursor& types, int32_t depth, int32_t flavor)
{
    FlexNode node(kFlexCluster);
    // ReadType has just taken the tag, so its two bytes lie directly before the cursor.
    // MeasureDataTD compares the description from there on.
    const uint8_t* const start = types.At() - 2;
    TDWCluster cluster(static_cast<const char*>(nullptr));
    for (int32_t left = types.Take16(); left > 0; left--) {
        FlexCursor part = types.TakePart();
        node.parts.push_back(ReadType(part, depth + 1));
        OrThrow(cluster.AppendEltTD(node.parts.back().td));
        // Pad bytes aren't counted. An I32 and a string give 4 + 4 = 8, which is still a lower
        // limit.
        node.leastSize += node.parts.back().leastSize;
    }
    node.td = cluster.CheckIn();
    if (flavor)
        node.td = MeasureDataTD(node.td, flavor, {reinterpret_cast<const char*>(start), size_t(types.At() - start)});
    return node;
}

FlexNode FlexReader::ReadFixedPointType(FlexCursor& types)
{
    const bool isSigned = types.Take8(), hasStatus = types.Take8();
    const int32_t wordLength = types.Take16(), integerWordLength = int32_t(types.Take32());
    if (integerWordLength > kFXPMetaMaxIWL) {
        DBG_REPORT(kDWarnInternal, "Received fixed point flex data packet with integer word length which doesn't fit in 16 bits.  Value: "
                                       << integerWordLength);
        RefuseFlex(kArgErr);
    }
    if (wordLength < 1 || wordLength > kMaxWordLength || integerWordLength <= kFXPMetaMinIWL) {
        DBG_REPORT(kDWarnInternal, "Received fixed point flex data packet with invalid word length (" << wordLength
                                       << ") or integer word length (" << integerWordLength << ").");
        RefuseFlex(kArgErr);
    }
    TDWFixedPoint td;
    td.SetEncoding(isSigned, wordLength, integerWordLength, kFXPInvalidPartLength);
    td.SetIncludeOverflowStatus(hasStatus);
    return Leaf(kFlexFixedPoint, td.CheckIn(), FlexFixedPointBytes(wordLength) + hasStatus);
}

// Data

void FlexReader::ReadScalar(const FlexScalar& scalar, FlexCursor& data, void* datum)
{
    auto* to = static_cast<uint8_t*>(datum);
    for (int32_t word = 0; word < scalar.words; word++, to += scalar.wordSize) {
        const uint8_t* const from = data.Take(scalar.wordSize);
        for (int32_t i = 0; i < scalar.wordSize; i++)
            to[i] = from[scalar.wordSize - 1 - i];
    }
}

void FlexReader::ReadExtended(FlexCursor& data, void* datum) { FloatExtToFloat64(data.Take(16), static_cast<double*>(datum)); }

void FlexReader::ReadText(FlexTag tag, FlexCursor& data, void* datum)
{
    auto* const text = static_cast<LStrHandle*>(datum);
    // kFlexBytes16 has no length field; its 16 bytes become a string as they are.
    const uint32_t length = tag == kFlexBytes16 ? 16 : data.Take32();
    if (tag != kFlexWideString) {
        OrThrow(SetLStrHandleText(text, data.Take(length), length));
        return;
    }
    std::u16string wide;
    // The length counts 16-bit units. It is widened first, because 0x80000000 times 2 would be 0
    // in 32 bits.
    FlexCursor units(data.Take(uint64_t(length) * 2), size_t(length) * 2);
    while (units.Left())
        wide += char16_t(units.Take16());
    const fq::hyx::String narrow(wide.data(), wide.size());  // characters that the system's code page lacks become "?"
    OrThrow(SetLStrHandleText(text, narrow.c_str(), int32_t(narrow.size())));
}

// `datum` may hold an empty path already.
void FlexReader::ReadPath(FlexCursor& data, void* datum)
{
    const PathCode type = PathCode(int16_t(data.Take16()));
    Path& path = *static_cast<Path*>(datum);
    path = OrThrow(type == kNotAPathCode ? FNotAPath(path) : FEmptyPath(path));
    if (type != kNotAPathCode)
        OrThrow(FSetPathType(path, type));
    for (int32_t left = data.Take16(); left > 0; left--) {
        const uint8_t* const name = data.Take(1);
        // A name starts with a byte for its length. Taking its characters here ensures that they
        // all lie in the packet before FAppendName reads them through the same pointer.
        data.Take(name[0]);
        OrThrow(FAppendName(path, name));
    }
}

void FlexReader::ReadImage(FlexCursor& data, void* datum)
{
    const uint32_t size = data.Take32();
    // ReadType refuses images if there is no helper, which is why it isn't tested here.
    OrThrow(gVisionHelper->UnFlattenImage(data.Take(size), size, datum));
}

void FlexReader::ReadArray(const FlexNode& node, FlexCursor& data, void* datum)
{
    const FlexNode& element = node.parts[0];
    const auto& type = static_cast<const TDArrayBaseImp&>(*node.td.GetTDImpPtr());
    std::vector<int32_t> sizes(type.NumDims());
    for (int32_t& size : sizes)
        if (size = int32_t(data.Take32()); size < 0)  // NArrayElts doesn't notice it if another size is 0
            RefuseFlex(kCorruptErr);
    int32_t overflow = 0;
    const int32_t count = NArrayElts(sizes.size(), sizes.data(), &overflow);
    // Refuses the array before memory is allocated. A million strings need at least 4,000,000
    // bytes in the packet. The 64-bit product can't overflow, since both factors have at most 32
    // bits.
    if (overflow || uint64_t(count) * element.leastSize > data.Left())
        RefuseFlex(kCorruptErr);
    OrThrow(SetArraySizes(&type, sizes.size(), static_cast<UHandle*>(datum), sizes.data()));
    const StridedData array(type, datum);
    if (array.HasElementData())
        ForEachFlexElement(array, [&](uint8_t* elt) {
            // Numbers in an array aren't padded one by one. Three U8 after one 4-byte size make 7
            // bytes, and ReadData skips a single pad byte after the array.
            ReadData(element, data, elt, false);
            return true;
        });
}

void FlexReader::ReadFixedPoint(const FlexNode& node, FlexCursor& data, void* datum)
{
    const TDRFixedPoint td(node.td);
    *static_cast<uint64_t*>(datum) = td.Imp()->Format().Extend(data.TakeWord(FlexFixedPointBytes(td.Imp()->WordLength())));
    if (td.IncludesOverflowStatus())
        td.SetOverflowStatus(datum, data.Take8());
}

void FlexReader::ReadData(const FlexNode& node, FlexCursor& data, void* datum, bool pad)
{
    const uint8_t* const start = data.At();
    // Must come before the switch: a borrowed tag such as 0x0303 has no case there and would be
    // read as a text.
    if (node.scalar) {
        ReadScalar(*node.scalar, data, datum);
    } else {
        switch (node.tag) {
        case kFlexVoid: return;
        case kFlexNothing: (void)data.Take32(); return;
        case kFlexBoolean: *static_cast<uint8_t*>(datum) = data.Take8() != 0; break;
        case kFlexBooleanU16: *static_cast<uint16_t*>(datum) = data.Take16(); return;
        case kFlexEXT: return ReadExtended(data, datum);
        case kFlexCXT:
            ReadExtended(data, datum);
            return ReadExtended(data, static_cast<double*>(datum) + 1);
        case kFlexTime:
            // The first word in the stream fills the second half of the datum, so these two lines
            // can't change places.
            static_cast<uint64_t*>(datum)[1] = data.TakeWord(8);
            static_cast<uint64_t*>(datum)[0] = data.TakeWord(8);
            return;
        case kFlexFixedPoint: ReadFixedPoint(node, data, datum); break;
        case kFlexVariant: return ReadVariant(data, datum);
        case kFlexCluster: {
            const TDRCluster layout(node.td.IsMDT() ? TDRMeasureData(node.td).GetMDTElement() : TDRCluster(node.td));
            for (uint32_t i = 0; i < node.parts.size(); i++)
                ReadData(node.parts[i], data, layout.GetEltDataPtr(i, datum), true);
            return;
        }
        // Arrays and texts skip their pad byte even inside an array, whatever `pad` says.
        case kFlexArray: ReadArray(node, data, datum); return data.SkipPadSince(start);
        case kFlexPath: ReadPath(data, datum); return data.SkipPadSince(start);
        case kFlexImage: ReadImage(data, datum); return data.SkipPadSince(start);
        default: ReadText(node.tag, data, datum); return data.SkipPadSince(start);
        }
    }
    // Only scalars, booleans and fixed-point numbers get here. A U8 in a cluster has a pad byte, a
    // U8 in an array hasn't.
    if (pad)
        data.SkipPadSince(start);
}

// A new datum that is released unless the caller takes it over.
class OwnDatum {
public:
    explicit OwnDatum(const TDR& td) : m_td(td), m_data(OrThrow(DSNewPClr(std::max(td.DataSize(), 1)))) {}
    ~OwnDatum()
    {
        // If reading throws halfway, the parts that were already read are released here.
        if (m_data)
            (void)m_td.DeflateDatum(m_data, 1);  // a destructor can't report the error
        DSDisposePtr(m_data);
    }
    OwnDatum(const OwnDatum&) = delete;
    void* Get() const { return m_data; }
    void* Release() { return std::exchange(m_data, nullptr); }

private:
    TDR m_td;
    void* m_data;
};

// Reads the packet of a variant: its attributes, the type of its value, the value.
void ReadVariantValue(FlexCursor& packet, FlexReading options, int32_t level, JqVariant* variant)
{
    FlexReader reader(options, level);
    const FlexNode node = reader.ReadType(packet);
    // A void type has no datum, so the variant gets no content. kFlexNothing still has four bytes
    // in the stream to pass.
    if (!node.td.IsVoid()) {
        const OwnDatum value(node.td);
        reader.ReadData(node, packet, value.Get(), true);
        // A variant directly inside this one is unwrapped: its content moves up by Swap, and
        // `value` disposes of the rest. An empty inner variant is a null pointer and leaves this
        // one as it is.
        JqVariant* const nested = node.td.IsJqVariant() && !(options & kFlexKeepNested) ? *static_cast<JqVariant**>(value.Get()) : nullptr;
        if (nested)
            variant->Swap(*nested);
        else if (!node.td.IsJqVariant() || options & kFlexKeepNested)
            OrThrow(variant->SetContents(value.Get(), node.td, kKeepAttributes | kExchangeData));
    } else if (node.tag == kFlexNothing) {
        (void)packet.Take32();
    }
    if (!(options & kFlexNoAttributes))
        reader.AttachAttributes(variant);
}

void FlexReader::ReadVariant(FlexCursor& data, void* datum)
{
    // A wrong end inside the part can't disturb what follows, because `data` has already passed
    // it. Unread bytes are therefore only reported.
    FlexCursor part = data.TakePart();
    auto variant = std::make_unique<JqVariant>();
    ReadVariantValue(part, m_options, m_level + 1, variant.get());
    if (part.Left())
        DBG_REPORT(kDWarn, "UnFlattenFromKQFlexDataWorker: screwed up on a variant!!!");
    // A null pointer stands for an empty variant, and the datum is already clear. Otherwise the
    // datum takes over the variant.
    if (!variant->IsEmpty())
        *static_cast<JqVariant**>(datum) = variant.release();
}

void FlexReader::AttachAttributes(JqVariant* owner)
{
    for (FlexAttribute& attribute : m_attributes) {
        JqVariant value;
        const JqVariant* const slot = &value;
        ReadVariantValue(attribute.value, m_options, m_level + 1, &value);
        OrThrow(owner->SetAttribute(attribute.name, &slot, GetJqVariantTD()));
    }
}

}  // namespace

static void ReadPacket(OrNull<TDR*> type, OrNull<void**> data, const FlexPacket& packet, FlexReading options, OrNull<JqVariant*> owner)
{
    FlexCursor types(packet.bytes, packet.size);
    (void)types.Take32();  // the length of the whole packet; `size` says as much
    FlexReader reader(options, 0);
    // The type is read even if only the data are wanted, because nothing else says how to read
    // them.
    const FlexNode node = reader.ReadType(types);
    if (data) {
        if (node.td.DataSize() < 1)
            RefuseFlex(kArgErr);
        OwnDatum value(node.td);
        FlexCursor apart(packet.data, packet.dataSize);
        // ReadType has left `types` at the first byte of the data, unless they are stored apart.
        reader.ReadData(node, packet.data ? apart : types, value.Get(), true);
        if (owner && !(options & kFlexNoAttributes))
            reader.AttachAttributes(owner);
        if (*data) {
            // The caller's datum takes over the handles with the bytes, so only the block is
            // freed. Release keeps the destructor of OwnDatum from releasing the handles as well.
            MoveBlock(value.Get(), *data, node.td.DataSize());
            DSDisposePtr(value.Release());
        } else {
            *data = value.Release();
        }
    }
    // Set last, so a failure before this leaves it untouched.
    if (type)
        *type = node.td;
}

MgErr UnFlattenFromKQFlexData(OrNull<TDR*> type, OrNull<void**> dataInOut, const FlexPacket& packet, FlexReading options, OrNull<JqVariant*> owner)
{
    if ((!type && !dataInOut) || !packet.bytes || packet.size < 0 || packet.dataSize < 0)
        return kArgErr;
    return CodeOf([&] { return ReadPacket(type, dataInOut, packet, options, owner), kNoErr; });
}

static MgErr ReadInto(JqVariant* variant, const uint8_t* bytes, uint32_t size)
{
    return CodeOf([&] {
        FlexCursor packet(bytes, size);
        (void)packet.Take32();
        // Reads into a new variant first, so a damaged packet leaves `variant` as it was.
        auto value = std::make_unique<JqVariant>();
        ReadVariantValue(packet, kFlexReadAll, 0, value.get());
        JqVariant* slot = value.get();
        OrThrow(variant->SetContents(&slot, GetJqVariantTD(), kKeepAttributes));
        return kNoErr;
    });
}

int32_t JqVariant::SetFlexDataStr(const IFQBlob* packet)
{
    const int32_t size = packet->GetSize();
    // Tests the sign before the cast, which would turn -1 into 4294967295.
    return FlexResultOf(size < 0 ? kArgErr : ReadInto(this, static_cast<const uint8_t*>(packet->GetReadPtr()), uint32_t(size)));
}

MgErr HYXFlexToJqVar(const uint8_t* bytes, uint32_t size, JqVariant** slot)
{
    if (!bytes || !size || !slot)
        return kArgErr;
    // A variant allocated here stays in the slot even if reading fails.
    const MgErr err = JqVariantAllocateIfNeeded(slot);
    return err ? err : ReadInto(*slot, bytes, size);
}
