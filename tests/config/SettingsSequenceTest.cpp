// Settings are written, read, removed and read after a restart, in random order, and compared with a plain table. Meanwhile the disk
// fails, the process ends, and people edit the file.
#include "ConfigServices.h"
#include "support/Each.h"
#include "support/FailingFiles.h"
#include "support/Sequences.h"
#include <list>
#include <map>

namespace {

using Texts = std::vector<std::string>;

// m_tables is the model: for each Table it holds the texts that reading must give. After a step,
// the 3 x 5 combinations of table and name are read and compared with it. Writes and removals go
// to the engine first and reach the model only if they succeeded, so a failed one is checked
// against the old values.
class SettingsSequence : public ConfigServices {
protected:
    void Run(Sequence& sequence)
    {
        m_sequence = &sequence;
        for (auto& table : m_tables)
            table.clear();
        std::filesystem::remove(PrefFile());
        std::filesystem::remove(RootFolder() + "/c/other.ini");
        // Stops at the first failure, so that the notes end with the step that caused it.
        for (int step = 0; step < 60 && !HasFailure(); step++) {
            Step();
            for (int table = 0; table < kTables; table++)
                for (int name = 0; name < kNames; name++)
                    Compare(table, name);
        }
        // Drops the values held in memory, which deleting the files at the start of the next run
        // doesn't touch.
        Restart();
    }

private:
    // The engine's file; values kept in memory, which hide those of the file until the file is written; and another file.
    enum Table { kFile, kMemory, kOtherFile, kTables };
    // A name is an index from 0 to 4 into kTypes, kNameTexts and the pointers in Put, and
    // SomeValue and Read branch on it. A new kind of setting has to be added in the same place
    // everywhere.
    static constexpr int kNames = 5;
    static constexpr QuadChar kTypes[kNames] = {kCfgI32, kCfgStdString, kCfgStdStringVectorEscaped, kCfgPath, kCfgPathRefList};
    static constexpr const char* kNameTexts[kNames] = {"number", "text", "items", "path.of", "paths"};

    int Below(int limit) { return int(m_sequence->Below(uint32_t(limit))); }

    std::string SomeText()
    {
        static constexpr char kLetters[] = "ab \t\"';\\=#[]%,/:\xE9";
        // Zero to seven characters. The size below is reduced by one to leave out the literal's
        // closing zero.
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

    // Holds one reference for as long as it lives. The other file gets a new manager for every
    // use, while the shared one needs AddRef to balance the RemoveRef in the destructor. A copy
    // would release twice, which is why Read takes it by reference.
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
        // Of the 16 kinds, 0 restarts, 1 and 2 remove, 3 edits the file, 4 ends a process during a
        // write, and the rest write. Kind 4 becomes a plain write for kMemory, whose values would
        // not outlive the process.
        const int table = Below(kTables), name = Below(kNames), kind = Below(16);
        if (kind == 0)
            Restart();
        else if (kind < 3)
            Remove(table, name);
        else if (kind == 3)
            EditByHand(table);
        else if (kind == 4 && table != kMemory)
            WriteAndEnd(table, name);
        else
            Write(table, name);
    }
    void Restart()
    {
        m_sequence->Note("restart");
        TearDown();
        SetUp();
        // Only this table is emptied; what was written to the files has to be there after the
        // restart.
        m_tables[kMemory].clear();
    }
    void Remove(int table, int name)
    {
        m_sequence->Note("remove " + Place(table, name));
        const bool isBad = SpoilDisk();
        const MgErr err = Manager(table)->Remove(kTypes[name], kNameTexts[name], table == kMemory);
        // Must come before the comparisons, which need a disk that works.
        FileFaults::Stop();
        // An error on a failing disk means that nothing was removed, so the model stays.
        // kNotFoundErr isn't excused by the disk: it is right only if the model doesn't know the
        // name either.
        if (err && isBad && err != kNotFoundErr)
            return;
        EXPECT_TRUE(!err || !m_tables[table].contains(name)) << err;
        m_tables[table].erase(name);
        // Removing a setting from the engine's file also drops the value in memory that hid it.
        if (table == kFile)
            m_tables[kMemory].erase(name);
    }
    // Makes the disk fail in one of three cases, until FileFaults::Stop.
    bool SpoilDisk()
    {
        // Kind 0 limits the space to 0 to 240 bytes, kinds 1 and 2 let a step fail with EIO or
        // ENOSPC, and 3 to 8 leave the disk alone. A step of 7 gives room for 70 bytes, or a
        // failure at step 7. The caller has to end the faults itself.
        const int step = Below(25), kind = Below(9);
        if (kind > 2)
            return false;
        if (kind == 0) {
            m_sequence->Note("but there is room for " + std::to_string(10 * step) + " bytes");
            FileFaults::LimitDisk(10 * step);
        } else {
            m_sequence->Note("but step " + std::to_string(step) + " fails");
            FileFaults::FailAfter(step, kind == 1 ? EIO : ENOSPC);
        }
        return true;
    }
    static std::string Place(int table, int name) { return std::string(table == kFile ? "" : table == kMemory ? "in memory: " : "elsewhere: ") + kNameTexts[name]; }

    // -- Writing

