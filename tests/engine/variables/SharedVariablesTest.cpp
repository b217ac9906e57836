// Shared variables in the whole engine: compiled units name one, and know nothing of each other.
#include "engine/support/RunningEngine.h"
#include "linker/graph/LinkTable.h"
#include "support/FailingPrograms.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/graph/BrokenReasons.h"
#include "units/KQReservation.h"
#include "units/RenameUnit.h"
#include "variables/StandIn.h"
#include "variables/links/RunTimeInfoLinkObj.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/objects/FilePack.h"
#include "variables/objects/TagCalls.h"
#include "variables/pubsub/KavloBrowser.h"
#include <algorithm>
#include <fstream>
#include <gmock/gmock.h>

namespace {

// Loads compiled units into a running engine and checks, through their terminals and the engine's
// link objects, how they share variables while units come, go and are renamed. Add runs a unit and
// returns the total it found, and Variable finds the object behind a name. VariableUnits plays
// random sequences against its own model of what the engine should hold. The fixtures for the
// network and for streams install their modules before they load units, and those for opened
// variables and streams also check that nothing stays open.
class SharedVariables : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    enum Terminal : int32_t { kAdded, kRounds, kFound, kError };

    // Sets both inputs, waits for the end of the run and returns the total that the unit found.
    // Add(unit, 10, 2) raises the variable by 20, and Add(unit, 0) reads it without a change. An
    // error fails the test, but the total is still returned.
    static int32_t Add(Gexon* unit, int32_t added, int32_t rounds = 1)
    {
        Set(unit, kAdded, added);
        Set(unit, kRounds, rounds);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), kNoErr);
        return Get(unit, kFound);
    }
    // Compares just the last part of the name, so a variable is also found after it has moved to
    // another library. Null means that no living object has this name.
    static LinkObj* Variable(const char* name = "Level")
    {
        for (const LinkObjWatcher& object : WatchLinkObjs(VariableRunTimeInfoLinkObj::kType))
            if (object.Get() && object.Get()->Identity().FileName() == name)
                return object.Get();
        return nullptr;
    }
};

TEST_F(SharedVariables, AreOneForAllUnitsThatNameThem)
{
    // The second name makes another unit of the same file, so a total of 5 + 3 = 8 shows that both
    // use one value.
    Gexon *const first = Load("level.kq"), *const second = Load("level.kq", "second.kq");
    EXPECT_EQ(Add(first, 5), 5);
    EXPECT_EQ(Add(second, 3), 8);
    EXPECT_EQ(Add(first, 0), 8);
    RemoveUnit(first);
    EXPECT_EQ(Add(second, 1), 9);  // the last unit keeps the variable
    RemoveUnit(second);
    EXPECT_EQ(Variable(), nullptr);

    Gexon* const later = Load("level.kq");
    EXPECT_EQ(Add(later, 2), 2);  // a new variable
    RemoveUnit(later);
}

TEST_F(SharedVariables, KeepTheirValueThroughRenames)
{
    Gexon *const first = Load("level.kq"), *const second = Load("level.kq", "second.kq");
    EXPECT_EQ(Add(first, 5), 5);
    LinkObj* const variable = Variable();
    ASSERT_TRUE(variable);
    QualifiedName name("Rig");
    ASSERT_EQ(name.InsertPart("Pond.jqlib", 1), kNoErr);
    ASSERT_EQ(name.InsertPart("Depth", 2), kNoErr);
    // The variable moves from Rig:Tank.jqlib:Level to Rig:Pond.jqlib:Depth while both units are
    // loaded. Its references follow, so the second unit goes on from 5 to 6.
    ASSERT_EQ(variable->UpdateName(LinkIdentity::LinkIdentityRenamed(variable->Identity(), name), LinkObj::kRefsFollow), kNoErr);
    EXPECT_FALSE(first->IsBad());
    EXPECT_EQ(Add(second, 1), 6);
    RemoveUnit(first);
    RemoveUnit(second);
    // The search needs the new name, because "Level" would not be found even if the object had
    // been left behind.
    EXPECT_EQ(Variable("Depth"), nullptr);
}

