// Units that were generated from a seed run as people run them: on their panels, called by outside code, several at once, stopped in the middle
// and opened again. They combine what compilers write, and RandomModel.h knows their results. The build makes them; tools/random-programs
// makes others, for as long as you like.
#include "components/PostWork.h"
#include "engine/support/PanelClients.h"
#include "engine/support/RandomModel.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/panel/DCOCopy.h"
#include "server/calls/CallKQ.h"
#include "server/refs/KQRef.h"
#include "support/Each.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "types/kinds/TestDatum.h"
#include <fstream>
#include <map>

namespace {

// Runs generated units in randomly chosen ways and compares their outputs with those that a model
// works out from the same inputs. Inputs come from AnyInputs, Start writes them and begins the
// run, and Compare waits for its end, lets the model run too and checks the outputs. The model
// remembers earlier runs, so it must take part in them in the same order as the engine. Where that
// can't be known, the units are closed and Forget drops what the model remembers of them.
// References in m_open keep units loaded between steps, while m_watched and m_shown follow what a
// client sees on their panels.
class RandomPrograms : public PanelClientsOfTheEngine {
protected:
    RandomPrograms() : PanelClientsOfTheEngine(kNobodyIsTooSlow) {}

    void SetUp() override
    {
        // The base comes first, since the files are placed in what it sets up.
        PanelClientsOfTheEngine::SetUp();
        uint32_t seed = 0;
        // The model must have the seed that the units were built from, or it would expect other
        // results. If the file can't be read, the seed stays 0.
        std::ifstream(std::string(gBuildFolder) + "/random.seed") >> seed;
        m_model.emplace(seed);
        for (int32_t i = 0; i < randomunits::kUnitCount; i++)
            Place((randomunits::UnitName(i) + ".kq").c_str());
        Place((std::string(randomunits::kGlobalUnit) + ".kq").c_str());
    }

    void TearDown() override
    {
        // A reference that a step opened and didn't release shows up here, before the base takes
        // the engine down.
        EXPECT_EQ(gKQRefJar.Size(), 0);
        PanelClientsOfTheEngine::TearDown();
    }

    // Keeps the inputs of a run that may still be going on, so that the model can be given the
    // same ones afterwards. Terminals without a given value hold an empty optional.
    struct Run {
        int32_t unit;
        RandomModel::Given given;
    };

    static DSHeader* Header(Gexon* unit) { return unit->m_execution.dataBlock->Header(); }
    static TDR TypeOf(Gexon* unit, size_t terminal) { return DCOValueType(Header(unit), DSFPElement(Header(unit), int32_t(terminal))); }
    // TestDatum takes and returns values as digits, so the model's bytes are turned into the same
    // form before they are written or compared.
    static std::string Digits(const std::string& bytes) { return DigitsOf(bytes.data(), uint32_t(bytes.size())); }
    std::string NameOf(int32_t unit, size_t terminal) const
    {
        const randomunits::Terminal& named = m_model->Unit(unit).terminals[terminal];
        return m_model->Unit(unit).name + "." + named.name + " " + named.type->name;
    }

