// The engine's settings. Each is a token: a name and a text, which callers read and write as a value of some type. Tokens
// are kept in the preference file, an INI file that people may edit while the engine runs. A token can also be kept in
// memory only; it then hides the file's token of the same name. Any thread may call.
#pragma once
#include "config/ConfigTypes.h"
#include "core/ServiceRegistry.h"
#include "core/threads/Lock.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/CPStr.h"
#include "text/strings/LString.h"
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// The name of a token, made from any kind of text that callers have. It can't be empty. Blanks and tabs at both ends are
// ignored. The object refers to the caller's text and doesn't copy it.
class TokenName {
public:
    TokenName(ConstPStr name) : TokenName(name ? std::string_view(reinterpret_cast<const char*>(name + 1), name[0]) : "") {}
    TokenName(const char* name) : TokenName(std::string_view(name ? name : "")) {}
    TokenName(const std::string& name) : TokenName(std::string_view(name)) {}
    std::string Text() const { return std::string(m_name); }

private:
    explicit TokenName(std::string_view name);
    std::string_view m_name;
};

class ConfigManager;

// The functions from here to CfgGetDefaultFrom return kFailureErr while there is no manager.

// Reads a setting. If the file has no valid value, *value keeps its content, so store the default there first. Returns
// kConfigNotSetErr if the token doesn't exist, and kConfigBadTextErr if its text isn't a value of the type; the latter is
// reported with the token's name.
MgErr CfgGetDefault(SettingType type, TokenName name, void* value);
// CfgWrite and CfgRemove change the file on the disk before they return. If they return an error, the file is unchanged.
[[nodiscard]] MgErr CfgWrite(SettingType type, TokenName name, const void* value);
// Returns 0 if there is no such token, and kNotFoundErr if there is no file.
CPP_API [[nodiscard]] MgErr CfgRemove(SettingType type, TokenName name);
// Saves a change that a user has made for good. If the value is the default, the token is removed from the file instead,
// unless a token of that name is kept in memory.
[[nodiscard]] MgErr CfgSave(SettingType type, TokenName name, const void* value, bool isDefault);
[[nodiscard]] MgErr CfgGetPrefFilePath(Path* path);       // *path may be null; the caller owns the result
// Appends the paths of a list as people write it: blanks and empty items are skipped.
[[nodiscard]] MgErr CfgGetPaths(TokenName name, std::vector<PathRef>* paths);
// Reads rules that say who may connect, or what a client may use. If the setting doesn't exist, the rules keep their
// content. If it can't be read, or may have been lost from a damaged file, the engine must not be open to everybody:
// closedRule applies instead, which is kOnlyThisMachine or kNoUnits.
inline constexpr uint8_t kOnlyThisMachine[] = "\12+127.0.0.1", kNoUnits[] = "\2-*";
void CfgGetAccessRules(OrNull<ConfigManager*> settings, TokenName name, CPStrHandle rulesInOut, ConstPStr closedRule);
// Reads one token of another preference file. Returns kFailureErr if `file` isn't a path.
MgErr CfgGetDefaultFrom(ConstPath file, SettingType type, TokenName name, void* value);

class ConfigOperationsInterface;

// Reference-counted. The creator holds the first reference; release it with RemoveRef.
class ConfigManager {
public:
    explicit ConfigManager(const PathRef& preferenceFile);  // if the path isn't valid, the engine's own file is used
    ConfigManager(const ConfigManager&) = delete;
    ConfigManager& operator=(const ConfigManager&) = delete;

    int32_t AddRef();     // returns the new count
    int32_t RemoveRef();  // returns the new count

    // These work like CfgGetDefault, CfgWrite, CfgRemove and CfgSave.
    MgErr GetDefault(SettingType type, TokenName name, void* value);
    [[nodiscard]] MgErr Write(SettingType type, TokenName name, const void* value, bool inMemoryOnly = false);
    [[nodiscard]] MgErr Remove(SettingType type, TokenName name, bool inMemoryOnly = false);
    [[nodiscard]] MgErr Save(SettingType type, TokenName name, const void* value, bool isDefault);
    // Whether the last Write, Remove or Save of this token failed, so that the file doesn't hold the value the caller
    // wanted. Check this before you skip the saving of an unchanged value.
    bool IsUnsaved(TokenName name) const;
    // Whether the file is damaged at a place where the token may have been.
    bool MayLack(TokenName name) const;

    [[nodiscard]] MgErr GetPrefFilePath(Path* path) const;
    [[nodiscard]] MgErr GetHostPrefsSection(LStrHandle* section) const;
    void UpdateSectionHeader(const std::string& sectionName);  // sets the section that holds the tokens, "jqrt" by default
    // Lists the tokens that are kept in memory, and their texts.
    [[nodiscard]] MgErr GetInMemoryConfigList(LStrArrayHandle* names, LStrArrayHandle* values, uint32_t* count) const;

    [[nodiscard]] MgErr ValueFromString(SettingType type, const std::string& text, void* value) const;
    [[nodiscard]] MgErr ValueToString(SettingType type, const void* value, std::string* text) const;

private:
    ~ConfigManager();
    MgErr WriteText(const std::string& name, const std::string& text, bool inMemoryOnly);
    MgErr RemoveText(const std::string& name, bool inMemoryOnly);
    MgErr NoteSaving(const std::string& name, MgErr err);

    int32_t m_references = 1;
    const PathRef m_path;
    const std::unique_ptr<ConfigOperationsInterface> m_file;
    const std::unique_ptr<ConfigOperationsInterface> m_memory;
    mutable Lock<"unsaved settings"> m_unsavedLock;
    std::set<std::string> m_unsaved;
};

ConfigManager* GetConfigManager();  // adds no reference; null before the service starts and after it stops
// Creates a manager for `file`; the caller owns its one reference. Returns kArgErr if the path can't be a file. If `file`
// isn't a path, returns 0 and leaves *manager null.
[[nodiscard]] MgErr CreateConfigManagerForPath(ConstPath file, ConfigManager** manager);

BasicService* ConfigManagerService();

// Libraries have no settings file on this platform, so the buffer is left unchanged.
inline void GetConfigPathForLibrary(const char* library, char* buffer, int32_t unused) {}
