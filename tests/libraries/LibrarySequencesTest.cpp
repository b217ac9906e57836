// Libraries are opened, read again and closed in random order, while their files change and members come and go. The model knows what
// each file lists, and which of it is in memory. Sometimes memory is short while a library is opened.
#include "libraries/LibraryTesting.h"
#include "support/Each.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "units/KQHealth.h"
#include <map>
#include <optional>

namespace {

using Scopes = std::map<std::string, LibraryItem::Scope>;  // scopes of the units that a library lists

struct FileOfLibrary {
    bool isDamaged = false;
    Scopes scopes;
};

// Each step changes the real objects and the model alike, and Compare then checks one against the
// other. The disk and the memory are modelled apart, because a loaded library keeps its list when
// its file is changed or deleted.
class LibrarySequences : public LibraryTest {
protected:
    static constexpr const char *kLibraries[] = {"L1.jqlib", "L2.jqlib", "L3.jqlib"}, *kUnits[] = {"a.kq", "b.kq", "c.kq"};
    static constexpr const char* kFolders[] = {"/c/", "/c/other/"};  // two libraries may have the same name

    // -- Files

    static std::string TextOf(const FileOfLibrary& file)
    {
        std::string text;
        for (const auto& [unit, scope] : file.scopes)
            text += LibraryTest::Unit(unit, Property("FQ.LibItem.Scope", std::to_string(scope), "Int"));
        const std::string all = File(text);
        // Cuts off the last 12 characters, so a damaged file ends too early and can't be loaded.
        return file.isDamaged ? all.substr(0, all.size() - 12) : all;
    }
    static std::string TextOf(const Scopes& scopes)
    {
        std::string text;
        for (const auto& [unit, scope] : scopes)
            text += " " + unit + "=" + std::to_string(scope);
        return text;
    }
    // One file in ten is damaged. Each unit is listed in two of three cases, as public or private
    // with equal chance, so a sound file may also list nothing.
    static FileOfLibrary AnyFile(Sequence& sequence)
    {
        FileOfLibrary file{sequence.OneIn(10), {}};
        for (const char* const unit : kUnits)
            if (sequence.Below(3))
                file.scopes[unit] = sequence.Below(2) ? LibraryItem::kPublic : LibraryItem::kPrivate;
        return file;
    }
    // Changes only the disk and its model. What is in memory must stay as it is until the library
    // is loaded or read again.
    void Replace(Sequence& sequence, const std::string& path)
    {
        if (sequence.OneIn(5)) {
            sequence.Note(path + " is deleted");
            // The file may not exist, in which case remove does nothing.
            std::filesystem::remove(RootFolder() + path);
            m_disk.erase(path);
            return;
        }
        const FileOfLibrary file = AnyFile(sequence);
        sequence.Note(path + " lists" + TextOf(file.scopes) + (file.isDamaged ? ", and is damaged" : ""));
        Put(path, TextOf(file));
        m_disk[path] = file;
    }

    // -- Libraries