    // Opens a unit at its first use and returns the same one until Close. A new entry of the map
    // holds 0, which stands for a reference that is yet to be got.
    Gexon* OpenRandom(int32_t i)
    {
        uint32_t& ref = m_open[i];
        const PathRef path("/c/" + randomunits::UnitName(i) + ".kq", PathRef::kStringUnix);
        if (!ref) {
            EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << randomunits::UnitName(i) << Lines();
        }
        Gexon* const unit = TargetKQ(ref);
        // A failed EXPECT doesn't leave the function, and the callers use the result without a
        // check, so a missing unit has to end the test here.
        if (!unit)
            throw std::runtime_error("no " + randomunits::UnitName(i));
        return unit;
    }
    // The unit must be in m_open, for the iterator is used without a check. Its entry has to go
    // before Forget, which takes the units in m_open for those that stay.
    void Close(int32_t i)
    {
        StopWatching(i);
        const auto open = m_open.find(i);
        EXPECT_EQ(KQRefRelease(open->second), kNoErr);
        m_open.erase(open);
        Forget();
    }
    void CloseAll()
    {
        // Close erases the entry that it is given, so the loop takes the first one anew each time
        // instead of moving an iterator on.
        while (!m_open.empty())
            Close(m_open.begin()->first);
    }
    // Brings the model and the engine to the same set of units: the model keeps what belongs to
    // the open ones, then the main loop runs until the engine has let go of the others.
    void Forget()
    {
        std::set<int32_t> open;
        for (const auto& [unit, ref] : m_open)
            open.insert(unit);
        m_model->KeepOnly(open);
        // Units that a run has called by reference are closed by the main loop after the run's end.
        RunUntil([&] { return OthersAreGone(open); });
    }
    // Is false as long as a unit is loaded that no open unit uses. An open unit has to count as a
    // user of itself in Uses, or Forget would wait for it in vain.
    bool OthersAreGone(const std::set<int32_t>& open) const
    {
        for (int32_t i = 0; i < randomunits::kUnitCount; i++)
            if (Find(("/c/" + randomunits::UnitName(i) + ".kq").c_str()) && std::ranges::none_of(open, [=, this](int32_t user) { return m_model->Uses(user, i); }))
                return false;
        return true;
    }

    // Draws values for the inputs, for each of them if all is true and otherwise for about half.
    // Outputs and the inputs left out stay empty, which SetInputs skips and CallOne doesn't pass.
    RandomModel::Given AnyInputs(Sequence& random, int32_t i, bool all)
    {
        const randomunits::Unit& unit = m_model->Unit(i);
        RandomModel::Given given(unit.terminals.size());
        for (size_t terminal = 0; terminal < given.size(); terminal++)
            if (uint32_t seed = random.Below(1'000'000); unit.terminals[terminal].isInput && (all || random.OneIn(2)))
                given[terminal] = RandomModel::Draw(*unit.terminals[terminal].type, &seed);
        return given;
    }
    static void SetInputs(Gexon* unit, const RandomModel::Given& given)
    {
        for (size_t terminal = 0; terminal < given.size(); terminal++)
            if (given[terminal]) {
                TestDatum datum(TypeOf(unit, terminal), Digits(*given[terminal]).c_str());
                EXPECT_EQ(WriteDCOTransferData(Header(unit), int32_t(terminal), datum.Data(), kTransferPanel, nullptr, nullptr, 0), kNoErr);
            }
    }
    // Returns while the unit may still be running. The model doesn't know of the run until Compare
    // is called with the result, so a caller that drops it must close the units afterwards.
    Run Start(Sequence& random, int32_t i, bool mayBeStopped = false)
    {
        Gexon* const unit = OpenRandom(i);
        const Run run{i, AnyInputs(random, i, true)};
        SetInputs(unit, run.given);
        const MgErr err = ContextRunKQ(unit, 0, false, 0);
        // With a stop already posted, the run may be stopped before it has properly begun, and
        // then kStoppedErr is as good as success.
        EXPECT_TRUE(!err || (mayBeStopped && err == kStoppedErr)) << err << Lines();
        return run;
    }
    // Lets the model run once for each call, so the order of these calls is the order of runs that
    // the model sees. Calling it twice for one run would put the model ahead of the unit.
    RandomModel::Values Compare(const Run& run)
    {
        Gexon* const unit = OpenRandom(run.unit);
        RunUntil([=] { return !IsActive(unit); });
        const RandomModel::Values expected = m_model->Run(run.unit, run.given);
        for (size_t terminal = 0; terminal < expected.size(); terminal++) {
            if (m_model->Unit(run.unit).terminals[terminal].isInput)
                continue;
            TestDatum datum(TypeOf(unit, terminal));
            EXPECT_EQ(ReadDCOTransferData(Header(unit), int32_t(terminal), datum.Data(), kTransferAlways, nullptr, nullptr), kNoErr);
            EXPECT_EQ(datum.Digits(), Digits(expected[terminal])) << NameOf(run.unit, terminal) << Lines();
        }
        ExpectShown(run.unit, expected);
        return expected;
    }

