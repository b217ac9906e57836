// What an application is: its file, its version, the machine that it runs on, and what it has loaded.
#include "config/CPURoutines.h"
#include "config/ConfigManager.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/ContextIterators.h"
#include "context/IPaths.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/VersionText.h"
#include "diagnostics/errors/Language.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "server/AccessSettings.h"
#include "server/JQTargetRef.h"
#include "server/properties/AppPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/Gexon.h"
#include <cstdlib>

static JQTarget& TargetOf(const ThisApp& app) { return *app.GetContext()->GetJQTarget(); }

static PathRef ApplicationFile()
{
    PathRef path(PathRef::kAbsolute);
    Path out = &path;
    OrThrow(FGetAppPath(&out));
    return path;
}

static void FileName(ThisApp&, ValueCell value)
{
    const PathRef path = ApplicationFile();
    value.PutText(std::string_view(path.Depth() > 0 ? path.ItemAt(path.Depth() - 1) : ""));
}

static void Folder(ThisApp&, ValueCell value)
{
    PathRef folder(PathRef::kAbsolute);
    OrThrow(FDirName(&static_cast<const PathRef&>(ApplicationFile()), &folder));
    value.PutPath(&folder);
}

static void UserName(ThisApp&, ValueCell value)
{
    const char* name = std::getenv("USER");
    name = name ? name : std::getenv("LOGNAME");
    value.PutText(std::string_view(name ? name : "").substr(0, 255));
}

// -- Units and libraries in memory. Clones are not told, nor are probes, proxies and pieces of other units.

static bool IsListed(const Gexon* unit)
{
    constexpr uint32_t kListedKinds = 1 << 2 | 1 << 4 | 1 << 6 | 1 << 7 | 0x3F << 10;
    return !unit->IsClone() && uint16_t(unit->Kind()) < 16 && kListedKinds >> unit->Kind() & 1;
}

template <class Test> static void PutUnits(const ThisApp& app, ValueCell value, Test test)
{
    std::vector<std::string> names;
    for (Gexon* unit = app.GetContext()->FirstKQ(); unit; unit = Component<IGexon>::Get().GetNextInstrument(unit))
        if (IsListed(unit) && test(unit))
            names.push_back(unit->m_identity.GetDelimitedName());
    value.PutTexts(names);
}

static bool IsExported(const Gexon* unit) { return bool(unit->GetOriginal()->m_persistFlags2 & kKQVisible); }

static void UnitsForClients(ThisApp& app, ValueCell value)
{
    const ContextConfig& config = app.GetContext()->Config();
    const bool isOpen = config.kqCallsEnabled || config.kqPropertiesEnabled;
    PutUnits(app, value, [&](const Gexon* unit) { return IsExported(unit) && isOpen && MayAccessKQ(config, unit->m_identity); });
}

static void Libraries(ValueCell value, const JQContext* context)
{
    std::vector<std::string> names;
    for (const LinkObjWatcher& watcher : WatchLinkObjs(MakeQuadChar("LIBR")))
        if (const LinkObj* const library = watcher.Get(); library && (!context || library->Identity().GetContext() == context))
            names.push_back(library->Identity().GetDelimitedName());
    value.PutTexts(names);
}

// -- Other applications

static uint32_t NewRef(const JQContext* context)
{
    return context && context->GetThisApp() ? context->GetThisApp()->CreateJQAppReference() : 0;
}

static void AllApplications(ThisApp&, ValueCell value)
{
    std::vector<uint32_t> refs;
    ContextListIter contexts;
    for (const JQContext* context = contexts.GetContext(); context; context = contexts.NextContext())
        refs.push_back(context->GetImportedHandle());
    value.PutNumbers(GetJQObjAppRefTD(), refs);
}

static void MainApplication(ThisApp&, ValueCell value)
{
    const bool isShown = gMyComputerJQContext && !(gMyComputerJQContext->Flags() & kPrivateButAllowSaveChanges);
    value.PutNumber(isShown ? NewRef(gMyComputerJQContext) : 0);
}

static void Target(ThisApp& app, ValueCell value)
{
    JQTargetRef* ref = nullptr;
    OrThrow(NewJQTargetRefObj(&app, kJQTargetClass, 1, &TargetOf(app), &ref));
    value.PutNumber(ref->SelfRef());
}

// -- Folders

static void DefaultDataFolder(ThisApp& app, ValueCell value)
{
    PathRef folder(PathRef::kAbsolute);
    constexpr int32_t kDefaultDataFolder = 21;
    OrThrow(Component<IPaths>::Get().FGetSpecialDir(kDefaultDataFolder, &folder));
    Component<IPaths>::Get().PseudoPathToPath(&folder, TargetOf(app).TargetLibChain());
    value.PutPath(&folder);
}

