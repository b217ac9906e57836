/*
 * Reinterprets the flattened bytes of one value as a value of another type. TypeCast lets
 * MakeImage turn the source into an Image, then picks the way to store it by the destination's
 * type: ReadValue for records, otherwise FindRefnum, StoreDeclaredString, StoreArray or
 * StoreValue. An Image may just point into the source, which must then stay in place until the
 * value is stored. Readers and writers get the non-swapping order, so the bytes have the machine's
 * order. Text that is cast to a record of numbers first tries a shortcut without an Image.
 */
#include "data/space/TypeCast.h"
#include "components/IGexon.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatSizes.h"
#include "data/space/FlatString.h"
#include "data/space/PlainData.h"
#include "text/strings/LString.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/texts/TDStringBase.h"
#include <algorithm>
#include <vector>

// Kinds whose data are the same in memory and flattened, or are cast as if they were.
static bool IsRaw(const TDR& type)
{
    const TDTypeCode code = PlainTypeCode(type.GetTypeCode());
    return (code >= kTCInt8 && code <= kTCFloat64) || code == kTCBoolean || code == kTCFixedPoint || code == kTCRefnum;
}
static bool IsText(const TDR& type) { return type.IsStringOnly() || (type.IsStringBase() && !type.IsPath() && !type.IsSubType()); }
static bool PacksBoolean(const TDR& type, uint32_t version) { return version <= kLastBooleanU16Version && type.IsBool(); }

namespace {
// The flattened bytes. They are only copied if they differ from those of the source.
struct Image {
    const uint8_t* bytes = nullptr;
    uint32_t length = 0;
    AutoDSHandle<UHandle> own;

    // The new block is zeroed; StorePackedBooleans and PaddedInputBuf rely on that for the bytes
    // after the image.
    [[nodiscard]] MgErr Own(uint32_t size)
    {
        own.Reset(DSNewHClr(size));
        if (!own)
            return kMemErr;
        bytes = *own;
        length = size;
        return kNoErr;
    }
    [[nodiscard]] MgErr OwnCopy()
    {
        // Own replaces bytes and releases any block held before, so the old address is kept here
        // and must not lie in own.
        const uint8_t* const from = bytes;
        const MgErr err = Own(length);
        if (!err)
            MoveBlock(from, *own, length);
        return err;
    }
};

// One value, or the elements of an array.
struct Elements {
    TDR type;
    const uint8_t* first;
    int32_t count = 1, rowLength = 1;
};
}

// From the source

static MgErr FindElements(const TDR& type, const void* source, Elements* found)
{
    *found = {type, static_cast<const uint8_t*>(source)};
    if (!type.IsArray())
        return kNoErr;
    auto* const datum = const_cast<void*>(source);
    // For arrays, source is the handle itself and not the address of the variable that holds it;
    // an array object yields the handle in its slot.
    const UHandle array = type.IsArrayInterface() ? *OwnedArray(static_cast<IUnknown*>(datum)).GetSlot() : static_cast<UHandle>(datum);
    const int32_t dimensions = TDRNumDims(type);
    const int32_t* const sizes = array ? reinterpret_cast<int32_t*>(*array) : kNoSizes;
    int32_t tooMany;
    found->type = TDRArrayBase(type).GetEltTD();
    found->count = NArrayElts(dimensions, sizes, &tooMany);
    found->rowLength = sizes[dimensions - 1];
    found->first = array ? *array + found->type.AlignDatum(4 * dimensions) : nullptr;
    return tooMany ? kArgErr : kNoErr;
}

static MgErr PackBooleans(const Elements& from, Image* image)
{
    // Without elements rowLength can be 0, so this return also guards the division below.
    if (!from.count)
        return kNoErr;
    // Treats the array as rows of its last dimension: 2 x 3 x 10 Booleans have count 60 and
    // rowLength 10, which gives 6 rows of 10.
    const int32_t sizes[] = {from.count / from.rowLength, from.rowLength};
    if (const MgErr err = image->Own(2 * NPackedBoolWords(2, sizes, nullptr)))
        return err;
    return ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(*image->own), const_cast<uint8_t*>(from.first), from.count, from.rowLength, kTCBooleanU16);
}

