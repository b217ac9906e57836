// Units are opened, run, renamed and closed while their files change, in random order. A model says what users should see. Now and then one
// allocation or one step with a file fails, while a unit is opened or while a program runs.
#include "context/ContextIterators.h"
#include "core/JQExcept.h"
#include "engine/support/RunningEngine.h"
#include "server/refs/KQRef.h"
#include "support/FailingFiles.h"
#include "support/FailingMemory.h"
#include "support/FailingPrograms.h"
#include "support/Sequences.h"
#include "units/RenameUnit.h"
#include <map>
#include <memory>
#include <set>

namespace {

// A unit as it was loaded. Its file may have been replaced since.
struct Unit {
    // The name follows renamings and is the key in m_memory. The source stays what it was at
    // loading, and decides how the unit computes and which calls it fits.
    std::string name, source;
    std::vector<uint32_t> refs;
    std::map<std::string, std::shared_ptr<Unit>> callees;  // null: the callee is missing
    int32_t runs = 0, often = 0;                           // its own runs, and those of the first instance that it calls
    bool isRunning = false;

    bool HasPaneOfSum() const { return source == "sum" || source == "less" || source == "times"; }
    // sum, less and times can stand in for each other as "sum.kq". Any other unit fits only a call
    // that asks for its source. So a tally that was loaded as sum.kq makes its callers bad.
    static bool Fits(const std::string& wanted, const Unit& callee) { return wanted == "sum.kq" ? callee.HasPaneOfSum() : callee.source + ".kq" == wanted; }
    bool IsGood() const
    {
        // A unit without callees is good. Otherwise one missing or unfitting callee, however deep,
        // makes it and all its callers bad. The recursion ends because the calls in CalleesOf form
        // no circle.
        return std::ranges::all_of(callees, [](const auto& call) { return call.second && call.second->IsGood() && Fits(call.first, *call.second); });
    }
    int32_t Compute(int32_t left, int32_t right) const
    {
        return source == "sum" ? left + right : source == "less" ? left - right : left * right;
    }
    int32_t ComputeTwice(int32_t left, int32_t middle, int32_t right) const
    {
        const Unit& callee = *callees.at("sum.kq");
        return callee.Compute(callee.Compute(left, middle), right);
    }
    int32_t Result(int32_t left) const
    {
        // With sum as the callee, sumthrice turns 10 into ((10 + 3) + 4) + 5 = 22. With less it
        // gives -2 and with times 600. This must only be asked of good units, as a missing callee
        // is used unchecked.
        return source == "sumthrice"  ? callees.at("sum.kq")->Compute(callees.at("sumtwice.kq")->ComputeTwice(left, 3, 4), 5)
               : source == "sumtwice" ? ComputeTwice(left, 0, 0)
                                      : Compute(left, 2);
    }
};
using UnitPtr = std::shared_ptr<Unit>;

class UnitSequences : public RunningEngine {
protected:
    void Begin()
    {
        // All sequences run in one fixture, so the files that the one before replaced or deleted
        // are put back first.
        for (const char* const source : {"sum", "sumtwice", "sumthrice", "tally", "pooltally", "tallies", "endless", "caller"})
            Replace(source + std::string(".kq"), source);
    }

    // -- Files

    static std::string OnDisk(const std::string& file) { return std::string(RootFolder()) + "/c/" + file; }
    // Replaces a file by the unit that was built from `source`. With "" the file is deleted, with "torn" only half of it is written.
    void Replace(const std::string& file, const std::string& source)
    {
        m_disk[file] = source;
        // copy_file doesn't overwrite by default, so the old file has to go first. It is no error
        // if there is none. The model notes the source in any case, also for a deleted or torn
        // file.
        std::filesystem::remove(OnDisk(file));
        if (source.empty())
            return;
        const std::string from = std::string(UNIT_FILES) + "/" + (source == "torn" ? "sum" : source) + ".kq";
        std::filesystem::copy_file(from, OnDisk(file));
        if (source == "torn")
            std::filesystem::resize_file(OnDisk(file), std::filesystem::file_size(from) / 2);
    }
    void ReplaceOne(Sequence& sequence)
    {
        static const char* const kSums[] = {"sum", "sum", "less", "times", "tally", "", "torn"};
        static const char* const kCallers[] = {"sumtwice", "sumtwice", ""};
        // Three of four replacements hit sum.kq, on which most calls depend. Names that stand
        // twice in the lists are drawn twice as often.
        const bool isSum = sequence.Below(4);
        const std::string file = isSum ? "sum.kq" : "sumtwice.kq", source = isSum ? sequence.OneOf(kSums) : sequence.OneOf(kCallers);
        sequence.Note(file + " becomes \"" + source + "\"");
        Replace(file, source);
    }

