// Shared variables in the whole engine: compiled units that name one, and know nothing of each other.
#include "app/RunningEngine.h"
#include "app/texts/ResourceService.h"
#include "linker/graph/LinkTable.h"
#include "text/strings/StringUtils.h"
#include "variables/StandIn.h"
#include "variables/links/RunTimeInfoLinkObj.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/objects/FilePack.h"
#include "variables/objects/TagCalls.h"
#include "variables/pubsub/KavloBrowser.h"
#include <algorithm>
#include <fstream>

namespace {

// Runs compiled units that add to a shared variable, and checks how the one object behind it is
// made, shared, renamed and dropped as units come and go. Add drives a unit through its terminals
// and returns the level it found, while Variable looks for the object itself among those the
// linker watches. The fixtures further down build on this: variables opened by address, variables
// on the network, and streams between two units. Those install modules and steer them with
// TellModule, so that the far side answers as the test wants.
class SharedVariables : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    enum Terminal : int32_t { kAdded, kRounds, kFound, kError };

    static int32_t Add(Gexon* unit, int32_t added, int32_t rounds = 1)
    {
        // Adding 0 leaves the value as it is, which makes Add(unit, 0) a plain read.
        Set(unit, kAdded, added);
        Set(unit, kRounds, rounds);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), kNoErr);
        return Get(unit, kFound);
    }
    static LinkObj* Variable(const char* name = "Level")
    {
        // A watcher can be left without its object, so Get is tested before the name is asked for.
        // Just the file name is compared, not the library around it.
        for (const LinkObjWatcher& object : WatchLinkObjs(VariableRunTimeInfoLinkObj::kType))
            if (object.Get() && object.Get()->Identity().FileName() == name)
                return object.Get();
        return nullptr;
    }
};

TEST_F(SharedVariables, AreOneForAllUnitsThatNameThem)
{
    // One file under two names makes two units that have nothing in common but the variable: 5
    // from the first, 5 + 3 = 8 from the second, and the first then reads 8.
    Gexon *const first = Load("level.kq"), *const second = Load("level.kq", "second.kq");
    EXPECT_EQ(Add(first, 5), 5);
    EXPECT_EQ(Add(second, 3), 8);
    EXPECT_EQ(Add(first, 0), 8);
    RemoveUnit(first);
    EXPECT_EQ(Add(second, 1), 9);  // the last one keeps it
    RemoveUnit(second);
    EXPECT_EQ(Variable(), nullptr);

    Gexon* const later = Load("level.kq");
    EXPECT_EQ(Add(later, 2), 2);  // a new one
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
    // The references follow the object to its new name, so the units stay good and the value
    // stays: 5 + 1 = 6, though both were compiled with the old name.
    ASSERT_EQ(variable->UpdateName(LinkIdentity::LinkIdentityRenamed(variable->Identity(), name), LinkObj::kRefsFollow), kNoErr);
    EXPECT_FALSE(first->IsBad());
    EXPECT_EQ(Add(second, 1), 6);
    RemoveUnit(first);
    RemoveUnit(second);
    // Looked up by the new name; under the old one the search would come back empty even if the
    // object were still there.
    EXPECT_EQ(Variable("Depth"), nullptr);
}

TEST_F(SharedVariables, ServeEveryInstanceOfAUnit)
{
    Load("levels.kq");
    Gexon* const unit = Load("callslevels.kq");
    RunToEnd(unit);
    // The second run finds 84 = 2 * 42, so the value outlasts a run and the instances that took
    // part in it.
    EXPECT_EQ(Get(unit, 0), 42);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 0), 84);
    RemoveUnit(unit);  // and with it what only it calls
    EXPECT_EQ(Variable(), nullptr);
}

// Its code would write over other data.
TEST_F(SharedVariables, StopAUnitThatTakesThemForOthers)
{
    Gexon *const unit = Load("level.kq"), *const other = Load("otherlevel.kq");
    // The order of loading decides: the variable takes its type from the unit that came first, and
    // the later one with other data turns bad.
    EXPECT_FALSE(unit->IsBad());
    EXPECT_TRUE(other->IsBad());
    EXPECT_EQ(ContextRunKQ(other, 0, 0, 0), kKQBadErr);
    // Still 0 + 4, so the refused run left no trace in the variable.
    EXPECT_EQ(Add(unit, 4), 4);
    RemoveUnit(other);
    RemoveUnit(unit);
}

