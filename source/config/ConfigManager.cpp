/*
 * Keeps named settings as text in two stores: an ini file, and a memory map whose entries take
 * precedence when a setting is read. Values pass through the registry of config types on their way
 * in and out. The Cfg functions work on the engine's one manager, which the service at the end
 * creates and releases, while CreateConfigManagerForPath makes separate ones for other files.
 * Managers are counted by reference and delete themselves. Names whose last saving failed are
 * remembered until a later saving succeeds.
 */
#include "config/ConfigManager.h"
#include "config/BadSettings.h"
#include "config/ConfigOperations.h"
#include "config/ConfigTypeRegistry.h"
#include "config/IniFile.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <atomic>
#include <utility>

// Null before the service's Init and after its Uninit. The service holds the reference that keeps
// it alive.
static ConfigManager* gConfigManager;

// Used by the constructor when it is given a path that isn't valid.
static PathRef DefaultPrefFilePath()
{
    PathRef path(PathRef::kAbsolute);
    path.Append("c");
    path.Append("fq-rt.ini");
    return path;
}

ConfigManager::ConfigManager(const PathRef& preferenceFile)
    : m_path(preferenceFile.IsValid() ? preferenceFile : DefaultPrefFilePath()),
      m_file(std::make_unique<FQINIConfigOperations>(m_path, "jqrt")),
      m_memory(std::make_unique<MemoryMapConfigOperations>(""))
{
}
ConfigManager::~ConfigManager() = default;

int32_t ConfigManager::AddRef() { return AtomicIncrement(&m_references); }
int32_t ConfigManager::RemoveRef()
{
    // The count is kept in a local variable because no member may be touched after the deletion.
    // After a result of 0 the caller's pointer is dead.
    const int32_t left = AtomicDecrement(&m_references);
    if (left == 0)
        delete this;
    return left;
}

// -- Tokens

TokenName::TokenName(std::string_view name) : m_name(name)
{
    // Trims blanks and tabs by narrowing the view, so the characters must outlive the TokenName.
    // For a name of blanks only, find_first_not_of returns npos, the minimum limits that to the
    // size, and the name becomes empty, which the methods below refuse with kArgErr.
    m_name.remove_prefix(std::min(m_name.find_first_not_of(" \t"), m_name.size()));
    m_name.remove_suffix(m_name.size() - (m_name.find_last_not_of(" \t") + 1));
}

static void ReportUnknownType(QuadChar type)
{
    DBG_REPORT(kDWarnInternal, "Unknown config type '" << DbgFmtQuadChar(type) << "'.");
}

MgErr ConfigManager::ValueFromString(QuadChar type, const std::string& text, void* value) const
{
    const bool isQuoted = StdStringIsQuoted(text);
    // Takes off one pair of quotes: "abc" with its quotes has 5 characters, and 3 are taken from
    // index 1. The maximum keeps the length from wrapping below 0 if the text is a single quote.
    return ConfigTypeValueFromString(type, isQuoted ? text.substr(1, std::max<size_t>(text.size(), 2) - 2) : text, value);
}

MgErr ConfigManager::ValueToString(QuadChar type, const void* value, std::string* text) const
{
    return ConfigTypeValueToString(type, value, text);
}

// Returns true when a bad setting is first met: settings are read again and again, but each one is reported once.
static bool IsNew(const std::string& badSetting)
{
    static Lock<"bad settings"> lock;
    // Allocated and never deleted, so that threads which still read settings while the program
    // exits don't meet a destroyed set.
    static std::set<std::string>& known = *new std::set<std::string>;
    const std::lock_guard hold(lock);
    return known.insert(badSetting).second;
}

// Initialized at compile time, so a handler that is set during the start of other static objects
// isn't overwritten later.
static constinit std::atomic<BadSettingHandler> gBadSettingHandler = nullptr;
void SetBadSettingHandler(OrNull<BadSettingHandler> handler) { gBadSettingHandler = handler; }

