#include "server/properties/JQTargetProperties.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "server/members/OtherMembers.h"
#include "server/ThisApp.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

static void ScratchApp(const JQTarget& target, ValueCell value)
{
    const JQContext* const scratch = target.ScratchCntxt();
    if (!scratch || !scratch->GetThisApp())
        OrThrow(kNotSupportedErr);
    const uint32_t ref = scratch->GetThisApp()->CreateJQAppReference();
    OrThrow(ref ? kNoErr : kMemErr);
    value.PutNumber(ref);
}

JQTargetProperty FindJQTargetProperty(uint32_t property)
{
    using Target = const JQTarget&;
    using Cell = ValueCell;
    static constexpr JQTargetProperty kTable[] = {
        {0x5D37C000, "Class name", GetStringTD, [](Target target, Cell value) { value.PutText(TextOf(target.ClassName())); }, kFixed},
        {0x5D37C001, "URL", GetStringTD, [](Target target, Cell value) { value.PutText(target.URL()); }, kFixed},
        {0x5D37C002, "Description", GetStringTD, [](Target target, Cell value) { OrThrow(target.Description(&value.As<LStrHandle>())); }, kFixed},
        {0x5D37C003, "Unused", GNullTD, kNoService, kFixed},
        {0x5D37C004, "Unused", GNullTD, kNoService, kFixed},
        {0x5D37C005, "Operating system", GetStringTD, [](Target target, Cell value) { value.PutText(std::string_view(target.OSName())); }, kFixed},
        {0x5D37C006, "Its version", GetStringTD, [](Target target, Cell value) { value.PutText(std::string_view(target.OSVersion())); }, kFixed},
        {0x5D37C007, "Folder", GetPathTD, [](Target target, Cell value) { value.PutPath(target.GetTargetDir()); }, kFixed},
        {0x5D37C008, "Processor", GetStringTD, [](Target target, Cell value) { value.PutText(std::string_view(target.CPUName())); }, kFixed},
        {0x5D37C009, "Unused", GNullTD, kNoService, kFixed},
        {0x5D37C00A, "Scratch application", GetJQObjAppRefTD, ScratchApp, kFixed, kUsual | kHandsOutRefs},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &JQTargetProperty::number));
    const JQTargetProperty* const row = FindRow<JQTargetProperty>({kTable}, property);
    return row ? *row : JQTargetProperty(property, "", nullptr, kNowhere, kNowhere);
}