TEST_F(SharedVariables, ServeEveryInstanceOfAUnit)
{
    Load("levels.kq");
    Gexon* const unit = Load("callslevels.kq");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 0), 42);
    RunToEnd(unit);
    // Each run adds 42 to what the run before has left, so the value outlives the run.
    EXPECT_EQ(Get(unit, 0), 84);
    RemoveUnit(unit);  // also removes the units that only this one calls
    EXPECT_EQ(Variable(), nullptr);
}

// The unit was compiled for a variable with other data, so its code would write over these.
TEST_F(SharedVariables, StopAUnitThatTakesThemForOthers)
{
    // The order matters: level.kq comes first and decides the type, so otherlevel.kq is the one
    // that turns bad.
    Gexon *const unit = Load("level.kq"), *const other = Load("otherlevel.kq");
    EXPECT_FALSE(unit->IsBad());
    EXPECT_TRUE(other->IsBad());
    // A bad unit is refused at the start, before its code can touch the data.
    EXPECT_EQ(ContextRunKQ(other, 0, 0, 0), kKQBadErr);
    std::vector<std::string> reasons;
    EXPECT_EQ(GetKQBrokenReasons(other, &reasons), kNoErr);
    EXPECT_THAT(reasons, testing::ElementsAre("otherlevel.kq uses the shared variable Rig:Tank.jqlib:Level, which another unit has with another type or other settings"));
    EXPECT_EQ(Add(unit, 4), 4);
    RemoveUnit(other);
    RemoveUnit(unit);
}

// The first unit decides which data the variable has, and no other unit was compiled for these. When it is removed, the others decide.
TEST_F(SharedVariables, AreMadeAnewWhenTheOneThatDecidedHasGone)
{
    // Here otherlevel.kq comes first, so both units of level.kq are bad until it is removed.
    Gexon *const other = Load("otherlevel.kq"), *const unit = Load("level.kq"), *const second = Load("level.kq", "second.kq");
    EXPECT_FALSE(other->IsBad());
    EXPECT_TRUE(unit->IsBad() && second->IsBad());
    RemoveUnit(other);
    EXPECT_FALSE(unit->IsBad() || second->IsBad()) << Lines();
    // The total is 4 because the variable made anew starts at 0.
    EXPECT_EQ(Add(unit, 4), 4);
    EXPECT_EQ(Add(second, 3), 7);
    Gexon* const third = Load("level.kq", "third.kq");
    EXPECT_EQ(Add(third, 1), 8) << "units loaded before and after the variable was usable must share one value";
    RemoveUnit(third);
    // Two units of level.kq are still loaded and hold the variable's type, so this latecomer is
    // bad until both have gone. It then becomes usable without being loaded again.
    Gexon* const late = Load("otherlevel.kq");
    EXPECT_TRUE(late->IsBad());
    RemoveUnit(unit);
    RemoveUnit(second);
    EXPECT_FALSE(late->IsBad()) << "the only unit left must decide the variable's type";
    RunToEnd(late);
    RemoveUnit(late);
    EXPECT_EQ(Variable(), nullptr);
}

TEST_F(SharedVariables, AnswerWithoutTheirModule)
{
    Gexon* const unit = Load("flowmeter.kq");
    EXPECT_FALSE(unit->IsBad());
    // The missing module does not make the unit bad. It shows when the unit runs, as errors at its
    // terminals.
    RunToEnd(unit);
    EXPECT_NE(Get(unit, 0), kNoErr);
    EXPECT_NE(Get(unit, 1), kNoErr);
    RemoveUnit(unit);
}

TEST_F(SharedVariables, AreSafeWhileManyUseThem)
{
    constexpr int32_t kRounds = 2000;
    std::vector<Gexon*> units;
    for (int i = 0; i < 4; i++)
        units.push_back(Load("level.kq", "unit" + std::to_string(i) + ".kq"));
    for (int round = 0; round < 3; round++) {
        // The four units are started before any of them is waited for, so that their runs can
        // overlap.
        for (Gexon* const unit : units) {
            Set(unit, kAdded, 1);
            // The local constant hides the terminal of the same name, which therefore needs its
            // class in front.
            Set(unit, SharedVariables::kRounds, kRounds);
            ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        }
        RunUntil([&] { return std::ranges::none_of(units, IsActive); });
    }
    // Reading and writing are two steps, so some additions are lost, but no value is torn.
    const int32_t level = Add(units[0], 0);
    EXPECT_GE(level, kRounds);
    // Four units in three rounds make 12 runs of 2000 additions of 1, so 24000 is reached only if
    // none is lost.
    EXPECT_LE(level, 12 * kRounds);
    std::ranges::for_each(units, RemoveUnit);
}

