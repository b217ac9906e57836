/*
 * Keeps the present values of the numeric settings in an array parallel to kSettings, and the
 * access rules, application paths and source-control folder in statics beside it. ReadSettings
 * first resets them all, then overlays what the configuration has; if that fails, it resets them
 * again. GetSetting and SetSetting touch just the array, while FindSetting, ReadSetting and
 * SaveSetting go to the configuration. A SettingId is an index valid for both arrays, so reading a
 * value needs no search at run time.
 */
#include "config/Settings.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/ConfigOperations.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/StringUtils.h"
#include <array>
#include <atomic>

constexpr size_t kCount = std::size(kSettings);

// Filled at compile time, so GetSetting works even in constructors of other statics. Rows that
// just give a type have an unused slot here, which keeps the indexes equal to those of kSettings.
constinit static std::array<std::atomic<int32_t>, kCount> gValues = []<size_t... kIndex>(std::index_sequence<kIndex...>) {
    return std::array<std::atomic<int32_t>, kCount>{kSettings[kIndex].defaultValue...};
}(std::make_index_sequence<kCount>());

// The number wins if a row has both: "visa.autoClose" is looked up by CfgToken(192).
static std::string TokenOf(const SettingEntry& entry) { return entry.number ? CfgToken(entry.number) : std::string(entry.name); }

std::optional<SettingId> SettingId::ByNumber(SettingNumber number)
{
    SettingId id;
    // Rows without a number hold 0, so a search for 0 must not match them.
    for (id.m_index = 0; id.m_index < kCount; id.m_index++)
        if (number && kSettings[id.m_index].number == number)
            return id;
    return std::nullopt;
}

// Relaxed order is enough for single numbers, but it doesn't make other data written before
// SetSetting visible to the reader.
int32_t GetSetting(SettingId id) { return gValues[id.Index()].load(std::memory_order_relaxed); }

void SetSetting(SettingId id, int32_t value) { gValues[id.Index()].store(value, std::memory_order_relaxed); }

int32_t GetDefaultSetting(SettingId id) { return kSettings[id.Index()].defaultValue; }

static QuadChar TypeOf(size_t index)
{
    // A row has the type of the nearest type row above it. The table begins with a type row, which
    // ends the loop.
    while (!kSettings[index].type)
        index--;
    return kSettings[index].type;
}

std::optional<int32_t> FindSetting(SettingId id, OrNull<ConfigManager*> of)
{
    int32_t value = 0;
    const MgErr err = CodeOf([&] {
        const std::string token = TokenOf(kSettings[id.Index()]);
        return of ? of->GetDefault(TypeOf(id.Index()), token, &value) : CfgGetDefault(TypeOf(id.Index()), token, &value);
    });
    return err ? std::nullopt : std::optional(value);
}

int32_t ReadSetting(SettingId id, OrNull<ConfigManager*> of) { return FindSetting(id, of).value_or(GetDefaultSetting(id)); }

MgErr SaveSetting(SettingId id)
{
    return CodeOf([&]() -> MgErr {
        const QuadChar type = TypeOf(id.Index());
        const std::string token = TokenOf(kSettings[id.Index()]);
        const int32_t value = GetSetting(id);
        // Starts as the default, so a setting that the file lacks counts as having it, and saving
        // an unchanged default writes nothing.
        int32_t stored = GetDefaultSetting(id);
        (void)CfgGetDefault(type, token, &stored);
        return stored == value ? kNoErr : CfgSave(type, token, &value, value == GetDefaultSetting(id));
    });
}

// -- Texts and paths

static AccessSetting gAccess[] = {
    {kPanelAccessSetting, "c+*", kOnlyThisMachine}, {kPanelUnitsSetting, "+*", kNoUnits}, {kHostAccessSetting, "+*", kOnlyThisMachine}};
struct ApplicationPath {
    int32_t number;
    PathRef path;
};
static ApplicationPath gApplicationPaths[] = {{kApplicationPathSetting, {}}, {kApplicationFolderSetting, {}}};
static std::string gSourceControlFolder = ".svn";  // if empty, no folder is skipped

