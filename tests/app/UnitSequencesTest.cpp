// Units that are opened, run, renamed and closed while their files change, in random order, beside a model of what users see.
#include "app/RunningEngine.h"
#include "context/ContextIterators.h"
#include "linker/rename/RenameUnit.h"
#include "server/KQRef.h"
#include "support/Sequences.h"
#include <chrono>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <sstream>

namespace {

// A unit as it was loaded: its file may be another one by now.
struct Unit {
    // The name follows renames. The source stays what the file was made of when the unit was
    // loaded, and decides its terminals and what it computes.
    std::string name, source;
    // One for each time it was opened. A unit without any stays in memory just as long as an
    // opened one needs it.
    std::vector<uint32_t> refs;
    // The key is the name the caller was compiled with, which stays when the callee is renamed.
    std::map<std::string, std::shared_ptr<Unit>> callees;  // null: there is none
    bool missedOne = false;  // when it came: it can't run before it is loaded anew

    // These have the same terminals, so one can stand in for another under the name sum.kq and its
    // callers stay good; tally can't.
    bool HasPaneOfSum() const { return source == "sum" || source == "less" || source == "times"; }
    bool IsGood() const
    {
        if (missedOne)
            return false;
        // A callee has to be there, be good itself and have the pane its caller was compiled for,
        // so one bad unit makes all bad that lead to it.
        for (const auto& [wanted, callee] : callees)
            if (!callee || !callee->IsGood() || !(wanted == "sum.kq" ? callee->HasPaneOfSum() : callee->source == "sumtwice"))
                return false;
        return true;
    }
    int32_t Compute(int32_t left, int32_t right) const
    {
        return source == "sum" ? left + right : source == "less" ? left - right : left * right;
    }
    int32_t ComputeTwice(int32_t left, int32_t middle, int32_t right) const
    {
        // Needs a good unit, as the callee may be null otherwise.
        const Unit& callee = *callees.at("sum.kq");
        return callee.Compute(callee.Compute(left, middle), right);
    }
    int32_t Result(int32_t left) const
    {
        // The numbers are the constants and defaults in the units. With left = 10 and sum as
        // callee, sumthrice gives 10 + 3 + 4 + 5 = 22; with times it gives 10 * 3 * 4 * 5 = 600.
        return source == "sumthrice"  ? callees.at("sum.kq")->Compute(callees.at("sumtwice.kq")->ComputeTwice(left, 3, 4), 5)
               : source == "sumtwice" ? ComputeTwice(left, 0, 0)
                                      : Compute(left, 2);
    }
};
using UnitPtr = std::shared_ptr<Unit>;

// Does each random step twice, in the engine and in a model made of m_disk, the files, and
// m_memory, the loaded units. Check then compares which units there are and which of them are
// good. A method that changes one side has to change the other as well, or the next Check fails.
class UnitSequences : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const source : {"sum", "sumtwice", "sumthrice"})
            Replace(source + std::string(".kq"), source);
    }
    // Gives 0 to below - 1. It needs at least 1, since 0 - 1 would wrap round to the whole range.
    uint32_t Draw(uint32_t below) { return std::uniform_int_distribution<uint32_t>(0, below - 1)(m_random); }

    // -- Files

    static std::string OnDisk(const std::string& file) { return std::string(RootFolder()) + "/c/" + file; }
    // By what another unit's description made; "": it goes; "torn": half a file.
    void Replace(const std::string& file, const std::string& source)
    {
        m_steps << file << " becomes \"" << source << "\"\n";
        m_disk[file] = source;
        // copy_file refuses a target that exists; removing a file that isn't there is no error.
        std::filesystem::remove(OnDisk(file));
        if (source.empty())
            return;
        const std::string from = std::string(UNIT_FILES) + "/" + (source == "torn" ? "sum" : source) + ".kq";
        std::filesystem::copy_file(from, OnDisk(file));
        if (source == "torn")
            std::filesystem::resize_file(OnDisk(file), std::filesystem::file_size(from) / 2);
    }
    void ReplaceOne()
    {
        static const char* const kSums[] = {"sum", "less", "times", "tally", "", "torn"};
        static const char* const kCallers[] = {"sumtwice", "sumtwice", ""};
        // Three times out of four sum.kq changes, otherwise sumtwice.kq; sumthrice.kq stays as it
        // is.
        if (Draw(4))
            Replace("sum.kq", kSums[Draw(std::size(kSums))]);
        else
            Replace("sumtwice.kq", kCallers[Draw(std::size(kCallers))]);
    }

    // -- The model's memory

    UnitPtr Load(const std::string& file)
    {
        // A unit in memory wins over its file, so a replaced file counts only once the old unit
        // has been dropped or renamed.
        if (const auto found = m_memory.find(file); found != m_memory.end())
            return found->second;
        // A name that was never on the disk gives "", the same as a file that has gone.
        const std::string source = m_disk[file];
        if (source.empty() || source == "torn")
            return nullptr;
        const auto unit = std::make_shared<Unit>(Unit{file, source, {}, {}, false});
        m_memory[file] = unit;
        // A newly loaded sumtwice.kq brings sum.kq with it, so the second pass finds that same
        // unit in memory.
        for (const char* const callee : {"sumtwice.kq", "sum.kq"})
            if (source == "sumthrice" || (source == "sumtwice" && callee == std::string("sum.kq")))
                unit->missedOne |= !(unit->callees[callee] = Load(callee));
        BindWaiting(unit);
        return unit;
    }
    // Whoever missed it has it now.
    void BindWaiting(const UnitPtr& unit)
    {
        // Being bound doesn't make the caller good, since missedOne stays set. It does make it
        // hold the unit, which Mark then counts as used.
        for (const auto& [name, caller] : m_memory)
            if (const auto wanted = caller->callees.find(unit->name); wanted != caller->callees.end() && !wanted->second)
                wanted->second = unit;
    }
    static void Mark(const UnitPtr& unit, std::set<UnitPtr>* used)
    {
        // A unit that several callers share is followed once.
        if (!unit || !used->insert(unit).second)
            return;
        for (const auto& [wanted, callee] : unit->callees)
            Mark(callee, used);
    }
    void DropUnused()
    {
        // Starts from the units with references and keeps all they lead to: while sumtwice.kq is
        // open, its sum.kq stays without a reference of its own.
        std::set<UnitPtr> used;
        for (const auto& [name, unit] : m_memory)
            if (!unit->refs.empty())
                Mark(unit, &used);
        std::erase_if(m_memory, [&](const auto& entry) { return !used.contains(entry.second); });
    }

    // -- What users do

    void OpenOne()
    {
        static const char* const kFiles[] = {"sum.kq", "sumtwice.kq", "sumthrice.kq"};
        (void)Open(kFiles[Draw(std::size(kFiles))]);
    }
    UnitPtr AnyOpened()
    {
        std::vector<UnitPtr> opened;
        // The map is sorted by name, so the same seed picks the same unit again.
        for (const auto& [name, unit] : m_memory)
            if (!unit->refs.empty())
                opened.push_back(unit);
        return opened.empty() ? nullptr : opened[Draw(uint32_t(opened.size()))];
    }
    void Close(const UnitPtr& unit)
    {
        m_steps << "close " << unit->name << "\n";
        EXPECT_EQ(KQRefRelease(unit->refs.back()), kNoErr) << Steps();
        unit->refs.pop_back();
        DropUnused();
    }
    void Run(const UnitPtr& unit)
    {
        m_steps << "run " << unit->name << "\n";
        Gexon* const target = TargetKQ(unit->refs.back());
        if (!unit->IsGood()) {
            // The engine must refuse exactly the units that the model calls bad.
            EXPECT_NE(ContextRunKQ(target, 0, 0, 0), kNoErr) << Steps();
            return;
        }
        // Its terminals are others, so there is no sum to compare; it just has to run to its end.
        if (unit->source == "tally")
            return RunToEnd(target);
        const int32_t left = int32_t(Draw(100));
        Set(target, 0, left);
        RunToEnd(target);
        // The result lies at another terminal in each kind of unit: at 1, 3 or 2.
        const int32_t result = Get(target, unit->source == "sumthrice" ? 1 : unit->source == "sumtwice" ? 3 : 2);
        EXPECT_EQ(result, unit->Result(left)) << unit->name << Steps();
    }
    void RenameOne(const UnitPtr& unit)
    {
        // Two times out of three one of three spare names, otherwise the name of its source, which
        // can put a unit back where callers look for it. A name that is taken, also by the unit
        // itself, is left alone.
        const std::string name = Draw(3) ? "other" + std::to_string(Draw(3)) + ".kq" : unit->source + ".kq";
        if (!m_memory.contains(name))
            Rename(unit, name);
    }
    // A reference to a file's unit, which the model has, too; 0: it can't be opened.
    uint32_t Open(const std::string& file)
    {
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        const MgErr err = KQRefGetByPath(kLocalAppRef, &path, TDR(), kKQRefTrusted, nullptr, nullptr, &ref, nullptr, nullptr);
        m_steps << "open " << file << ": " << err << "\n";
        const UnitPtr unit = Load(file);
        // Both sides must agree: a missing or torn file can't be opened, while a unit that merely
        // lacks a callee can.
        EXPECT_EQ(err == kNoErr, unit != nullptr) << file << Steps();
        if (err || !unit)
            return 0;
        unit->refs.push_back(ref);
        return ref;
    }
    void Rename(UnitPtr unit, const std::string& name)
    {
        m_steps << "rename " << unit->name << " to " << name << "\n";
        const PathRef path("/c/" + name, PathRef::kStringUnix);
        ChangeKQNameWrapper(unit->refs.back(), name, &path);
        // The parameter is a copy of the pointer, so the unit lives on when its entry goes.
        m_memory.erase(unit->name);
        unit->name = name;
        m_memory[name] = unit;
        // Callers that have the unit hold a pointer and need nothing; this is for those that
        // missed the new name.
        BindWaiting(unit);
    }
    void Step()
    {
        const UnitPtr unit = AnyOpened();
        // With a unit open, three draws out of seven run it. With none, just the two steps that
        // need no unit are left.
        switch (unit ? Draw(7) : Draw(2)) {
        case 0: return ReplaceOne();
        case 1: return OpenOne();
        case 2: return Close(unit);
        case 3: return RenameOne(unit);
        default: return Run(unit);
        }
    }

    // -- What they see

    std::map<std::string, std::string> Seen()
    {
        std::map<std::string, std::string> units;
        for (TestSetIterator all(GetMyComputerJQContext()); all; ++all)
            if (!(*all)->IsClone())
                units[(*all)->m_identity.GetDelimitedName()] = (*all)->IsBad() ? "bad" : "good";
        return units;
    }
    std::map<std::string, std::string> Expected()
    {
        std::map<std::string, std::string> units;
        for (const auto& [name, unit] : m_memory)
            units[name] = unit->IsGood() ? "good" : "bad";
        return units;
    }
    void Check()
    {
        // The engine may need some idle steps to catch up, so a difference counts as a failure
        // only after 100 of them.
        for (int32_t i = 0; i < 100 && Seen() != Expected(); i++)
            RunIdleStep(true);
        EXPECT_EQ(Seen(), Expected()) << Steps() << Lines();
        // Drops the lines of this step, so that a later failure shows its own.
        m_lines.Take();
    }
    std::string Steps() const
    {
        const std::string steps = m_steps.str();
        // The last 800 characters; min keeps the subtraction from going below zero while the log
        // is short.
        return "\nThe last steps:\n" + steps.substr(steps.size() - std::min<size_t>(steps.size(), 800));
    }

    std::mt19937 m_random;
    std::ostringstream m_steps;
    std::map<std::string, std::string> m_disk;
    std::map<std::string, UnitPtr> m_memory;
};

TEST_F(UnitSequences, LinkWhatIsThere)
{
    RunSequences(1, [this](const Sequence& sequence) {
        m_random.seed(sequence.Seed());
        // Stops at the first failure, so that the steps shown end with the one that caused it.
        for (int32_t step = 0; step < 150 && !HasFailure(); step++) {
            Step();
            Check();
        }
        // Closes one reference a turn, so a unit that was opened three times comes up three times.
        while (const UnitPtr unit = AnyOpened())
            Close(unit);
        // With the last reference closed, the engine has to let go of all units by itself.
        RunUntil([] { return !gKQRefJar.Size() && !GetMyComputerJQContext()->FirstKQ(); });
    });
}

}  // namespace