    // Subroutines run only when other units call them.
    int32_t AnyProgram(Sequence& random) const
    {
        // From a subroutine it goes on to the next unit, and from the last one to unit 0. At least
        // one unit must not be a subroutine, or the loop wouldn't end.
        int32_t i = int32_t(random.Below(randomunits::kUnitCount));
        while (m_model->Unit(i).IsSubroutine())
            i = (i + 1) % randomunits::kUnitCount;
        return i;
    }
    void RunOne(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        random.Note("runs " + randomunits::UnitName(i));
        (void)Compare(Start(random, i));
    }
    // Only units that don't count their runs have the same outputs in any order. While a unit runs on its own, its callers can't begin.
    void RunSeveral(Sequence& random)
    {
        // Collects the runs first and compares them later, so that they overlap. The map is sorted
        // by unit, so the model runs them in that order and not in the order of their starts.
        std::map<int32_t, Run> runs;
        // Makes 2 to 5 attempts. One that draws an odd unit, or one that uses or is used by a unit
        // already started, is dropped without another draw, so fewer may run.
        for (uint32_t count = 2 + random.Below(4); count > 0; count--)
            if (const int32_t i = AnyProgram(random); i % 2 == 0 && std::ranges::none_of(runs, [&](const auto& run) { return m_model->Uses(i, run.first) || m_model->Uses(run.first, i); })) {
                random.Note("starts " + randomunits::UnitName(i));
                (void)OpenRandom(i);
                runs.emplace(i, Start(random, i));
            }
        for (const auto& [unit, run] : runs)
            (void)Compare(run);
    }
    // While a unit runs, sets its inputs again, and the defaults of its callees. They are the same as before, so the results must not change.
    void RunWithNewInputs(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        random.Note("sets inputs of " + randomunits::UnitName(i));
        (void)OpenRandom(i);
        const Run run = Start(random, i);
        // The inputs are written in each round of the wait, before the look at whether the unit
        // still runs. The last write may thus come after the end, which does no harm as Compare
        // skips inputs.
        RunUntil([&] {
            SetInputs(OpenRandom(i), run.given);
            // Looks for callees among the lower numbers alone, and leaves out those with
            // instances, since Find would not give the copy that runs.
            for (int32_t callee = 0; callee < i; callee++)
                if (m_model->Uses(i, callee) && !m_model->Unit(callee).HasInstances())
                    MakeDefaults(callee);
            return !IsActive(OpenRandom(i));
        });
        (void)Compare(run);
    }
    // Does nothing if the unit isn't loaded, as Find then returns null and the loop ends at once.
    void MakeDefaults(int32_t i)
    {
        Gexon* const unit = Find(("/c/" + randomunits::UnitName(i) + ".kq").c_str());
        const std::vector<randomunits::Terminal>& terminals = m_model->Unit(i).terminals;
        for (size_t terminal = 0; unit && terminal < terminals.size(); terminal++)
            if (terminals[terminal].isInput && !terminals[terminal].isLocal) {
                TestDatum datum(TypeOf(unit, terminal), Digits(RandomModel::DefaultOf(terminals[terminal])).c_str());
                // The value has to be written first, because the next call names just the terminal
                // and makes a default of what is there.
                EXPECT_EQ(WriteDCOTransferData(Header(unit), int32_t(terminal), datum.Data(), kTransferPanel, nullptr, nullptr, 0), kNoErr);
                EXPECT_EQ(CodeDCODfltMsg(unit->m_execution.dataBlock, int32_t(terminal), true), kNoErr);
            }
    }
    // Can be posted or called directly. A posted call may come when no run is active, hence the
    // check.
    static void StopNow(Gexon* unit)
    {
        if (IsActive(unit))
            (void)ContextDoResetKQ(unit);
    }
    void StopOne(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        random.Note("stops " + randomunits::UnitName(i));
        Gexon* const unit = OpenRandom(i);
        const bool isEarly = random.OneIn(2);  // stops it while the run gets ready, if that takes a moment
        // The stop is posted before the start, so that it can come up while Start is still at
        // work.
        if (isEarly) {
            EXPECT_EQ(PostWork<StopNow>({}, unit), kNoErr);
        }
        (void)Start(random, i, isEarly);
        // Lets the run get between 0 and 5 steps of the main loop further, so that the stop meets
        // it at different places.
        for (uint32_t steps = random.Below(6); steps > 0; steps--)
            RunIdleStep(true);
        (void)PurgeWork<StopNow>(unit);
        // A posted stop that hasn't come up yet has been withdrawn by now. Otherwise it could hit
        // the run that is started below for a comparison.
        StopNow(unit);
        RunUntil([=] { return !IsActive(unit); });
        // Even units don't count their runs, so their results are known although nobody can tell
        // how far the stopped run got.
        if (i % 2 == 0 && random.OneIn(2))
            (void)Compare(Start(random, i));
        CloseAll();  // it isn't known how often they have run
    }
    // Closes a unit that runs, without waiting for its end.
    void LeaveOne(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        random.Note("leaves " + randomunits::UnitName(i));
        (void)Start(random, i);
        Close(i);
        // If another open unit uses this one, it stays loaded after Close and its run may go on,
        // so this waits for the run's end as well.
        RunUntil([=] {
            const Gexon* const unit = Find(("/c/" + randomunits::UnitName(i) + ".kq").c_str());
            return !unit || !IsActive(unit);
        });
        CloseAll();  // the run may have been stopped
    }
    // Calls a unit as outside code does, with some of its inputs left out. Unlike the other steps
    // it may pick a subroutine, as the call comes from outside.
    void CallOne(Sequence& random)
    {
        const int32_t i = int32_t(random.Below(randomunits::kUnitCount));
        random.Note("calls " + randomunits::UnitName(i));
        Gexon* const unit = OpenRandom(i);
        const std::vector<randomunits::Terminal>& terminals = m_model->Unit(i).terminals;
        const RandomModel::Given given = AnyInputs(random, i, false);
        // Holds a datum for each terminal, also for those that aren't passed, so that the index is
        // the terminal's number. The parameters point to this data, which must therefore outlive
        // the call.
        std::vector<std::unique_ptr<TestDatum>> data;
        KQCallParams params;
        for (size_t terminal = 0; terminal < given.size(); terminal++) {
            const TDR type = TypeOf(unit, terminal);
            const bool isOutput = !terminals[terminal].isInput;
            data.push_back(given[terminal] ? std::make_unique<TestDatum>(type, Digits(*given[terminal]).c_str()) : std::make_unique<TestDatum>(type));
            if (isOutput || given[terminal])
                params.push_back({.isOutput = isOutput, .name = terminals[terminal].name.c_str(), .type = type, .data = data.back()->Data()});
        }
        const PathRef path("/c/" + randomunits::UnitName(i) + ".kq", PathRef::kStringUnix);
        EXPECT_EQ(CallInstrumentInApp(GetMyComputerJQContext()->GetImportedHandle(), &path, params), kNoErr) << Lines();
        const RandomModel::Values expected = m_model->RunForOutsideCaller(i, given);
        Forget();  // the call may have loaded units
        for (size_t terminal = 0; terminal < given.size(); terminal++)
            if (!terminals[terminal].isInput || given[terminal]) {  // an input is the caller's own
                EXPECT_EQ(data[terminal]->Digits(), Digits(terminals[terminal].isInput ? *given[terminal] : expected[terminal])) << NameOf(i, terminal) << Lines();
            }
    }