static void InstantiationCache(ThisApp& app, ValueCell value)
{
    PathRef folder(PathRef::kAbsolute);
    folder.Append("<instcachedir>");
    Component<IPaths>::Get().PseudoPathToPath(&folder, TargetOf(app).TargetLibChain());
    value.PutPath(&folder);
}

// -- The processor

template <class Ask> static void CacheLevels(const ThisApp& app, ValueCell value, Ask ask)
{
    std::vector<uint32_t> levels;
    while (const auto answer = ask(TargetOf(app), uint32_t(levels.size()) + 1))
        levels.push_back(uint32_t(answer));
    value.PutNumbers(GetiL(), levels);
}

static void EmptyText(ThisApp&, ValueCell value) { value.PutText(""); }

std::span<const AppProperty> AppInfoProperties()
{
    using App = ThisApp&;
    using Cell = ValueCell;
    static constexpr AppProperty kTable[] = {
        {0, FileName},
        {1, UserName},
        {2, [](App, Cell value) { value.PutText(std::string_view(gMGApp->GetJQEditorVersionStr())); }},
        {3, [](App, Cell value) { value.PutNumber(4); }},  // the embedded kind
        {4, [](App app, Cell value) { value.PutNumber(uint32_t(TargetOf(app).OSCode())); }},
        {5, [](App app, Cell value) { value.PutNumber(uint32_t(TargetOf(app).CPUCode())); }},
        {6, [](App app, Cell value) { value.PutText(std::string_view(TargetOf(app).OSName())); }},
        {7, [](App app, Cell value) { value.PutText(std::string_view(TargetOf(app).OSVersion())); }},
        {8, UnitsForClients},
        {25, Folder},
        {28, [](App app, Cell value) { PutUnits(app, value, IsExported); }},
        {30, [](App app, Cell value) { PutUnits(app, value, [](const Gexon* unit) { return !IsExported(unit); }); }},
        {34, [](App, Cell value) { value.PutNumbers(GetuL(), {}); }},  // there are no monitors
        {55, [](App, Cell value) { value.PutNumber(gMGApp->GetJQEditorVersion()); }},
        {56, [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(PathRef(PathRef::kAbsolute))); }},
        {57, [](App app, Cell value) { OrThrow(app.GetContext()->GetPrefFilePath(&value.As<Path>())); }},
        {58, [](App app, Cell value) { OrThrow(app.GetContext()->GetHostPrefsSection(&value.As<LStrHandle>())); }},
        {59, EmptyText},
        {60, EmptyText},
        {61, EmptyText},
        {79, [](App, Cell value) { value.PutTexts(std::vector<std::string>()); }},
        {84, [](App app, Cell value) { (void)TargetOf(app).Description(&value.As<LStrHandle>()); }},  // without one, an empty text
        {87, DefaultDataFolder},
        {95, [](App, Cell value) { value.PutNumber(2); }},
        {99, [](App, Cell value) {
             uint8_t code[256];
             GetLanguageCode(GetJQLanguage(), code);
             value.PutText(code);
         }},
        {104, AllApplications},
        {122, [](App app, Cell value) { value.PutText(app.GetContext()->Name()); }},
        {131, Target},
        {139, [](App app, Cell value) { value.PutText(TextOf(TargetOf(app).ClassName())); }},
        {140, [](App, Cell value) {
             value.PutNumber(0);
             throw JQExcept(kNotSupportedErr, nullptr, _fileName_, __LINE__);
         }},
        {143, [](App, Cell value) { value.PutText(GetDefaultJQContextName()); }},
        {144, MainApplication},
        {145, [](App, Cell value) { Libraries(value, nullptr); }},
        {205, [](App app, Cell value) { Libraries(value, app.GetContext()); }},
        {206, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumLogicalProcessors()); }},
        {208, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumCoresPerPackage()); }},
        {209, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumLogProcsPerCore()); }},
        {210, [](App, Cell value) { value.PutNumber(uint32_t(JQCurrProcessorID())); }},
        {211, [](App app, Cell value) { CacheLevels(app, value, [](const JQTarget& target, uint32_t level) { return target.DataCacheEntrySize(level); }); }},
        {212, [](App app, Cell value) { CacheLevels(app, value, [](const JQTarget& target, uint32_t level) { return target.DataCacheSize(level); }); }},
        {213, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumCPUPackages()); }},
        {215, [](App, Cell value) { value.PutText(std::string_view(gMGApp->GetAppVersYearBasedStr())); }},
        {222, [](App, Cell value) { value.PutText(std::string_view(VersionToString(gMGApp->GetJQAPIVersion(), kVersionText))); }},
        {223, [](App, Cell value) { value.PutNumber(gMGApp->GetJQAPIVersion()); }},
        {245, InstantiationCache},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppProperty::id));
    return kTable;
}
