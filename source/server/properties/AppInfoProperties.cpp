// Describes an application: its file, its version, the machine that it runs on, and what it has loaded.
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
#include "server/JQTargetRef.h"
#include "server/properties/AppPropertyTable.h"
#include "text/SupportManager.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/Gexon.h"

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

static void UserName(ThisApp&, ValueCell value) { value.PutText(EnvironmentUser()); }

// -- Units and libraries in memory. Clones, probes, proxies and parts of other units aren't listed.

static bool IsListed(const Gexon* unit)
{
    return !unit->IsClone() && kKQsForReferences.Has(unit->Kind());
}

template <class Test> static void PutUnits(const ThisApp& app, ValueCell value, Test test)
{
    std::vector<std::string> names;
    Component<IEditor>::Get().UpdateVisibleKQFlag();
    for (Gexon* unit = app.GetContext()->FirstKQ(); unit; unit = Component<IGexon>::Get().GetNextInstrument(unit))
        if (IsListed(unit) && test(unit))
            names.push_back(unit->m_identity.GetDelimitedName());
    value.PutTexts(names);
}

static bool IsExported(const Gexon* unit) { return bool(unit->GetOriginal()->m_persistFlags2 & kKQVisible); }

// Lists the units that the reading client may open. A program gets those that clients of this application may open.
static void UnitsForClients(ThisApp& app, ValueCell value)
{
    const Caller client{.cameBy = value.reader.cameBy};
    const JQContext& here = *app.GetContext();
    const bool isOpen = client.May(&ContextConfig::kqCallsEnabled, here) || client.May(&ContextConfig::kqPropertiesEnabled, here);
    PutUnits(app, value, [&](const Gexon* unit) { return IsExported(unit) && isOpen && client.MayOpen(unit->m_identity); });
}

static void Libraries(ValueCell value, OrNull<const JQContext*> context)
{
    std::vector<std::string> names;
    for (const LinkObjWatcher& watcher : WatchLinkObjs(kLibraryLinkObjType))
        if (const LinkObj* const library = watcher.Get(); library && (!context || library->Identity().GetContext() == context))
            names.push_back(library->Identity().GetDelimitedName());
    value.PutTexts(names);
}

// -- Other applications