// -- Units that are loaded, run, stopped, renamed and removed in any order

class VariableUnits : public SharedVariables {
protected:
    // Places levels.kq without loading it, so that it comes in with the units that call it. Run
    // expects it to be gone again once they are removed.
    void SetUp() override
    {
        SharedVariables::SetUp();
        Place("levels.kq");
    }

    // The first unit that names a variable decides which data it has. When no unit is left that was compiled for these, the others decide.
    struct Value {
        std::string name;
        // True while the variable has the data that level.kq and callslevels.kq were compiled for,
        // false while it has that of otherlevel.kq.
        bool isWhole;
        // The total that the next run should start from. It is not kept up for runs of
        // otherlevel.kq.
        int32_t level = 0;
    };
    // The order must match kFiles in Load, which is indexed by these.
    enum Kind { kAdds, kTakesItForAnother, kCallsThoseWhoAdd };
    struct User {
        Gexon* unit;
        Kind kind;
        // Users of one variable point to the same Value, so a rename or a new total reaches them
        // all at once.
        std::shared_ptr<Value> value;
        // A kAdds user is good while isWhole is true, and a kTakesItForAnother user while it is
        // false.
        bool IsGood() const { return value->isWhole == (kind != kTakesItForAnother); }
    };

    // Takes up to 40 steps and compares engine and model after each one, so a failure is noticed
    // at the step that caused it.
    void Run(Sequence& sequence)
    {
        m_sequence = &sequence;
        for (int32_t step = 0; step < 40 && !HasFailure(); step++) {
            Step();
            Compare();
        }
        // This also happens after a failure, so the next sequence starts without users from this
        // one.
        while (!m_users.empty())
            Remove(m_users.size() - 1);
        EXPECT_EQ(CountVariables(), 0u);
        EXPECT_EQ(Find("/c/levels.kq"), nullptr);
    }

private:
    // Draws 0 to 2 load, 3 and 4 remove, 5 renames a variable, 6 renames a unit, 7 starts and
    // stops one, and 8 and 9 run one to its end. With no users it always loads. With six, the
    // draws 0 to 2 fall through and remove one.
    void Step()
    {
        const uint32_t kind = m_sequence->Below(10);
        if (m_users.empty() || (kind < 3 && m_users.size() < 6))
            return Load();
        const size_t which = m_sequence->Below(uint32_t(m_users.size()));
        if (kind < 5)
            return Remove(which);
        if (kind == 5)
            return RenameValue(m_users[which].value);
        if (kind == 6)
            return RenameUnit(m_users[which]);
        kind == 7 ? StartAndStop(m_users[which]) : RunOne(m_users[which]);
    }
    // The counter only goes up, so no loaded or renamed unit gets a name that was used before.
    std::string SomeFile() { return "unit" + std::to_string(m_next++) + ".kq"; }

