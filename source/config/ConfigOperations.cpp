#include "config/ConfigOperations.h"
#include "core/DebugStream.h"
#include "files/manager/FileManager.h"
#include "platform/FileSystem.h"
#include <algorithm>
#include <new>

ConfigOperationsInterface::ConfigOperationsInterface(const SectionName& defaultSection)
    : m_defaultSection(defaultSection)
{
    if (ThMutexCreate(&m_mutex, "ConfigOperations"))
        throw std::bad_alloc();
}

std::string ConfigOperationsInterface::GetDefaultSectionName() const
{
    ThMutexHolder holder(m_mutex);
    return m_defaultSection;
}

void ConfigOperationsInterface::SetDefaultSectionName(const SectionName& section)
{
    ThMutexHolder holder(m_mutex);
    m_defaultSection = section;
}

// -- The preference file

static MgErr TranslateIniError(IniStatus status)
{
    static constexpr struct { IniStatus status; MgErr err; } kErrors[] = {
        {kIniOk, kNoErr},
        {kIniNoRoomErr, kFailureErr},
        {kIniCharacterSetErr, kNotSupportedErr},
        {kIniNoNameErr, kArgErr},
        {kIniMemErr, kConfigMemErr},
        {kIniPermissionErr, kPermissionErr},
        {kIniPathErr, kFailureErr},
        {kIniTooManyFilesErr, kTooManyFilesErr},
        {kIniDiskFullErr, kDiskFullErr},
        {kIniNotFoundErr, kNotFoundErr},
        {kIniBadTextErr, kArgErr},
    };
    const auto found = std::ranges::find(kErrors, status, [](const auto& entry) { return entry.status; });
    return found == std::end(kErrors) ? kIOErr : found->err;
}

FQINIConfigOperations::FQINIConfigOperations(const PathRef& file, const SectionName& defaultSection)
    : ConfigOperationsInterface(defaultSection), m_folder(file.Parent()),
      m_path(file.ToString(PathRef::kStringCommandLine)), m_ini(IniNew(false))
{
    if (!m_ini)
        throw std::bad_alloc();
    // Quotes remain part of the values here. They are removed when a value is converted to its type.
    IniSetReadFlags(m_ini.get(), kIniReadLoose | kIniReadComments);
    IniSetWriteOptions(m_ini.get(), -1, 0, kIniWriteComments);
}

MgErr FQINIConfigOperations::RefreshFromFile()
{
    if (!m_isUnsaved && IniFileChanged(m_ini.get()) == 0)
        return kNoErr;
    MgErr err = TranslateIniError(IniLoadFile(m_ini.get(), m_path.c_str()));
    // The file has been deleted. Changes that couldn't be saved are dropped, or the next write would save them.
    if (err == kNotFoundErr && m_isUnsaved)
        err = IniParse(m_ini.get(), "") ? kConfigMemErr : err;
    if (err)
        return err;
    m_isUnsaved = false;
    // If the file has no section, its keys move to our default section.
    if (IniGetNumSections(m_ini.get()) == 1 && IniRenameSection(m_ini.get(), "(null)", GetDefaultSectionName()))
        (void)IniSaveFile(m_ini.get(), m_path.c_str());  // if this fails, the keys are still found in memory
    return kNoErr;
}

static std::atomic<uint32_t> gTogether;
static thread_local constinit uint32_t gOwnTogether = 0;  // 0 while the thread reads settings one at a time

SettingsTogether::SettingsTogether() { gOwnTogether = ++gTogether; }
SettingsTogether::~SettingsTogether() { gOwnTogether = 0; }

MgErr FQINIConfigOperations::RefreshForReading()
{
    if (!gOwnTogether || m_seenFor != gOwnTogether) {
        m_seenError = RefreshFromFile();
        m_seenFor = gOwnTogether;
    }
    return m_seenError;
}

// Lets only one writer at a time change the settings in a folder, across all managers and processes.
class FolderLock {
public:
    explicit FolderLock(const std::string& folder) : m_descriptor(target::open(folder.c_str(), target::kReadOnly, 0))
    {
        target::lock(m_descriptor);
    }
    ~FolderLock() { target::close(m_descriptor); }
    FolderLock(const FolderLock&) = delete;

private:
    const int32_t m_descriptor;
};

// Reads, changes and saves the file. Starts again, at most ten times, if another program has changed the file meanwhile.
template <class Edit> MgErr FQINIConfigOperations::Change(Edit edit)
{
    if (MgErr err = FNewDirAndParents(&m_folder))
        return err;
    const FolderLock lock(m_folder.ToString(PathRef::kStringUnix));
    IniStatus status = kIniChangedErr;
    for (int32_t tries = 0; status == kIniChangedErr && tries < 10; tries++) {
        const MgErr err = RefreshFromFile();
        if (err && err != kNotFoundErr)
            return err;
        status = edit();
        if (!status)
            status = IniSaveFile(m_ini.get(), m_path.c_str());
    }
    m_isUnsaved = status != kIniOk;
    return TranslateIniError(status);
}

