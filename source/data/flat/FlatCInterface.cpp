#include "data/flat/FlatCInterface.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "data/arrays/ArrayResize.h"
#include "data/space/FlatBuffer.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatStandardize.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDVoid.h"
#include <array>
#include <atomic>
#include <cstring>

static TDR Read(OrNull<const int16_t*> type) { return TDIterReadWrite::UnflattenTD(type, nullptr, gJQAPIVersion); }

// Callers ask about the same few types again and again. The first records found for a place are cached until
// the types service stops. Types that belong to a context are read each time, since the context may be closed
// earlier.
namespace {

template <class Word> Word WordAt(const void* record, uint32_t at)
{
    Word word;
    memcpy(&word, static_cast<const uint8_t*>(record) + at, sizeof word);
    return word;
}

class KnownType {
public:
    // Returns null if the type isn't cached. *free then receives the place where it can be kept, or null if
    // there is no room.
    static const TDR* Find(const int16_t* type, uint32_t size, KnownType** free);
    void Keep(const int16_t* type, uint32_t length, const TDR& td);

    static constexpr uint32_t kLongest = 120;

private:
    bool Is(const int16_t* type, uint32_t length) const;

    std::atomic_flag m_taken;
    uint32_t m_size = 0;
    uint8_t m_record[kLongest] = {};
    StaticTDHolder m_holder;
};

// Compares the records without a call of memcmp, which would take longer: they are short.
bool KnownType::Is(const int16_t* type, uint32_t length) const
{
    if (m_size != length)
        return false;
    uint32_t at = 0;
    for (; at + 8 < length; at += 8)
        if (WordAt<uint64_t>(m_record, at) != WordAt<uint64_t>(type, at))
            return false;
    at = length < 8 ? 0 : length - 8;
    return WordAt<uint32_t>(m_record, at) == WordAt<uint32_t>(type, at) && WordAt<uint32_t>(m_record, length - 4) == WordAt<uint32_t>(type, length - 4);
}

// Looks first at the type that was found last: callers that ask for a type's size mostly copy its data next.
// Three words of the record select one of 32 pairs of places, so two types with the same three words can both
// be kept.
const TDR* KnownType::Find(const int16_t* type, uint32_t size, KnownType** free)
{
    static constinit std::array<KnownType, 64> types{};
    static constinit std::atomic<const KnownType*> latest = &types[0];
    if (const KnownType* const known = latest.load(std::memory_order_relaxed); LoadFirst(known->m_holder.filled) && known->Is(type, size))
        return &known->m_holder.Get();
    const uint32_t mixed = (WordAt<uint32_t>(type, 0) * 31 + WordAt<uint32_t>(type, (size - 4) / 2)) * 31 + WordAt<uint32_t>(type, size - 4);
    const uint32_t first = mixed * 0x9E3779B1 >> 26;
    for (uint32_t second = 0; second < 2; second++) {
        KnownType& known = types[first ^ second];
        if (!LoadFirst(known.m_holder.filled)) {
            *free = &known;
            return nullptr;
        }
        if (known.Is(type, size)) {
            latest.store(&known, std::memory_order_relaxed);
            return &known.m_holder.Get();
        }
    }
    return nullptr;
}

void KnownType::Keep(const int16_t* type, uint32_t length, const TDR& td)
{
    if (!td || td.HoldsContext() || m_taken.test_and_set())
        return;
    memcpy(m_record, type, m_size = length);
    (void)RegisterStaticTD(&m_holder, td.GetTDImpPtr());
}

}  // namespace

static const TDR* FindKnown(OrNull<const int16_t*> type, KnownType** free)
{
    const uint32_t size = type ? uint16_t(type[0]) : 0;
    return size >= 4 && size <= KnownType::kLongest ? KnownType::Find(type, size, free) : nullptr;
}

// This is a separate function, so that the code for known types remains short.
[[gnu::noinline]] static const TDR& ReadAndKeep(const int16_t* type, OrNull<KnownType*> free, TDR& read)
{
    read = Read(type);
    if (free)
        free->Keep(type, uint16_t(type[0]), read);
    return read;
}

// Reads an unknown type into `read`, which lives until the end of the caller's statement.
static const TDR& TypeOf(const int16_t* type, TDR&& read = TDR())
{
    KnownType* free = nullptr;
    const TDR* const known = FindKnown(type, &free);
    return known ? *known : ReadAndKeep(type, free, read);
}

template <class Ask> [[gnu::noinline]] static auto AskNew(const int16_t* type, OrNull<KnownType*> free, Ask ask)
{
    TDR read;
    return ask(ReadAndKeep(type, free, read));
}

// For frequent questions. It is inlined, so that questions about known types need no further call.
template <class Ask> [[gnu::flatten]] static inline auto AskType(const int16_t* type, Ask ask)
{
    KnownType* free = nullptr;
    const TDR* const known = FindKnown(type, &free);
    return known ? ask(*known) : AskNew(type, free, ask);
}

static TDR TypeAt(int16_t** type, int32_t offset)
{
    return TypeOf(*type ? reinterpret_cast<const int16_t*>(reinterpret_cast<const uint8_t*>(*type) + offset) : nullptr);
}