    // All callers share one called unit, and that one names the variable.
    std::shared_ptr<Value> ValueFor(Kind kind)
    {
        // A further caller takes the variable of the callers already there, even if it is now
        // called "Depth", because their called unit is still loaded and its reference followed the
        // rename. Units of the other kinds look for the name in their file, "Level".
        for (const User& user : m_users)
            if (kind == kCallsThoseWhoAdd ? user.kind == kind : user.value->name == "Level")
                return user.value;
        // The first caller brings in the called unit, which then looks for "Level" as well.
        for (const User& user : m_users)
            if (user.value->name == "Level")
                return user.value;
        // Nobody has "Level", so the new unit decides the data, even if its older variable lives
        // on under another name.
        return std::make_shared<Value>(Value{"Level", kind != kTakesItForAnother});
    }
    void Load()
    {
        static constexpr const char* kFiles[] = {"level.kq", "otherlevel.kq", "callslevels.kq"};
        const Kind kind = m_sequence->OneIn(2) ? kAdds : m_sequence->OneIn(2) ? kTakesItForAnother : kCallsThoseWhoAdd;
        const std::string name = SomeFile();
        m_sequence->Note(std::string("load ") + kFiles[kind] + " as " + name);
        // ValueFor searches the list, so it is asked before the new user is in it.
        const std::shared_ptr<Value> value = ValueFor(kind);
        m_users.push_back({SharedVariables::Load(kFiles[kind], name), kind, value});
    }
    void Remove(size_t which)
    {
        // A copy, because the entry is erased below while its unit and its Value are still needed.
        const User user = m_users[which];
        m_sequence->Note("remove " + user.unit->m_identity.GetDelimitedName());
        RemoveUnit(user.unit);
        m_users.erase(m_users.begin() + which);
        const auto usesIt = [&](const User& other) { return other.value == user.value; };
        // If nobody good is left, the remaining users were all compiled for the other data.
        // Turning isWhole round makes them all good, and the variable starts again at 0. If nobody
        // is left at all, the Value ends with the copy above.
        if (std::ranges::none_of(m_users, [&](const User& other) { return usesIt(other) && other.IsGood(); })) {
            user.value->isWhole = !user.value->isWhole;
            user.value->level = 0;
        }
    }
    void RenameValue(const std::shared_ptr<Value>& value)
    {
        static constexpr const char* kNames[] = {"Level", "Depth", "Height"};
        const std::string to = m_sequence->OneOf(kNames);
        // A name that is taken cannot be given again. This also covers a draw of the variable's
        // present name, and the step then does nothing.
        if (Variable(to.c_str()))
            return;
        m_sequence->Note("rename the variable " + value->name + " to " + to);
        LinkObj* const variable = Variable(value->name.c_str());
        ASSERT_TRUE(variable);
        QualifiedName name("Rig");
        ASSERT_EQ(name.InsertPart("Tank.jqlib", 1) | name.InsertPart(to, 2), kNoErr);
        ASSERT_EQ(variable->UpdateName(LinkIdentity::LinkIdentityRenamed(variable->Identity(), name), LinkObj::kRefsFollow), kNoErr);
        // Changed only after the engine has accepted the new name, so that Variable can find the
        // object by the old one until then.
        value->name = to;
    }
    void RenameUnit(const User& user)
    {
        const std::string name = SomeFile();
        m_sequence->Note("rename " + user.unit->m_identity.GetDelimitedName() + " to " + name);
        const PathRef path("/c/" + name, PathRef::kStringUnix);
        // The model has no change to make, so Compare must find the same units good and the same
        // number of variables as before.
        ChangeKQNameByName(user.unit, name, &path, 0, 0);
    }

    void RunOne(const User& user)
    {
        m_sequence->Note("run " + user.unit->m_identity.GetDelimitedName());
        if (!user.IsGood()) {
            EXPECT_EQ(ContextRunKQ(user.unit, 0, 0, 0), kKQBadErr);
            return;
        }
        // For this kind the model has no total, so it is enough that the run ends.
        if (user.kind == kTakesItForAnother)
            return RunToEnd(user.unit);
        if (user.kind == kAdds) {
            const int32_t added = int32_t(m_sequence->Below(100)), rounds = int32_t(m_sequence->Below(3));
            // The model moves first and the unit must then find the same total: 30 added in 2
            // rounds gives 60 more, and 0 rounds change nothing.
            user.value->level += added * rounds;
            EXPECT_EQ(Add(user.unit, added, rounds), user.value->level);
        } else {
            RunToEnd(user.unit);
            // A caller adds 42 in each run, and the model takes the same step within the
            // comparison.
            EXPECT_EQ(Get(user.unit, 0), user.value->level += 42);
        }
    }
    // The run may not have begun when it is stopped, or may have ended.
    void StartAndStop(const User& user)
    {
        if (!user.IsGood())
            return;
        m_sequence->Note("start and stop " + user.unit->m_identity.GetDelimitedName());
        const int32_t before = user.value->level;
        if (user.kind == kAdds) {
            Set(user.unit, kAdded, 1);
            // With 1 added per round, a run cut short anywhere leaves a level from before to
            // before + 1000.
            Set(user.unit, kRounds, 1000);
        }
        EXPECT_EQ(ContextRunKQ(user.unit, 0, 0, 0), kNoErr);
        (void)ContextDoResetKQ(user.unit);
        // The level is read only when the unit is no longer active, since it could still change
        // until then.
        RunUntil([&] { return !IsActive(user.unit); });
        for (const User& other : m_users)
            if (other.value == user.value && other.kind == kAdds && other.IsGood()) {
                // How far the run got is unknown, so a good unit that adds reads the level by
                // adding 0, and the model takes it over. This may be the stopped unit itself.
                user.value->level = Add(other.unit, 0);
                EXPECT_TRUE(user.value->level >= before && user.value->level <= before + 1000) << user.value->level << " is no possible level after " << before;
                return;
            }
        // Without a good unit of level.kq only a caller can be meant here. It runs once more in
        // full, and its total becomes the model's level without a check.
        if (user.kind != kTakesItForAnother) {
            RunToEnd(user.unit);
            user.value->level = Get(user.unit, 0);
        }
    }