static void ReportBadSetting(const std::string& name, const std::string& text, SettingType type)
{
    // The text is part of the key: if a setting is changed from one bad text to another, it is
    // reported again.
    if (!IsNew(name + '=' + text))
        return;
    const char* const wanted = type == kCfgBool ? "True or False" : type == kCfgI32 ? "a whole number" : type == kCfgF32 ? "a number" : "a value of another kind";
    const std::string explanation = "The setting " + name + " is \"" + text + "\", and has no effect: it has to be " + wanted;
    if (const BadSettingHandler handler = gBadSettingHandler)
        handler(name, explanation);
    else
        DBG_REPORT(kDWarn, explanation.c_str());
}

// Asks the memory store first, and the file only if memory doesn't have the token; another error
// from memory ends the search. If neither has it, value isn't touched, so a caller can put its
// default there beforehand and ignore kConfigNotSetErr.
MgErr ConfigManager::GetDefault(QuadChar type, TokenName name, void* value)
{
    return CodeOf([&]() -> MgErr {
        const std::string token = name.Text();
        if (token.empty() || !value)
            return kArgErr;
        std::string text;
        MgErr err = m_memory->ReadKey(token, &text);
        if (err == kConfigNotSetErr)
            err = m_file->ReadKey(token, &text);
        if (err)
            return err;
        err = ValueFromString(type, text, value);
        // An unknown type is a mistake of the calling code, not of the settings file, so it isn't
        // reported as a bad setting.
        if (err == kConfigNoTypeErr)
            ReportUnknownType(type);
        else if (err)
            ReportBadSetting(token, text, type);
        return err;
    });
}

// If the text can't be saved, the setting doesn't change in memory either.
MgErr ConfigManager::WriteText(const std::string& name, const std::string& text, bool inMemoryOnly)
{
    const bool isInMemory = m_memory->KeyExists(name);
    if (isInMemory && !inMemoryOnly)
        DBG_REPORT(kDPrintf, "In Memory Config Token (" << name.c_str()
                                                        << ") is now asked to persist in file! Not recommended.");
    // The file comes first, so that a failure leaves memory as it was. NoteSaving records the
    // outcome and hands the error back.
    const MgErr err = inMemoryOnly ? kNoErr : NoteSaving(name, m_file->WriteKey(name, text));
    // A token that memory already holds is updated there too, because reading looks in memory
    // first and would go on returning the old text. A token that is only in the file stays out of
    // memory.
    return err || !(isInMemory || inMemoryOnly) ? err : m_memory->WriteKey(name, text);
}

MgErr ConfigManager::Write(QuadChar type, TokenName name, const void* value, bool inMemoryOnly)
{
    return CodeOf([&]() -> MgErr {
        const std::string token = name.Text();
        if (token.empty() || !value)
            return kArgErr;
        std::string text;
        const MgErr err = ValueToString(type, value, &text);
        if (err == kConfigNoTypeErr)
            ReportUnknownType(type);
        // Trims only the ends of the whole text, so blanks between quotes survive.
        TrimStdString(text, kTrimBoth);
        return err ? err : WriteText(token, text, inMemoryOnly);
    });
}

// Removes the token from the file and then from memory. If the file can't be changed, memory keeps
// its entry, so the setting stays as it was.
MgErr ConfigManager::RemoveText(const std::string& name, bool inMemoryOnly)
{
    const bool isInMemory = m_memory->KeyExists(name);
    if (isInMemory && !inMemoryOnly)
        DBG_REPORT(kDPrintf, "In Memory Config Token (" << name.c_str()
                                                        << ") is now asked to be removed from file! Not recommended.");
    const MgErr err = inMemoryOnly ? kNoErr : m_file->RemoveKey(name);
    if (err && err != kNotFoundErr)  // if there is no file, the token counts as not found
        return NoteSaving(name, err);
    (void)NoteSaving(name, kNoErr);
    const MgErr memoryErr = isInMemory ? m_memory->RemoveKey(name) : kNoErr;
    // A token that only memory held is gone by now, but the caller still gets the file's
    // kNotFoundErr.
    return err ? err : memoryErr;
}

// The type is ignored, since the stores find a token by its name alone.
MgErr ConfigManager::Remove(QuadChar, TokenName name, bool inMemoryOnly)
{
    return CodeOf([&]() -> MgErr {
        const std::string token = name.Text();
        return token.empty() ? kArgErr : RemoveText(token, inMemoryOnly);
    });
}

