// Settings of the application, and of its context.
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "files/paths/PathFunctions.h"
#include "headless/AppSwitches.h"
#include "headless/Unattended.h"
#include "server/properties/AppPropertyTable.h"
#include "text/SupportManager.h"
#include <algorithm>

template <int32_t kNumber> static void ReadSetting(ThisApp&, ValueCell value) { value.PutBool(GetSetting(SettingId(kNumber)) & 0xFF); }
template <int32_t kNumber> static void WriteSetting(ThisApp&, ValueCell value) { SetSetting(SettingId(kNumber), value.IsTrue()); }

template <int32_t* kSwitch> static void ReadSwitch(ThisApp&, ValueCell value) { value.PutBool(*kSwitch); }
template <int32_t* kSwitch> static void WriteSwitch(ThisApp&, ValueCell value) { *kSwitch = value.As<uint8_t>(); }

static void No(ThisApp&, ValueCell value) { value.PutBool(false); }
static void Nothing(ThisApp&, ValueCell) {}

// In the context's options a set bit means "no".
template <uint32_t kOption> static void ReadOption(ThisApp& app, ValueCell value) { value.PutBool(!(app.GetContext()->Flags() & kOption)); }
template <uint32_t kOption> static void WriteOption(ThisApp& app, ValueCell value) { app.GetContext()->SetFlag(JQContextFlags(kOption), !value.IsTrue()); }

static void ReadErrorHandler(ThisApp&, ValueCell value) { value.PutPath(gPathDefaultErrorHandlerKQ); }

static void WriteErrorHandler(ThisApp&, ValueCell value)
{
    Path copy = nullptr;
    if (const PathRef path = value.PathValue(); path.IsValid() && path.Depth() > 0)
        OrThrow(path.CopyToPath(&copy));
    std::swap(copy, gPathDefaultErrorHandlerKQ);
    FDestroyPath(&copy);
}

static void WriteSearchPaths(ThisApp&, ValueCell value)
{
    const std::vector<PathRef> paths = value.Paths();
    if (!std::ranges::all_of(paths, [](const PathRef& path) { return path.IsOfType(PathRef::kAbsolute); }))
        throw JQExcept(kArgErr, nullptr, _fileName_, __LINE__);
    OrThrow(Component<IPaths>::Get().SetKQSearchPaths(paths));
}

static void WriteSavedSetting(ThisApp& app, ValueCell value)
{
    WriteSetting<351>(app, value);
    OrThrow(SaveSetting(351));
}

static void WriteDecimalPoint(ThisApp&, ValueCell value)
{
    constexpr int32_t kToken = 341;
    gMGConfigSettings.useLocaleDecimalPt = value.As<uint8_t>();
    SetSetting(kToken, gMGConfigSettings.useLocaleDecimalPt);
    (void)SaveSetting(kToken);  // if it can't be saved, the setting still applies until the engine stops
}

std::span<const AppProperty> AppSettingProperties()
{
    using App = ThisApp&;
    using Cell = ValueCell;
    static constinit int32_t inMemoryOnly = 0;
    constexpr MemberFlags kForHosts = kUsual | kOnlyFromHosts;  // a remote client needs host rights, since it can let others in
    static constexpr AppProperty kTable[] = {
        {63, "Setting 248", GetBoolTD, ReadSetting<248>, WriteSetting<248>},
        {77, "Unattended", GetBoolTD, ReadSwitch<&gUnattended>, WriteSwitch<&gUnattended>},
        {78, "Default error handler", GetPathTD, ReadErrorHandler, WriteErrorHandler, kForHosts},
        {82, "Setting 348", GetBoolTD, ReadSetting<348>, WriteSetting<348>},
        {83, "Setting 345", GetBoolTD, ReadSetting<345>, WriteSetting<345>},
        {88, "Search paths", GetPath1DTD, [](App, Cell value) { value.PutPaths(Component<IPaths>::Get().KQSearchPaths()); }, WriteSearchPaths,
         kForHosts},
        {89, "Switch 89", GetBoolTD, No, kNowhere},
        {96, "In memory only", GetBoolTD, ReadSwitch<&inMemoryOnly>, WriteSwitch<&inMemoryOnly>},
        {98, "Setting 351", GetBoolTD, ReadSetting<351>, WriteSavedSetting},
        {103, "Switch 103", GetBoolTD, No, kNowhere},
        {106, "Dialogs for warnings", GetBoolTD,
         [](App, Cell value) { value.PutBool(gDbgInfoSettings.dwarnDialog); },
         [](App, Cell value) { gDbgInfoSettings.dwarnDialog = value.IsTrue(); }},
        {107, "Decimal point of the system", GetBoolTD,
         [](App, Cell value) { value.PutBool(gMGConfigSettings.useLocaleDecimalPt & 0xFF); }, WriteDecimalPoint},
        {150, "Compression level", GetiL,
         [](App, Cell value) { value.PutNumber(uint32_t(gZCompressLevel)); },
         [](App, Cell value) { gZCompressLevel = std::clamp(value.As<int32_t>(), 0, 9); }},
        {151, "Online", GetBoolTD,
         [](App app, Cell value) { value.PutBool(app.GetContext()->IsOnline()); },
         [](App app, Cell value) { OrThrow(app.GetContext()->GoOnline(value.IsTrue(), 0)); }},
        {170, "Switch 170", GetBoolTD, No, Nothing},
        {175, "Closes with its last unit 175", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, kElsewhere},
        {176, "Names aren't checked before updates", GetBoolTD,
         ReadSwitch<&gSuppressUpdateNamePreflight>, WriteSwitch<&gSuppressUpdateNamePreflight>},
        {179, "Setting 545", GetBoolTD, ReadSetting<545>, kFixed},
        {180, "Setting 546", GetBoolTD, ReadSetting<546>, kFixed},
        {183, "Statecharts use case structures", GetBoolTD,
         [](App, Cell value) { value.PutBool(GetSetting("scCodeGenUseCaseStructure")); },
         [](App, Cell value) { SetSetting("scCodeGenUseCaseStructure", value.IsTrue()); }},
        {184, "Setting 547", GetBoolTD, ReadSetting<547>, kFixed},
        {186, "Switch 186", GetBoolTD, No, kNowhere},
        {189, "Statecharts inline their top level", GetBoolTD,
         [](App, Cell value) { value.PutBool(GetSetting("scInlineTopLevelGraphAttr")); },
         [](App, Cell value) { SetSetting("scInlineTopLevelGraphAttr", value.IsTrue()); }},
        {193, "Closes with its last unit 193", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, kElsewhere},
        {194, "Closes with its last unit 194", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, kElsewhere},
        {217, "Closes with its last unit 217", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, kElsewhere},
        {219, "Probe options", GetiL,
         [](App, Cell value) { value.PutNumber(uint32_t(GetSetting("probatixOptions"))); },
         [](App, Cell value) { SetSetting("probatixOptions", value.As<int32_t>()); }},
        {220, "State 220", GetBoolTD, [](App app, Cell value) { value.PutBool(app.GetContext()->StateFlags() & kContextState220); }, kFixed},
        {230, "Closes with its last unit 230", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, kElsewhere},
        {234, "Stays open without units", GetBoolTD, ReadOption<kCloseWhenLastUnitLeaves>, WriteOption<kCloseWhenLastUnitLeaves>},
        {235, "Isn't marked when it closes", GetBoolTD, ReadOption<kMarkWhenClosing>, WriteOption<kMarkWhenClosing>},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppProperty::number));
    return kTable;
}
