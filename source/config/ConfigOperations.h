// Stores the texts of settings, in a preference file or in memory only. Any thread may call.
#pragma once
#include "config/IniFile.h"
#include "core/threads/ThMutex.h"
#include "files/paths/PathRef.h"
#include <atomic>
#include <map>
#include <string>
#include <vector>

using SectionName = std::string;  // may be empty only for settings in memory; in a file, an empty section is an error

class ConfigOperationsInterface {
public:
    explicit ConfigOperationsInterface(const SectionName& defaultSection);
    virtual ~ConfigOperationsInterface() { ThMutexDestroy(m_mutex); }
    ConfigOperationsInterface(const ConfigOperationsInterface&) = delete;
    ConfigOperationsInterface& operator=(const ConfigOperationsInterface&) = delete;

    std::string GetDefaultSectionName() const;
    void SetDefaultSectionName(const SectionName& section);

    // Return kArgErr if the key is empty, or in a file the section, and kConfigNotSetErr if the key doesn't exist.
    [[nodiscard]] virtual MgErr ReadKey(const SectionName& section, const std::string& key, std::string* value) = 0;
    [[nodiscard]] virtual MgErr WriteKey(const SectionName& section, const std::string& key, const std::string& value) = 0;
    [[nodiscard]] virtual MgErr RemoveKey(const SectionName& section, const std::string& key) = 0;
    virtual bool KeyExists(const SectionName& section, const std::string& key) = 0;
    // Whether the key may have had another value, or have existed, before the file was damaged.
    virtual bool MayLack(const SectionName& section, const std::string& key) { return false; }
    [[nodiscard]] virtual MgErr GetSectionNames(std::vector<std::string>* names) = 0;  // *names must be empty
    [[nodiscard]] virtual MgErr GetKeyNames(const SectionName& section, std::vector<std::string>* names) = 0;  // *names must be empty

    // These do the same for the default section.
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
    ThMutex m_mutex;  // held during every operation

private:
    std::string m_defaultSection;
};

// While this object exists, its thread checks each preference file for changes only once. The start uses it to read hundreds
// of settings.
class SettingsTogether {
public:
    SettingsTogether();
    ~SettingsTogether();
    SettingsTogether(const SettingsTogether&) = delete;
    SettingsTogether& operator=(const SettingsTogether&) = delete;
};

// Settings in a preference file. The file is read again after someone has changed it, and written at every change.
class FQINIConfigOperations final : public ConfigOperationsInterface {
public:
    FQINIConfigOperations(const PathRef& file, const SectionName& defaultSection);

    MgErr ReadKey(const SectionName& section, const std::string& key, std::string* value) override;
    // Creates the file and its parent folders if necessary. An empty value is written as two double quotes.
    MgErr WriteKey(const SectionName& section, const std::string& key, const std::string& value) override;
    MgErr RemoveKey(const SectionName& section, const std::string& key) override;  // returns 0 even if the key doesn't exist
    bool KeyExists(const SectionName& section, const std::string& key) override;
    bool MayLack(const SectionName& section, const std::string& key) override;
    MgErr GetSectionNames(std::vector<std::string>* names) override;
    MgErr GetKeyNames(const SectionName& section, std::vector<std::string>* names) override;

private:
    MgErr RefreshFromFile();
    MgErr RefreshForReading();
    MgErr FindKey(const SectionName& section, const std::string& key, std::string* value);
    template <class Edit> MgErr Change(Edit edit);  // edit() returns an IniStatus
    template <class Next> MgErr List(std::vector<std::string>* names, Next getNameAt);

    const PathRef m_folder;
    const std::string m_path;
    const IniFileHolder m_ini;
    std::atomic<MgErr> m_lastError = kNoErr;  // of reading the file
    bool m_isUnsaved = false;                 // the settings in memory could not be written to the file
    uint32_t m_seenFor = 0;                   // the SettingsTogether object for which the file was last checked
    MgErr m_seenError = kNoErr;               // the result of that check
};

// Settings in memory only. The section is part of the name: key "b" in section "a" is stored as key "a.b" of the empty
// section.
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