    struct Value {
        Texts texts;  // as they will be read
        int32_t number = 0;
        std::list<PathRef> paths;
    };
    Value SomeValue(int table, int name)
    {
        Value value;
        if (name == 0) {
            value.number = Below(1000000) - 500000;
            value.texts = {std::to_string(value.number)};
        } else if (name == 1) {
            value.texts = {SomeText()};
        } else if (name == 2) {
            value.texts = Texts(size_t(1 + Below(3)));
            // The added x keeps items from being empty or ending in a blank.
            for (std::string& item : value.texts)
                item = SomeText() + "x";
        } else {
            // One path for name 3, one to three for name 4: if Below gives 2, i runs through 2, 1
            // and 0.
            for (int i = name == 3 ? 0 : Below(3); i >= 0; i--)
                value.texts.push_back(TextOf(value.paths.emplace_back(SomePath())));
        }
        m_sequence->Note("write " + Place(table, name) + " = " + testing::PrintToString(value.texts));
        return value;
    }
    static MgErr Put(int table, int name, const Value& value)
    {
        // The five pointers are built at once although one is used, hence the check before
        // front(), which isn't allowed on an empty list. texts.data() is the address of the first
        // string, &value.texts that of the whole vector.
        const void* const data[kNames] = {&value.number, value.texts.data(), &value.texts, name == 3 ? &value.paths.front() : nullptr, &value.paths};
        return Manager(table)->Write(kTypes[name], kNameTexts[name], data[name], table == kMemory);
    }
    // A write that fails changes nothing.
    void Write(int table, int name)
    {
        const Value value = SomeValue(table, name);
        const bool isBad = SpoilDisk();
        const MgErr err = Put(table, name, value);
        FileFaults::Stop();
        // A spoiled disk may still let the write succeed, if the limit or the failing step isn't
        // reached. Without a spoiled disk no error is accepted.
        EXPECT_TRUE(!err || isBad) << err;
        if (!err)
            Keep(table, name, value);
    }
    void Keep(int table, int name, const Value& value)
    {
        m_tables[table][name] = value.texts;
        // A write to the file also replaces a value in memory, but doesn't create one. With
        // number=5 in memory, writing 7 to the file makes both 7.
        if (table == kFile && m_tables[kMemory].contains(name))
            m_tables[kMemory][name] = value.texts;
    }
    // Another process writes and ends in the middle of it: afterwards the file has the old value or the new one.
    void WriteAndEnd(int table, int name)
    {
        const Value value = SomeValue(table, name);
        const int step = Below(25);
        m_sequence->Note("a process writes, and ends at step " + std::to_string(step));
        const pid_t child = fork();
        if (!child) {
            FileFaults::FailAfter(step, FileFaults::kEndProcess);
            // _exit leaves out the cleanup and test output that belong to the parent. The code is
            // 0 if the write finished before the chosen step, and the forced end has to give 0 as
            // well, so any other status is an error.
            _exit(Put(table, name, value) != kNoErr);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
        Texts now;
        Restart();  // values in memory would hide those of the file
        // The model takes the new value only if it is really in the file. Otherwise it keeps the
        // old one, and the Compare that follows fails if the file has neither.
        if (!Read(Manager(table), name, &now) && now == value.texts)
            m_tables[table][name] = now;
    }
    // Adds lines that aren't settings, other sections, or odd characters. They remain in the file, and hide no setting.
    void EditByHand(int table)
    {
        // The lines begin with a line end so that they can't run into a last line without one.
        // number=5 has the name of a setting but stands in another section, so it must not be read
        // as that setting.
        static constexpr const char* kLines[] = {"\n; a remark\n", "\nno setting\n", "\n[others]\nnumber=5\n", "\n=\n", "\n\n\n", "\r\n\xFF\xFE = \t\r\n"};
        // For kMemory the edit goes to the preference file, since memory has no file of its own.
        const std::string path = table == kOtherFile ? RootFolder() + "/c/other.ini" : PrefFile().string(), line = kLines[Below(std::size(kLines))];
        m_sequence->Note("add to " + path + ": " + testing::PrintToString(line));
        std::ofstream(path, std::ios::app) << line;
    }

    // -- Reading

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
            // The engine fills an existing string, so the vector needs its one element before
            // data() is passed.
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
        // Paths are appended, so the caller has to pass an empty vector.
        for (const PathRef& path : paths)
            value->push_back(TextOf(path));
        return err;
    }
    void Compare(int table, int name)
    {
        // kFile and kMemory are read through the same manager, where a value in memory wins. With
        // "a" in memory and "b" in the file, both must read as "a".
        const auto& expected = m_tables[table != kOtherFile && m_tables[kMemory].contains(name) ? int(kMemory) : table];
        Texts value;
        const MgErr err = Read(Manager(table), name, &value);
        if (const auto known = expected.find(name); known != expected.end()) {
            // The preference text is printed as well, to show what was stored when the values
            // differ.
            EXPECT_EQ(value, known->second) << kNameTexts[name] << ": " << err << "\n" << GetPrefs();
        } else if (table != kMemory) {
            EXPECT_EQ(err, kConfigNotSetErr) << kNameTexts[name];
        }
    }

    Sequence* m_sequence = nullptr;
    std::map<int, Texts> m_tables[kTables];
};

TEST_F(SettingsSequence, EqualsItsModel)
{
    RunSequences(20 / kEach, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