    static JQLibrary* FindLibrary(const std::string& name) { return static_cast<JQLibrary*>(LinkObjFindByName(Ident(name), JQLibrary::kType)); }
    static Gexon* FindUnit(const std::string& name) { return GetKQFromLinkObj(LinkObjFindByName(Ident(name), kAnyKQLinkObjType)); }
    // Loads into the model what the file lists now, unless a library of that name is in memory.
    void ModelLoads(const std::string& name, const std::string& path)
    {
        const auto file = m_disk.find(path);
        // A missing or damaged file loads nothing, and neither does one whose name is already
        // taken by a library from the other folder.
        if (!m_libraries.contains(name) && file != m_disk.end() && !file->second.isDamaged)
            m_libraries[name] = {path, file->second.scopes};
    }
    // Only one library of each name can be in memory. Opening another file of that name returns the loaded one, if the file is sound.
    void Open(Sequence& sequence, const std::string& name, const std::string& path)
    {
        const auto loaded = m_libraries.find(name);
        const auto file = m_disk.find(path);
        // Worked out before loading, as ModelLoads changes the model. A library already loaded
        // from this path is found even if its file is now gone or damaged. If L1.jqlib is loaded
        // from /c/, opening /c/other/L1.jqlib returns the loaded one, but only if the other file
        // is sound.
        const bool isThere = (loaded != m_libraries.end() && loaded->second.path == path) || (file != m_disk.end() && !file->second.isDamaged);
        sequence.Note("open " + path);
        JQLibrary* const library = Load(name, path);
        ModelLoads(name, path);
        EXPECT_EQ(library, isThere ? FindLibrary(name) : nullptr) << m_err;
    }
    // The library is loaded as a whole or not at all. Skipped if members wait for it, as they might go on waiting.
    void OpenWithoutMemory(Sequence& sequence, const std::string& name, const std::string& path)
    {
        if (HasMembers(name) || m_libraries.contains(name))
            return Open(sequence, name, path);
        const LinkIdentity identity = Ident(name, path);
        // Half of the numbers are below 60, so that the early steps of loading fail more often
        // than an even choice up to 600 would allow.
        const int32_t allocation = int32_t(sequence.Below(sequence.Below(2) ? 60 : 600));
        sequence.Note("open " + path + " while allocation " + std::to_string(allocation) + " fails");
        const LinkObj* library = nullptr;
        bool hasFailed = false;
        {
            // Ends before the checks below, which allocate memory themselves. Whether an
            // allocation has failed is asked while the object still exists.
            const FailingAllocation failing(allocation);
            library = LoadLibraryForRef(&m_err, identity, m_load.Get());
            hasFailed = FailingAllocation::HasFailed();
        }
        EXPECT_EQ(library, FindLibrary(name)) << m_err;
        EXPECT_NE(m_err == kNoErr, library == nullptr);
        // If the number was higher than the load needed, no allocation failed and the usual rules
        // apply. If one failed and there is no library, the model stays unchanged. A library that
        // survived the failure must have everything its file lists.
        if (library || !hasFailed)
            ModelLoads(name, path);
    }
    void ReadAnew(Sequence& sequence, const std::string& name)
    {
        FileOfLibrary file = AnyFile(sequence);
        // Reading again is expected to succeed here, so the text must be sound.
        file.isDamaged = false;
        sequence.Note(name + " is read again, and lists" + TextOf(file.scopes));
        EXPECT_EQ(ReadAgain(FindLibrary(name), TextOf(file)), kNoErr);
        // The new text isn't written to the disk. From now on the library in memory may list other
        // units than its file, and m_disk must not follow.
        m_libraries[name].scopes = file.scopes;
    }
    // Members stay open and stay in m_units. Compare then expects them to be bad and without a
    // library.
    void CloseLibrary(Sequence& sequence, const std::string& name)
    {
        sequence.Note("close " + name);
        EXPECT_EQ(FindLibrary(name)->RemoveNoRecurse(), kNoErr);
        m_libraries.erase(name);
    }

    // -- Members of the libraries

    bool HasMembers(const std::string& library) const
    {
        // Names of units start with the name of their library, as in "L1.jqlib:a.kq". The first
        // name that isn't smaller than "L1.jqlib" is therefore a member, if there is one.
        const auto first = m_units.lower_bound(library);
        return first != m_units.end() && first->starts_with(library);
    }
    void OpenUnit(Sequence& sequence, const std::string& library, const std::string& path, const std::string& name)
    {
        sequence.Note("open " + name + ", whose library is " + path);
        // The unit lies in the folder of its library. With the path /c/other/L2.jqlib and the name
        // L2.jqlib:b.kq this gives /c/other/b.kq.
        Gexon* const unit = CreateKQOfKind(kStandardKQ, Ident(name, path.substr(0, path.rfind('/') + 1) + name.substr(name.find(':') + 1)), nullptr);
        ASSERT_TRUE(CreateKQLinkObj(&m_err, nullptr, unit, kKQLinkObjType, unit->m_identity, false)) << m_err;
        // Reads a reference to the library as a file of the unit would contain it, which also
        // loads the library. It succeeds even if the library can't be loaded, and the unit is then
        // bad.
        EXPECT_EQ(LinkBlock().Begin(KQToLibRef::kType).Name(library, "../" + library).Read(unit->m_linkObj, m_load.Get()), kNoErr);
        (void)SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);  // is also called at the end of each load
        unit->SetPurgeability(false);  // as if a client had opened the unit
        ModelLoads(library, path);
        m_units.insert(name);
    }
    // Closing the last unit also unloads its library.
    void CloseUnit(Sequence& sequence, const std::string& library, const std::string& name)
    {
        sequence.Note("close " + name);
        // Takes back what OpenUnit has set, so that the unit can be removed.
        FindUnit(name)->SetPurgeability(true);
        EXPECT_EQ(FindUnit(name)->m_linkObj->RemoveRecurse(), kNoErr);
        m_units.erase(name);
        // This holds for a library that was opened by itself as well.
        if (!HasMembers(library))
            m_libraries.erase(library);
    }

