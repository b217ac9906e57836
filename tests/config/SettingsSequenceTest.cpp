// Settings are written, read, removed and read after a restart in random order, beside a plain table of them.
#include "ConfigServices.h"
#include "support/Sequences.h"
#include <chrono>
#include <list>
#include <map>
#include <random>

namespace {

using Texts = std::vector<std::string>;

class SettingsSequence : public ConfigServices {
protected:
    void Run(uint32_t seed)
    {
        m_random.seed(seed);
        for (auto& table : m_tables)
            table.clear();
        std::filesystem::remove(PrefFile());
        std::filesystem::remove(RootFolder() + "/c/other.ini");
        for (int step = 0; step < 60 && !HasFailure(); step++) {
            SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
            Step();
            for (int table = 0; table < kTables; table++)
                for (int name = 0; name < kNames; name++)
                    Compare(table, name);
        }
        Restart();
    }

private:
    // The engine's file, what is kept in memory and hides the file's until that one is written, and another file.
    enum Table { kFile, kMemory, kOtherFile, kTables };
    static constexpr int kNames = 5;
    static constexpr QuadChar kTypes[kNames] = {kCfgI32, kCfgStdString, kCfgStdStringVectorEscaped, kCfgPath, kCfgPathRefList};
    static constexpr const char* kNameTexts[kNames] = {"number", "text", "items", "path.of", "paths"};

    int Below(int limit) { return int(m_random() % uint32_t(limit)); }

    std::string SomeText()
    {
        static constexpr char kLetters[] = "ab \t\"';\\=#[]%,/:\xE9";
        std::string text(size_t(Below(8)), ' ');
        for (char& letter : text)
            letter = kLetters[Below(sizeof kLetters - 1)];
        return text;
    }
    PathRef SomePath()
    {
        static constexpr const char* kPaths[] = {"/c/a", "/c/a b/c.kq", "/c", "/c/with=sign", "/c/[x]", "/c/it's#1"};
        return PathRef(kPaths[Below(std::size(kPaths))], PathRef::kStringUnix);
    }
    static std::string TextOf(const PathRef& path) { return path.ToString(PathRef::kStringUnix); }

    struct Manager {
        explicit Manager(int table)
        {
            const PathRef path("/c/other.ini", PathRef::kStringUnix);
            if (table == kOtherFile) {
                EXPECT_EQ(CreateConfigManagerForPath(&path, &manager), kNoErr);
            } else {
                (manager = GetConfigManager())->AddRef();
            }
        }
        ~Manager() { manager->RemoveRef(); }
        ConfigManager* operator->() const { return manager; }
        ConfigManager* manager = nullptr;
    };

    void Step()
    {
        const int table = Below(kTables), name = Below(kNames), kind = Below(10);
        if (kind == 0)
            Restart();
        else if (kind < 3)
            Remove(table, name);
        else
            Write(table, name);
    }
    void Restart()
    {
        TearDown();
        SetUp();
        m_tables[kMemory].clear();
    }
    void Remove(int table, int name)
    {
        const MgErr err = Manager(table)->Remove(kTypes[name], kNameTexts[name], table == kMemory);
        EXPECT_TRUE(!err || !m_tables[table].contains(name)) << err;
        m_tables[table].erase(name);
        if (table == kFile)
            m_tables[kMemory].erase(name);
    }

    void Write(int table, int name)
    {
        Texts value;
        MgErr err = kNoErr;
        const Manager manager(table);
        const auto write = [&](QuadChar type, const void* data) { err = manager->Write(type, kNameTexts[name], data, table == kMemory); };
        if (name == 0) {
            const auto number = int32_t(m_random());
            value = {std::to_string(number)};
            write(kCfgI32, &number);
        } else if (name == 1) {
            value = {SomeText()};
            write(kCfgStdString, value.data());
        } else if (name == 2) {
            value = Texts(size_t(1 + Below(3)));
            for (std::string& item : value)
                item = SomeText() + "x";
            write(kCfgStdStringVectorEscaped, &value);
        } else if (name == 3) {
            const PathRef path = SomePath();
            value = {TextOf(path)};
            write(kCfgPath, &path);
        } else {
            std::list<PathRef> paths;
            for (int i = Below(3); i >= 0; i--)
                value.push_back(TextOf(paths.emplace_back(SomePath())));
            write(kCfgPathRefList, &paths);
        }
        EXPECT_EQ(err, kNoErr) << kNameTexts[name] << ": " << testing::PrintToString(value);
        m_tables[table][name] = value;
        if (table == kFile && m_tables[kMemory].contains(name))
            m_tables[kMemory][name] = value;
    }

    static MgErr Read(const Manager& manager, int name, Texts* value)
    {
        const auto read = [&](QuadChar type, void* data) { return manager->GetDefault(type, kNameTexts[name], data); };
        if (name == 0) {
            int32_t number = 0;
            const MgErr err = read(kCfgI32, &number);
            *value = {std::to_string(number)};
            return err;
        }
        if (name == 1) {
            *value = {""};
            return read(kCfgStdString, value->data());
        }
        if (name == 2)
            return read(kCfgStdStringVectorEscaped, value);
        if (name == 3) {
            PathRef path;
            const MgErr err = read(kCfgPath, &path);
            *value = {TextOf(path)};
            return err;
        }
        std::list<PathRef> paths;
        const MgErr err = read(kCfgPathRefList, &paths);
        for (const PathRef& path : paths)
            value->push_back(TextOf(path));
        return err;
    }
    void Compare(int table, int name)
    {
        const auto& expected = m_tables[table != kOtherFile && m_tables[kMemory].contains(name) ? int(kMemory) : table];
        Texts value;
        const MgErr err = Read(Manager(table), name, &value);
        if (const auto known = expected.find(name); known != expected.end()) {
            EXPECT_EQ(value, known->second) << kNameTexts[name] << ": " << err << "\n" << GetPrefs();
        } else if (table != kMemory) {
            EXPECT_EQ(err, kConfigNotSetErr) << kNameTexts[name];
        }
    }

    std::mt19937 m_random;
    std::map<int, Texts> m_tables[kTables];
};

TEST_F(SettingsSequence, EqualsItsModel)
{
    RunSequences(20, [this](const Sequence& sequence) { Run(sequence.Seed()); });
}

}  // namespace
