// Programs, panel clients, a development host and a remote debugger set the values of one panel in turns, run its unit, open and close the
// panel and disconnect. All of them must show the same as a model, also when the engine has too little memory for a moment.
#include "engine/support/DebuggedRemotely.h"
#include "context/ContextImports.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "engine/support/EchoViewers.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/panel/DCOCopy.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "server/ThisApp.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "support/FailingMemory.h"
#include "support/FailingPrograms.h"
#include "support/LeakCheck.h"
#include "support/TimeLimit.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "units/testset/TestSet.h"
#include <deque>
#include <optional>

using namespace echoes;

namespace {

class PanelSequences : public DebuggedRemotely<PanelClientsOfTheEngine> {
protected:
    PanelSequences() : DebuggedRemotely(std::string("RTTarget.LaunchAppAtBoot=True\n") + kNobodyIsTooSlow) {}

    DSHeader* Header() const { return m_unit->m_execution.DataBlock()->Header(); }

    // -- A sequence

    void Begin(Sequence& random)
    {
        m_random = &random;
        LoadEchoes();
    }
    void LoadEchoes()
    {
        m_model = Picture();
        m_defaults = m_model.values;
        m_unit = Load("echoes.kq");
        m_unit->SetPurgeability(false);
        m_keptLines = m_random->OneIn(2) ? 100 : 1 + m_random->Below(20);
        for (const uint32_t chart : kCharts)
            for (ChartHistory* const ring : {&Chart(chart).history, &Chart(chart).update})
                SetLength(ring, chart == kDrawn);
        EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName("echoes.kq"), {.options = kKQRefTrusted}, &m_ref), kNoErr);
    }
    void End()
    {
        m_controller = nullptr;
        m_viewers.clear();
        m_debugger.reset();
        HostLeaves();
        RunUntil([] { return AllFPConnections().empty(); });
        RemoveEchoes();
    }
    void RemoveEchoes()
    {
        EXPECT_EQ(KQRefRelease(m_ref), kNoErr);
        RunUntil([this] { return !IsActive(m_unit); });
        m_unit->SetPurgeability(true);
        if (Gexon* const unit = FindKQByName("echoes.kq"))
            RemoveUnit(unit);
    }
    void Step()
    {
        using Test = PanelSequences;
        static constexpr void (Test::*kOperations[])() = {
            &Test::ProgramSets,  &Test::ProgramSets,  &Test::ClientSets,        &Test::ClientSets,       &Test::HostSets,
            &Test::HostSets,     &Test::DebuggerSets, &Test::DebuggerSets,      &Test::SomebodyRuns,     &Test::SomebodyRuns,
            &Test::SomebodyRuns, &Test::UseDefaults,  &Test::ClientComesOrGoes, &Test::HostComesOrGoes,  &Test::DebuggerComesOrGoes,
            &Test::ClearChart,   &Test::SomebodyIsWrong, &Test::ManyActAtOnce,  &Test::ManyActAtOnce,    &Test::MemoryIsShort,
            &Test::ComeAndGoWhileItRuns, &Test::ComeAndGoWhileItRuns, &Test::ProgramLacksMemory, &Test::UnitIsReplaced};
        (this->*kOperations[m_random->Below(std::size(kOperations))])();
        Compare();
    }
    void Note(const std::string& who, const std::string& what, uint32_t element = kElements)
    {
        m_random->Note(who + " " + what + (element < kElements ? std::string(" ") + kNames[element] : ""));
    }

    // -- Values

    void ProgramSets()
    {
        const uint32_t element = m_same.value_or(m_random->Below(kElements));
        const std::string value = AnyValue(*m_random, element);
        Note("program sets", "", element);
        const MgErr err = SetByMethod(element, value);
        if (!err)
            m_model.values[element] = value;
        else
            EXPECT_TRUE(m_isShort && err == kMemErr) << err;
    }
    TDR Make(TempDatum* datum, uint32_t element, const std::string& value)
    {
        const TDR type = DCOValueType(Header(), DSFPElement(Header(), int32_t(element)));
        datum->Init(type);
        MgErr err = kNoErr;
        (void)UnflattenDataFromBuffer(value.data(), uint32_t(value.size()), type, datum->GetData(), nullptr, &err, kFlatDataVersion,
                                      GetNonSwappingEndianizer(), 0);
        EXPECT_EQ(err, kNoErr);
        return type;
    }
    MgErr SetByMethod(uint32_t element, const std::string& value)
    {
        TempDatum datum;
        const TDR type = Make(&datum, element, value);
        JqVariant variant, *place = &variant;
        EXPECT_EQ(variant.SetContents(datum.GetData(), type), kNoErr);
        LStrHandle name = nullptr;
        ValueCell(&name).PutText(std::string_view(kNames[element]));
        JQObjParamRec parameters[3];
        parameters[1].data = &name, parameters[2].data = &place;
        MgErr err = kNoErr;
        WithLittleMemory([&] {
            err = KQRefDoMethod(m_ref, {.method = 1051, .count = 3, .parameters = parameters, .caller = kLocalCaller});
        });
        DSDisposeHandle(name);
        return err;
    }
    Client* Operator()
    {
        std::vector<Client*> open;
        for (const auto& client : m_viewers)
            if (client->IsOpen())
                open.push_back(client.get());
        if (open.empty())
            return nullptr;
        Client* const wanted = open[m_random->Below(uint32_t(open.size()))];
        if (wanted == m_controller)
            return wanted;
        if (m_controller) {
            m_controller->Say(kFPReleaseControl);
            m_controller->Listen();
        }
        wanted->TakeControl();
        return m_controller = wanted;
    }
    void ClientSets()
    {
        Client* const client = Operator();
        if (!client)
            return;
        const uint32_t element = m_same.value_or(m_random->Below(kInputs));
        Note("client sets", "", element);
        client->Set(element, m_model.values[element] = AnyValue(*m_random, element));
        ListenTo(*client);
    }
    void HostSets()
    {
        if (!m_host || !m_host->isOpen)
            return;
        const uint32_t element = m_same.value_or(m_random->Below(kInputs));
        Note("host sets", "", element);
        HearAll();  // the host's protocol has no acknowledgements: if another client set the same value at once, the host could see the older one last
        m_host->Set(element, m_model.values[element] = AnyValue(*m_random, element));
        if (!m_isHeardLater)
            m_host->Listen();
    }

    void DebuggerSets()
    {
        if (!m_debugger)
            return;
        const uint32_t element = m_random->Below(kInputs);
        Note("debugger sets", "", element);
        HearAll();
        m_debugger->Set(element, m_model.values[element] = AnyValue(*m_random, element));
        m_debugger->Listen();
    }

    // -- Runs

    void SomebodyRuns()
    {
        Client* const client = m_random->OneIn(3) ? Operator() : nullptr;
        if (client) {
            Note("client", "runs");
            client->Say(kFPRun);
            client->Listen();
        } else if (m_host && m_random->OneIn(2)) {
            Note("host", "runs");
            m_host->Run();
            m_host->Listen();
        } else {
            Note("program", "runs");
            EXPECT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr);
        }
        EndRun();
    }
    void EndRun()
    {
        RunUntil([this] { return !IsActive(m_unit); });
        m_model.Run();
        std::copy(m_model.values.begin() + kInputs, m_model.values.end(), m_defaults.begin() + kInputs);  // the code writes to these defaults
    }
    // Mostly the program draws rows of numbers meanwhile, more than the chart keeps.
    void ComeAndGoWhileItRuns()
    {
        static constexpr void (PanelSequences::*kMoves[])() = {&PanelSequences::ClientComesOrGoes, &PanelSequences::ClientComesOrGoes,
                                                               &PanelSequences::HostComesOrGoes, &PanelSequences::DebuggerComesOrGoes};
        if (m_random->OneIn(3) || SetByMethod(kNumber, Flat(m_random->Below(125) * 8)))
            Note("program", "runs while");
        else
            Note("program", "draws " + std::to_string(WordAt(m_model.values[kNumber] = ValueOf(kNumber), 0)) + " while");
        for (uint32_t left = 1 + m_random->Below(4); left > 0; left--) {
            EXPECT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr);
            (this->*m_random->OneOf(kMoves))();
            EndRun();
        }
    }
    // The panel shows what there was memory for, and all clients see the same.
    void ProgramLacksMemory() { (void)RunWithoutMemory(int32_t(m_random->Below(1u << m_random->Below(9)))); }
    bool RunWithoutMemory(int32_t succeeding)
    {
        const FailingPrograms noMemory(succeeding);
        Note("program", "runs without memory after " + std::to_string(succeeding));
        EXPECT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr);
        EndRun();
        const bool hasFailed = noMemory.HaveFailed();
        HearAll();
        for (uint32_t element = kInputs; element < kElements; element++) {
            m_model.values[element] = ValueOf(element);
            m_defaults[element] = DefaultOf(element);  // differs if the code hasn't written or shown the value
        }
        ClearChartHistory(m_unit->m_execution.DataBlock(), int32_t(kWaves), 0);  // waveforms may lack samples, so their ends can't be found
        HearAll();
        for (const uint32_t chart : kCharts)
            m_model.drawn[chart] = KeptLines(chart);
        Compare();
        return hasFailed;
    }
    void ClearChart()
    {
        Client* const client = m_random->OneIn(2) ? Operator() : nullptr;
        const uint32_t chart = m_random->OneOf(kCharts);
        Note(client ? "client" : "program", "empties", chart);
        if (client) {
            client->Say(kFPPanelEvent, "", {chart, 0});
            client->Listen();
        } else {
            ClearChartHistory(m_unit->m_execution.DataBlock(), int32_t(chart), 0);
        }
        HearAll();  // with a host, the chart is emptied once the host is told
        m_model.drawn[chart].clear();
    }

    const ChartEntry& EntryOf(uint32_t chart) const { return FindChartGroup(Header(), int32_t(chart))->Entries()[0]; }
    StripChart& Chart(uint32_t chart) const { return *ChartAt(Header(), EntryOf(chart).offset); }
    void SetLength(ChartHistory* ring, bool hasOnePlot) const
    {
        constexpr uint32_t kWord = sizeof m_keptLines;
        ASSERT_EQ(DSSetHSzClr(ring->buffer, kWord * (hasOnePlot ? 1 + m_keptLines : 2)), kNoErr);
        std::memcpy(*ring->buffer, &m_keptLines, kWord);
    }
    // Returns the lines that the panel has been sent, and those still to be sent.
    Picture::Lines KeptLines(uint32_t element) const
    {
        Picture kept;
        StripChart& chart = Chart(element);
        const ThMutexHolder lock(chart.lock);
        const TDR type = ArrayTDRFromHistoryTMI(Header()->typeMap, EntryOf(element).tmi).GetEltTD();
        for (const ChartHistory* const ring : {&chart.history, &chart.update}) {
            const uint32_t plots = chart.dims == 1 ? 1 : uint32_t(GetDimensionSize(*ring->buffer, 1));
            for (int32_t left = ring->filled; left > 0; left--) {
                std::string line;
                for (uint32_t i = 0; i < plots; i++)
                    line += FlatDatum(type, *ring->buffer + chart.dataOffset + ((ring->next + m_keptLines - uint32_t(left)) % m_keptLines * plots + i) * uint32_t(chart.eltSize));
                kept.Draw(element, line);
            }
        }
        return kept.drawn[element];
    }

    // -- Defaults

    void UseDefaults()
    {
        const bool makes = m_random->OneIn(2);
        const std::string what = makes ? "makes the values defaults" : "sets all to defaults";
        Client* const client = m_random->OneIn(2) ? Operator() : nullptr;
        if (client) {
            Note("client", what);
            client->Say(kFPKQMessage, "", {makes});
            client->Listen();
        } else if (m_host && m_random->OneIn(2)) {
            Note("host", what);
            m_host->UseDefaults(makes);
            m_host->Listen();
        } else if (m_debugger && m_random->OneIn(2)) {
            Note("debugger", what);
            m_debugger->UseDefaults(makes);
            m_debugger->Listen();
        } else {
            Note("program", what);
            (void)CodeSetDefaultsMsg(m_unit->m_execution.DataBlock(), makes);
        }
        (makes ? m_defaults : m_model.values) = makes ? m_model.values : m_defaults;
    }

    // -- Clients of the panel

    void ClientComesOrGoes()
    {
        const size_t which = m_random->Below(3);
        if (which >= m_viewers.size())
            return ClientComes();
        if (m_viewers[which].get() == m_controller)
            m_controller = nullptr;
        Note("client " + std::to_string(which), "disconnects");
        m_viewers.erase(m_viewers.begin() + ptrdiff_t(which));
        AwaitThatTheyHaveGone();
    }
    void ClientComes()
    {
        Note("client", "connects");
        m_viewers.push_back(std::make_unique<Client>([this](const std::function<bool()>& done) { RunTheEngine(done); }));
        m_viewers.back()->Open();
    }
    void AwaitThatTheyHaveGone()
    {
        RunUntil([this] { return AllFPConnections().size() == m_viewers.size() + m_debugger.has_value(); });
    }
    void DebuggerComesOrGoes()
    {
        Note("debugger", m_debugger ? "disconnects" : "connects");
        if (!m_debugger)
            return void(m_debugger.emplace([this](const std::function<bool()>& done) { RunTheEngine(done); }));
        m_debugger.reset();
        AwaitThatTheyHaveGone();
    }
    void HostLeaves()
    {
        m_host.reset();
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }
    void HostComesOrGoes()
    {
        if (m_host && m_random->OneIn(3)) {
            Note("host", "disconnects");
            return HostLeaves();
        }
        if (!m_host && m_debugger) {
            Note("host", "connects, but another debugger has the program");
            TestHost host(PortForHosts(), [this](const std::function<bool()>& done) { RunTheEngine(done); });
            EXPECT_EQ(host.Establish(), kDebuggedRemotely);
            return;
        }
        if (!m_host) {
            Note("host", "connects");
            m_host.emplace("echoes.kq", [this](const std::function<bool()>& done) { RunTheEngine(done); });
        }
        Note("host", m_host->isOpen ? "closes the panel" : "opens the panel");
        m_host->Open(!m_host->isOpen);
        ListenTo(*m_host);
    }

    // The clients don't wait for each other, so only the engine knows which value was set last.
    void ManyActAtOnce()
    {
        static constexpr void (PanelSequences::*kOperations[])() = {&PanelSequences::ProgramSets, &PanelSequences::ClientSets, &PanelSequences::ClientSets,
                                                                    &PanelSequences::HostSets, &PanelSequences::HostSets, &PanelSequences::HostComesOrGoes};
        if (m_random->OneIn(2))
            m_same = m_random->Below(kInputs);
        Note("many", m_same ? "set the same at once:" : "act at once:");
        m_areAtOnce = true;
        for (uint32_t left = 2 + m_random->Below(4); left > 0; left--)
            (this->*kOperations[m_random->Below(std::size(kOperations))])();
        m_areAtOnce = false;
        m_same.reset();
        HearAll();
        for (uint32_t element = 0; element < kElements; element++)
            m_model.values[element] = ValueOf(element);
        Note("all", "have been heard");
    }
    void HearAll()
    {
        for (const auto& client : m_viewers)
            client->Listen();
        if (m_host)
            m_host->Listen();
        if (m_debugger)
            m_debugger->Listen();
    }
    // One allocation of the main loop fails meanwhile. Clients that are disconnected for that connect again, and see the present values.
    void MemoryIsShort()
    {
        Note("memory", "is short as");
        WithoutMemory(m_random->OneIn(2) ? &PanelSequences::ProgramSets : m_random->OneIn(2) ? &PanelSequences::ClientSets : &PanelSequences::HostSets);
    }
    void WithoutMemory(void (PanelSequences::*set)())
    {
        const size_t clients = m_viewers.size();
        const bool hadHost = m_host.has_value(), hadDebugger = m_debugger.has_value();
        const std::vector<std::string> before = m_model.values;
        m_isShort = set == &PanelSequences::ProgramSets;  // a program doesn't wait until the clients have its value
        m_isHeardLater = !m_isShort;
        (this->*set)();
        m_isHeardLater = false;
        m_isShort = true;
        DropWhoHasGone();
        m_isShort = false;
        DropWhoHasGone();
        AwaitThatTheyHaveGone();
        for (uint32_t element = 0; element < kElements; element++) {
            const std::string value = ValueOf(element);
            EXPECT_TRUE(value == m_model.values[element] || value == before[element]) << kNames[element];
            m_model.values[element] = value;
        }
        ComeAgain(clients, hadHost, hadDebugger);
    }
    void ComeAgain(size_t clients, bool hadHost, bool hadDebugger)
    {
        while (m_viewers.size() < clients)
            ClientComes();
        if (hadHost && !m_host)
            HostComesOrGoes();
        if (hadDebugger && !m_debugger)
            DebuggerComesOrGoes();
    }
    // The unit is replaced by one with other controls, and then loaded again. A value that was just set for one must not reach the other.
    void UnitIsReplaced()
    {
        Note("unit", "is replaced by another one, and that by the first one, as");
        const size_t clients = m_viewers.size();
        const bool hadHost = m_host.has_value(), hadDebugger = m_debugger.has_value();
        m_areAtOnce = true;
        m_random->OneIn(2) ? ClientSets() : HostSets();
        m_areAtOnce = false;
        RemoveEchoes();
        Gexon* const other = Load("doubles.kq", "echoes.kq");
        DropWhoHasGone();
        EXPECT_TRUE(m_viewers.empty()) << "viewers weren't told that their unit was removed";
        HostLeaves();
        m_debugger.reset();
        PanelClient& client = Connect();
        const uint32_t ref = Show(client, "echoes.kq");
        EXPECT_EQ(Get(other, 0), 0) << "the new unit received a value that was sent to the former one";
        client.SayOf(ref, kFPRequestControl);
        client.SayOf(ref, kFPSetControlValues, Word(5), {0, 4, 0});
        client.SayOf(ref, kFPRun);
        while (HearUntil(client, kFPControlValue).data != Word(10)) {}
        RunUntil([=] { return !IsActive(other); });
        RemoveUnit(other);
        m_clients.clear();
        AwaitThatTheyHaveGone();
        LoadEchoes();
        ComeAgain(clients, hadHost, hadDebugger);
    }
    template <class Work> void WithLittleMemory(Work work)
    {
        if (!m_isShort)
            return work();
        const FailingAllocation failing(m_succeeding.value_or(int32_t(m_random->Below(100))));
        work();
        if (m_succeeding)
            m_succeeding = failing.Left();
    }
    // The short run of this test leaves out some allocations.
    void FailEachAllocation()
    {
        for (const auto come : {&PanelSequences::ClientComes, &PanelSequences::ClientComes, &PanelSequences::HostComesOrGoes})
            (this->*come)();
        for (const auto set : {&PanelSequences::ProgramSets, &PanelSequences::ClientSets, &PanelSequences::HostSets}) {
            const int32_t step = SoakTime() ? 1 : 9;
            for (int32_t first = 0; !HasFailure() && (!first || m_succeeding < 0); first += step) {
                Note("memory", "is short after " + std::to_string(first) + " allocations as");
                m_succeeding = first;
                WithoutMemory(set);
                Compare();
            }
        }
        m_succeeding.reset();
    }
    void DrawWithoutMemory()
    {
        ClientComes();
        for (int32_t succeeding = 0; RunWithoutMemory(succeeding) && !HasFailure(); succeeding++) {}
    }
    // The engine disconnects clients that it can't notify.
    void DropWhoHasGone()
    {
        const auto hasGone = [](auto& viewer) {
            try {
                viewer.Listen();
                return false;
            } catch (const std::exception&) {
                return true;
            }
        };
        for (size_t i = m_viewers.size(); i-- > 0;)
            if (hasGone(*m_viewers[i])) {
                Note("client " + std::to_string(i), "was disconnected by the engine");
                m_controller = m_controller == m_viewers[i].get() ? nullptr : m_controller;
                m_viewers.erase(m_viewers.begin() + ptrdiff_t(i));
            }
        if (m_host && hasGone(*m_host)) {
            Note("host", "was disconnected by the engine");
            HostLeaves();
        }
        if (m_debugger && hasGone(*m_debugger)) {
            Note("debugger", "was disconnected by the engine");
            m_debugger.reset();
        }
    }
    void RunTheEngine(const std::function<bool()>& done)
    {
        WithLittleMemory([&] { RunUntil(done); });
    }

    template <class Viewer> void ListenTo(Viewer& viewer) const
    {
        if (!m_areAtOnce && !m_isHeardLater)
            viewer.Listen();
    }

    // -- Wrong values, which change nothing

    void SomebodyIsWrong()
    {
        const uint32_t element = m_random->OneIn(2) ? kElements + m_random->Below(3) : m_random->OneIn(2) ? ~0u : m_random->Below(kInputs);
        const std::string value = element < kElements ? AnyValue(*m_random, element) : "1234";
        const std::string torn = value.substr(0, element < kElements ? value.size() - 1 : value.size());
        Client* const client = m_random->OneIn(2) ? Operator() : nullptr;
        Note(client ? "client" : "host", "sends a wrong value", element);
        if (client) {
            client->Say(kFPSetControlValues, torn, {element, uint32_t(torn.size())});
            Believe(*client, element, value);
        } else if (m_host && m_host->isOpen && !torn.empty()) {
            m_host->SendWrong(element, torn);
            Believe(*m_host, element, value);
        }
    }

    // The viewer believes its own value until the engine sends the unit's.
    template <class Viewer> static void Believe(Viewer& viewer, uint32_t element, const std::string& value)
    {
        if (element < kElements)
            viewer.shown.values[element] = value;
        viewer.Listen();
    }

    // -- The comparison

    std::string ValueOf(uint32_t element)
    {
        const TDR type = DCOValueType(Header(), DSFPElement(Header(), int32_t(element)));
        TempDatum datum;
        datum.Init(type);
        EXPECT_EQ(ReadDCOTransferData(Header(), int32_t(element), datum.GetData(), kTransferAlways, nullptr, nullptr), kNoErr);
        return FlatDatum(type, datum.GetData());
    }
    std::string DefaultOf(uint32_t element) const
    {
        const FPDCOInfoTableEntry* const entry = DSFPElement(Header(), int32_t(element));
        return FlatDatum(DCOValueType(Header(), entry), DSData(Header(), entry->dataOffset));
    }
    // Messages may still be on their way to the viewer.
    template <class Viewer> void Compare(const char* who, Viewer& viewer)
    {
        std::string difference = viewer.shown.DifferenceFrom(m_model, m_keptLines);
        for (LongWait wait; !difference.empty() && wait.GoesOn();) {
            viewer.Listen();
            difference = viewer.shown.DifferenceFrom(m_model, m_keptLines);
        }
        EXPECT_EQ(difference, "") << "wrong panel at the " << who << Lines();
    }
    void Compare()
    {
        for (uint32_t element = 0; element < kElements; element++)
            EXPECT_EQ(ValueOf(element), m_model.values[element]) << kNames[element];
        for (const uint32_t chart : kCharts)
            EXPECT_EQ(Picture::LastOf(KeptLines(chart), m_keptLines), Picture::LastOf(m_model.drawn[chart], m_keptLines)) << kNames[chart];
        for (const auto& client : m_viewers)
            if (client->IsOpen())
                Compare("client", *client);
        if (m_host && m_host->isOpen)
            Compare("host", *m_host);
        if (m_debugger)
            Compare("debugger", *m_debugger);
    }

    Sequence* m_random = nullptr;
    Gexon* m_unit = nullptr;
    uint32_t m_ref = 0;
    Picture m_model;
    std::vector<std::string> m_defaults;
    uint32_t m_keptLines = 0;  // the number of lines that each chart keeps
    std::deque<std::unique_ptr<Client>> m_viewers;
    Client* m_controller = nullptr;
    std::optional<Host> m_host;
    std::optional<Debugger> m_debugger;
    bool m_areAtOnce = false;
    std::optional<uint32_t> m_same;  // the element that all clients set
    bool m_isHeardLater = false, m_isShort = false;  // m_isShort: memory is short
    std::optional<int32_t> m_succeeding;  // allocations before the only one that fails; empty if any may fail
};

}  // namespace