// It came first, and was compiled for data that nobody else has.
TEST_F(SharedVariables, AreMadeAnewWhenTheOneThatDecidedHasGone)
{
    Gexon *const other = Load("otherlevel.kq"), *const unit = Load("level.kq"), *const second = Load("level.kq", "second.kq");
    EXPECT_FALSE(other->IsBad());
    EXPECT_TRUE(unit->IsBad() && second->IsBad());
    RemoveUnit(other);
    // Neither unit is loaded again. With the one that decided gone, the variable is made for those
    // that remain, and it starts from nothing: 4, then 4 + 3 = 7.
    EXPECT_FALSE(unit->IsBad() || second->IsBad()) << Lines();
    EXPECT_EQ(Add(unit, 4), 4);
    EXPECT_EQ(Add(second, 3), 7);
    Gexon* const late = Load("otherlevel.kq");
    EXPECT_TRUE(late->IsBad());
    RemoveUnit(unit);
    RemoveUnit(second);
    // Bad for as long as one of the others was there; it turns good once both are removed.
    EXPECT_FALSE(late->IsBad()) << "now it decides";
    RunToEnd(late);
    RemoveUnit(late);
    EXPECT_EQ(Variable(), nullptr);
}

TEST_F(SharedVariables, AnswerWithoutTheirModule)
{
    Gexon* const unit = Load("flowmeter.kq");
    // A missing module doesn't make the unit bad. It runs to its end and reports errors at its
    // outputs.
    EXPECT_FALSE(unit->IsBad());
    RunToEnd(unit);
    EXPECT_NE(Get(unit, 0), kNoErr);
    EXPECT_NE(Get(unit, 1), kNoErr);
    RemoveUnit(unit);
}

TEST_F(SharedVariables, AreSafeWhileManyUseThem)
{
    // Hides the terminal of the same name, which is why Set below has to write
    // SharedVariables::kRounds.
    constexpr int32_t kRounds = 2000;
    std::vector<Gexon*> units;
    for (int i = 0; i < 4; i++)
        units.push_back(Load("level.kq", "unit" + std::to_string(i) + ".kq"));
    for (int round = 0; round < 3; round++) {
        for (Gexon* const unit : units) {
            Set(unit, kAdded, 1);
            Set(unit, SharedVariables::kRounds, kRounds);
            // All four are started before the loop waits for any of them, so that their rounds
            // overlap.
            ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        }
        RunUntil([&] { return std::ranges::none_of(units, IsActive); });
    }
    // Reading and writing are two steps, so some additions are lost, but no value is torn.
    const int32_t level = Add(units[0], 0);
    EXPECT_GE(level, kRounds);
    // Four units in three rounds add 1 at most 4 * 3 * 2000 = 24000 times, so a higher level can't
    // come from additions.
    EXPECT_LE(level, 12 * kRounds);
    std::ranges::for_each(units, RemoveUnit);
}

// -- By their addresses, as the object manager opens them for the program

struct AddressCase {
    const char* address;
    // What the unit must give back for the address: the number it wrote and read again, or 0
    // beside an error.
    int32_t value, error;
};