    static size_t CountVariables() { return WatchLinkObjs(VariableRunTimeInfoLinkObj::kType).size(); }
    void Compare()
    {
        std::vector<const Value*> values;
        for (const User& user : m_users) {
            EXPECT_EQ(user.unit->IsBad(), !user.IsGood()) << user.unit->m_identity.GetDelimitedName() << Lines();
            // Several users may share a Value, but it stands for one variable in the engine and is
            // counted once.
            if (std::ranges::count(values, user.value.get()) == 0)
                values.push_back(user.value.get());
        }
        EXPECT_EQ(CountVariables(), values.size());
        m_lines.Take();
    }

    Sequence* m_sequence = nullptr;
    std::vector<User> m_users;
    int32_t m_next = 0;
};

TEST_F(VariableUnits, ShareWhatTheyNameWhateverHappensToOthers)
{
    RunSequences(4, [&](Sequence& sequence) { Run(sequence); });
}

// -- Variables that programs open by their addresses

struct AddressCase {
    const char* address;
    // The number that is read back after 42 was written, and the error. Where opening fails, the
    // cases expect 0.
    int32_t value, error;
};

class OpenedVariables : public SharedVariables {
protected:
    // One unit serves all cases in turn, so a case that fails must not spoil the next one.
    void Open(const std::vector<AddressCase>& cases)
    {
        Gexon* const unit = Load("opens.kq");
        enum { kAddress, kNumber, kValue, kFailed };
        for (const auto& [address, value, error] : cases) {
            const LStrHandle text = NewLStrFromStdString(address);
            Set(unit, kAddress, text);
            DSDisposeHandle(text);
            Set(unit, kNumber, 42);
            RunToEnd(unit);
            EXPECT_EQ(Get(unit, kFailed), error) << address << Lines();
            EXPECT_EQ(Get(unit, kValue), value) << address;
        }
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(1), kArgErr);  // nothing is left open
        RemoveUnit(unit);
    }
};

TEST_F(OpenedVariables, PassValuesOn)
{
    fq::variable::AddFeaturePack(new fq::variable::dynamic::FilePack);
    // A path that leads to nothing gives 1018, while the empty part in "/a//b" gives an error of
    // its own.
    Open({{"fq.var.file:/plant/level", 42, 0}, {"fq.var.file:/nothing/there", 0, 1018}, {"fq.var.file:/a//b", 0, int32_t(0x8BBB005B)}});
}

