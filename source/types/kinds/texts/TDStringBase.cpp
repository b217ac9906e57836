/*
 * Implements what the text kinds share: the declared size as part of the type, and the life of a
 * datum that is an LStr handle or null. The size decides how data behave: variable strings grow
 * and may drop their handle, while bounded and fixed ones keep room for their full capacity.
 * Copying, resetting and converting all end in StoreCopy, which applies the size rules of the
 * destination. Reading applies the same rules in ReadString, after checking the length that the
 * input claims.
 */
#include "types/kinds/texts/TDStringBase.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/PlainWord.h"
#include <algorithm>

static constexpr int32_t kFlatSizeOfSize = 4;

// The cast is unchecked, so callers must first know that the type is derived from TDStringBaseImp.
static const TDStringBaseImp& StringBase(const TDImp& td) { return static_cast<const TDStringBaseImp&>(td); }
static LStrHandle TextOf(const void* datum) { return *static_cast<const LStrHandle*>(datum); }

// The type

void TDStringBaseImp::SetSize(DeclaredSize size)
{
    // The hash includes m_size, so a remembered value would be wrong after the change.
    ClearHash();
    m_size = size;
}

void TDWStringBase::SetSize(DeclaredSize size)
{
    if (m_td)
        static_cast<TDStringBaseImp*>(m_td.Get())->SetSize(size);
}

bool TDStringBaseImp::IsSameAs(const TDImp& other) const
{
    return this == &other || (TDImp::IsSameAs(other) && m_size == StringBase(other).m_size);
}

void TDStringBaseImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    // The instance may be null after the base call. Otherwise it needs the size set, since
    // NewInstance creates types of variable size.
    if (instance)
        static_cast<TDStringBaseImp&>(*instance).SetSize(m_size);
}

void TDStringBaseImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    if (instance)
        static_cast<TDStringBaseImp&>(*instance).SetSize(m_size);
}

// The added bytes are the int32 that FlattenTDPartsForSaving writes and ConstructTD reads, so the
// three must change together.
MgErr TDStringBaseImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += kFlatSizeOfSize;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDStringBaseImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI32(m_size);
    return kNoErr;
}

MgErr TDStringBaseImp::ConstructTD(TDDataReader* reader)
{
    SetSize(reader->ReadI32());
    return kNoErr;
}

int32_t TDStringBaseImp::CompareForSorting(const TDImp* other) const
{
    const int32_t others = StringBase(*other).m_size;
    // Two comparisons avoid the overflow that subtracting the sizes could cause. Size 8 against 3
    // gives 1 - 0 = 1, and 3 against 8 gives 0 - 1 = -1.
    return (m_size > others) - (m_size < others);
}

uint32_t TDStringBaseImp::CmpOwnKind(const TDImp* other) const
{
    if (other->GetTypeCode() != GetTypeCode())
        return kDiffType;
    return m_size == StringBase(*other).m_size ? 0u : kDiffSizes;
}

uint32_t TDStringBaseImp::CmpTextTD(const TDImp* other, CmpFlags flags) const
{
    const bool anySize = flags & kCmpAnySizes;
    uint32_t result = 0;
    // Strings and views match each other fully only with kCmpAnySizes, and a tag adds
    // kDiffSmaller. The last two branches return at once, so the cast below sees only strings,
    // views and tags.
    if (other->IsString())
        result = other->GetTypeCode() == GetTypeCode() || anySize ? 0 : kDiffSizes;
    else if (other->IsTag())
        result = kDiffSmaller | (IsSubStringOnly() ? kDiffSizes : 0);
    else if (other->IsRefnumTag())
        return kDiffConvert;
    else
        return flags & kCmpForRefnum && (other->IsNotifierRef() || other->IsQueueRef()) ? 0u : kDiffType;

    const int32_t others = StringBase(*other).m_size;
    if (m_size == others)
        return result;
    // Two different fixed sizes differ even with kCmpAnySizes: fixed 4 against fixed 8 gives
    // kDiffSizes, while variable against fixed 8 leaves the result as it is.
    if (IsFixedSize(m_size) && IsFixedSize(others))
        return kDiffSizes;
    return result | (anySize ? 0 : kDiffSizes);
}

