#include "classes/objects/ReplaceData.h"
#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/FlatValues.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "platform/StackRoom.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/DSTM.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"

namespace {

class Walk final : public IJqVariantVisitor {
public:
    Walk(OMUDClass* oldClass, OMUDClass* newClass, bool reset, int32_t* counter) : m_old(oldClass), m_new(newClass), m_reset(reset), m_counter(counter) {}

    // True: there was a value of a class, or may be one.
    bool Visit(const TDR& type, void* data)
    {
        if (type.IsUDClassInst()) {  // it may hold the next one, and so on
            Note(CodeOf([&] { WithStackLeft([&] { VisitValue(type, static_cast<UDClassInstPtr*>(data)); }); }));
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
            DBG_REPORT(kDWarn, "FindAndReplaceDataForUDClass_Recurse : array interface not handled");
        return type.IsClust() && VisitCluster(TDRCluster(type), static_cast<uint8_t*>(data));
    }
    int32_t VisitData(const TDR& type, void* data) override
    {
        if (data)
            Visit(type, data);
        return 1;
    }
    MgErr FirstError() const { return m_first; }

private:
    void Note(MgErr err) { m_first = m_first ? m_first : err; }

    bool VisitCluster(const TDRCluster& type, uint8_t* data)
    {
        bool found = false;
        for (uint32_t i = 0; i < type.GetNumElts(); i++)
            found = Visit(type.GetEltTD(i), data + type.GetEltOffset(i)) || found;
        return found;
    }

    // Elements of one type either all can hold such values or none can.
    bool VisitArray(const DataPtr& array)
    {
        bool found = false;
        const DataEltPtr end = array.End();
        for (DataEltPtr element = array.Begin(); !(element == end); ++element) {
            if (element == array.Begin() && !TDRMayContainUDClassData(element.GetTD(), nullptr))
                return false;
            found = Visit(element.GetTD(), element.GetData()) || found;
        }
        return found;
    }

    void Count(UDClassInstPtr* value)
    {
        *m_counter += m_reset || value->GetClass() == m_old;
        if (*value && !value->IsDefaultDefault())
            (void)Visit(value->GetClass()->GetAllLvlTDR(), value->GetData());
    }

    void VisitValue(const TDR& type, UDClassInstPtr* value)
    {
        if (!m_old && !m_new)
            Note(value->SeparateFromDefaultDefault());
        else if (m_counter)
            Count(value);
        else if (m_reset)
            Note(type.ResetToDefaultData(value));
        else if (value->GetClass() == m_old && m_old)
            Note(Replace(type, value));
        else if (*value && !value->IsDefaultDefault())
            (void)Visit(value->GetClass()->GetAllLvlTDR(), value->GetData());
    }

    bool MayReplace(const OMUDClass& ofType) const
    {
        return m_new->IsPlaceholder() || (!ofType.IsPlaceholder() && (&ofType == m_new || ofType.IsAncestorOf(m_new)));
    }

    MgErr Replace(const TDR& type, UDClassInstPtr* value)
    {
        OMUDClass* ofType = nullptr;
        if (AddOrGetClass(type, m_old->GetIdentity().GetContext(), &ofType, kFindOrMakePlaceholder))
            return kMemErr;
        const FoundClass held(ofType);
        if (!MayReplace(*ofType) || value->IsDefaultDefault()) {
            value->PointToDefaultDefault(MayReplace(*ofType) ? m_new : ofType);
            return value->SeparateFromDefaultDefault();
        }
        UDClassInstPtr made;
        return UDClassInstPtr::SwapAndDeflate(&made, value, CopyThroughFlatData(*value, &made, m_new, kCorruptErr));
    }

    OMUDClass *const m_old, *const m_new;
    const bool m_reset;
    int32_t* const m_counter;
    MgErr m_first = kNoErr;
};

}  // namespace

MgErr FindAndReplaceDataForUDClass_Recurse(OMUDClass* oldClass, OMUDClass* newClass, const TDR& type, void* data, int32_t* changed, int32_t reset, int32_t* counter)
{
    if (!data) {
        DBG_REPORT(kDWarn, "NULL dsp cannot be handled. How did dsp become NULL?");
        return kArgErr;
    }
    Walk walk(oldClass, newClass, reset, counter);
    if (walk.Visit(type, data) && changed)
        *changed = 1;
    return walk.FirstError();
}

MgErr ReplaceDataVisitorFunction(const TDR& type, uint8_t* data, void* oldClass)
{
    auto* const cls = static_cast<OMUDClass*>(oldClass);
    return FindAndReplaceDataForUDClass_Recurse(cls, cls->Successor(), type, data, nullptr, false, nullptr);
}

static void VisitDataSpace(Walk* walk, const DSTM* typeMap, DataSpace* dataSpace)
{
    for (uint32_t i = 0; dataSpace && typeMap && i < typeMap->GetSize(); i++)
        if (const TypeMapEntry& entry = typeMap->GetTME(i); HasDatum(entry))
            walk->Visit(entry.GetTD(), DSData(dataSpace->Header(), entry.GetDSOffset()));
}

static void VisitPanelData(Walk* walk, const FPDCODataInterface& panel)
{
    for (int32_t i = 0; i < panel.NumDCOs(); i++)
        for (void* const data : {panel.GetOperateDataPtr(i), panel.GetDefaultDataPtr(i), panel.GetOldDataPtr(i)})
            if (data)
                walk->Visit(*panel.GetOpDataTDR(i), data);
}

// The control of a class keeps its default value there.
static void VisitTags(Walk* walk, const TagDataTable* tags)
{
    for (int32_t i = 0; tags && i < tags->Count(); i++)
        if (JqVariant* value = tags->ValueAt(i))
            walk->Visit(GetJqVariantTD(), &value);
}

MgErr FindAndReplaceDataInKQ(Gexon* unit, OMUDClass* oldClass, bool reset, int32_t* counter)
{
    Walk walk(oldClass, oldClass->Successor(), reset, counter);
    if (counter)
        *counter = 0;
    for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone)
        if (each->Header()->unit == unit)  // clones of the unit are units themselves
            VisitDataSpace(&walk, unit->m_dstm, each);
    if (GetSetting("sourceOnlyEnabled"))
        VisitDataSpace(&walk, unit->m_dstmSrc, unit->m_srcDataBlock);
    VisitPanelData(&walk, unit->m_fpData);
    if (!reset)
        VisitTags(&walk, unit->m_tagData);
    return walk.FirstError();
}