// A token that memory holds is written even if the value is the default, and WriteText then
// updates both stores.
MgErr ConfigManager::Save(QuadChar type, TokenName name, const void* value, bool isDefault)
{
    // A default value is stored by removing the token, unless the file may lack the token because it is damaged: then the value is written
    // out.
    return isDefault && !m_memory->KeyExists(name.Text()) && !MayLack(name) ? Remove(type, name) : Write(type, name, value);
}

// Returns err unchanged, so that callers can wrap it around the step that saves. The set has its
// own lock because IsUnsaved may be asked while another thread saves.
MgErr ConfigManager::NoteSaving(const std::string& name, MgErr err)
{
    const std::lock_guard hold(m_unsavedLock);
    if (err)
        m_unsaved.insert(name);
    else
        m_unsaved.erase(name);
    return err;
}

bool ConfigManager::IsUnsaved(TokenName name) const
{
    const std::lock_guard hold(m_unsavedLock);
    return m_unsaved.contains(name.Text());
}

// A token in memory has a known value, whatever state the file is in.
bool ConfigManager::MayLack(TokenName name) const { return !m_memory->KeyExists(name.Text()) && m_file->MayLack(name.Text()); }

// -- About the stores

MgErr ConfigManager::GetPrefFilePath(Path* path) const { return m_path.CopyToPath(path); }

MgErr ConfigManager::GetHostPrefsSection(LStrHandle* section) const
{
    return CodeOf([&] { return ConvertStdStringToLStr(m_file->GetDefaultSectionName(), section); });
}

void ConfigManager::UpdateSectionHeader(const std::string& sectionName) { m_file->SetDefaultSectionName(sectionName); }

// Fills two parallel arrays: the value at an index belongs to the name at the same index.
MgErr ConfigManager::GetInMemoryConfigList(LStrArrayHandle* names, LStrArrayHandle* values, uint32_t* count) const
{
    return CodeOf([&] {
        std::vector<std::string> tokens;
        MgErr err = m_memory->GetKeyNames(&tokens);
        *count = uint32_t(tokens.size());
        if (!err)
            err = LStrArrayResize(names, int32_t(tokens.size()));
        if (!err)
            err = LStrArrayResize(values, int32_t(tokens.size()));
        // The first error ends the loop. If the third of 3 tokens fails, count is 3, but only the
        // first two pairs are filled in, so callers must look at the error before they use the
        // arrays.
        for (size_t i = 0; !err && i < tokens.size(); i++) {
            std::string text;
            err = m_memory->ReadKey(tokens[i], &text);
            if (!err)
                err = ConvertStdStringToLStr(tokens[i], &(**names)->elements[i]);
            if (!err)
                err = ConvertStdStringToLStr(text, &(**values)->elements[i]);
        }
        return err;
    });
}

// -- The engine's manager, and others

ConfigManager* GetConfigManager() { return gConfigManager; }

// Runs the work on the engine's manager and turns exceptions into error codes. It gives
// kFailureErr while there is no manager. It takes no reference of its own, so the service must not
// end before the work returns.
template <class Work> static MgErr InManager(Work work)
{
    return gConfigManager ? CodeOf([&] { return work(*gConfigManager); }) : kFailureErr;
}

MgErr CfgGetDefault(QuadChar type, TokenName name, void* value)
{
    return InManager([&](ConfigManager& manager) { return manager.GetDefault(type, name, value); });
}
MgErr CfgWrite(QuadChar type, TokenName name, const void* value)
{
    return InManager([&](ConfigManager& manager) { return manager.Write(type, name, value); });
}
MgErr CfgRemove(QuadChar type, TokenName name)
{
    return InManager([&](ConfigManager& manager) { return manager.Remove(type, name); });
}
MgErr CfgSave(QuadChar type, TokenName name, const void* value, bool isDefault)
{
    return InManager([&](ConfigManager& manager) { return manager.Save(type, name, value, isDefault); });
}
MgErr CfgGetPrefFilePath(Path* path)
{
    return InManager([&](ConfigManager& manager) { return manager.GetPrefFilePath(path); });
}