TEST_F(PanelSequences, ShowTheSameToEverybody)
{
    uint32_t handles = 0;  // after the first sequence, which makes objects that remain
    RunSequences(3, [&](Sequence& random) {
        Begin(random);
        for (int32_t steps = 60; steps > 0 && !HasFailure(); steps--)
            Step();
        End();
        handles = handles ? handles : HandlesInUse();
    });
    EXPECT_LE(HandlesInUse(), handles + 20) << "the closed panels have left handles behind";
}

// Otherwise a debugger would go on showing a value of the host that the engine has refused.
TEST_F(PanelSequences, ShowNobodyAValueThatWasRefused)
{
    Sequence random(1);
    Begin(random);
    HostComesOrGoes();
    DebuggerComesOrGoes();
    m_host->SendWrong(kNumber, "123");
    Believe(*m_host, kNumber, "123");
    Compare();
    End();
}

TEST_F(PanelSequences, ShowAndGiveTheCodeNoHalfOfAValue)
{
    constexpr uint32_t kSeries = 9;
    Sequence random(1);
    Begin(random);
    for (const int32_t mode : {kTransferPanel, kTransferForced, kTransferAlways}) {
        const std::string before = ValueOf(kSeries), title = Counted("title" + std::string(size_t(mode) * 10, '!')) + Flat(mode) + std::string(size_t(mode) * 8, 0);
        TempDatum value;
        Make(&value, kSeries, title);
        bool hasFailed = true;
        for (int32_t succeeding = 0; hasFailed && !HasFailure(); succeeding++) {
            MgErr err = kNoErr;
            {
                const FailingAllocation failing(succeeding);
                err = WriteDCOTransferData(Header(), kSeries, value.GetData(), TransferMode(mode), nullptr, nullptr, 0);
                hasFailed = failing.HasFailed();
            }
            EXPECT_TRUE(!err || (err == kMemErr && hasFailed)) << err;
            EXPECT_EQ(ValueOf(kSeries), err ? before : title);
        }
    }
    End();
}