// Data in memory

int32_t TDStringBaseImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

int32_t TDStringBaseImp::ReportUnsound(const void* datum) const
{
    DBG_REPORT(kDPrintf, "##VerifyData err " << DbgFmtHex(kBadStringData) << " at type=" << DbgFmtHex(GetTypeCode(), "0x%04x")
                                             << ", data=" << DbgFmtPtr(datum));
    return kBadStringData;
}

int32_t TDStringBaseImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const LStrHandle text = TextOf(datum);
    if (!text)
        return 0;
    // The order matters: the handle must be valid before its size is asked, and hold a header
    // before cnt is read. The checks also keep the subtraction from wrapping and a negative cnt
    // from becoming a large unsigned number.
    const bool isSound = DSIsValidHandle(text) && DSGetHandleSize(text) >= kLStrHeader && (*text)->cnt >= 0 &&
                         DSGetHandleSize(text) - kLStrHeader >= uint32_t((*text)->cnt);
    return isSound ? 0 : ReportUnsound(datum);
}

MgErr TDStringBaseImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    else if (TextOf(datum))
        return kNoErr;
    // Null already means the empty string, so nothing is allocated. With keep, a null datum does
    // get a handle, even if it holds just the header.
    if (!keep && Capacity() == 0)
        return kNoErr;
    // The memory is zeroed because a fixed string counts all of it as text. Fixed 10 starts with
    // cnt 10 and ten zero bytes, bounded 10 with cnt 0 and room for ten.
    const UHandle handle = DSNewHClr(Capacity() + kLStrHeader);
    if (!handle)
        return kMemErr;
    auto* const text = reinterpret_cast<LStrHandle>(handle);
    (*text)->cnt = IsFixedSize(m_size) ? Capacity() : 0;
    *static_cast<LStrHandle*>(datum) = text;
    return kNoErr;
}

MgErr TDStringBaseImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    if (!datum || datum >= datumEnd || !TextOf(datum))
        return 0;
    const LStrHandle text = TextOf(datum);
    const uint32_t size = DSGetHandleSize(text);
    if (dispose) {
        DSDisposeHandleAndClear(datum);
        return size;
    }
    // A fixed string keeps its length, so without disposal nothing is released and its characters
    // stay.
    if (IsFixedSize(m_size))
        return 0;
    (*text)->cnt = 0;
    // A bounded string is emptied but keeps its room. If shrinking a variable one fails, it's
    // still empty, but no bytes count as released.
    if (m_size != kVariableSize || DSSetHandleSize(text, kLStrHeader))
        return 0;
    return size - kLStrHeader;
}

MgErr TDStringBaseImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    // Only variable strings may lose their handle, as the others must keep their room. The whole
    // handle goes, because null is a valid empty string.
    if (keepElements || m_size != kVariableSize || !TextOf(datum) || DSGetHandleSize(TextOf(datum)) <= kLStrHeader)
        return 0;
    return DeflateData(datum, datumEnd, true);
}

MgErr TDStringBaseImp::StoreCopy(OrNull<LStrHandle> text, void* datum) const
{
    auto* const destination = static_cast<LStrHandle*>(datum);
    if (m_size == kVariableSize)
        return CopyLStr(text, destination);
    // CopyBndFixString gets a destination that already has full room, so a null datum is inflated
    // first.
    if (!*destination)
        if (const MgErr err = InflateDefData(destination, kForNewDatum, kClearsFirst))
            return err;
    return CopyBndFixString(text, destination, m_size);
}

MgErr TDStringBaseImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return StoreCopy(TextOf(source), destination);
}

// Storing a null text gives the empty value under the rules of the declared size, and creates the
// handle if a bounded or fixed datum has none.
MgErr TDStringBaseImp::ResetToDefaultData(void* datum) const { return StoreCopy(nullptr, datum); }