    // -- The model's memory

    static std::vector<std::string> CalleesOf(const std::string& source)
    {
        static const std::map<std::string, std::vector<std::string>> kCallees{
            {"sumthrice", {"sumtwice.kq", "sum.kq"}}, {"sumtwice", {"sum.kq"}}, {"tallies", {"tally.kq", "pooltally.kq"}}, {"caller", {"endless.kq"}}};
        const auto found = kCallees.find(source);
        return found == kCallees.end() ? std::vector<std::string>() : found->second;
    }
    UnitPtr Load(const std::string& file)
    {
        // What is in memory wins over the disk, so a replaced file has no effect until its unit
        // was dropped. A unit that was renamed to this name is found here too.
        if (const auto found = m_memory.find(file); found != m_memory.end())
            return found->second;
        const std::string source = m_disk[file];
        if (source.empty() || source == "torn")
            return nullptr;
        const auto unit = std::make_shared<Unit>(Unit{file, source, {}, {}});
        // The unit is entered before its callees are loaded. A callee that can't be loaded is kept
        // as null, which makes the unit bad and lets BindWaiting fill the gap later.
        m_memory[file] = unit;
        for (const std::string& callee : CalleesOf(source))
            unit->callees[callee] = Load(callee);
        BindWaiting(unit);
        return unit;
    }
    // Units that missed this callee get it now.
    void BindWaiting(const UnitPtr& unit)
    {
        // Only gaps are filled. A callee that is bound already stays, even if it doesn't fit or
        // has another name by now.
        for (const auto& [name, caller] : m_memory)
            if (const auto wanted = caller->callees.find(unit->name); wanted != caller->callees.end() && !wanted->second)
                wanted->second = unit;
    }
    bool SomebodyWaits() const
    {
        return std::ranges::any_of(m_memory, [](const auto& unit) {
            return std::ranges::any_of(unit.second->callees, [](const auto& call) { return !call.second; });
        });
    }
    static void Mark(const UnitPtr& unit, std::set<UnitPtr>* used)
    {
        // The set serves as the result and as the guard against walking through a shared callee
        // twice.
        if (!unit || !used->insert(unit).second)
            return;
        for (const auto& [wanted, callee] : unit->callees)
            Mark(callee, used);
    }
    // Opened units keep everything that they call, directly or through others. A callee without a
    // reference thus stays while a caller is open, and goes with the last one.
    void DropUnused()
    {
        std::set<UnitPtr> used;
        for (const auto& [name, unit] : m_memory)
            if (!unit->refs.empty())
                Mark(unit, &used);
        std::erase_if(m_memory, [&](const auto& entry) { return !used.contains(entry.second); });
    }

    // -- What users do