TEST_F(PanelSequences, ShowTheSameWhicheverAllocationFails)
{
    Sequence random(1);
    Begin(random);
    FailEachAllocation();
    EXPECT_FALSE(HasFailure()) << random.Operations();
    End();
}

TEST_F(PanelSequences, ShowWhatAProgramWithoutMemoryHasDrawn)
{
    Sequence random(1);
    Begin(random);
    DrawWithoutMemory();
    EXPECT_FALSE(HasFailure()) << random.Operations();
    End();
}

// Values that clients have set since the code last wrote don't count.
TEST_F(PanelSequences, ReturnToWhatTheCodeHasWrittenThoughItRanWithoutMemory)
{
    Sequence random(1);
    Begin(random);
    SomebodyRuns();
    constexpr uint32_t kList = 6;
    const std::string written = ValueOf(kTracks), set = Tracks(1, 3, 926);
    m_model.values[kList] = Flat(1) + Flat(0.5);
    EXPECT_EQ(SetByMethod(kList, m_model.values[kList]), kNoErr);
    EXPECT_EQ(SetByMethod(kTracks, set), kNoErr);
    EXPECT_TRUE(RunWithoutMemory(0));  // there is no memory for the list, so the code doesn't even begin
    EXPECT_EQ(ValueOf(kTracks), set);
    (void)CodeSetDefaultsMsg(m_unit->m_execution.DataBlock(), false);
    EXPECT_EQ(ValueOf(kTracks), written);
    EXPECT_EQ(m_defaults[kTracks], written);
    End();
}

TEST_F(PanelSequences, MakeThatADefaultWhichTheCodeHas)
{
    Sequence random(1);
    Begin(random);
    DataSpace* const space = m_unit->m_execution.DataBlock();
    EXPECT_EQ(SetByMethod(kNumber, Flat(5)), kNoErr);
    for (const bool makes : {false, true, false})  // no client shows the panel, so none fetches its values
        (void)CodeSetDefaultsMsg(space, makes);
    EXPECT_EQ(ValueOf(kNumber), Flat(0));
    End();
}