class OpenedVariables : public SharedVariables {
protected:
    void Open(const std::vector<AddressCase>& cases)
    {
        // One unit runs all the cases in turn, so a case that fails must leave it fit for the next
        // one.
        Gexon* const unit = Load("opens.kq");
        enum { kAddress, kNumber, kValue, kFailed };
        for (const auto& [address, value, error] : cases) {
            const LStrHandle text = NewLStrFromStdString(address);
            Set(unit, kAddress, text);
            // The handle stays this function's to free, and goes before the run begins.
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
    // A good address gives back the 42 written to it; an unknown name and an address with an empty
    // part give different errors. The cast is needed because a hexadecimal constant this large is
    // unsigned, and braces refuse to narrow it.
    Open({{"fq.var.file:/plant/level", 42, 0}, {"fq.var.file:/nothing/there", 0, 1018}, {"fq.var.file:/a//b", 0, int32_t(0x8BBB005B)}});
}

TEST_F(OpenedVariables, ComeFromTheNetwork)
{
    InstallModule("fqtagjq.out");
    InstallModule("kavlort.out");
    // Makes the modules load ahead of TellModule, so that what is put into them is still there
    // when the unit runs.
    ASSERT_TRUE(fq::variable::GetPubSubLibrary());
    fq::variable::JQStatus status;
    (void)fq::variable::AutoKavloBrowser(fq::hyx::KavloURL(u"\\\\"), status);  // both modules stay loaded
    TellModule("fqtagjq.out", "TaggerPut", "\\\\rig\\plant\\level", 1.5);
    // Builds the tree from the top down: plant holds level and line, and line holds flow.
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig", "plant", 2, 0, 0, '\0');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant", "level", 5, 1, 3, 'I');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant", "line", 2, 0, 0, '\0');
    TellModule("kavlort.out", "BrowserAdd", "\\\\rig\\plant\\line", "flow", 5, 1, 3, 'D');
    // Both schemes reach the same variable, but an unknown name gets another error from each.
    Open({{"fq.var.net://rig/plant/level", 42, 0},
          {"fq.var.wsq://rig/plant/level", 42, 0},  // it takes its time to open
          {"fq.var.net://rig/plant/none", 0, 1018},
          {"fq.var.wsq://rig/plant/none", 0, int32_t(0x8ABC700A)}});

    // What lies below their folder
    Gexon* const unit = Load("browses.kq");
    enum { kAddress, kPattern, kTitle, kChildren, kMatches, kFailed };
    for (const auto& [terminal, text] : {std::pair(kAddress, "fq.var.wsq://rig/plant"), std::pair(kPattern, "^/line/")}) {
        // Frees each text at the end of its pass, after Set is done with it.
        const AutoDSHandle<LStrHandle> value(NewLStrFromStdString(text));
        Set(unit, terminal, value.Get());
    }
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kFailed), kNoErr) << Lines();
    // The handle that Get fills in is the test's to free.
    const AutoDSHandle<LStrHandle> title(Get<LStrHandle>(unit, kTitle));
    EXPECT_EQ(StdStringFromLStr(title), "plant");
    EXPECT_EQ(Get(unit, kChildren), 2);
    // The children are level and line. The pattern's closing slash leaves out the folder line
    // itself, so flow is the one match, as /line/flow.
    EXPECT_EQ(Get(unit, kMatches), 1);
    RemoveUnit(unit);
}

TEST_F(OpenedVariables, AnswerWithoutTheirModules)
{
    Open({{"fq.var.net://rig/plant/level", 0, int32_t(0x8BBB0048)}, {"fq.var.wsq://rig/plant/level", 0, int32_t(0x8BBB0048)}});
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
    // Another unit writes 1.5, for which the first one waits.
    void PassAValue(int32_t warning)
    {
        // These are the terminals of flowwatch.kq; kError here hides the one of the fixture, which
        // belongs to level.kq.
        enum { kLimit, kSeen, kLooks, kError };
        Gexon *const watch = Load("flowwatch.kq"), *const meter = Load("flowmeter.kq");
        Set(watch, kLimit, 1.5);
        ASSERT_EQ(ContextRunKQ(watch, 0, 0, 0), kNoErr);
        // The writer starts after the first look, so that 1.5 arrives as a change the clump has to
        // be woken for and not as the value it finds at the start.
        RunUntil([&] { return Get(watch, kLooks) >= 1; });
        RunToEnd(meter);
        // The code is a warning: both units report it, and the value arrives all the same.
        EXPECT_EQ(Get(meter, 0), warning);
        RunUntil([&] { return !IsActive(watch); });
        EXPECT_EQ(Get<double>(watch, kSeen), 1.5);
        EXPECT_EQ(Get(watch, kError), warning);
        EXPECT_LE(Get(watch, kLooks), 4);  // it slept meanwhile
        RemoveUnit(meter);
        RemoveUnit(watch);
    }
};

TEST_F(NetworkVariables, WakeAClumpThatWaitsForThem) { PassAValue(int32_t(0x8BBB0045)); }  // nobody knows the machine "Rig"

TEST_F(NetworkVariables, SayWhatFailed)
{
    // The texts are copied in before the resource service starts, since the message below is put
    // together from them.
    std::filesystem::copy_file(ENGINE_TEXTS, RootFolder() + "/c/fq-rt/system/rtapp.rsc");
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    ASSERT_TRUE(fq::variable::GetPubSubLibrary());
    Gexon* const meter = Load("flowmeter.kq");
    // Makes the module fail the next reading with -9, which has to reach the unit's output
    // unchanged.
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
        std::filesystem::create_directories(RootFolder() + "/c");
        // Written before the engine starts, as its settings already name the file; that is why the
        // folder is made here, too. The engine's /c/rig.aliases is this file under the root
        // folder.
        std::ofstream(RootFolder() + "/c/rig.aliases") << "[Rig]\nRig=10.0.0.7\n";
        NetworkVariables::SetUp();
    }
};

