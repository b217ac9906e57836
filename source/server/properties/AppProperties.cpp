#include "server/properties/AppProperties.h"
#include "context/TargetExecBehavior.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/OtherMembers.h"
#include "server/properties/AppPropertyTable.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

static constexpr OtherProperties kOtherAppProperties[] = {
    {29, 29, kElsewhere, kNowhere}, {33, 33, kElsewhere, kNowhere}, {35, 35, kNowhere, kNowhere}, {62, 62, kIgnored, kNowhere},
    {64, 64, kNowhere, kNowhere}, {68, 68, kElsewhere, kNowhere}, {70, 71, kElsewhere, kNowhere}, {75, 75, kElsewhere, kNowhere},
    {76, 76, kNowhere, kNowhere}, {80, 80, kElsewhere, kNowhere}, {81, 81, kNowhere, kNowhere}, {85, 85, kElsewhere, kNowhere},
    {86, 86, kNowhere, kNowhere}, {92, 92, kNowhere, kNowhere}, {97, 97, kNowhere, kNowhere}, {101, 101, kElsewhere, kNowhere},
    {105, 105, kIgnored, kNowhere}, {108, 109, kNowhere, kNowhere}, {121, 121, kNowhere, kNowhere}, {123, 123, kNowhere, kNowhere},
    {124, 128, kElsewhere, kNowhere}, {129, 130, kIgnored, kNowhere}, {132, 132, kNoService, kNowhere}, {133, 133, kIgnored, kIgnored},
    {134, 135, kNoService, kNowhere}, {136, 136, kIgnored, kNowhere}, {137, 137, kNoService, kNoService}, {138, 138, kNowhere, kNowhere},
    {142, 142, kNoService, kNowhere}, {146, 146, kIgnored, kNowhere}, {149, 149, kNowhere, kNowhere}, {154, 154, kNowhere, kNowhere},
    {157, 157, kElsewhere, kNowhere}, {158, 158, kElsewhere, kFixed}, {160, 160, kElsewhere, kFixed}, {161, 161, kElsewhere, kNowhere},
    {163, 163, kElsewhere, kFixed}, {164, 164, kElsewhere, kNowhere}, {165, 165, kElsewhere, kFixed}, {172, 172, kNowhere, kNowhere},
    {173, 173, kElsewhere, kFixed}, {174, 174, kNowhere, kNowhere}, {177, 178, kElsewhere, kNowhere}, {185, 185, kElsewhere, kNowhere},
    {187, 188, kNowhere, kNowhere}, {190, 191, kElsewhere, kNowhere}, {192, 192, kNowhere, kNowhere}, {195, 197, kNowhere, kNowhere},
    {198, 198, kElsewhere, kNowhere}, {199, 201, kNowhere, kNowhere}, {203, 204, kNowhere, kNowhere}, {207, 207, kNowhere, kNowhere},
    {214, 214, kNowhere, kNowhere}, {216, 216, kNowhere, kNowhere}, {221, 221, kElsewhere, kFixed}, {224, 224, kElsewhere, kNowhere},
    {225, 226, kNowhere, kNowhere}, {229, 229, kNowhere, kNowhere}, {232, 233, kElsewhere, kNowhere}, {236, 236, kElsewhere, kNowhere},
    {238, 238, kIgnored, kNowhere}, {240, 240, kElsewhere, kNowhere}, {242, 242, kElsewhere, kNowhere},
};
static_assert(AreInOrder(kOtherAppProperties));

AppProperty FindAppProperty(uint32_t property)
{
    const AppProperty* const row = FindRow({AppInfoProperties(), AppSettingProperties(), AppNetworkProperties()}, property);
    return row ? *row : OtherProperty<AppProperty>(kClassApplication, kOtherAppProperties, property);
}

static MgErr Refuse(const AppProperty& property, Reason why, const char* who)
{
    if (why == kNowhere)
        DBG_REPORT(kDPrintf, who << ": bad selector: " << property.number);
    return why;
}

MgErr AppGetAttribute(ThisApp& app, const AppProperty& property, void* data, const Caller& reader)
{
    if (!property.read)
        return Refuse(property, property.notRead, "AppGetAttribute");
    return CodeOf([&] { property.read(app, ValueCell(data, reader)); });
}

MgErr AppSetAttribute(ThisApp& app, const AppProperty& property, void* data, OrNull<JQObjParamRec*> entry, OrNull<PropAsyncRefBase**> async)
{
    if (!property.write)
        return Refuse(property, property.notWritten, "AppSetAttribute");
    PropAsyncRefBase* later = nullptr;
    const MgErr err = CodeOf([&] { property.write(app, ValueCell(data, entry, async ? &later : nullptr)); });
    if (err || !later)
        return err;
    *async = later;
    return kInProgressErr;
}
