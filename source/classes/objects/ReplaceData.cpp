/*
 * Walks typed data recursively and hands each value of a user-defined class to a derived visitor,
 * which gives the value data of its own, counts it or converts it to another class. Visit chooses
 * the route by type and descends into variants, arrays and clusters; values inside a class value
 * are reached only if the visitor asks for them. For a whole unit the same visitors pass over its
 * data spaces, panel data and tags, and a data space that is using its values is reported to the
 * caller.
 */
#include "classes/objects/ReplaceData.h"
#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/FlatValues.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/OwnValues.h"
#include "exec/panel/StatusLock.h"
#include "platform/StackRoom.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/DSTM.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"
#include <optional>
#include <vector>

namespace {

// Visits all values of classes in some data. Derived classes decide what to do with each value.
class Walk : public IJqVariantVisitor {
public:
    // Returns true if there was a value of a class, or if the data may contain one later.
    bool Visit(const TDR& type, void* data)
    {
        if (type.IsUDClassInst()) {  // values may be nested to any depth
            Note(CodeOf([&] { WithStackLeft([&] { Note(VisitValue(type, static_cast<UDClassInstPtr*>(data))); }); }));
            return true;
        }
        if (type.IsJqVariant()) {
            if (const JqVariant* const variant = *static_cast<JqVariant**>(data))
                (void)VisitJqVariant(*variant, this);
            return true;
        }
        if (type.IsArray())
            return VisitArray(DataPtr(static_cast<UHandle*>(data), type));
        if (type.IsArrayInterface())
            DBG_REPORT(kDWarnInternal, "FindAndReplaceDataForUDClass_Recurse : array interface not handled");
        return type.IsClust() && VisitCluster(TDRCluster(type), static_cast<uint8_t*>(data));
    }
    int32_t VisitData(const TDR& type, OrNull<void*> data) override
    {
        if (data)
            Visit(type, data);
        return 1;
    }
    MgErr VisitAll(const TDR& type, void* data)
    {
        if (!data) {
            DBG_REPORT(kDWarnInternal, "NULL dsp cannot be handled. How did dsp become NULL?");
            return kArgErr;
        }
        Visit(type, data);
        return m_first;
    }
    MgErr FirstError() const { return m_first; }

protected:
    ~Walk() = default;
    // Visit doesn't look inside a class value by itself. An implementation that has to reach
    // nested values calls VisitPrivateData.
    virtual MgErr VisitValue(const TDR& type, UDClassInstPtr* value) = 0;

    // Visits the values inside a value.
    void VisitPrivateData(UDClassInstPtr* value)
    {
        // A value that still shares its class's default is skipped, because a change made through
        // it would reach everyone who shares that default. Null is tested first, as
        // IsDefaultDefault would report it.
        if (*value && !value->IsDefaultDefault())
            (void)Visit(value->GetClass()->GetAllLvlTDR(), value->GetData());
    }

private:
    // Keeps the first failure while the walk goes on: results 0, 5, 7 in this order leave 5.
    void Note(MgErr err) { m_first = m_first ? m_first : err; }

    bool VisitCluster(const TDRCluster& type, uint8_t* data)
    {
        bool found = false;
        // Visit stands before the ||, so that it runs for each element even after a value has been
        // found.
        for (uint32_t i = 0; i < type.GetNumElts(); i++)
            found = Visit(type.GetEltTD(i), data + type.GetEltOffset(i)) || found;
        return found;
    }

    // Skips arrays whose elements can't contain such values. The first element decides, as all have the same type.
    bool VisitArray(const DataPtr& array)
    {
        bool found = false;
        const DataEltPtr end = array.End();
        for (DataEltPtr element = array.Begin(); !(element == end); ++element) {
            // Asked inside the loop because an empty array has no element that could tell its
            // type.
            if (element == array.Begin() && !TDRMayContainUDClassData(element.GetTD(), nullptr))
                return false;
            found = Visit(element.GetTD(), element.GetData()) || found;
        }
        return found;
    }