    // A client keeps the panel open while others run the unit.
    void WatchOne(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        if (m_model->Unit(i).HasInstances() || m_watched.contains(i))
            return;
        random.Note("watches " + randomunits::UnitName(i));
        (void)OpenRandom(i);
        const std::string name = randomunits::UnitName(i) + ".kq";
        PanelClient& watcher = Client(kWatcher);
        // The name is sent with its length in one byte before it.
        watcher.Say(kFPClientKQRequest, char(name.size()) + name);
        // The values that come before the download belong to the panel's first state. The message
        // that ends them also tells the reference by which the watcher knows the unit.
        m_watched[i] = HearValues(watcher, kFPKQDownload, &m_shown);
        watcher.SayOf(m_watched[i], kFPClientDownloadKQAck);
    }
    void StopWatching(int32_t i)
    {
        const auto panel = m_watched.find(i);
        if (panel == m_watched.end())
            return;
        // Closing may still bring values into m_shown, so those of this panel are erased after it.
        // The entry in m_watched goes last, as its reference is needed until then.
        ClosePanel(Client(kWatcher), panel->second, &m_shown);
        std::erase_if(m_shown, [=](const auto& value) { return value.first.first == panel->second; });
        m_watched.erase(panel);
    }
    // The panel may be told of the run's values after its end. An output that a run leaves out keeps its value on the panel.
    void ExpectShown(int32_t i, const RandomModel::Values& expected)
    {
        if (!m_watched.contains(i))
            return;
        // Values of other panels are never wrong here. Their terminal numbers may lie beyond this
        // unit's terminals, so terminal 0 is looked up in their place and the comparison of
        // references then rejects them.
        const auto isWrong = [&](const auto& value) {
            const auto& [ref, terminal] = value.first;
            const randomunits::Terminal& shown = m_model->Unit(i).terminals[ref == m_watched[i] ? terminal : 0];
            return ref == m_watched[i] && !shown.isInput && !shown.isConditional && value.second != expected[terminal];
        };
        LongWait wait;
        // A ping's reply comes after the values that were sent before it, so each round takes in
        // what has arrived. It is repeated until nothing is wrong or the time is up.
        do {
            Client(kWatcher).Say(kFPPing);
            (void)HearValues(Client(kWatcher), kFPPingReply, &m_shown);
        } while (std::ranges::any_of(m_shown, isWrong) && wait.GoesOn());
        for (const auto& value : m_shown)
            EXPECT_FALSE(isWrong(value)) << NameOf(i, value.first.second) << " is " << Digits(value.second) << " on the panel, not " << Digits(expected[value.first.second]) << Lines();
    }

