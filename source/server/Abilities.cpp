#include "server/Abilities.h"
#include "core/DebugStream.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

// -- The kinds

static constexpr GAbilityParamInfo kMap[] = {{"Map Directory", false}, {"Map", true}};
static constexpr GAbilityParamInfo kMutateObject[] = {
    {"Diagram", false, GetJQDiagramObjRefTD}, {"ObjRef", false, GetJQGenericObjRefTD}, {"Kind", false, GetStringTD},
    {"Information", false, GetStringTD},      {"Replace?", true, GetBoolTD},
};
static constexpr GAbilityParamInfo kReplaceObject[] = {
    {"XRef (Original Diagram)", false, GetJQHexletObjRefTD},
    {"XRef (Scratchpad Diagram)", false, GetJQHexletObjRefTD},
    {"Scratchpad Diagram (Contains Hexlet)", false, GetJQDiagramObjRefTD},
    {"Action", true, GetuL},
    {"Custom Warning To Issue", true, GetStringTD},
    {"Custom Label", true, GetStringTD},
};
static constexpr GAbilityParamInfo kChangeState[] = {
    {"XRef", false, GetJQHexletObjRefTD},
    {"Version-State Cluster In", false, GetVersionStateClustTD},
    {"Action", true, GetuL},
    {"Version-State Cluster Out", true, GetVersionStateClustTD},
    {"Custom Warning To Issue", true, GetStringTD},
    {"Custom Label", true, GetStringTD},
};

static constexpr GAbilityInfo kAbilities[] = {
    {kXMutationMapAbility, "XMutationMapAbility", kMap},
    {kXMutateObjectAbility, "XMutateObjectAbility", kMutateObject},
    {kXSFPMapAbility, "XSFPMapAbility", kMap},
    {kXSFPReplaceObjectAbility, "XSFPReplaceObjectAbility", kReplaceObject},
    {kXSFPChangeStateAbility, "XSFPChangeStateAbility", kChangeState},
    {kStateAbility, "State", {}, 1, "XTD.ctl"},
};

std::unique_ptr<GAbility> CreateGAbility(GAbilityKind kind)
{
    for (const GAbilityInfo& info : kAbilities)
        if (info.kind == kind)
            return std::make_unique<GAbility>(info);
    return nullptr;
}

// -- One ability

GAbility::GAbility(const GAbilityInfo& info) : m_info(&info)
{
    for (const GAbilityParamInfo& param : info.params)
        m_params.push_back({&param, param.type ? param.type() : TDR()});
}

void GAbility::SetTypes(GAbilityParamInfo::Kind kind, const TDR& type)
{
    for (Param& param : m_params)
        if (param.info->kind == kind)
            param.type = type;
}

// A pattern number holds the orientation in its low bits; the first pattern has the number 4800.
bool GAbility::FitsPane(const TDRFunction& pane) const
{
    constexpr int32_t kFirstPattern = 4800;
    const int32_t pattern = pane.GetConPanePattern();
    return (m_info->pattern < 0 || m_info->pattern == (pattern >> 3) + kFirstPattern) &&
           (m_info->orientation < 0 || m_info->orientation == (pattern & 7));
}

std::vector<GAbilityFault::Code> GAbility::Check(const Param& param, const TDRFunction& pane) const
{
    const TDR terminal = param.terminal < 0 ? TDR() : TDRMultiContainer(pane).GetEltTD(uint32_t(param.terminal));
    std::vector<GAbilityFault::Code> faults;
    if (!terminal || terminal.IsVoid()) {
        if (!IsLeftOut(param))
            faults.push_back(GAbilityFault::kMissing);
        return faults;
    }
    if (IsLeftOut(param))
        faults.push_back(GAbilityFault::kNotWanted);
    if (param.type && terminal.CmpTD(param.type, kCmpAnyTypedef))
        faults.push_back(GAbilityFault::kOtherType);
    if (param.info->isOutput != pane.IsOutputTerminal(uint32_t(param.terminal)))
        faults.push_back(GAbilityFault::kOtherDirection);
    return faults;
}

bool GAbility::ValidateParamsAndGetErrors(const TDRFunction& paneOrNone, OrNull<std::vector<GAbilityFault>*> faults)
{
    std::vector<GAbilityFault> found;
    if (!paneOrNone)
        return false;
    if (!FitsPane(paneOrNone))
        found.push_back({GAbilityFault::kOtherPane, {}});
    for (Param& param : m_params) {
        param.terminal = TDRMultiContainer(paneOrNone).FindEltByName(param.info->name);
        for (const GAbilityFault::Code code : Check(param, paneOrNone))
            found.push_back({code, param.info->name});
    }
    if (faults)
        faults->insert(faults->end(), found.begin(), found.end());
    return found.empty();
}

MgErr GAbility::ConstructCallParams(std::span<const OrNull<void*>> data, KQCallParams* params) const
{
    if (data.size() != m_params.size()) {
        DBG_REPORT(kDWarn, "wrong number of args passed to " << GetName() << "'s ConstructCallParams");
        return kArgErr;
    }
    params->clear();
    for (size_t i = 0; i < data.size(); i++)
        if (const Param& param = m_params[i]; data[i] && !IsLeftOut(param))
            params->push_back({param.info->isOutput, param.info->name, param.terminal, param.type, data[i]});
    return kNoErr;
}