TEST_F(OpenedVariables, ComeFromTheNetwork)
{
    InstallModule("fqtagjq.out");
    InstallModule("kavlort.out");
    ASSERT_TRUE(fq::variable::GetPubSubLibrary());
    fq::variable::JQStatus status;
    (void)fq::variable::AutoKavloBrowser(fq::hyx::KavloURL(u"\\\\"), status);  // keeps both modules loaded
    TellModule("fqtagjq.out", "TaggerPut", "\\\\rig\\plant\\level", 1.5);
    // The browser learns of plant first, then of level and line in it, and last of flow in line.
    // The unit that browses further down relies on this tree.
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig", "plant", 2, 0, 0, '\0');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant", "level", 5, 1, 3, 'I');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant", "line", 2, 0, 0, '\0');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant\\line", "flow", 5, 1, 3, 'D');
    // Both schemes reach the same variable, but a missing one has a different error in each.
    Open({{"fq.var.net://rig/plant/level", 42, 0},
          {"fq.var.wsq://rig/plant/level", 42, 0},  // opens slowly
          {"fq.var.net://rig/plant/none", 0, 1018},
          {"fq.var.wsq://rig/plant/none", 0, int32_t(0x8ABC700A)}});

    // Lists what lies below the variables' folder.
    Gexon* const unit = Load("browses.kq");
    enum { kAddress, kPattern, kTitle, kChildren, kMatches, kFailed };
    for (const auto& [terminal, text] : {std::pair(kAddress, "fq.var.wsq://rig/plant"), std::pair(kPattern, "^/line/")}) {
        const AutoDSHandle<LStrHandle> value(NewLStrFromStdString(text));
        Set(unit, terminal, value.Get());
    }
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFailed), kNoErr) << Lines();
    const AutoDSHandle<LStrHandle> title(Get<LStrHandle>(unit, kTitle));
    EXPECT_EQ(StdStringFromLStr(title), "plant");
    // The children of plant are level and line. The pattern wants something below line, which only
    // flow is, so there is one match.
    EXPECT_EQ(Get(unit, kChildren), 2);
    EXPECT_EQ(Get(unit, kMatches), 1);
    RemoveUnit(unit);
}

TEST_F(OpenedVariables, AnswerWithoutTheirModules)
{
    Open({{"fq.var.net://rig/plant/level", 0, int32_t(0x8BBB0048)}, {"fq.var.wsq://rig/plant/level", 0, int32_t(0x8BBB0048)}});
}

// An address without a scheme is first tried as one of the I/O scan, which many machines lack.
TEST_F(OpenedVariables, DoNotNeedTheModulesOfOthers)
{
    Gexon* const unit = Load("browses.kq");
    const AutoDSHandle<LStrHandle> address(NewLStrFromStdString("//localhost"));
    // Terminals 0 and 2 are the address and the title, as in the test above that browses.
    Set(unit, 0, address.Get());
    RunToEnd(unit);
    EXPECT_EQ(StdStringFromLStr(AutoDSHandle<LStrHandle>(Get<LStrHandle>(unit, 2))), "WSQ Variable Engine");
    // The title alone would not show whether the missing scan module was complained about, so the
    // engine's lines are searched too.
    EXPECT_THAT(Lines(), testing::Not(testing::HasSubstr("fqjqicv_runtime")));
    RemoveUnit(unit);
}

// -- On the network

class NetworkVariables : public SharedVariables {
protected:
    explicit NetworkVariables(const std::string& settings = "") : SharedVariables(settings) {}
    void SetUp() override
    {
        SharedVariables::SetUp();
        InstallModule("fqtagjq.out");
    }
    // Another unit writes 1.5, and the first one waits for that.
    void PassAValue()
    {
        enum { kLimit, kSeen, kLooks, kError };
        Gexon *const watch = Load("flowwatch.kq"), *const meter = Load("flowmeter.kq");
        Set(watch, kLimit, 1.5);
        ASSERT_EQ(ContextRunKQ(watch, 0, 0, 0), kNoErr);
        // The watching unit must have looked once before the other one writes. Otherwise it could
        // find 1.5 at its first look, and nothing would have to wake it.
        RunUntil([&] { return Get(watch, kLooks) >= 1; });
        RunToEnd(meter);
        EXPECT_EQ(Get(meter, 0), kNoErr);
        RunUntil([&] { return !IsActive(watch); });
        EXPECT_EQ(Get<double>(watch, kSeen), 1.5);
        EXPECT_EQ(Get(watch, kError), kNoErr);
        EXPECT_LE(Get(watch, kLooks), 4);  // the clump slept meanwhile
        RemoveUnit(meter);
        RemoveUnit(watch);
    }
};

TEST_F(NetworkVariables, WakeAClumpThatWaitsForThem) { PassAValue(); }  // no machine has the name "Rig", which is no error