static uint32_t NewRef(OrNull<const JQContext*> context)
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
        {0, "File name", GetStringTD, FileName, kNowhere},
        {1, "User's name", GetStringTD, UserName, kElsewhere},
        {2, "Version", GetStringTD, [](App, Cell value) { value.PutText(std::string_view(gMGApp->GetJQEditorVersionStr())); }, kNowhere},
        {3, "Kind", GetAppKindTD, [](App, Cell value) { value.PutNumber(4); }, kNowhere},
        {4, "Operating system", GetAppTargOSTD, [](App app, Cell value) { value.PutNumber(uint32_t(TargetOf(app).OSCode())); }, kNowhere},
        {5, "Processor", GetAppTargCPUTD, [](App app, Cell value) { value.PutNumber(uint32_t(TargetOf(app).CPUCode())); }, kNowhere},
        {6, "Name of the operating system", GetStringTD,
         [](App app, Cell value) { value.PutText(std::string_view(TargetOf(app).OSName())); }, kNowhere},
        {7, "Version of the operating system", GetStringTD,
         [](App app, Cell value) { value.PutText(std::string_view(TargetOf(app).OSVersion())); }, kNowhere},
        {8, "Units for clients", GetStr1DTD, UnitsForClients, kNowhere},
        {25, "Folder", GetPathTD, Folder, kNowhere},
        {28, "Exported units", GetStr1DTD, [](App app, Cell value) { PutUnits(app, value, IsExported); }, kNowhere},
        {30, "Other units", GetStr1DTD,
         [](App app, Cell value) { PutUnits(app, value, [](const Gexon* unit) { return !IsExported(unit); }); }, kNowhere},
        {34, "Monitors", GetMonitors1DTD, [](App, Cell value) { value.PutNumbers(GetuL(), {}); }, kNowhere},
        {55, "Version as a number", GetuL, [](App, Cell value) { value.PutNumber(gMGApp->GetJQEditorVersion()); }, kNowhere},
        {56, "Help folder", GetPathTD, [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(PathRef(PathRef::kAbsolute))); }, kNowhere},
        {57, "Settings file", GetPathTD, [](App app, Cell value) { OrThrow(app.GetContext()->GetPrefFilePath(&value.As<Path>())); }, kNowhere},
        {58, "Section of the settings", GetStringTD,
         [](App app, Cell value) { OrThrow(app.GetContext()->GetHostPrefsSection(&value.As<LStrHandle>())); }, kNowhere},
        {59, "Text 59", GetStringTD, EmptyText, kNowhere},
        {60, "Text 60", GetStringTD, EmptyText, kNowhere},
        {61, "Text 61", GetStringTD, EmptyText, kNowhere},
        {79, "Texts 79", GetStr1DTD, [](App, Cell value) { value.PutTexts(std::vector<std::string>()); }, kNowhere},
        {84, "Description of the target", GetStringTD,
         [](App app, Cell value) { (void)TargetOf(app).Description(&value.As<LStrHandle>()); }, kNowhere},
        {87, "Default data folder", GetPathTD, DefaultDataFolder, kNowhere},
        {95, "Number 95", GetuL, [](App, Cell value) { value.PutNumber(2); }, kNowhere},
        {99, "Language", GetStringTD,
         [](App, Cell value) {
             uint8_t code[256];
             GetLanguageCode(GetJQLanguage(), code);
             value.PutText(code);
         },
         kNowhere},
        {104, "All applications", GetAppRef1DTD, AllApplications, kNowhere, kUsual | kHandsOutRefs},
        {122, "Name", GetStringTD, [](App app, Cell value) { value.PutText(app.GetContext()->Name()); }, kNowhere},
        {131, "Target", GetJQJQTargetObjRefTD, Target, kNowhere, kUsual | kHandsOutRefs},
        {139, "Class of the target", GetStringTD, [](App app, Cell value) { value.PutText(TextOf(TargetOf(app).ClassName())); }, kNowhere},
        {140, "Number 140", GetuL,
         [](App, Cell value) {
             value.PutNumber(0);
             throw JQExcept(kNotSupportedErr, nullptr, _fileName_, __LINE__);
         },
         kNowhere},
        {143, "Default name", GetStringTD, [](App, Cell value) { value.PutText(GetDefaultJQContextName()); }, kNowhere},
        {144, "Main application", GetJQObjAppRefTD, MainApplication, kNowhere, kUsual | kHandsOutRefs},
        {145, "All libraries", GetStr1DTD, [](App, Cell value) { Libraries(value, nullptr); }, kNowhere},
        {205, "Libraries", GetStr1DTD, [](App app, Cell value) { Libraries(value, app.GetContext()); }, kNowhere},
        {206, "Logical processors", GetuL, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumLogicalProcessors()); }, kNowhere},
        {208, "Cores of a package", GetuL, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumCoresPerPackage()); }, kNowhere},
        {209, "Logical processors of a core", GetuL, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumLogProcsPerCore()); }, kNowhere},
        {210, "Processor that runs the caller", GetuL, [](App, Cell value) { value.PutNumber(uint32_t(JQCurrProcessorID())); }, kNowhere},
        {211, "Entry sizes of the data caches", GetLong1DTD,
         [](App app, Cell value) { CacheLevels(app, value, [](const JQTarget& target, uint32_t level) { return target.DataCacheEntrySize(level); }); },
         kNowhere},
        {212, "Sizes of the data caches", GetLong1DTD,
         [](App app, Cell value) { CacheLevels(app, value, [](const JQTarget& target, uint32_t level) { return target.DataCacheSize(level); }); },
         kNowhere},
        {213, "Packages", GetuL, [](App app, Cell value) { value.PutNumber(TargetOf(app).NumCPUPackages()); }, kNowhere},
        {215, "Year of the version", GetStringTD,
         [](App, Cell value) { value.PutText(std::string_view(gMGApp->GetAppVersYearBasedStr())); }, kNowhere},
        {222, "Version of the interface", GetStringTD,
         [](App, Cell value) { value.PutText(std::string_view(VersionToString(gMGApp->GetJQAPIVersion(), kVersionText))); }, kNowhere},
        {223, "Version of the interface as a number", GetuL, [](App, Cell value) { value.PutNumber(gMGApp->GetJQAPIVersion()); }, kNowhere},
        {245, "Instantiation cache", GetPathTD, InstantiationCache, kNowhere},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppProperty::number));
    return kTable;
}
