#include "links/external/DSToExtFuncLinkRef.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/DataPlaces.h"
#include "files/paths/PathFunctions.h"
#include "types/kinds/texts/TDPath.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQToKQBaseLinkRef.h"
#include <algorithm>
#include <cstddef>

DSToExtFuncLinkRef::DSToExtFuncLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets)
    : LinkRefKindTo(refee, refer, offsets)
{
    for (int32_t offset : offsets)
        ClearRecord(refer->GetDS(), offset);
}

int32_t DSToExtFuncLinkRef::InsertOffset(int32_t offset)
{
    if (m_offsets.Find(offset) < 0)
        ClearRecord(m_refer->GetDS(), offset);
    return DataSpaceLinkRef::InsertOffset(offset);
}

static constexpr int32_t kPlaceOfPath = offsetof(ExtFuncRecord, path);

static bool OwnsPath(const DataSpace* dataSpace, int32_t record) { return HasDatumAt(dataSpace, record + kPlaceOfPath, GetPathTD()); }

bool DSToExtFuncLinkRef::IsRecordAt(const DataSpace* dataSpace, int32_t place)
{
    constexpr int32_t kBehindPath = kPlaceOfPath + sizeof(PathRef*);
    return IsPlainBlockAt(dataSpace, place, sizeof(Record)) ||
           (DSOffsetInBounds(dataSpace, place, sizeof(Record)) && IsPlainBlockAt(dataSpace, place, kPlaceOfPath) && OwnsPath(dataSpace, place) &&
            IsPlainBlockAt(dataSpace, place + kBehindPath, sizeof(Record) - kBehindPath));
}

// Clears the record, because saved values are meaningless after a load, above all the address of a path. Only a path that the data space's types
// describe was made with the data space.
void DSToExtFuncLinkRef::ClearRecord(DataSpace* dataSpace, int32_t offset)
{
    Record* const record = RecordAt(dataSpace, offset, nullptr);
    if (!record)
        return;
    if (OwnsPath(dataSpace, DSDatum<Place>(dataSpace->Header(), offset)->record))
        FDestroyPath(&record->path);
    *record = {};
}

MgErr DSToExtFuncLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)ExtFuncLinkObj_Load(&err, Identity(), load);  // loading binds this reference
    return err;
}

// Returns the record at `offset`, which comes from the unit's file and may be wrong.
DSToExtFuncLinkRef::Record* DSToExtFuncLinkRef::RecordAt(DataSpace* dataSpace, int32_t offset, OrNull<LinkObj*> refee) const
{
    if (!MayWrite(dataSpace, offset, sizeof(Place), refee))
        return nullptr;
    const int32_t place = DSDatum<Place>(dataSpace->Header(), offset)->record;
    if (IsRecordAt(dataSpace, place))
        return DSDatum<Record>(dataSpace->Header(), place);
    if (refee)
        DBG_REPORT(kDWarn, "patching2 " << GetType() << " at bad offset(" << DbgFmtPStr(m_refer->Name()) << "," << DbgFmtHex(place)
                                        << ") with DS(" << DbgFmtPStr(refee->Name()) << ")");
    return nullptr;
}

static std::string PascalText(const uint8_t* text, uint32_t size) { return size && text[0] < size ? std::string(text + 1, text + 1 + text[0]) : std::string(); }

// Reads a name from the unit's file, which may be damaged. Texts in files begin with a count of four bytes, which a Pascal string may
// follow.
static std::string NameIn(OrNull<const PStr*> handle)
{
    const uint32_t size = handle && !DSCheckHandle(handle) ? DSGetHandleSize(handle) : 0;
    const uint8_t* const bytes = size ? *handle : nullptr;
    if (size <= sizeof(int32_t) || bytes[0])
        return PascalText(bytes, size);
    const uint32_t length = std::min(ReadBE32(bytes), size - uint32_t(sizeof(int32_t)));
    const uint8_t* const text = bytes + sizeof(int32_t);
    return length && text[0] == length - 1 ? PascalText(text, length) : std::string(text, text + length);
}

static void* FindNamed(const ExtFuncLinkObj& function, OrNull<const PStr*> handle)
{
    const std::string name = NameIn(handle);
    return name.empty() ? nullptr : function.Find(name);
}

static bool NeedsLibraries(OrNull<const Gexon*> unit) { return unit && !IgnoresMissingLibraries(unit->GetContext()); }

static void MarkUnresolved(Gexon* unit)
{
    if (NeedsLibraries(unit) && !unit->IsBad())
        MarkKQLinkChanged(unit);
}

// Returns true if the function is missing, which can happen although its library is loaded.
bool DSToExtFuncLinkRef::PatchStatusBad() const
{
    const auto* const function = static_cast<const ExtFuncLinkObj*>(m_refee);
    return function ? !function->Address() && NeedsLibraries(m_refer->GetDS()->Header()->unit) : LinkRefKindTo::PatchStatusBad();
}

MgErr DSToExtFuncLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    Record* const record = RecordAt(dataSpace, offset, refee);
    if (!record)
        return kNoErr;
    const auto& function = *static_cast<ExtFuncLinkObj*>(refee);
    if (!function.Address()) {
        std::fill_n(reinterpret_cast<uint32_t*>(record), 6, 0);  // no code may call into an unloaded library
        MarkUnresolved(dataSpace->Header()->unit);
        return kNoErr;
    }
    FDestroyPath(&record->path);
    *record = {};
    record->function = function.Address();
    const Place* const place = DSDatum<Place>(dataSpace->Header(), offset);
    std::transform(std::begin(place->names), std::end(place->names), record->callbacks, [&](const PStr* name) { return FindNamed(function, name); });
    return kNoErr;
}

MgErr DSToExtFuncLinkRef::UnPatchOffset(DataSpace* dataSpace, int32_t offset)
{
    if (Record* const record = m_refee ? RecordAt(dataSpace, offset, m_refee) : nullptr)
        std::fill_n(reinterpret_cast<uint32_t*>(record), 6, 0);
    return kNoErr;
}
