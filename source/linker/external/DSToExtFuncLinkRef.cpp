/*
 * Writes the address of an external function into the data space of a unit that refers to it. The
 * data holds a place, which gives the offset of a record and the names of callbacks. PatchOffset
 * fills the record from the loaded function and UnPatchOffset clears it. Where the record can't be
 * reached, both leave the data alone and still return kNoErr.
 */
#include "linker/external/DSToExtFuncLinkRef.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "files/paths/PathFunctions.h"
#include "linker/units/DSLinkObj.h"
#include "linker/units/KQToKQBaseLinkRef.h"
#include <algorithm>

MgErr DSToExtFuncLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)ExtFuncLinkObj_Load(&err, Identity(), load);  // it binds this reference
    return err;
}

// Where the record lies is said by the unit's file.
DSToExtFuncLinkRef::Record* DSToExtFuncLinkRef::RecordAt(DataSpace* dataSpace, int32_t offset, LinkObj* refee) const
{
    // The place must pass its own check before it is read, and the offset found in it is then
    // tested for a whole Record. Null tells the callers to write nothing.
    if (!MayWrite(dataSpace, offset, sizeof(Place), refee))
        return nullptr;
    const int32_t place = DSDatum<Place>(dataSpace->Header(), offset)->record;
    if (DSOffsetInBounds(dataSpace, place, sizeof(Record)))
        return DSDatum<Record>(dataSpace->Header(), place);
    DBG_REPORT(kDWarn, "patching2 " << GetType() << " at bad offset(" << DbgFmtPStr(m_refer->Name()) << "," << DbgFmtHex(place) << ") with DS("
                                    << DbgFmtPStr(refee->Name()) << ")");
    return nullptr;
}

static void* FindNamed(const ExtFuncLinkObj& function, const PStr* name)
{
    // The first byte is the length. Example: for 4 followed by Init, the range from text + 1 to
    // text + 5 gives "Init". A missing or empty name gives null.
    const uint8_t* const text = name ? *name : nullptr;
    return text && text[0] ? function.Find(std::string(text + 1, text + 1 + text[0])) : nullptr;
}

static void MarkUnresolved(Gexon* unit)
{
    if (unit && !IgnoresMissingLibraries(unit->GetContext()) && !unit->IsBad())
        MarkKQLinkChanged(unit);
}

MgErr DSToExtFuncLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    Record* const record = RecordAt(dataSpace, offset, refee);
    if (!record)
        return kNoErr;
    const auto& function = *static_cast<ExtFuncLinkObj*>(refee);
    if (!function.Address()) {
        std::fill_n(reinterpret_cast<uint32_t*>(record), 6, 0);  // nobody may call into a library that is gone
        MarkUnresolved(dataSpace->Header()->unit);
        return kNoErr;
    }
    // The old path must be destroyed before the record is overwritten, because its handle is lost
    // then.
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