    static PathRef PathOf(const std::string& file) { return PathRef("/c/" + file, PathRef::kStringUnix); }
    static MgErr OpenFile(const PathRef& path, uint32_t* ref)
    {
        return KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, ref);
    }
    static std::string AnyFile(Sequence& sequence)
    {
        static const char* const kFiles[] = {"sum.kq", "sumtwice.kq", "sumthrice.kq", "tally.kq", "tallies.kq", "caller.kq"};
        return sequence.OneOf(kFiles);
    }
    void Open(Sequence& sequence)
    {
        const std::string file = AnyFile(sequence);
        uint32_t ref = 0;
        const MgErr err = OpenFile(PathOf(file), &ref);
        sequence.Note("open " + file + ": " + std::to_string(err));
        const UnitPtr unit = Load(file);
        // A unit with a missing or unfitting callee still opens, as it is merely bad. Opening
        // fails just when the model finds no file, or a torn one, and no unit of that name in
        // memory.
        EXPECT_EQ(err == kNoErr, unit != nullptr) << file;
        if (!err && unit)
            unit->refs.push_back(ref);
    }
    // If a unit can't be opened, nothing of it remains in memory. If there is no error, the unit must be like any other.
    void OpenDisturbed(Sequence& sequence)
    {
        const std::string file = AnyFile(sequence);
        const PathRef path = PathOf(file);
        // Half of the steps are below 40, so that the early part of opening is hit often. The
        // others spread up to 2999 and may lie beyond the end, in which case nothing fails.
        const int32_t step = int32_t(sequence.Below(sequence.OneIn(2) ? 40 : 3000));
        const bool ofMemory = SomebodyWaits() || sequence.OneIn(2);  // a waiting unit would keep a unit that lacks a callee
        uint32_t ref = 0;
        MgErr err = kNoErr;
        if (ofMemory) {
            const FailingAllocation failing(step);
            err = CodeOf([&] { return OpenFile(path, &ref); });  // turns exceptions into errors, as calls by programs do
        } else {
            FileFaults::FailAfter(step);
            err = OpenFile(path, &ref);
            FileFaults::Stop();
        }
        sequence.Note("open " + file + " while " + (ofMemory ? "allocation " : "file step ") + std::to_string(step) + " fails: " + std::to_string(err));
        if (err)
            return LoadWhatStayed();
        if (!ofMemory) {  // a callee whose file can't be read is missing
            // The model can't tell which callee's file failed, so the reference is given back at
            // once and the model stays as it was.
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        } else if (const UnitPtr unit = Load(file)) {
            unit->refs.push_back(ref);
        } else {
            ADD_FAILURE() << file << " was opened, but isn't loaded";
        }
    }
    // Units that have waited for a callee keep it if it was loaded before memory ran out.
    void LoadWhatStayed()
    {
        // The names are gathered first, because Load adds units to the map and fills the gaps that
        // the loops look for.
        std::set<std::string> awaited;
        for (const auto& [name, unit] : m_memory)
            for (const auto& [callee, there] : unit->callees)
                if (!there)
                    awaited.insert(callee);
        const auto units = Seen();
        for (const std::string& name : awaited)
            if (units.contains(name))
                Load(name);
    }
    UnitPtr AnyOpened(Sequence& sequence)
    {
        std::vector<UnitPtr> opened;
        for (const auto& [name, unit] : m_memory)
            if (!unit->refs.empty())
                opened.push_back(unit);
        return opened.empty() ? nullptr : opened[sequence.Below(uint32_t(opened.size()))];
    }
    void Close(Sequence& sequence, const UnitPtr& unit)
    {
        sequence.Note("close " + unit->name);
        // A running unit is stopped only when its last reference goes. Closing one of several
        // leaves it running. The wait makes sure that the run is over before the reference is
        // released.
        if (unit->isRunning && unit->refs.size() == 1) {
            Gexon* const target = TargetKQ(unit->refs.back());
            EXPECT_EQ(ContextDoResetKQ(target), kNoErr);
            RunUntil([=] { return !IsActive(target); });
            unit->isRunning = false;
        }
        EXPECT_EQ(KQRefRelease(unit->refs.back()), kNoErr);
        unit->refs.pop_back();
        DropUnused();
    }
    void Run(Sequence& sequence, const UnitPtr& unit)
    {
        sequence.Note("run " + unit->name);
        Gexon* const target = TargetKQ(unit->refs.back());
        // The engine must refuse to run a bad unit or one that already runs. The model counts no
        // run then.
        if (!unit->IsGood() || unit->isRunning) {
            EXPECT_NE(ContextRunKQ(target, 0, false, 0), kNoErr);
            return;
        }
        if (unit->source == "caller") {  // it runs until it is closed
            EXPECT_EQ(ContextRunKQ(target, 0, false, 0), kNoErr);
            unit->isRunning = true;
            return;
        }
        const int32_t input = 1 + int32_t(sequence.Below(100));
        // For tallies the input is brought down to 1, 2 or 3. An input of 7 gives 1 + 7 % 3 = 2,
        // and `often` grows by 2 * 2 = 4. A tally has no input at all.
        if (unit->source != "tally")
            Set(target, 0, unit->source == "tallies" ? 1 + input % 3 : input);
        {
            const FailingPrograms noMemory(sequence);  // calls need no memory
            RunToEnd(target);
        }
        unit->runs++;
        if (unit->source == "tally") {
            EXPECT_EQ(Get(target, 0), unit->runs) << unit->name;
        } else if (unit->source == "tallies") {
            unit->often += 2 * (1 + input % 3);
            EXPECT_EQ(Get(target, 1), unit->often) << "each place of a call must have its own instance";
            EXPECT_EQ(Get(target, 2), unit->runs);
        } else {
            // The output is at another terminal in each of these units: 1 in sumthrice, 3 in
            // sumtwice and 2 in the rest.
            EXPECT_EQ(Get(target, unit->source == "sumthrice" ? 1 : unit->source == "sumtwice" ? 3 : 2), unit->Result(input)) << unit->name;
        }
    }
    void Rename(Sequence& sequence, UnitPtr unit)
    {
        // Two of three times the unit gets one of three other names, else the name of its source,
        // under which waiting callers can find it. A name that is taken and a unit that runs are
        // left alone.
        const std::string name = sequence.Below(3) ? "other" + std::to_string(sequence.Below(3)) + ".kq" : unit->source + ".kq";
        if (m_memory.contains(name) || unit->isRunning)
            return;
        sequence.Note("rename " + unit->name + " to " + name);
        const PathRef path = PathOf(name);
        ChangeKQNameWrapper(unit->refs.back(), name, &path);
        // The old name is the key, so the entry is erased before the name changes. Callers that
        // are bound to the unit stay bound, as they hold the unit itself.
        m_memory.erase(unit->name);
        unit->name = name;
        m_memory[name] = unit;
        BindWaiting(unit);
    }
    void Step(Sequence& sequence)
    {
        const UnitPtr unit = AnyOpened(sequence);
        // Without an opened unit only the first three cases can be drawn. Otherwise, of nine,
        // closing has two and running three.
        switch (sequence.Below(unit ? 9 : 3)) {
        case 0: return ReplaceOne(sequence);
        case 1: return Open(sequence);
        case 2: return OpenDisturbed(sequence);
        case 3:
        case 4: return Close(sequence, unit);
        case 5: return Rename(sequence, unit);
        default: return Run(sequence, unit);
        }
    }