// Shifts fixed-point numbers so that each begins with the first bit of its memory, whatever its word length
// is.
static MgErr AlignFixedPoint(const Elements& from, Image* image)
{
    // A word length of 16 gives a shift of 48, so the lowest 16 bits move to the top;
    // TypeCastFixFXP shifts them back by the same rule.
    const int32_t shift = 64 - TDRNumeric(from.type).WordLength(), size = from.type.DataSize();
    // Shifts a copy, since image still points into the source data, which must not change.
    if (const MgErr err = image->OwnCopy())
        return err;
    for (int32_t i = 0; i < from.count; i++)
        *reinterpret_cast<uint64_t*>(*image->own + i * size) <<= shift;
    return kNoErr;
}

static MgErr Flatten(const Elements& from, uint32_t version, Image* image)
{
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    writer.WriteData(from.type, from.first, from.count);
    if (const MgErr err = writer.GetError())
        return err;
    image->own.Reset(buffer.GetHandle(true));
    if (!image->own)
        return kMemErr;
    image->bytes = *image->own;
    image->length = DSGetHandleSize(image->own);
    return kNoErr;
}

static MgErr NameOfRefnum(const void* refnum, Image* image)
{
    AutoDSHandle<LStrHandle> name;
    const MgErr err = gReferenceManagerForTDCore->CopyRsrcObjNameToStr(refnum, name.Slot(), kVariableSize);
    // Without an error but also without a name, the image stays empty and the cast continues with
    // no bytes.
    if (err || !name)
        return err;
    image->bytes = (*name)->str;
    image->length = (*name)->cnt;
    // name is released on return, so the image needs its own bytes.
    return image->OwnCopy();
}

static MgErr MakeImage(const TDR& type, const void* source, uint32_t version, Image* image)
{
    // Text gives its characters without the length word, so nothing is copied or flattened. source
    // must not be null here; TypeCast has already dealt with that case.
    if (IsText(type)) {
        const auto text = static_cast<LStrHandle>(const_cast<void*>(source));
        image->bytes = (*text)->str;
        image->length = (*text)->cnt;
        return kNoErr;
    }
    if (type.IsSubType())
        return kFailureErr;
    Elements from;
    if (const MgErr err = FindElements(type, source, &from))
        return err;
    if (from.type.IsUDClassInst())
        return kFailureErr;
    if (type.IsRefnumTag())
        return NameOfRefnum(source, image);
    // Must come before the IsRaw test, which accepts Booleans too and would pass them on in their
    // memory form.
    if (PacksBoolean(from.type, version))
        return PackBooleans(from, image);
    if (!IsRaw(from.type))
        return Flatten(from, version, image);
    image->bytes = from.first;
    image->length = from.count * from.type.DataSize();
    return from.type.IsFixedPoint() ? AlignFixedPoint(from, image) : kNoErr;
}

// Into the destination

template <class T> static void ClampEnum(T* value, int32_t items)
{
    // With 3 items, 7 becomes 2 and 2 stays; without items the value becomes 0.
    if (*value >= uint32_t(items))
        *value = items ? items - 1 : 0;
}

static void TypeCastClampEnum(TDTypeCode code, void* datum, int32_t items)
{
    if (code == kTCEnumUInt32)
        ClampEnum(static_cast<uint32_t*>(datum), items);
    else if (code == kTCEnumUInt16)
        ClampEnum(static_cast<uint16_t*>(datum), items);
    else
        ClampEnum(static_cast<uint8_t*>(datum), items);
}