MgErr FQINIConfigOperations::FindKey(const SectionName& section, const std::string& key, std::string* value)
{
    ThMutexHolder holder(m_mutex);
    std::string_view text;
    const MgErr err = RefreshForReading();
    if (err && err != kNotFoundErr)
        return err;
    if (err || !IniGetValue(m_ini.get(), section, key, &text))
        return kConfigNotSetErr;
    *value = text;
    return kNoErr;
}

MgErr FQINIConfigOperations::ReadKey(const SectionName& section, const std::string& key, std::string* value)
{
    if (section.empty() || key.empty() || !value)
        return kArgErr;
    const MgErr err = FindKey(section, key, value);
    // Reported without the lock, since the receiver of reports may read settings. Reported only once, since reading any setting meets the
    // same error.
    const MgErr fileError = err == kConfigNotSetErr ? kNoErr : err;
    if (m_lastError.exchange(fileError) != fileError && fileError)
        DBG_REPORT(kDWarnInternal, "Cannot read the settings in " << m_path.c_str() << ": error " << err);
    return err;
}

MgErr FQINIConfigOperations::WriteKey(const SectionName& section, const std::string& key, const std::string& value)
{
    if (section.empty() || key.empty())
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    const bool isEmpty = value.find_first_not_of(" \t") == value.npos;  // "key=" would not be read as a key
    return Change([&] { return IniWriteString(m_ini.get(), section, key, isEmpty ? "\"\"" : value); });
}

MgErr FQINIConfigOperations::RemoveKey(const SectionName& section, const std::string& key)
{
    if (section.empty() || key.empty())
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    const MgErr err = RefreshFromFile();
    if (err || !IniKeyExists(m_ini.get(), section, key))
        return err;
    return Change([&] {
        IniRemoveKey(m_ini.get(), section, key);
        return IniKeyExists(m_ini.get(), section, key) ? kIniMemErr : kIniOk;
    });
}

bool FQINIConfigOperations::KeyExists(const SectionName& section, const std::string& key)
{
    ThMutexHolder holder(m_mutex);
    return !RefreshFromFile() && IniKeyExists(m_ini.get(), section, key);
}

bool FQINIConfigOperations::MayLack(const SectionName& section, const std::string& key)
{
    ThMutexHolder holder(m_mutex);
    return !RefreshForReading() && IniMayLack(m_ini.get(), section, key);
}

// getNameAt(index, &name) returns false behind the last name.
template <class Next> MgErr FQINIConfigOperations::List(std::vector<std::string>* names, Next getNameAt)
{
    if (!names)
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    names->clear();
    if (MgErr err = RefreshFromFile())
        return err;
    std::string_view name;
    for (int32_t index = 1; getNameAt(index, &name); index++)
        names->emplace_back(name);
    return kNoErr;
}

MgErr FQINIConfigOperations::GetKeyNames(const SectionName& section, std::vector<std::string>* names)
{
    if (section.empty())
        return kArgErr;
    return List(names, [&](int32_t index, auto* name) { return IniGetKeyAt(m_ini.get(), section, index, name); });
}

MgErr FQINIConfigOperations::GetSectionNames(std::vector<std::string>* names)
{
    return List(names, [&](int32_t index, auto* name) { return IniGetSectionAt(m_ini.get(), index, name); });
}

// -- In memory

static std::string StoredKey(const std::string& section, const std::string& key)
{
    return section.empty() ? key : section + "." + key;
}

MgErr MemoryMapConfigOperations::ReadKey(const SectionName& section, const std::string& key, std::string* value)
{
    if (key.empty() || !value)
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    const auto found = m_texts.find(StoredKey(section, key));
    if (found == m_texts.end())
        return kConfigNotSetErr;
    *value = found->second;
    return kNoErr;
}

MgErr MemoryMapConfigOperations::WriteKey(const SectionName& section, const std::string& key, const std::string& value)
{
    if (key.empty())
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    m_texts.insert_or_assign(StoredKey(section, key), value);
    return kNoErr;
}

MgErr MemoryMapConfigOperations::RemoveKey(const SectionName& section, const std::string& key)
{
    if (key.empty())
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    return m_texts.erase(StoredKey(section, key)) ? kNoErr : kConfigNotSetErr;
}

bool MemoryMapConfigOperations::KeyExists(const SectionName& section, const std::string& key)
{
    ThMutexHolder holder(m_mutex);
    return m_texts.contains(StoredKey(section, key));
}

MgErr MemoryMapConfigOperations::GetKeyNames(const SectionName& section, std::vector<std::string>* names)
{
    if (!names)
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    for (const auto& [stored, text] : m_texts) {
        const size_t dot = section.empty() ? std::string::npos : stored.find('.');
        if (section.empty() || (dot != stored.npos && stored.compare(0, dot, section) == 0))
            names->push_back(stored.substr(dot + 1));
    }
    return kNoErr;
}

// Lists each section once for every key that it has.
MgErr MemoryMapConfigOperations::GetSectionNames(std::vector<std::string>* names)
{
    if (!names)
        return kArgErr;
    ThMutexHolder holder(m_mutex);
    for (const auto& [stored, text] : m_texts)
        if (const size_t dot = stored.find('.'); dot != stored.npos)
            names->push_back(stored.substr(0, dot));
    return kNoErr;
}