// Other readers ignore "name=" without a value, but for these settings it means that access is denied to all.
static bool IsWrittenEmpty(const ConfigManager& settings, TokenName name)
{
    PathRef file(PathRef::kAbsolute);
    Path out = &file;
    AutoDSHandle<LStrHandle> section;
    const IniFileHolder ini(OrThrow(IniNew(false)));
    OrThrow(settings.GetPrefFilePath(&out));
    OrThrow(settings.GetHostPrefsSection(section.Slot()));
    // Has to be set before the file is loaded, since it decides whether entries without a value
    // are kept.
    IniSetReadFlags(ini.get(), kIniReadEmptyValues);
    std::string_view value;
    return !IniLoadFile(ini.get(), file.ToString(PathRef::kStringUnix).c_str()) &&
           IniGetValue(ini.get(), StdStringFromLStr(section), name.Text(), &value) && value.empty();
}

// On entry rulesInOut holds the caller's default rules. They stay if there are no settings, or if
// an intact file doesn't mention the name; rules that were read replace them. An entry written
// empty leaves an empty list, which admits nobody. If reading fails in another way, or the file
// may have lost the entry through damage, closedRule becomes the only rule.
void CfgGetAccessRules(OrNull<ConfigManager*> settings, TokenName name, CPStrHandle rulesInOut, ConstPStr closedRule)
{
    const MgErr err = settings ? settings->GetDefault(kCfgCPStr, name, rulesInOut) : kConfigNotSetErr;
    if ((!err || err == kConfigNotSetErr) && !(settings && settings->MayLack(name))) {
        // kConfigNotSetErr serves as the answer "not written empty". Every other result clears the
        // rules: kNoErr for an empty entry, but also an error while looking, so that doubt never
        // leaves the default rules in force.
        if (settings && err && CodeOf([&] { return IsWrittenEmpty(*settings, name) ? kNoErr : kConfigNotSetErr; }) != kConfigNotSetErr)
            (void)CPStrClear(rulesInOut);
        return;
    }
    (void)CPStrClear(rulesInOut);
    // If the rule can't be inserted, the list stays empty, and that admits nobody either.
    if (CPStrInsert(rulesInOut, closedRule, 0))
        DBG_REPORT(kDPrintf, "The setting " << name.Text().c_str() << " can't be read, and memory is short. So it admits nobody");
}

// The caller owns the new manager and gives it up with RemoveRef. If file isn't a path at all, the
// result is kNoErr and *manager isn't touched, so callers must set it to null first and test it
// afterwards.
MgErr CreateConfigManagerForPath(ConstPath file, ConfigManager** manager)
{
    if (!manager || !FIsAPath(file))
        return kNoErr;
    if (!file->IsValid())
        return kArgErr;
    return CodeOf([&] {
        *manager = new ConfigManager(*file);
        return kNoErr;
    });
}

MgErr CfgGetDefaultFrom(ConstPath file, QuadChar type, TokenName name, void* value)
{
    ConfigManager* manager = nullptr;
    MgErr err = CreateConfigManagerForPath(file, &manager);
    // Tests the pointer and not err, because kNoErr can come without a manager. That case becomes
    // kFailureErr, so that the caller doesn't take value for a setting that was read.
    if (!manager)
        return err ? err : kFailureErr;
    err = manager->GetDefault(type, name, value);
    manager->RemoveRef();
    return err;
}

// Sets up the type registry and the engine's manager together, in that order, and takes them down
// in reverse, because the manager converts values through the registry.
class ConfigManager_Service : public BasicService {
public:
    ConfigManager_Service()
        : BasicService("ConfigManager",
                       {ThMutexService(), PathManager_Service::Instance(), FileManagerService(), MemoryManagerService()})
    {
    }

    MgErr Init() override
    {
        // A second Init fails here, before the cleanup below could take the registry away from the
        // running manager.
        if (gConfigManager)
            return kFailureErr;
        MgErr err = InitConfigTypeRegistry();
        if (!err)
            err = CodeOf([] {
                gConfigManager = new ConfigManager(PathRef());
                return kNoErr;
            });
        if (err)
            UninitConfigTypeRegistry();
        return err;
    }
    MgErr Uninit() override
    {
        // The global is cleared before the reference is given up, so GetConfigManager can't return
        // a manager that is being deleted. If someone else still holds a reference, the object
        // itself lives on.
        if (gConfigManager)
            std::exchange(gConfigManager, nullptr)->RemoveRef();
        return UninitConfigTypeRegistry();
    }
};

BasicService* ConfigManagerService()
{
    static ConfigManager_Service service;
    return &service;
}