    MgErr m_first = kNoErr;
};

class SeparatingWalk final : public Walk {
    MgErr VisitValue(const TDR&, UDClassInstPtr* value) override { return value->SeparateFromDefaultDefault(); }
};

class CountingWalk final : public Walk {
public:
    explicit CountingWalk(OrNull<const OMUDClass*> cls) : m_class(cls) {}
    int32_t Count() const { return m_count; }

private:
    MgErr VisitValue(const TDR&, UDClassInstPtr* value) override
    {
        m_count += value->GetClass() == m_class;
        VisitPrivateData(value);
        return kNoErr;
    }

    const OMUDClass* const m_class;
    int32_t m_count = 0;
};

// Converts a value whose class is exactly the old one as a whole, and searches the private data of
// other values.
class ReplacingWalk final : public Walk {
public:
    ReplacingWalk(OMUDClass* oldClass, OMUDClass* newClass) : m_old(oldClass), m_new(newClass) {}

private:
    MgErr VisitValue(const TDR& type, UDClassInstPtr* value) override
    {
        if (value->GetClass() == m_old)
            return Replace(type, value);
        VisitPrivateData(value);
        return kNoErr;
    }

    // The new class has to fit the declared type. With a type of Shape, a new class Circle that
    // descends from it may go in; with a type of Circle, a new class Shape may not. A new
    // placeholder fits any type, while a type whose class is a placeholder accepts only a new
    // placeholder.
    bool MayReplace(const OMUDClass& ofType) const
    {
        return m_new->IsPlaceholder() || (!ofType.IsPlaceholder() && (&ofType == m_new || ofType.IsAncestorOf(m_new)));
    }

    MgErr Replace(const TDR& type, UDClassInstPtr* value)
    {
        OMUDClass* ofType = nullptr;
        // Any failure becomes kMemErr, the one noted error that makes ReplaceClassValuesInDS
        // return false.
        if (AddOrGetClass(type, m_old->GetIdentity().GetContext(), &ofType, kFindOrMakePlaceholder))
            return kMemErr;
        const FoundClass held(ofType);
        // A value that shares the default has no data to carry over and takes the default of the
        // new class. If the new class doesn't fit the type, the value's data are given up and it
        // gets the default of the type's class.
        if (!MayReplace(*ofType) || value->IsDefaultDefault()) {
            value->PointToDefaultDefault(MayReplace(*ofType) ? m_new : ofType);
            return value->SeparateFromDefaultDefault();
        }
        // The conversion goes into a separate value, so the old one stays in place if it fails. On
        // success the swap leaves the old value in made, where it is released.
        UDClassInstPtr made;
        return UDClassInstPtr::SwapAndDeflate(&made, value, CopyThroughFlatData(*value, &made, m_new, kCorruptErr));
    }

    OMUDClass *const m_old, *const m_new;
};

}  // namespace

MgErr SeparateClassValues(const TDR& type, void* data) { return SeparatingWalk().VisitAll(type, data); }
MgErr ReplaceClassValues(OMUDClass* oldClass, OMUDClass* newClass, const TDR& type, void* data)
{
    return ReplacingWalk(oldClass, newClass).VisitAll(type, data);
}

int32_t CountClassValues(OrNull<const OMUDClass*> cls, const TDR& type, void* data)
{
    CountingWalk walk(cls);
    (void)walk.VisitAll(type, data);
    return walk.Count();
}

MgErr ReplaceDataVisitorFunction(const TDR& type, uint8_t* data, void* oldOMUDClass)
{
    auto* const cls = static_cast<OMUDClass*>(oldOMUDClass);
    return ReplaceClassValues(cls, cls->Successor(), type, data);
}

static void VisitEntry(Walk* walk, const TypeMapEntry& entry, DSHeader* header)
{
    if (HasDatum(entry))
        walk->Visit(entry.GetTD(), DSData(header, entry.GetDSOffset()));
}

// Takes no lock and doesn't ask whether values are at rest, so VisitUnit uses it only if the unit
// isn't in use, and for the source data.
static void VisitDataSpace(Walk* walk, OrNull<const DSTM*> typeMap, OrNull<DataSpace*> dataSpace)
{
    for (uint32_t i = 0; dataSpace && typeMap && i < typeMap->GetSize(); i++)
        VisitEntry(walk, typeMap->GetTME(i), dataSpace->Header());
}