MgErr TDStringBaseImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    const TDTypeCode from = GetTypeCode(), to = destinationTD->GetTypeCode();
    if (from != to && !(from == kTCString && to == kTCTag) && !(from == kTCTag && to == kTCString))
        return RefuseConversion(this, destinationTD);
    // The destination's size applies, not this type's: 12 characters converted to a bounded size
    // of 8 leave 8.
    return StringBase(*destinationTD).StoreCopy(TextOf(source), destination);
}

// Flattened data

int32_t TDStringBaseImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // Counts the characters in use, not the room in the handle. A null handle still takes a
    // header.
    if (datum)
        return kLStrHeader + (TextOf(datum) ? (*TextOf(datum))->cnt : 0);
    return IsFixedSize(m_size) ? kLStrHeader + Capacity() : 0;
}

void TDStringBaseImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // Nonzero only for a fixed string without a datum. Its default is then written without
    // building one: for fixed 6, the length 6 and six zero bytes.
    const int32_t fixed = datum || !IsFixedSize(m_size) ? 0 : Capacity();
    if (fixed) {
        writer->WriteI32(fixed);
        writer->WriteZeros(fixed);
    } else {
        writer->WriteLStr(datum && TextOf(datum) ? *TextOf(datum) : nullptr);
    }
}

void TDStringBaseImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    if (datum)
        reader->SetError(ReadString(reader, static_cast<LStrHandle*>(datum)));
    else
        reader->Skip(reader->ReadU32());
}

// Checks that the input has `length` more bytes. Returns an error if it ends earlier.
static MgErr CheckLength(JQDataReader* reader, uint32_t length)
{
    constexpr uint32_t kSmall = 0x1000, kOfNoText = 0x200000;
    InputBuf* const buffer = reader->GetBuffer();
    // Keeps a wrong length from causing a large allocation. Up to 4096 bytes pass unchecked, since
    // they cost little. A length of 0x300000 that the buffer can't show to be there fails at once.
    if (length <= kSmall || buffer->Has(length) || (length <= INT32_MAX && length <= buffer->GetSize() - buffer->GetBytesRead()))
        return kNoErr;
    if (length > kOfNoText)
        return kFlattenedDataErr;
    reader->Skip(length);
    return reader->GetError();
}

// Resizes a text, or creates it. With isClear the memory is zero, so ReadString needn't clear
// what the characters don't use: that can be large.
static MgErr MakeRoom(LStrHandle* text, uint32_t room, bool isClear)
{
    const MgErr err = (isClear ? DSResizeHandleClr : DSSetHandleSizeOrNewHandle)(text, room + kLStrHeader);
    return err == kMemErr ? kNoMemoryForDataErr : err;
}

MgErr TDStringBaseImp::ReadString(JQDataReader* reader, LStrHandle* text) const
{
    const uint32_t length = reader->ReadU32();
    const uint32_t room = m_size == kVariableSize ? length : Capacity();
    // An empty result needs no handle. The characters are still skipped, because a capacity of 0
    // can meet a longer text in the input, and the reader must end up behind it.
    if (room == 0 && !*text) {
        reader->Skip(length);
        return kNoErr;
    }
    if (m_size != kVariableSize && *text && DSGetHandleSize(*text) != room + kLStrHeader)
        DBG_REPORT(kDWarn, "fixed/bounded str was preallocated to wrong size?");
    // Must come before MakeRoom, which for a variable string allocates as much as the input
    // claims.
    if (const MgErr err = CheckLength(reader, length))
        return err;
    // With 12 bytes in the input and bounded 8, 8 are read and 4 skipped. With 5 bytes and fixed
    // 8, 5 are read, 3 are zero and cnt becomes 8; bounded 8 would get cnt 5.
    const uint32_t taken = std::min(room, length);
    const bool isClear = !*text && taken < room;
    if (const MgErr err = MakeRoom(text, room, isClear))
        return err;

    // Fetched only now, because resizing may move the block.
    LStr* const string = **text;
    reader->ReadBytes(string->str, taken);
    if (!isClear && taken < room)
        ClearMem(string->str + taken, room - taken);
    if (taken < length)
        reader->Skip(length - taken);
    string->cnt = IsFixedSize(m_size) ? room : taken;
    return kNoErr;
}