AccessSetting* GetAccessSetting(SettingNumber number)
{
    for (AccessSetting& setting : gAccess)
        if (setting.number == number && setting.rules)
            return &setting;
    return nullptr;
}

PathRef* GetApplicationPathSetting(SettingNumber number)
{
    for (ApplicationPath& setting : gApplicationPaths)
        if (setting.number == number)
            return &setting.path;
    return nullptr;
}

bool IsSkippedSourceControlFolder(const std::string& name)
{
    return !gSourceControlFolder.empty() && PathRef::StringsEqual(name, gSourceControlFolder, kExactCase);
}

// -- Reading

static CPStrHandle NewRules(const char* rule)
{
    uint8_t text[256];
    CToPStr(rule, text);
    // A cleared count makes an empty list. Until it is returned nothing else refers to it, so a
    // failed insertion has to free it here.
    auto rules = reinterpret_cast<CPStrHandle>(OrThrow(DSNewHClr(sizeof(int32_t))));
    if (const MgErr err = CPStrInsert(rules, text, 0)) {
        DSDisposeHandle(rules);
        OrThrow(err);
    }
    return rules;
}

static void ReadNumbers()
{
    QuadChar type = 0;
    for (size_t i = 0; i < kCount; i++) {
        if (kSettings[i].type) {
            type = kSettings[i].type;
            continue;
        }
        int32_t value = gValues[i];
        if (!CfgGetDefault(type, TokenOf(kSettings[i]), &value))
            gValues[i] = value;
    }
    // Must follow the loop, which would otherwise overwrite it with the file's value.
    if (!GetSetting("honorOffScreenSettings"))
        SetSetting(kOffScreenSetting, false);
    int32_t isOn = 0;  // older settings files have a Boolean here, not a number
    // The Boolean counts only while the number is still its default, 2: with the number 0 and the
    // Boolean true, the setting stays 0.
    if (!CfgGetDefault(kCfgBool, "asynchWiresEnabled", &isOn) && GetSetting("asynchWiresEnabled") == GetDefaultSetting("asynchWiresEnabled"))
        SetSetting("asynchWiresEnabled", isOn);
}

static void ReadSourceControlFolder()
{
    // Needs the numbers to be read first: without a folder name, the older switch decides, and 0
    // empties the name.
    if (CfgGetDefault(kCfgStdString, "skipSCCFolders", &gSourceControlFolder))
        gSourceControlFolder = GetSetting("skipSVNFolders") ? ".svn" : "";
}

MgErr ReadSettings()
{
    // Frees the lists of an earlier read, and resets values that the file may no longer have.
    DisposeSettings();
    const SettingsTogether together;
    const MgErr err = CodeOf([] {
        ReadNumbers();
        ReadSourceControlFolder();
        for (AccessSetting& setting : gAccess) {
            // Two separate lists, so that defaultRules keeps the default while rules is passed on
            // to receive the file's rules.
            setting.defaultRules = NewRules(setting.defaultRule);
            setting.rules = NewRules(setting.defaultRule);
            CfgGetAccessRules(GetConfigManager(), CfgToken(setting.number), setting.rules, setting.closed);
        }
        for (ApplicationPath& setting : gApplicationPaths) {
            setting.path = PathRef(PathRef::kAbsolute);
            (void)CfgGetDefault(kCfgPath, CfgToken(setting.number), &setting.path);
        }
    });
    if (err)
        DisposeSettings();
    return err;
}

// Pointers from GetAccessSetting stay valid, but their lists are gone, and GetAccessSetting
// returns null until the next successful read.
void DisposeSettings()
{
    for (size_t i = 0; i < kCount; i++)
        gValues[i] = kSettings[i].defaultValue;
    gSourceControlFolder = ".svn";
    for (AccessSetting& setting : gAccess) {
        DSDisposeHandleAndClear(&setting.rules);
        DSDisposeHandleAndClear(&setting.defaultRules);
    }
    for (ApplicationPath& setting : gApplicationPaths)
        setting.path = PathRef();
}