// Returns the status of the panel element for each entry of the type map, or null for an entry that isn't the value of a panel element.
static std::vector<FPDCOStatus*> StatusOfEntries(DSHeader* header, OrNull<const DSTM*> typeMap)
{
    std::vector<FPDCOStatus*> status(typeMap ? typeMap->GetSize() : 0);
    // The cast to unsigned turns a negative index such as -1 into 4294967295, so one comparison
    // rejects both ends of the range.
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (const FPDCOInfoTableEntry* const element = DSFPElement(header, i); element && uint32_t(element->tmi) < status.size())
            status[uint32_t(element->tmi)] = DSFPStatus(header, element);
    return status;
}

// Returns false if the unit is running and is using its values.
static bool VisitAtRest(Walk* walk, OrNull<const DSTM*> typeMap, DSHeader* header)
{
    const std::vector<FPDCOStatus*> status = StatusOfEntries(header, typeMap);  // prepared first, to keep the wait of other threads short
    const OwnValues own(header);
    // AreAtRest is asked before each entry and again for the result. False can therefore mean that
    // some entries were already visited.
    for (uint32_t i = 0; own.AreAtRest() && i < status.size(); i++) {
        std::optional<StatusLock> holder;  // programs use global variables even if their unit isn't running
        if (status[i])
            holder.emplace(status[i]);
        VisitEntry(walk, typeMap->GetTME(i), header);
    }
    return own.AreAtRest();
}

static void VisitPanelData(Walk* walk, const FPDCODataInterface& panel)
{
    for (int32_t i = 0; i < panel.NumDCOs(); i++)
        for (void* const data : {panel.GetOperateDataPtr(i), panel.GetDefaultDataPtr(i), panel.GetOldDataPtr(i)})
            if (data)
                walk->Visit(*panel.GetOpDataTDR(i), data);
}

// The control of a class has the class's default value in a tag.
static void VisitTags(Walk* walk, OrNull<const TagDataTable*> tags)
{
    for (int32_t i = 0; tags && i < tags->Count(); i++)
        if (JqVariant* value = tags->ValueAt(i))
            walk->Visit(GetJqVariantTD(), &value);
}

// Calls leave for each data space that was using its values. Such a data space may have been
// visited in part.
template <class Leave> static void VisitUnit(Walk* walk, Gexon* unit, Leave leave)
{
    const bool isInUse = IsInUse(unit->m_execution.GetKQExecState());
    for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone) {
        if (each->Header()->unit != unit)  // clones of the unit are visited as units of their own
            continue;
        if (!isInUse)
            VisitDataSpace(walk, unit->m_dstm, each);
        else if (!VisitAtRest(walk, unit->m_dstm, each->Header()))
            leave(each);
    }
    if (GetSetting("sourceOnlyEnabled"))
        VisitDataSpace(walk, unit->m_dstmSrc, unit->m_srcDataBlock);
    VisitPanelData(walk, unit->m_fpData);
    VisitTags(walk, unit->m_tagData);
}

MgErr ReplaceClassValuesInKQ(Gexon* unit, OMUDClass* oldClass, std::set<const DataSpace*>* running)
{
    ReplacingWalk walk(oldClass, oldClass->Successor());
    // An error that ends the walk early takes precedence over those noted on the way. Data spaces
    // found before it are still in *running.
    const MgErr err = CodeOf([&] { VisitUnit(&walk, unit, [=](const DataSpace* dataSpace) { running->insert(dataSpace); }); });
    return err ? err : walk.FirstError();
}

bool ReplaceClassValuesInDS(DataSpace* dataSpace, OMUDClass* oldClass, OMUDClass* newClass)
{
    ReplacingWalk walk(oldClass, newClass);
    bool isAtRest = false;
    const MgErr err = CodeOf([&] { isAtRest = VisitAtRest(&walk, dataSpace->Header()->unit->m_dstm, dataSpace->Header()); });
    // Of the noted errors only kMemErr makes this fail; after kCorruptErr, for instance, the data
    // space counts as done.
    return isAtRest && !err && walk.FirstError() != kMemErr;
}

int32_t CountClassValuesInKQ(Gexon* unit, OrNull<const OMUDClass*> cls)
{
    CountingWalk walk(cls);
    // Data spaces in use are passed over without notice, so for a running unit the count may be
    // lower than the real number.
    VisitUnit(&walk, unit, [](const DataSpace*) {});
    return walk.Count();
}