static void TypeCastFixFXP(const TDRNumeric& type, uint64_t* datum)
{
    const int32_t length = type.WordLength(), integerLength = type.IntegerWordLength(), unused = 64 - length;
    const bool isSigned = type.IsSigned();
    // Takes the number from the top bits of its memory: with word length 8, a top byte 0xFF
    // followed by zeros is shifted by 56 and gives -1 if signed or 255 if unsigned. The signed
    // shift keeps the sign.
    const FXP value = FXP::InitFromBits(isSigned ? int64_t(*datum) >> unused : *datum >> unused, length, integerLength, isSigned);
    // A number can fit the word length and still lie outside the range of the type, so it is
    // limited to that range.
    const FXP min = type.RangeMin(), max = type.RangeMax();
    *datum = FXP::ConvertFormat(std::clamp(value, min, max), length, integerLength, isSigned, kSaturate, kRoundHalfEven).Bits();
}

// Corrects bytes that are no valid value of the type.
static void KeepToType(const TDR& type, uint8_t* data, int32_t count)
{
    const int32_t size = type.DataSize(), code = type.GetTypeCode();
    if (type.HasEnum()) {
        const int32_t items = TDRBasicNumeric(type).GetEnum().GetNumStrings();
        for (int32_t i = 0; i < count; i++)
            TypeCastClampEnum(TDTypeCode(code), data + i * size, items);
    } else if (type.IsFixedPoint()) {
        const TDRNumeric number(type);
        for (int32_t i = 0; i < count; i++)
            TypeCastFixFXP(number, reinterpret_cast<uint64_t*>(data + i * size));
    }
}

static MgErr StorePackedBooleans(const Image& image, uint8_t* first, int32_t count)
{
    Image words;  // the image, filled up to a whole number of words
    // 3 bytes are rounded up to 4, so the last 16-bit word is complete and its missing byte is
    // zero.
    if (const MgErr err = words.Own((image.length + 1) & ~1u))
        return err;
    MoveBlock(image.bytes, *words.own, image.length);
    return ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(*words.own), first, count, count, kTCBoolean);
}

namespace {
// Reads the image, followed by zeros up to the size of the type's shortest value. Finding that size takes as
// long as reading a value, and few images are too short, so it is only done when bytes are missing.
class PaddedInputBuf : public MemInputBuf {
public:
    PaddedInputBuf(const Image& image, const TDR& type, uint32_t version)
        : MemInputBuf(image.bytes, image.length), m_image(image), m_type(type), m_version(version), m_first(image.bytes)
    {
    }
    // Pads only when a read asks for more than is left. If the image already has the shortest
    // size, the base class decides about the request.
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual, int32_t peek) override
    {
        if (!Has(n))
            if (const MgErr failure = Pad())
                return err = failure, nullptr;
        return MemInputBuf::GetDataPointer(n, err, actual, peek);
    }
    uint32_t GetBytesRead() override { return uint32_t(m_next - m_first); }
    uint32_t GetSize() override
    {
        (void)Pad();  // reading the missing bytes will return the error
        return MemInputBuf::GetSize();
    }

private:
    MgErr Pad()
    {
        // Saves the position as an offset, because the buffer may move to m_whole; m_next must
        // then point to the same byte there.
        const uint32_t read = GetBytesRead();
        const uint32_t needed = m_isPadded ? 0 : std::max(FlatSizeOfDefault(m_type, m_version, GetNonSwappingEndianizer()), 0);
        // Once padded, needed is 0 and this block isn't entered again. With a shortest size of 8
        // and an image of 5 bytes, 3 zeros follow; an image of 8 or more stays as it is.
        if (needed > m_image.length) {
            if (const MgErr err = m_whole.Own(needed))
                return err;
            MoveBlock(m_image.bytes, *m_whole.own, m_image.length);
            m_first = m_whole.bytes;
            m_next = m_first + read;
            m_end = m_first + needed;
        }
        m_isPadded = true;
        return kNoErr;
    }