// The same exchange as in the test without aliases, but now the machine is known and the warning
// falls away.
TEST_F(NetworkVariablesOfAlias, AreFoundByTheirMachine) { PassAValue(kNoErr); }

// -- Streams between two units, of texts, arrays and clusters

class Streams : public SharedVariables, public testing::WithParamInterface<int32_t> {
protected:
    enum Sender : int32_t { kKind, kCount, kSent, kFailed };
    // Both units take the kind and the count at terminals 0 and 1, so the receiver's own outputs
    // begin at 2.
    enum Receiver : int32_t { kReceived = kCount + 1, kWrong, kTimeouts, kReceiverFailed, kReady };
    static constexpr int32_t kPeerGone = -314340;

    // The receiver waits for its peer before that one begins.
    void Start(int32_t sends, int32_t receives)
    {
        InstallModule("fq_nwstreams.out");
        sender = Load("sends.kq");
        receiver = Load("receives.kq");
        for (const auto& [unit, count] : {std::pair(sender, sends), std::pair(receiver, receives)}) {
            Set(unit, kKind, GetParam());
            Set(unit, kCount, count);
        }
        ASSERT_EQ(ContextRunKQ(receiver, 0, 0, 0), kNoErr);
        // Also ends when the receiver stops early, so that its error is reported by the next line
        // and the loop doesn't turn for good.
        RunUntil([&] { return Get<uint8_t>(receiver, kReady) || !IsActive(receiver); });
        ASSERT_EQ(Get(receiver, kReceiverFailed), kNoErr) << Lines();
        ASSERT_EQ(ContextRunKQ(sender, 0, 0, 0), kNoErr);
    }
    void End()
    {
        RunUntil([&] { return !IsActive(sender) && !IsActive(receiver); });
        EXPECT_EQ(Get(receiver, kWrong), 0);
        // End points may outlast the units that opened them, so the loop turns on until the module
        // counts none.
        RunUntil([] {
            uint32_t left = 0;
            TellModule("fq_nwstreams.out", "StreamsCountEndPoints", &left);
            return !left;
        });
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(1), kArgErr);  // nothing is left open
    }
    void TearDown() override
    {
        // The units go while the engine is still up; the base class takes it down afterwards.
        RemoveUnit(sender);
        RemoveUnit(receiver);
        SharedVariables::TearDown();
    }

    Gexon *sender = nullptr, *receiver = nullptr;
};

TEST_P(Streams, EndWithTheirSender)
{
    Start(50, 100);
    // The receiver wants 100 and gets 50. More than two timeouts show that it goes on waiting
    // while the sender is quiet but alive.
    RunUntil([&] { return (Get(receiver, kReceived) == 50 && Get(receiver, kTimeouts) > 2) || !IsActive(receiver) || !IsActive(sender); });
    EXPECT_EQ(Get(receiver, kReceived), 50);
    EXPECT_EQ(Get(sender, kFailed), kNoErr);
    EXPECT_TRUE(IsActive(receiver));
    // The sender has stayed active after its last element. Stopping it is what turns the
    // receiver's timeouts into kPeerGone.
    EXPECT_EQ(ContextResetKQ(sender->m_execution.dataBlock, 0), kNoErr);
    End();
    EXPECT_EQ(Get(receiver, kReceiverFailed), kPeerGone);
}

TEST_P(Streams, EndWithTheirReceiver)
{
    // The other way round: the receiver is content after 50 and ends without error, and the sender
    // finds its peer gone with elements left to send.
    Start(100, 50);
    End();
    EXPECT_EQ(Get(receiver, kReceived), 50);
    EXPECT_EQ(Get(receiver, kReceiverFailed), kNoErr);
    EXPECT_EQ(Get(sender, kFailed), kPeerGone);
}

static std::string KindOfElements(const testing::TestParamInfo<int32_t>& info) { return info.param == 0 ? "Texts" : info.param == 1 ? "Arrays" : "Clusters"; }
// Range leaves out its end, so the kinds are 0, 1 and 2, which are the ones that KindOfElements
// has names for.
INSTANTIATE_TEST_SUITE_P(Of, Streams, testing::Range(0, 3), KindOfElements);

}  // namespace