    // A client opens the panel, sets all values and runs the unit. Values that the client isn't told of haven't changed.
    void OperateOne(Sequence& random)
    {
        const int32_t i = AnyProgram(random);
        if (m_model->Unit(i).HasInstances())
            return;  // the client would get an instance of its own
        random.Note("operates " + randomunits::UnitName(i));
        Gexon* const unit = OpenRandom(i);
        PanelClient& client = Client(kOperator);
        const uint32_t ref = Show(client, randomunits::UnitName(i) + ".kq");
        // The client has to be granted control before it sets values, so it waits for the answer.
        client.SayOf(ref, kFPRequestControl);
        (void)HearUntil(client, kFPControlGranted);
        const Run run{i, AnyInputs(random, i, true)};
        for (uint32_t terminal = 0; terminal < run.given.size(); terminal++)
            if (const auto& value = run.given[terminal])
                client.SayOf(ref, kFPSetControlValues, *value, {terminal, uint32_t(value->size())});
        client.SayOf(ref, kFPRun);
        // The reply shows that the request to run has been dealt with. Without it, the wait below
        // could find the unit inactive because it hasn't begun.
        client.Say(kFPPing);
        (void)HearUntil(client, kFPPingReply);
        RunUntil([=] { return !IsActive(unit); });
        const RandomModel::Values expected = Compare(run);
        Shown shown;
        // Takes in the values that were sent up to the closing. Inputs may be among them, and they
        // are compared with the model's values too.
        ClosePanel(client, ref, &shown);
        for (const auto& [place, value] : shown)
            EXPECT_EQ(Digits(value), Digits(expected.at(place.second))) << NameOf(i, place.second) << " on the panel" << Lines();
    }

