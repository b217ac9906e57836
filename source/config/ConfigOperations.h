// Where the texts of settings lie: in a preference file, or in memory only. Any thread may call.
#pragma once
#include "config/IniFile.h"
#include "core/threads/ThMutex.h"
#include "files/paths/PathRef.h"
#include <atomic>
#include <map>
#include <string>
#include <vector>

using SectionName = std::string;  // empty only for settings that lie in memory: in a file that is an error

class ConfigOperationsInterface {
public:
    explicit ConfigOperationsInterface(const SectionName& defaultSection);
    virtual ~ConfigOperationsInterface() { ThMutexDestroy(m_mutex); }
    ConfigOperationsInterface(const ConfigOperationsInterface&) = delete;
    ConfigOperationsInterface& operator=(const ConfigOperationsInterface&) = delete;

    std::string GetDefaultSectionName() const;
    void SetDefaultSectionName(const SectionName& section);

    // kArgErr: a key, or in a file the section, is empty. kConfigNotSetErr: there is no such key.
    [[nodiscard]] virtual MgErr ReadKey(const SectionName& section, const std::string& key, std::string* value) = 0;
    [[nodiscard]] virtual MgErr WriteKey(const SectionName& section, const std::string& key, const std::string& value) = 0;
    [[nodiscard]] virtual MgErr RemoveKey(const SectionName& section, const std::string& key) = 0;
    virtual bool KeyExists(const SectionName& section, const std::string& key) = 0;
    // Whether what it has of the key may not be what somebody has written: the file is damaged.
    virtual bool MayLack(const SectionName& section, const std::string& key) { return false; }
    [[nodiscard]] virtual MgErr GetSectionNames(std::vector<std::string>* names) = 0;  // names: empty beforehand
    [[nodiscard]] virtual MgErr GetKeyNames(const SectionName& section, std::vector<std::string>* names) = 0;  // names: empty beforehand

    // The same in the default section.
    [[nodiscard]] MgErr ReadKey(const std::string& key, std::string* value)
    {
        return ReadKey(GetDefaultSectionName(), key, value);
    }
    [[nodiscard]] MgErr WriteKey(const std::string& key, const std::string& value)
    {
        return WriteKey(GetDefaultSectionName(), key, value);
    }
    [[nodiscard]] MgErr RemoveKey(const std::string& key) { return RemoveKey(GetDefaultSectionName(), key); }
    bool KeyExists(const std::string& key) { return KeyExists(GetDefaultSectionName(), key); }
    bool MayLack(const std::string& key) { return MayLack(GetDefaultSectionName(), key); }
    [[nodiscard]] MgErr GetKeyNames(std::vector<std::string>* names)
    {
        return GetKeyNames(GetDefaultSectionName(), names);
    }

protected:
    ThMutex m_mutex;  // held by every operation from beginning to end

private:
    std::string m_defaultSection;
};

// While it lives, what its thread reads comes from one look at each preference file: hundreds of settings at the start.
class SettingsTogether {
public:
    SettingsTogether();
    ~SettingsTogether();
    SettingsTogether(const SettingsTogether&) = delete;
    SettingsTogether& operator=(const SettingsTogether&) = delete;
};

// The file is read again whenever somebody has changed it, and written at every change.
class FQINIConfigOperations final : public ConfigOperationsInterface {
public:
    FQINIConfigOperations(const PathRef& file, const SectionName& defaultSection);

    MgErr ReadKey(const SectionName& section, const std::string& key, std::string* value) override;
    // Makes the file, and the folders above it. An empty value stands in the file as two double quotes.
    MgErr WriteKey(const SectionName& section, const std::string& key, const std::string& value) override;
    MgErr RemoveKey(const SectionName& section, const std::string& key) override;  // 0 without such a key
    bool KeyExists(const SectionName& section, const std::string& key) override;
    bool MayLack(const SectionName& section, const std::string& key) override;
    MgErr GetSectionNames(std::vector<std::string>* names) override;
    MgErr GetKeyNames(const SectionName& section, std::vector<std::string>* names) override;

private:
    MgErr RefreshFromFile();
    MgErr RefreshForReading();
    MgErr FindKey(const SectionName& section, const std::string& key, std::string* value);
    template <class Edit> MgErr Change(Edit edit);  // edit: gives an IniStatus
    template <class Next> MgErr List(std::vector<std::string>* names, Next getNameAt);

    const PathRef m_folder;
    const std::string m_path;
    const IniFileHolder m_ini;
    std::atomic<MgErr> m_lastError = kNoErr;  // of reading the file
    bool m_isUnsaved = false;                 // what is in memory never got into the file
    uint32_t m_seenFor = 0;                   // the settings read together for which somebody has looked at the file last, ...
    MgErr m_seenError = kNoErr;               // ... and what came of it
};

// A section is a part of the name: key "b" of section "a" is the key "a.b" of the empty section.
class MemoryMapConfigOperations final : public ConfigOperationsInterface {
public:
    explicit MemoryMapConfigOperations(const SectionName& defaultSection) : ConfigOperationsInterface(defaultSection) {}

    MgErr ReadKey(const SectionName& section, const std::string& key, std::string* value) override;
    MgErr WriteKey(const SectionName& section, const std::string& key, const std::string& value) override;
    MgErr RemoveKey(const SectionName& section, const std::string& key) override;
    bool KeyExists(const SectionName& section, const std::string& key) override;
    MgErr GetSectionNames(std::vector<std::string>* names) override;
    MgErr GetKeyNames(const SectionName& section, std::vector<std::string>* names) override;

private:
    std::map<std::string, std::string> m_texts;
};