// The unit is also reserved, so what waits for the variable on its behalf remains when the clump is stopped.
TEST_F(NetworkVariables, WakeTheClumpAgainThatWasStoppedMeanwhile)
{
    enum { kLimit, kSeen, kLooks };
    Gexon *const watch = Load("flowwatch.kq"), *const meter = Load("flowmeter.kq");
    GetKQReservationInterface()->ReserveUnreserveDS(watch->m_execution.dataBlock, true);
    // The limit of 99 keeps the unit waiting, so that it is still active when it is stopped.
    Set(watch, kLimit, 99.0);
    ASSERT_EQ(ContextRunKQ(watch, 0, 0, 0), kNoErr);
    RunUntil([=] { return Get(watch, kLooks) >= 1; });
    EXPECT_EQ(ContextDoResetKQ(watch), kNoErr);
    RunUntil([=] { return !IsActive(watch); });
    Set(watch, kLimit, 1.5);
    // The count is set back, or the wait below could end on looks from the first run, before the
    // second one waits for the variable.
    Set(watch, kLooks, 0);
    ASSERT_EQ(ContextRunKQ(watch, 0, 0, 0), kNoErr);
    RunUntil([=] { return Get(watch, kLooks) >= 1; });
    RunToEnd(meter);
    RunUntil([=] { return !IsActive(watch); });
    EXPECT_EQ(Get<double>(watch, kSeen), 1.5);
    EXPECT_LE(Get(watch, kLooks), 4);  // the clump slept meanwhile
    // Takes back the reservation made above before the unit is removed.
    GetKQReservationInterface()->ReserveUnreserveDS(watch->m_execution.dataBlock, false);
    RemoveUnit(meter);
    RemoveUnit(watch);
}

TEST_F(NetworkVariables, SayWhatFailed)
{
    InstallTexts();
    ASSERT_TRUE(fq::variable::GetPubSubLibrary());
    Gexon* const meter = Load("flowmeter.kq");
    // The module is told to answer reads with -9, and the unit must pass on this number unchanged.
    // The library was loaded above so that there is a module to tell.
    TellModule("fqtagjq.out", "TaggerAnswer", "read", -9);
    RunToEnd(meter);
    EXPECT_EQ(Get(meter, 0), -9);
    const AutoDSHandle<LStrHandle> where(Get<LStrHandle>(meter, 2));
    EXPECT_EQ(StdStringFromLStr(where), "Reading \\\\Rig\\Tank\\Flow: \\\\plant\\Tank\\Flow");
    RemoveUnit(meter);
}

class NetworkVariablesOfAlias : public NetworkVariables {
protected:
    NetworkVariablesOfAlias() : NetworkVariables("AliasFilePath=/c/rig.aliases\n") {}
    void SetUp() override
    {
        // The folder and the alias file are made before the base SetUp, so that they are there
        // when the engine is set up with the setting that names them.
        std::filesystem::create_directories(RootFolder() + "/c");
        std::ofstream(RootFolder() + "/c/rig.aliases") << "[Rig]\nRig=10.0.0.7\n";
        NetworkVariables::SetUp();
    }
};

TEST_F(NetworkVariablesOfAlias, AreFoundByTheirMachine) { PassAValue(); }

// -- Streams between two units, of texts, arrays and clusters

class Streams : public SharedVariables, public testing::WithParamInterface<int32_t> {
protected:
    enum Sender : int32_t { kKind, kCount, kSent, kFailed };
    // The receiver has the kind and the count at the same terminals as the sender, so Start can
    // set both units in one loop. Its own results begin at 2.
    enum Receiver : int32_t { kReceived = kCount + 1, kWrong, kTimeouts, kReceiverFailed, kReady };
    // What one end reports when the other has closed the stream.
    static constexpr int32_t kPeerGone = -314340;