    const Image& m_image;
    const TDR& m_type;
    const uint32_t m_version;
    const uint8_t* m_first;
    Image m_whole;
    bool m_isPadded = false;
};
}

static MgErr ReadValue(const TDR& type, const Image& image, OrNull<void*> datum, uint32_t version, OrNull<const JQContext*> context)
{
    PaddedInputBuf buffer(image, type, version);
    JQDataReader reader(&buffer, version, context, GetNonSwappingEndianizer(), 0);
    reader.ReadData(type, datum, 1);
    return reader.GetError();
}

// Reads the values. If they are longer than the shortest possible ones, the last elements remain unchanged.
static MgErr ReadValues(const TDR& type, OrNull<const void*> bytes, uint32_t length, void* data, int32_t count, uint32_t version,
                        OrNull<const JQContext*> context)
{
    MemInputBuf buffer(bytes, length);
    JQDataReader reader(&buffer, version, context, GetNonSwappingEndianizer(), 0);
    if (HasFixedSize(type)) {
        reader.ReadData(type, data, count);
        return reader.GetError();
    }
    // Stops at the end of the bytes even if count promises more values: with a shortest size of 4,
    // 12 bytes give count 3, but a first value that takes all 12 leaves the other two elements as
    // they were.
    for (int32_t i = 0; i < count && !reader.GetError() && (!i || uint32_t(buffer.GetBytesRead()) < length); i++)
        reader.ReadData(type, static_cast<uint8_t*>(data) + size_t(i) * type.DataSize(), 1);
    return reader.GetError();
}

static MgErr StoreArray(const TDR& type, const Image& image, UHandle* destination, uint32_t version, OrNull<const JQContext*> context)
{
    const TDRArrayBase array(type);
    const TDR element = array.GetEltTD();
    if (element.IsUDClassInst() || type.IsSubType() || array.Imp()->GetCapacity().kind != ArrayCapacity::kVariable)
        return kFailureErr;
    const bool packed = PacksBoolean(element, version), raw = IsRaw(element);
    const int32_t size = raw ? element.DataSize() : FlatSizeOfDefault(element, version, GetNonSwappingEndianizer());
    // Packed Booleans come 8 to a byte, with the length rounded up to whole words: 3 bytes give
    // 32. For other elements the division drops an incomplete rest: 10 bytes give two elements of
    // 4 bytes, and the last 2 bytes are not used. A size of 0 or less gives an empty array.
    const int32_t count = packed ? 8 * ((image.length + 1) & ~1u) : size > 0 ? image.length / size : 0;
    // Only the last dimension gets the count and the others are 1, so 12 elements in two
    // dimensions become 1 x 12.
    std::vector<int32_t> sizes(array.GetNumDims(), 1);
    sizes.back() = count;
    if (const MgErr err = SetArraySizes(array.Imp(), sizes.size(), destination, sizes.data()); err || !count)
        return err;
    uint8_t* const first = **destination + element.AlignDatum(4 * sizes.size());
    if (packed)
        return StorePackedBooleans(image, first, count);
    if (!raw)
        return ReadValues(element, image.bytes, image.length, first, count, version, context) ? kArgErr : kNoErr;
    MoveBlock(image.bytes, first, count * size);
    KeepToType(element, first, count);
    return kNoErr;
}

static MgErr StoreValue(const TDR& type, const Image& image, void* destination, uint32_t version, OrNull<const JQContext*> context)
{
    if (type.IsUDClassInst())
        return kFailureErr;
    // Tests the top bit of the first byte: 0x80 gives 1, 0x7F gives 0, and an empty image gives 0.
    if (PacksBoolean(type, version)) {
        *static_cast<uint8_t*>(destination) = image.length && *image.bytes >> 7;
        return kNoErr;
    }
    if (!IsRaw(type))
        return ReadValue(type, image, destination, version, context);
    // 2 bytes cast to a 4-byte number fill its first 2 bytes in memory and the rest becomes zero;
    // surplus bytes are ignored.
    const uint32_t size = type.DataSize(), taken = std::min(size, image.length);
    MoveBlock(image.bytes, destination, taken);
    ClearMem(static_cast<uint8_t*>(destination) + taken, size - taken);
    KeepToType(type, static_cast<uint8_t*>(destination), 1);
    return kNoErr;
}

