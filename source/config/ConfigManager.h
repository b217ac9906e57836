// The engine's settings: tokens, each a name and a text, that callers read and write as values of a type.
// They lie in the preference file, an INI file that people edit while the engine runs; a token may also be kept
// in memory only, and then hides the file's. Any thread may call.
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

// The name of a token, in any of the texts that callers have, but not an empty one. Blanks and tabs around it don't
// count. It looks at the caller's text.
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

// Each answers kFailureErr while there is no manager.

// Without a good value in the file, *value stays what it was: put the default there first. kConfigNotSetErr: there
// is no such token. kConfigBadTextErr: its text is no value of the type, which is reported with its name.
MgErr CfgGetDefault(SettingType type, TokenName name, void* value);  // *value stays if there is none
// When these return, the file on the disk has changed; after an error it has not.
[[nodiscard]] MgErr CfgWrite(SettingType type, TokenName name, const void* value);
OUTSIDE_API [[nodiscard]] MgErr CfgRemove(SettingType type, TokenName name);  // 0 without such a token; kNotFoundErr without a file
// Keeps what somebody has changed for good. A default leaves no trace in the file, unless the application brings another value.
[[nodiscard]] MgErr CfgSave(SettingType type, TokenName name, const void* value, bool isDefault);
[[nodiscard]] MgErr CfgGetPrefFilePath(Path* path);       // *path may be null, and is the caller's
// The paths of a list as people write it, with blanks and empty items between them.
[[nodiscard]] MgErr CfgGetPaths(TokenName name, std::vector<PathRef>* paths);  // appended
// Who may come in, or what he may use. A setting that isn't there leaves the rules as they are. One that can't be read, or may have got
// lost, must not open the engine to everybody: then the closed rule holds.
inline constexpr uint8_t kOnlyThisMachine[] = "\12+127.0.0.1", kNoUnits[] = "\2-*";
void CfgGetAccessRules(OrNull<ConfigManager*> settings, TokenName name, CPStrHandle rulesInOut, ConstPStr closedRule);  // closedRule: one of the two above
// One token of another preference file.
MgErr CfgGetDefaultFrom(ConstPath file, SettingType type, TokenName name, void* value);  // kFailureErr: no path

class ConfigOperationsInterface;

// Counts its references; whoever makes one holds the first, and gives it back with RemoveRef.
class ConfigManager {
public:
    explicit ConfigManager(const PathRef& preferenceFile);  // any path that is not valid: the engine's own file
    ConfigManager(const ConfigManager&) = delete;
    ConfigManager& operator=(const ConfigManager&) = delete;

    int32_t AddRef();
    int32_t RemoveRef();  // both give the new count

    // As CfgGetDefault, CfgWrite, CfgRemove and CfgSave.
    MgErr GetDefault(SettingType type, TokenName name, void* value);  // *value stays if there is none
    [[nodiscard]] MgErr Write(SettingType type, TokenName name, const void* value, bool inMemoryOnly = false);
    [[nodiscard]] MgErr Remove(SettingType type, TokenName name, bool inMemoryOnly = false);
    [[nodiscard]] MgErr Save(SettingType type, TokenName name, const void* value, bool isDefault);
    // Whether the last of these has failed for that token, so that the file has another value than the caller wanted. Who changes
    // a setting that holds anyway asks this before he leaves the file alone.
    bool IsUnsaved(TokenName name) const;
    // Whether the file is damaged where the token may have stood.
    bool MayLack(TokenName name) const;

    [[nodiscard]] MgErr GetPrefFilePath(Path* path) const;
    [[nodiscard]] MgErr GetHostPrefsSection(LStrHandle* section) const;
    void UpdateSectionHeader(const std::string& sectionName);  // of the file's tokens; at first "jqrt"
    // The tokens kept in memory, and their texts.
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
// *manager has one reference, the caller's. kArgErr: the path cannot be a file. For what is no path: 0 and no manager.
[[nodiscard]] MgErr CreateConfigManagerForPath(ConstPath file, ConfigManager** manager);  // *manager: null beforehand

BasicService* ConfigManagerService();

// Libraries have no settings file on this target: the buffer stays as it is.
inline void GetConfigPathForLibrary(const char* library, char* buffer, int32_t unused) {}
