#include "server/AccessSettings.h"
#include "config/CfgTokens.h"
#include "context/ContextImports.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/DebugTools.h"
#include "linker/graph/LinkIdentity.h"
#include "net/AccessLists.h"
#include <utility>

static constinit struct : IKQServerSecurity {
    void BuildAccessList(UHandle* list, OrNull<CPStrHandle> text) override { (void)::BuildAccessList(list,
        text); }  // without memory the list refuses all clients
    void BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> text) override { (void)::BuildKQAccessList(list, text); }
    void TellOfUnusable(SettingNumber settingNumber, OrNull<CPStrHandle> text) override { TellOfUnusablePatterns(settingNumber, text); }
    bool ExportListAllows(OrNull<UHandle> kqAccessList, const std::string& name, OrNull<ConstPath> file) override
    {
        const UnitAccessEntry* const entry = FindKQAccessEntry(kqAccessList, name, file);
        return entry && entry->kind & kAccessAllowed;
    }
} gSecurity;

IKQServerSecurity* GetKQServerSecurity() { return &gSecurity; }

bool MayAccessKQ(const ContextConfig& config, const LinkIdentity& unit)
{
    return gSecurity.ExportListAllows(config.kq.list, unit.GetDelimitedName(), unit.GetPath());
}

static MgErr Build(AccessListKind kind, UHandle* list, OrNull<CPStrHandle> patterns)
{
    return kind == AccessListKind::kHosts ? BuildAccessList(list, patterns) : BuildKQAccessList(list, patterns);
}

static bool IsPattern(AccessListKind kind, CPStrHandle one)
{
    UHandle list = nullptr;
    AccessKind entryKind = kUnusableAccess;
    if (!Build(kind, &list, one) && list)
        entryKind = AccessKind(*reinterpret_cast<const uint32_t*>(*list + sizeof(int32_t)) & kAccessKindMask);
    DSDisposeHandle(list);
    return entryKind != kUnusableAccess;
}

// Reports patterns that can't be used. Without memory for the report the patterns apply all the same.
void TellOfUnusablePatterns(SettingNumber setting, OrNull<CPStrHandle> patterns)
{
    const bool areUnits = setting == kClientUnitsSetting || setting == kPanelUnitsSetting;
    (void)CodeOf([&] {
        AutoDSHandle<UHandle> list;
        if (Build(areUnits ? AccessListKind::kUnits : AccessListKind::kHosts, list.Slot(), patterns))
            return;
        for (const std::string& pattern : areUnits ? UnusableUnitPatterns(list) : UnusableHostPatterns(list))
            TellUser("The setting " + CfgToken(setting) + " has a pattern that can't be used, and admits nobody: \"" + pattern + "\". Write " +
                         (areUnits ? "+count.kq" : "+10.0.0.5 or +10.0.0.*") + ", and a semicolon between several", kDWarn);
    });
}

enum class Patterns { kChecked, kAsTheyAre };

static MgErr ReadPatterns(const std::vector<std::string>& patterns, AccessListKind kind, Patterns check, CPStrHandle* out)
{
    MgErr err = CopyAccessPatterns(out, nullptr);
    for (size_t i = 0; i < patterns.size() && !err; i++) {
        uint8_t text[256];
        if (patterns[i].size() >= sizeof text || patterns[i].find('\0') != std::string::npos)
            return kArgErr;
        CToPStr(patterns[i].c_str(), text);
        if (check == Patterns::kAsTheyAre) {
            err = CPStrInsert(*out, text, INT32_MAX);
            continue;
        }
        AutoDSHandle<CPStrHandle> one;
        err = CopyAccessPatterns(one.Slot(), nullptr);
        err = err ? err : CPStrInsert(one.Get(), text, 0);
        err = err ? err : IsPattern(kind, one.Get()) ? CPStrInsert(*out, text, INT32_MAX) : kArgErr;
    }
    return err;
}

static MgErr Replace(const std::vector<std::string>& texts, AccessListKind kind, Patterns check, SavedSetting saved, CPStrHandle* stored,
                     OrNull<UHandle*> list, OrNull<CPStrHandle> defaults)
{
    AutoDSHandle<CPStrHandle> patterns;
    if (const MgErr err = ReadPatterns(texts, kind, check, patterns.Slot()))
        return err;
    const std::string name = CfgToken(saved.token);  // made before anything changes, since it can throw
    if (*stored && CPStrEqual(**stored, *patterns.Get()) && !(saved.settings && saved.settings->IsUnsaved(name)))
        return kNoErr;
    AutoDSHandle<UHandle> built;
    if (const MgErr err = Build(kind, built.Slot(), patterns.Get()))
        return err;
    {
        const std::lock_guard hold(gAccessPatternsLock);
        std::swap(*stored, *patterns.Slot());
    }
    if (list)
        std::swap(*list, *built.Slot());
    if (check == Patterns::kAsTheyAre)
        TellOfUnusablePatterns(saved.token, *stored);
    if (!saved.settings)
        return kNoErr;
    const bool isDefault = defaults && CPStrEqual(**stored, *defaults);
    if (const MgErr err = saved.settings->Save(kCfgCPStr, name, *stored, isDefault))
        DBG_REPORT(kDWarn, "The access list " << name.c_str() << " can't be saved, and is lost when the engine ends: err=" << err);
    return kNoErr;
}

MgErr SetAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored, OrNull<UHandle*> list,
                       OrNull<CPStrHandle> defaults)
{
    return Replace(patterns, kind, Patterns::kChecked, saved, stored, list, defaults);
}

MgErr StoreAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored,
                         OrNull<UHandle*> list, OrNull<CPStrHandle> defaults)
{
    return Replace(patterns, kind, Patterns::kAsTheyAre, saved, stored, list, defaults);
}