    using Shown = std::map<std::pair<uint32_t, uint32_t>, std::string>;  // values on panels, by the units' references and their terminals
    // Returns the reference of the message's unit.
    static uint32_t HearValues(PanelClient& client, int32_t opCodeOfLast, Shown* shown)
    {
        // The value lies behind args[2] entries of 12 bytes and is args[1] bytes long. With 2
        // entries and a length of 8, it is bytes 24 to 31 of the data.
        constexpr size_t kChartTable = 12;
        // Reads on until the wanted message comes, so the caller must have asked for it. A later
        // value of a terminal replaces the earlier one.
        while (true) {
            const PanelClient::Message message = client.HearOfUnits();
            const FPHeader& header = message.header;
            if (header.opCode == kFPControlValue)
                (*shown)[{header.serverRef, header.args[0]}] = message.data.substr(header.args[2] * kChartTable, header.args[1]);
            if (header.opCode == opCodeOfLast)
                return header.serverRef;
            EXPECT_NE(header.opCode, kFPKQRefused) << header.error;
        }
    }
    static void ClosePanel(PanelClient& client, uint32_t ref, Shown* shown)
    {
        // The first ping collects values that are under way while the panel is open. The second,
        // after the closing, clears out the remaining messages so that the client's next user
        // doesn't meet them.
        client.Say(kFPPing);
        (void)HearValues(client, kFPPingReply, shown);
        client.SayOf(ref, kFPCloseKQ);
        client.Say(kFPPing);
        (void)HearValues(client, kFPPingReply, shown);
    }

    // These are indexes into m_clients. Client connects as many as are needed to reach one, so
    // asking for the watcher first connects the operator as well.
    enum ClientNumber : size_t { kOperator, kWatcher };
    PanelClient& Client(ClientNumber number)
    {
        while (m_clients.size() <= number)
            (void)Connect();
        return *m_clients[number];
    }

    // Is empty until SetUp has read the seed.
    std::optional<RandomModel> m_model;
    std::map<int32_t, uint32_t> m_open;  // references to units
    std::map<int32_t, uint32_t> m_watched;  // the watcher's references to units
    Shown m_shown;                          // values that the watcher was told of since their panels opened
};

}  // namespace

TEST_F(RandomPrograms, DoWhatTheirAuthorsBelieve)
{
    // Each sequence takes up to 20 steps and stops at the first failure, since later steps would
    // build on a state that is already wrong.
    RunSequences(20 / kEach, [&](Sequence& random) {
        for (int32_t i = 0; i < 20 && !HasFailure(); i++) {
            // Of 14 equally likely numbers, 0 to 3 run a unit, 4 to 6 call one and 7 to 12 stand
            // for one step each. 13 closes an open unit, or does nothing if there is none.
            const uint32_t what = random.Below(14);
            if (what < 4)
                RunOne(random);
            else if (what < 7)
                CallOne(random);
            else if (what < 8)
                RunSeveral(random);
            else if (what < 9)
                StopOne(random);
            else if (what < 10)
                OperateOne(random);
            else if (what < 11)
                RunWithNewInputs(random);
            else if (what < 12)
                WatchOne(random);
            else if (what < 13)
                LeaveOne(random);
            else if (!m_open.empty())
                Close(std::next(m_open.begin(), random.Below(uint32_t(m_open.size())))->first);
        }
        // The next sequence uses the same fixture and must begin without open units.
        CloseAll();
    });
}