    // -- What users see

    static std::map<std::string, std::string> Seen()
    {
        std::map<std::string, std::string> units;
        for (TestSetIterator all(GetMyComputerJQContext()); all; ++all)
            if (!(*all)->IsClone())
                units[(*all)->m_identity.GetDelimitedName()] = (*all)->IsBad() ? "bad" : "good";
        return units;
    }
    std::map<std::string, std::string> Expected() const
    {
        std::map<std::string, std::string> units;
        for (const auto& [name, unit] : m_memory)
            units[name] = unit->IsGood() ? "good" : "bad";
        return units;
    }
    // Units that were closed may still be ending.
    void Check()
    {
        RunForAWhileUntil([this] { return Seen() == Expected(); });
        EXPECT_EQ(Seen(), Expected()) << Lines();
        m_lines.Take();
    }

    std::map<std::string, std::string> m_disk;
    std::map<std::string, UnitPtr> m_memory;
};

TEST_F(UnitSequences, LinkWhatIsThere)
{
    RunSequences(3, [this](Sequence& sequence) {
        Begin();
        for (int32_t i = 0; i < 80 && !HasFailure(); i++) {
            Step(sequence);
            Check();
        }
        while (const UnitPtr unit = AnyOpened(sequence))
            Close(sequence, unit);
        // After the last close no reference and no unit may remain, or this wait doesn't end well.
        // The next sequence relies on an empty memory.
        RunUntil([] { return !gKQRefJar.Size() && !GetMyComputerJQContext()->FirstKQ(); });
    });
}

}  // namespace