int32_t AlignDatum(const int16_t* flatType, int32_t offset) { return TypeOf(flatType).AlignDatum(offset); }

// Comparison

static int32_t Compare(const int16_t* a, const int16_t* b) { return int32_t(TypeOf(a).CmpTD(TypeOf(b), 0)); }

int32_t CompareTD(int16_t** a, int16_t** b) { return Compare(*a, *b); }

static const int16_t* ThroughSingleClusters(OrNull<const int16_t*> type)
{
    FlatTD record = SkipTypedefs(FlatTD(type));
    while (record.TypeCode() == kTCCluster && record.U16(4) == 1)
        record = SkipTypedefs(record.Part(6));
    return reinterpret_cast<const int16_t*>(record.Start());
}

int32_t CompareTDForCopy(int16_t** a, int16_t** b) { return Compare(ThroughSingleClusters(*a), ThroughSingleClusters(*b)); }

int16_t* NthTDPtr(OrNull<int16_t*> flatType, int32_t index)
{
    return reinterpret_cast<int16_t*>(const_cast<uint8_t*>(NthTD(FlatTD(flatType), index)));
}

MgErr TDStandardize(int16_t* flatType, Bool32 toStandard)
{
    return flatType ? TDStandardize(reinterpret_cast<uint8_t*>(flatType), FlatTD(flatType).Size(), toStandard) : kArgErr;
}

int16_t* GetTypeFromJqVariant(OrNull<const JqVariant*> variant)
{
    if (!variant)
        return nullptr;
    return TDIterReadWrite::FlattenTD(variant->GetType() ? variant->GetType() : GetVoidTD());
}

// Data

MgErr CopyDataI16Ptr(const int16_t* flatType, const void* source, void* destination)
{
    if (!source || !destination)
        return kArgErr;
    return AskType(flatType, [=](const TDR& td) { return td.CopyData(source, destination, nullptr, 0); });
}

MgErr CopyData(int16_t** flatType, const void* source, void* destination) { return CopyDataI16Ptr(*flatType, source, destination); }

MgErr ResetToDefaultData(int16_t** flatType, void* datum) { return datum ? TypeOf(*flatType).ResetToDefaultData(datum) : kArgErr; }

int32_t DataSize(int16_t** flatType)
{
    return AskType(*flatType, [](const TDR& td) { return td.DataSize(); });
}

int32_t DeflateData(int16_t** flatType, OrNull<void*> start, void* end) { return TypeOf(*flatType).DeflateData(start, end, true); }

int32_t DeflateSubData(int16_t** flatType, OrNull<void*> start, void* end) { return TypeOf(*flatType).DeflateData(start, end, false); }

int32_t DeflateSubData_Old(int16_t** flatType, int32_t typeOffset, OrNull<void*> start, void* end)
{
    return TypeAt(flatType, typeOffset).DeflateData(start, end, false);
}

int32_t FlatSize(int16_t** flatType, OrNull<const void*> datum) { return FlatSizeTDR(TypeOf(*flatType), datum, gJQAPIVersion); }

void* FlattenData(void* buffer, int16_t** flatType, OrNull<const void*> datum) { return FlattenDataToBuffer(buffer, TypeOf(*flatType), datum,
    gJQAPIVersion); }

// Sizes

MgErr SetArraySize(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count)
{
    return count < 0 ? kArgErr : SetArraySizeFromTDR(TypeAt(flatType, typeOffset), dimensions, array, count, false);
}

MgErr SetArraySzAndInflateNewElt(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count)
{
    return count < 0 ? kArgErr : SetArraySzAndInflateNewEltTDR(TypeAt(flatType, typeOffset), dimensions, array, count);
}

MgErr VectorResize(int16_t** elementType, UHandle* array, OrNull<UHandle> sizeOf)
{
    return TDRVectorResize(TypeOf(*elementType), array, reinterpret_cast<int32_t**>(sizeOf));
}

// Resizes an array whose handle the caller keeps: the handle must be neither created nor freed here.
static MgErr SetArraySizeOf(UHandle array, const TDRArrayBase& td, int32_t count)
{
    return SetArraySizeFromTDR(td.GetEltTD(), td.GetNumDims(), &array, count, true);
}

MgErr CINSetArraySize(OrNull<UHandle> array, const int16_t* cluster, int32_t elmtNum, int32_t count)
{
    const TDRCluster td(TypeOf(cluster));
    const int32_t elements = td.GetNumElts();
    if (elmtNum < 0 || elmtNum >= elements) {
        DBG_REPORT(kDWarnInternal, "CINSetArraySize: elmtNum " << elmtNum << " out of range 0 <= elmtNum < " << elements);
        return kArgErr;
    }
    const TDR element = td.GetEltTD(elmtNum);
    if (!element.IsArrayBase() && !element.IsStringBase()) {
        DBG_REPORT(kDWarnInternal, "CINSetArraySize: non-array detected, type=" << DbgFmtHex(element.GetTypeCode(), "0x%04x"));
        return kArgErr;
    }
    if (!array || count < 0)
        return array || count ? kArgErr : kNoErr;
    return element.IsArrayBase() ? SetArraySizeOf(array, TDRArrayBase(element), count) : DSSetHandleSize(array, uint32_t(count) + 4);
}