    // The receiver starts first, and waits for the sender.
    void Start(int32_t sends, int32_t receives)
    {
        InstallModule("fq_nwstreams.out");
        sender = Load("sends.kq");
        receiver = Load("receives.kq");
        for (const auto& [unit, count] : {std::pair(sender, sends), std::pair(receiver, receives)}) {
            Set(unit, kKind, GetParam());
            Set(unit, kCount, count);
        }
        Run();
        ASSERT_EQ(Get(receiver, kReceiverFailed), kNoErr) << Lines();
    }
    void Run()
    {
        // The terminal keeps its value from the run before, so without this the wait below could
        // end before the receiver is ready.
        Set(receiver, kReady, uint8_t(0));
        ASSERT_EQ(ContextRunKQ(receiver, 0, 0, 0), kNoErr);
        // A receiver that fails early never becomes ready, so the wait also ends when it is no
        // longer active.
        RunUntil([&] { return Get<uint8_t>(receiver, kReady) || !IsActive(receiver); });
        ASSERT_EQ(ContextRunKQ(sender, 0, 0, 0), kNoErr);
    }
    void End()
    {
        RunUntil([&] { return !IsActive(sender) && !IsActive(receiver); });
        EXPECT_EQ(Get(receiver, kWrong), 0);
        // The end points may close later than the units end, so their number is asked for until it
        // is 0.
        RunUntil([] {
            uint32_t left = 0;
            TellModule("fq_nwstreams.out", "StreamsCountEndPoints", &left);
            return !left;
        });
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(1), kArgErr);  // nothing is left open
    }
    void TearDown() override
    {
        RemoveUnit(sender);
        RemoveUnit(receiver);
        SharedVariables::TearDown();
    }

    Gexon *sender = nullptr, *receiver = nullptr;
};

TEST_P(Streams, EndWithTheirSender)
{
    Start(50, 100);
    // The sender has sent its 50, but the receiver wants 100. More than two timeouts show that it
    // waits in vain while the stream is still open. The other conditions end the wait if either
    // unit stops too soon.
    RunUntil([&] { return (Get(receiver, kReceived) == 50 && Get(receiver, kTimeouts) > 2) || !IsActive(receiver) || !IsActive(sender); });
    EXPECT_EQ(Get(receiver, kReceived), 50);
    EXPECT_EQ(Get(sender, kFailed), kNoErr);
    EXPECT_TRUE(IsActive(receiver));
    // Stopping the sender closes its end, and only this lets the receiver finish, with kPeerGone.
    EXPECT_EQ(ContextResetKQ(sender->m_execution.dataBlock, 0), kNoErr);
    End();
    EXPECT_EQ(Get(receiver, kReceiverFailed), kPeerGone);
}

TEST_P(Streams, EndWithTheirReceiver)
{
    // The receiver is content after 50 and closes, so it ends without an error, and the sender
    // fails with the rest unsent.
    Start(100, 50);
    End();
    EXPECT_EQ(Get(receiver, kReceived), 50);
    EXPECT_EQ(Get(receiver, kReceiverFailed), kNoErr);
    EXPECT_EQ(Get(sender, kFailed), kPeerGone);
}

// Each end closes its stream when it lacks memory, and the next run of both programs works.
TEST_P(Streams, EndWhenTheirProgramsLackMemory)
{
    const TimeLimit limit(600);
    // A first run with enough memory loads the module and the units, so the failures below strike
    // programs that are already set up.
    Start(10, 5);
    End();
    const auto run = [this] {
        Run();
        // It is enough that one end has stopped, since the other may wait for it without end.
        RunUntil([this] { return !IsActive(sender) || !IsActive(receiver); });
        for (Gexon* const unit : {receiver, sender})
            (void)ContextDoResetKQ(unit);  // the program may wait for the other one
        End();
    };
    bool wasHit = true;
    // Moves the first failure 7 further each time, until a run gets through without meeting one.
    // The three kinds start at 0, 1 and 2, so they try different places: 0, 7, 14 for texts and 1,
    // 8, 15 for arrays.
    for (int32_t after = GetParam(); wasHit && !HasFailure(); after += 7) {
        {
            // Lives only in this block, so that the run below has its memory again and must
            // receive all 5.
            const FailingPrograms noMemory(after);
            run();
            wasHit = FailingPrograms::HaveFailed();
        }
        run();
        EXPECT_EQ(Get(receiver, kReceived), 5) << after << ": " << Lines();
        EXPECT_EQ(Get(receiver, kReceiverFailed), kNoErr) << after;
    }
}

static std::string KindOfElements(const testing::TestParamInfo<int32_t>& info) { return info.param == 0 ? "Texts" : info.param == 1 ? "Arrays" : "Clusters"; }
// The range leaves out its end, so the kinds are 0, 1 and 2, the numbers that Start passes to both
// units.
INSTANTIATE_TEST_SUITE_P(Of, Streams, testing::Range(0, 3), KindOfElements);

}  // namespace
