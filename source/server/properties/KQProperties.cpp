#include "server/properties/KQProperties.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/OtherMembers.h"
#include "server/members/ServedKQ.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/KQKinds.h"

static constexpr OtherProperties kOtherKQProperties[] = {
    {502, 502, kNoService, kElsewhere}, {509, 511, kWhileEdited, kElsewhere}, {513, 514, kWhileEdited, kElsewhere},
    {519, 519, kNowhere, kNowhere}, {532, 533, kElsewhere, kNoService}, {538, 538, kNoService, kFixed},
    {539, 539, kElsewhere, kFixed}, {542, 543, kElsewhere, kFixed}, {548, 548, kElsewhere, kNowhere}, {553, 553, kNoService, kNoService},
    {558, 558, kNoService, kNoService}, {560, 560, kElsewhere, kFixed}, {566, 566, kElsewhere, kNowhere}, {571, 574, kElsewhere, kNowhere},
    {575, 575, kWhileEdited, kElsewhere}, {591, 591, kNowhere, kNowhere}, {602, 607, kNowhere, kNowhere}, {609, 609, kNowhere, kNowhere},
    {615, 616, kElsewhere, kNowhere}, {622, 622, kElsewhere, kNowhere}, {624, 624, kNowhere, kNowhere},
    {625, 626, kElsewhere, kNowhere}, {627, 627, kNoService, kNoService}, {630, 630, kElsewhere, kNowhere}, {631, 634, kNoService, kNowhere},
    {635, 635, kElsewhere, kNoService}, {636, 636, kNowhere, kNowhere}, {656, 656, kNowhere, kNowhere},
    {661, 661, kElsewhere, kNowhere}, {662, 662, kNowhere, kNowhere}, {663, 663, kElsewhere, kNowhere}, {666, 666, kNowhere, kNowhere},
    {669, 670, kNowhere, kNowhere}, {671, 675, kElsewhere, kNowhere}, {676, 676, kElsewhere, kFixed}, {683, 683, kElsewhere, kNowhere},
    {685, 685, kElsewhere, kNowhere},
};
static_assert(AreInOrder(kOtherKQProperties));

static void SimulationData(KQRef&, Gexon& unit, ValueCell value)
{
    const bool isSubsystem = unit.Kind() == kSubSystemKQ;
    if (!isSubsystem)
        DBG_REPORT(kDWarnInternal, "Called on non-SubsystemKQ");
    const JqVariant* const data = isSubsystem ? *static_cast<SubSystemKQ&>(unit).SimParamsPtr() : nullptr;
    OrThrow(data ? JqVariantCopy(data, &value.As<JqVariant*>()) : kFailureErr);
}

// Properties for subsystems only: a subsystem has a simulation node, and shows that node's data.
static constexpr KQProperty kOfSubsystems[] = {
    {0x06A53400, "Simulation node", GNullTD, kNoSubsystem, kNowhere},
    {0x06A53401, "Data of the simulation node", GetSimNodeNewPrivDataTD, SimulationData, kNowhere},
};

KQProperty FindKQProperty(uint32_t property)
{
    const KQProperty* const row = FindRow<KQProperty>({KQInfoProperties(), KQFlagProperties(), kOfSubsystems}, property);
    return row ? *row : OtherProperty<KQProperty>(kClassUnit, kOtherKQProperties, property);
}

static MgErr Refuse(const KQProperty& property, Reason why, const char* who)
{
    if (why == kNowhere || why == kElsewhere)
        DBG_REPORT(kDPrintf, who << (why == kNowhere ? ": bad selector: " : ": unsupported selector: ") << property.number);
    return why;
}

MgErr KQGetAttribute(KQRef* ref, const KQProperty& property, OrNull<void*> data)
{
    if (!data)
        return kNoErr;
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    return property.read ? CodeOf([&] { property.read(*ref, *unit, ValueCell(data)); }) : Refuse(property, property.notRead, "KqroGetAttribute");
}

MgErr KQSetAttribute(KQRef* ref, const KQProperty& property, void* data)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    return property.write ? CodeOf([&] { property.write(*ref, *unit, ValueCell(data)); }) : Refuse(property, property.notWritten, "KQSetAttribute");
}