    void Step(Sequence& sequence)
    {
        const std::string library = sequence.OneOf(kLibraries), path = sequence.OneOf(kFolders) + library;
        const std::string unit = library + ":" + sequence.OneOf(kUnits);
        // All steps share this load. A path that failed before may have a sound file by now, so
        // the list of failures must not carry over.
        m_load.Get()->failedFiles.Clear();
        // Three of the seven numbers open or close a unit. Steps that need a loaded library
        // replace a file or open the library if there is none.
        switch (sequence.Below(7)) {
        case 0: return Replace(sequence, path);
        case 1: return sequence.Below(3) ? Open(sequence, library, path) : OpenWithoutMemory(sequence, library, path);
        case 2: return m_libraries.contains(library) ? CloseLibrary(sequence, library) : Replace(sequence, path);
        case 3: return m_libraries.contains(library) ? ReadAnew(sequence, library) : Open(sequence, library, path);
        default: return m_units.contains(unit) ? CloseUnit(sequence, library, unit) : OpenUnit(sequence, library, path, unit);
        }
    }

    // -- What is in memory

    // Returns the units of a library with their scopes, or nothing if the library isn't in memory.
    static std::optional<Scopes> Seen(const std::string& name)
    {
        JQLibrary* const library = FindLibrary(name);
        if (!library)
            return {};
        Scopes scopes;
        for (const char* const unit : kUnits)
            if (const LibraryItem* const item = library->FindKQItem(Ident(name + ":" + unit)))
                scopes[unit] = item->GetScope();
        return scopes;
    }
    void Compare()
    {
        for (const char* const library : kLibraries) {
            const auto model = m_libraries.find(library);
            // No library and a library that lists nothing are different results here: the first is
            // nullopt, the second an empty map.
            EXPECT_EQ(Seen(library), model == m_libraries.end() ? std::nullopt : std::optional(model->second.scopes)) << library;
        }
        Gexon* const stranger = FindUnit("stranger.kq");
        for (const std::string& name : m_units) {
            const size_t colon = name.find(':');
            const auto library = m_libraries.find(name.substr(0, colon));
            // If the library isn't in memory, the empty map stands in for it, so each of its units
            // counts as not listed and must be bad.
            const Scopes none, &scopes = library == m_libraries.end() ? none : library->second.scopes;
            const auto listed = scopes.find(name.substr(colon + 1));
            Gexon* const unit = FindUnit(name);
            ASSERT_TRUE(unit) << name;
            EXPECT_EQ(unit->m_library, FindLibrary(name.substr(0, colon))) << name;
            EXPECT_EQ(unit->m_linkObj->IsBad(), listed == scopes.end()) << name;
            if (listed != scopes.end()) {
                // The unit that asks belongs to no library, so it may use public members and is
                // denied private ones.
                EXPECT_EQ(GetJQLibraryInterface()->CheckKQAccessScope(stranger, unit), listed->second == LibraryItem::kPublic ? kMayUse : kDeniedPrivate) << name;
            }
        }
    }
    void CloseAll(Sequence& sequence)
    {
        while (!m_units.empty()) {
            // A copy, because CloseUnit erases this name from the set.
            const std::string name = *m_units.begin();
            CloseUnit(sequence, name.substr(0, name.find(':')), name);
        }
        while (!m_libraries.empty())
            CloseLibrary(sequence, m_libraries.begin()->first);
        EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), 1u) << "only the object that belongs to no library may be left";
    }

    // Keyed by path, as both folders may hold a file of the same name. The libraries in memory are
    // keyed by name, since there can be only one of each.
    std::map<std::string, FileOfLibrary> m_disk;
    struct Loaded {
        std::string path;
        Scopes scopes;
    };
    std::map<std::string, Loaded> m_libraries;
    std::set<std::string> m_units;
};

TEST_F(LibrarySequences, ListWhatTheirFilesSay)
{
    std::filesystem::create_directories(RootFolder() + std::string("/c/other"));
    (void)LinkedUnits::Unit("stranger.kq");
    RunSequences(30 / kEach, [&](Sequence& sequence) {
        // Each sequence starts with an empty disk. The exchange empties the model while the loop
        // deletes the old files. Libraries and units need no reset, because CloseAll has closed
        // them.
        for (const auto& [path, file] : std::exchange(m_disk, {}))
            std::filesystem::remove(RootFolder() + path);
        // Stops at the first failure, since the model and the memory no longer agree and later
        // steps would only report the same difference again.
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step(sequence);
            Compare();
        }
        if (!HasFailure())
            CloseAll(sequence);
        m_lines.Take();
    });
}

}  // namespace