static MgErr FindRefnum(const Image& name, const TDR& type, void* destination)
{
    AutoDSHandle<LStrHandle> text;
    if (const MgErr err = SetLStrHandleText(text.Slot(), name.bytes, name.length))
        return err;
    return gFindRefObjTDRProc(text ? *text : nullptr, destination, type);
}

// Casts text to a record of numbers, the most frequent case. Returns false if a type is something else or the
// text is too short.
static bool CastTextToNumbers(const TDR& from, const TDR& to, const void* source, void* destination, uint32_t version)
{
    const LStr* const text = from.IsStringOnly() ? *static_cast<const LStr* const*>(source) : nullptr;
    // A result of 0 leaves the destination untouched, so TypeCast can go on with the general way,
    // which pads short text with zeros.
    return text && text->cnt > 0 && UnflattenPlain(to, text->str, text->cnt, destination, version, GetNonSwappingEndianizer());
}

MgErr TypeCast(const DSTM* map, int32_t sourceTmi, int32_t destinationTmi, OrNull<const void*> handleOrDatum, void* destination, int32_t flags,
               OrNull<Gexon*> caller)
{
    const TDR &from = map->GetTME(sourceTmi).GetTD(), &to = map->GetTME(destinationTmi).GetTD();
    if (!handleOrDatum) {
        // Releases what the destination refers to before its bytes are cleared, since clearing
        // them first would lose the handles.
        to.DeflateDatum(destination, true);
        ClearMem(destination, to.DataSize());
        EmptyDatum(to, destination);
        return kNoErr;
    }
    const uint32_t version = flags & kUseOldFlatData ? kOldFlatDataVersion : kFlatDataVersion;
    const bool isRecord = to.IsClust();
    if (isRecord && CastTextToNumbers(from, to, handleOrDatum, destination, version))
        return kNoErr;
    Image image;
    if (const MgErr err = MakeImage(from, handleOrDatum, version, &image))
        return err;
    // If the destination is also the source, its block is released when the new value is stored, so copy the
    // bytes first.
    const bool isHandle = to.DataShapeZero();
    // An image with its own block no longer depends on the source, so it needs no second copy.
    if (!image.own && isHandle && *static_cast<void**>(destination) == handleOrDatum)
        if (const MgErr err = image.OwnCopy())
            return err;
    const JQContext* const context = caller ? Component<IGexon>::Get().GetContext(caller) : nullptr;
    if (isRecord)
        return ReadValue(to, image, destination, version, context);
    // Refnum tags are found by name; a source that is neither text nor such a refnum is stored
    // further down as bytes.
    if (to.IsRefnumTag() && (IsText(from) || from.IsRefnumTag()))
        return FindRefnum(image, to, destination);
    if (IsText(to))
        return StoreDeclaredString({image.bytes, int32_t(image.length), 1}, static_cast<LStrHandle*>(destination), TDRStringBase(to).GetSize());
    if (!to.IsArray())
        return StoreValue(to, image, destination, version, context);
    if (!to.IsArrayInterface())
        return StoreArray(to, image, static_cast<UHandle*>(destination), version, context);
    // The array inside the object is replaced through its slot, while the object itself stays in
    // the destination.
    OwnedArray object(*static_cast<IUnknown**>(destination));
    return object.GetError() ? kFailureErr : StoreArray(TDRArray(TDRArrayBase(to)), image, object.GetSlot(), version, context);
}
