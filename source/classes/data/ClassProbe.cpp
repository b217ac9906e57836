#include "classes/data/ClassProbe.h"
#include "classes/data/ClassLevels.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "text/strings/StringUtils.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDCompare.h"

namespace {

// Collects the levels of a value that show their data in a probe, one element for each.
class MatchUDClassProbe final : public OMClass::Visitor {
public:
    MatchUDClassProbe(const TDRCluster& probe, uint32_t position) : m_probe(probe), m_position(position) {}
    int32_t PreVisit(OMClass*) override { return m_matches; }
    void PostVisit(OMClass* visited, Bool32) override
    {
        const auto* const cls = static_cast<const OMUDClass*>(visited);
        if (!m_matches || cls->IsPrivateDataHidden() || !cls->GetOneLvlTDR().GetNumElts())
            return;
        m_matches = m_position < m_probe.GetNumElts() && !m_probe.GetEltTD(m_position).CmpTD(cls->GetOneLvlTDR(), kCmpForRefnum | kCmpAnyTypedef);
        m_position++;
    }
    bool MatchesAll() const { return m_matches && m_position == m_probe.GetNumElts(); }

private:
    const TDRCluster& m_probe;
    uint32_t m_position;
    bool m_matches = true;
};

class PopulateUDClassProbe final : public OMClass::Visitor {
public:
    PopulateUDClassProbe(const UDClassInstPtr& value, const TDRCluster& probe, void* destination, uint32_t position)
        : m_value(value), m_probe(probe), m_destination(destination), m_position(position)
    {
    }
    int32_t PreVisit(OMClass*) override { return !m_error; }
    void PostVisit(OMClass* visited, Bool32) override
    {
        const auto* const cls = static_cast<const OMUDClass*>(visited);
        const ClassLevel level{cls};
        const TDR element = m_probe.GetEltTD(m_position);
        if (m_error || cls->IsPrivateDataHidden() || !level.HasData() ||
            !PathRef::StringsEqual(StdStringFromPStr(element.GetName()), cls->GetIdentity().GetDelimitedName(), kIgnoreCase))
            return;
        const Temporarily context(&gCopyDataConvertSourceContextForProbe, cls->GetIdentity().GetContext());
        m_error = level.Type().CopyDataConvert(element, level.In(m_value.GetData()), m_probe.GetEltDataPtr(m_position, m_destination), kConvertForProbe);
        m_position++;
    }
    MgErr Error() const { return m_error; }

private:
    const UDClassInstPtr& m_value;
    const TDRCluster& m_probe;
    void* const m_destination;
    uint32_t m_position;
    MgErr m_error = kNoErr;
};

}  // namespace

bool IsProbeOfClass(OMUDClass* cls, const TDR& cluster)
{
    const TDRCluster probe(cluster);
    const bool showsName = cls->IsClassNameVisibleInProbe();
    if (!probe.GetNumElts() || (cls->IsAncestryOpaque() && !showsName) || (showsName && !probe.GetEltTD(0).IsStringBase()))
        return false;
    MatchUDClassProbe match(probe, showsName);
    (void)cls->Accept(&match);
    return match.MatchesAll();
}

MgErr CopyToClassProbe(const UDClassInstPtr& value, const ProbeCluster& cluster, void* destination)
{
    const TDRCluster probe(cluster);
    if (!probe.GetNumElts()) {
        DBG_REPORT(kDWarn, "Someone passed a non-cluster or empty cluster to PopulateUDClassProbe");
        return kFailureErr;
    }
    OMUDClass* const cls = value.GetClass();
    const bool hasName = probe.GetEltTD(0).IsString();
    PopulateUDClassProbe populate(value, probe, destination, hasName);
    if (cls)
        (void)cls->Accept(&populate);
    if (populate.Error() || !hasName)
        return populate.Error();
    const bool showsName = cls && cls->IsClassNameVisibleInProbe();
    return ConvertStdStringToLStr(showsName ? cls->GetIdentity().GetDelimitedName() : std::string(), static_cast<LStrHandle*>(probe.GetEltDataPtr(0, destination)));
}
