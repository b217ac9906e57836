// A panel that programs, panel clients and a development host set in turns, and that they run, open, close and leave, beside a model of
// what it shows. Each of them must believe the same.
#include "app/PanelClients.h"
#include "app/PanelHost.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "exec/panel/DCOCopy.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "server/KQRef.h"
#include "server/ThisApp.h"
#include "server/properties/ValueCell.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "types/core/variants/JqVariant.h"
#include "units/testset/TestSet.h"
#include <deque>
#include <optional>

namespace {

// The terminals of echoes.unit: what inputs hold, a run shows on the outputs.
enum : uint32_t { kNumber, kInputs = 9, kDrawn = 9, kElements = 18 };
// Indexed by element. Input i has its output at i + 9, so "small" at 1 belongs to "sameSmall" at
// 10; the chart "drawn" at 9 shows "number". SetByMethod finds elements by these names, so they
// must be the unit's own labels.
constexpr const char* kNames[kElements] = {"number", "small",     "large",     "real",     "ready",     "word",     "list",     "words",     "reading",
                                           "drawn",  "sameSmall", "sameLarge", "sameReal", "sameReady", "sameWord", "sameList", "sameWords", "sameReading"};
// Pictures are compared by this many of their latest points at most, so who lacks older ones still
// agrees.
constexpr uint32_t kKeptPoints = 100;

template <class T> std::string Flat(T value) { return Bytes(&value, sizeof value); }  // this machine is big-endian

std::string AnyText(Sequence& random)
{
    // One text in twenty may have up to 4999 bytes, the others 0 to 11, so empty ones come up
    // often. The letters can be any byte, zero included.
    std::string text(random.OneIn(20) ? random.Below(5000) : random.Below(12), ' ');
    for (char& letter : text)
        letter = char(random.Below(256));
    return Counted(text);
}

// Makes a random value in the flattened form of the element's type. An output has the type of its
// input, hence the remainder: element 10 takes the same case as 1.
std::string AnyValue(Sequence& random, uint32_t element)
{
    std::string value;
    switch (element % kInputs) {
    case 0: return Flat(random.Below(1000));
    case 1: return Flat(char(random.Below(256)));
    // Below gives 32 bits at most; the shift by 0 to 32 spreads them over all 64, so that both
    // halves get used.
    case 2: return Flat(uint64_t(random.Below(~0u)) << random.Below(33));
    // Eighths, like the quarters below, are exact in binary, so a value that comes back can be
    // compared byte by byte.
    case 3: return Flat(random.Below(1000) / 8.0);
    case 4: return Flat(char(random.Below(2)));
    case 5: return AnyText(random);
    case 6: {
        const uint32_t size = random.Below(5);
        value = Flat(size);
        for (uint32_t i = 0; i < size; i++)
            value += Flat(i / 4.0);
        return value;
    }
    case 7: {
        // Without rows there are no columns either: 0 by 0 is the one shape without rows, while 2
        // by 0 can occur.
        const uint32_t rows = random.Below(3), columns = rows ? random.Below(3) : 0;
        value = Flat(rows) + Flat(columns);
        for (uint32_t i = 0; i < rows * columns; i++)
            value += AnyText(random);
        return value;
    }
    default: return Flat(float(random.Below(100)) / 4) + AnyText(random);
    }
}

// What somebody believes to be shown.
struct Picture {
    std::vector<std::string> values;
    std::vector<uint32_t> points;  // of the chart, since it was emptied

    Picture() : values(kElements)
    {
        // The sizes of flattened defaults: an empty text or list is a length of four zero bytes,
        // the empty table has two lengths, and the reading is a float of four bytes with an empty
        // text.
        constexpr uint32_t kSizes[kInputs] = {4, 1, 8, 8, 1, 4, 4, 8, 8};
        for (uint32_t i = 0; i < kElements; i++)
            values[i] = std::string(kSizes[i % kInputs], 0);
    }
    // What a run of the unit does, done on the picture: each output takes the value of its input,
    // and the chart gets the number as one more point.
    void Run()
    {
        for (uint32_t i = 0; i < kInputs; i++)
            values[kInputs + i] = values[i];
        points.push_back(WordAt(values[kNumber], 0));
    }
    // As messages bring them: a table for the charts, the value, how many points there have been, how many are new, and these.
    void Take(uint32_t element, const std::string& data, uint32_t length, uint32_t charts)
    {
        constexpr size_t kTable = 12;
        // With one chart and a length of 4, bytes 0 to 11 are the table, 12 to 15 the value, and
        // the words from byte 16 on tell of the points. Without charts the value starts at byte 0.
        values.at(element) = data.substr(charts * kTable, length);
        if (!charts)
            return;
        const std::vector<uint32_t> words = WordsOf(data.substr(charts * kTable + length));
        // A total of 3 with 3 new ones is the whole history, so what was believed before goes. A
        // total of 5 with 1 new one adds a single point.
        if (words.at(0) == words.at(1))
            points.clear();  // these are the first ones
        points.insert(points.end(), words.begin() + 2, words.end());
    }
    // Limited by the size, or the range would begin before the first point: of 30 points all are
    // given, of 250 those from the 151st on.
    std::vector<uint32_t> LastPoints() const { return {points.end() - std::min<ptrdiff_t>(kKeptPoints, points.size()), points.end()}; }
    // Gives the first difference in words. An empty text means that both agree, which is what the
    // comparison waits for.
    std::string DifferenceFrom(const Picture& other) const
    {
        for (uint32_t i = 0; i < kElements; i++)
            if (values[i] != other.values[i])
                return std::string(kNames[i]) + " is " + testing::PrintToString(values[i]) + ", and should be " + testing::PrintToString(other.values[i]);
        return LastPoints() == other.LastPoints() ? "" : "points are " + testing::PrintToString(points) + ", and should be " + testing::PrintToString(other.points);
    }
};

// A panel client with a picture of his own. What he sets goes into it at once, and what he is told
// goes in while Await looks for some other message. The picture has therefore caught up with the
// engine only after Listen.
class Client {
public:
    explicit Client(PanelClient::RunUntil runUntil) : m_peer(uint16_t(atoi(getenv("WEB_SERVER_PORT"))), std::move(runUntil))
    {
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
    }
    void Open()
    {
        shown = Picture();
        // The \11 is octal for 9, the length of the name after it.
        m_peer.Say(kFPClientKQRequest, "\11echoes.kq");
        m_ref = Await(kFPKQDownload).serverRef;
        m_peer.SayOf(m_ref, kFPClientDownloadKQAck);
        (void)Await(kFPKQState);
    }
    void Close()
    {
        Say(kFPCloseKQ);
        m_ref = 0;
    }
    bool IsOpen() const { return m_ref; }
    void TakeControl()
    {
        Say(kFPRequestControl);
        EXPECT_EQ(Await(kFPControlGranted).args[0], 2u);
    }
    void Say(int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}) { m_peer.SayOf(m_ref, opCode, data, args); }
    void Set(uint32_t element, const std::string& value)
    {
        Say(kFPSetControlValues, value, {element, uint32_t(value.size())});
        // Believed without an answer from the engine. If the engine did not take the value, the
        // comparison with the model would show it.
        shown.values.at(element) = value;
    }
    // All that was said before has been carried out then, and what was told before has arrived.
    void Listen()
    {
        m_peer.Say(kFPPing);
        (void)Await(kFPPingReply);
    }
    Picture shown;

private:
    // Reads on until a message with the wanted op code comes, and returns its header. Values and
    // chart resets that arrive before it are not lost but go into the picture, in the order in
    // which they were sent.
    FPHeader Await(int32_t opCode)
    {
        while (true) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            EXPECT_NE(header.opCode, kFPKQRefused) << header.error;
            // Values count only for the unit he has open. The arguments are the element, the
            // length of its value and the number of charts, as Take wants them.
            if (header.opCode == kFPControlValue && header.serverRef == m_ref)
                shown.Take(header.args[0], message.data, header.args[1], header.args[2]);
            else if (header.opCode == kFPChartReset)
                shown.points.clear();
            if (header.opCode == opCode)
                return header;
        }
    }
    PanelClient m_peer;
    uint32_t m_ref = 0;
};

class Host {
public:
    Host(const Gexon* unit, TestHost::RunUntil runUntil) : m_peer(unit, std::move(runUntil)), m_ref(unit->m_execution.ServerRef()) {}
    // While the panel is closed he keeps what its charts have drawn, and hears the rest when it opens again.
    void Open(bool opens)
    {
        // Only the values start again from the defaults. The points stay, and Take adds the
        // missing ones when they arrive.
        if (opens)
            shown.values = Picture().values;
        m_peer.OpenPanel(opens);
        isOpen = opens;
    }
    void Run() { m_peer.Run(); }
    void Set(uint32_t element, const std::string& value)
    {
        m_peer.SetValue(element, value);
        shown.values.at(element) = value;
    }
    // Leaves the picture as it is, since the engine must not take such a value.
    void SendWrong(uint32_t element, const std::string& value) { m_peer.SetValue(element, value); }
    void Listen()
    {
        m_peer.SendCommand(kOpPing);
        // All that was told before the answer to the ping goes into the picture, in the order in
        // which it came.
        for (TestHost::Message message = m_peer.ReceiveMessage(); message.header.opCode != kOpPingAck; message = m_peer.ReceiveMessage())
            Take(message);
    }
    Picture shown;
    bool isOpen = false;

private:
    void Take(const TestHost::Message& message)
    {
        using namespace fq::jq::remoteobject;
        // Places of the words in the tail of a method message. A value from op data follows after
        // five words, at byte 20; the display packet begins at word 8, byte 32, and its own header
        // is skipped as well.
        enum { kTarget, kMethod, kFlags, kElement, kCharts, kSize, kWord, kLength, kPacket };
        const Words words = WordsOf(message.tail);
        // Two kinds of message name the update in their header, method messages in their tail. The
        // op code is tested before the words are, as the tail of another message may be too short
        // and at() would throw.
        if (message.header.opCode == kOpClearChartHistory)
            shown.points.clear();
        else if (message.header.opCode == kOpScheduleUpdateDCODisplay)
            shown.Take(message.header.args[0], message.tail, message.header.args[1], message.header.args[2]);
        else if (message.header.opCode != kOpRAsyncMethod || words.at(kTarget) != m_ref)
            return;
        else if (words.at(kMethod) == kUpdateDCOFromOpData)
            shown.values.at(words.at(kElement)) = message.tail.substr(5 * sizeof(uint32_t));
        else if (words.at(kMethod) == kUpdateDCOFromExecData)
            shown.Take(words.at(kElement), message.tail.substr(kPacket * sizeof(uint32_t) + DisplayPacket::kHeaderSize), words.at(kSize), words.at(kCharts));
    }
    PanelHost m_peer;
    const uint32_t m_ref;
};

// Draws random operations and does each on the engine and on m_model, then compares the model with
// the unit and with the picture of each viewer who has the panel open. Begin loads the unit and
// gets a reference to it, Step does one operation and compares, and End sends the viewers away
// before it gives the reference and the unit back. The operations share m_controller, the client
// in m_viewers who has control, or null.
class PanelSequences : public PanelClientsOfTheEngine {
protected:
    // -- A sequence

    void Begin(Sequence& random)
    {
        m_random = &random;
        m_model = Picture();
        m_unit = Load("echoes.kq");
        // The steps go straight to the unit's data block, also when nobody shows the panel, so the
        // unit must not be purged between them. End allows it again.
        m_unit->SetPurgeability(false);
        EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName("echoes.kq"), TDR(), kKQRefTrusted, nullptr, nullptr, &m_ref, nullptr, nullptr), kNoErr);
    }
    void End()
    {
        // Forgotten before the clients are destroyed, as it points to one of them.
        m_controller = nullptr;
        m_viewers.clear();
        HostLeaves();
        RunUntil([] { return AllFPConnections().empty(); });
        EXPECT_EQ(KQRefRelease(m_ref), kNoErr);
        RunUntil([this] { return !IsActive(m_unit); });
        m_unit->SetPurgeability(true);
        // Looked up by name, since the unit may be gone by now and m_unit would not tell.
        if (Gexon* const unit = FindKQByName("echoes.kq"))
            RemoveUnit(unit);
    }
    void Step()
    {
        // An entry listed twice is drawn twice as often: of these fifteen, three are runs and one
        // lets the host come or go.
        static constexpr void (PanelSequences::*kOperations[])() = {
            &PanelSequences::ProgramSets, &PanelSequences::ProgramSets, &PanelSequences::ClientSets,  &PanelSequences::ClientSets,
            &PanelSequences::HostSets,    &PanelSequences::HostSets,    &PanelSequences::SomebodyRuns, &PanelSequences::SomebodyRuns,
            &PanelSequences::SomebodyRuns, &PanelSequences::ClientComesOrGoes, &PanelSequences::HostComesOrGoes, &PanelSequences::SomebodyEmptiesTheChart,
            &PanelSequences::SomebodyIsWrong, &PanelSequences::ManyActAtOnce, &PanelSequences::ManyActAtOnce};
        (this->*kOperations[m_random->Below(std::size(kOperations))])();
        Compare();
    }
    // From kElements on no name is looked up. That serves as the default for notes without an
    // element and covers the numbers SomebodyIsWrong makes up, such as ~0u.
    void Note(const std::string& who, const std::string& what, uint32_t element = kElements)
    {
        m_random->Note(who + " " + what + (element < kElements ? std::string(" ") + kNames[element] : ""));
    }

    // -- Values

    void ProgramSets()
    {
        // A program may set outputs too, so all 18 are drawn from; clients and the host set only
        // the nine inputs.
        const uint32_t element = m_random->Below(kElements);
        const std::string value = AnyValue(*m_random, element);
        Note("program sets", "", element);
        EXPECT_EQ(SetByMethod(element, value), kNoErr);
        m_model.values[element] = value;
    }
    // Turns the flattened value into a datum of the element's type, wraps it in a variant and
    // hands it with the element's name to a method of the referenced unit. Bytes that do not fit
    // the type would already fail at the unflattening.
    MgErr SetByMethod(uint32_t element, const std::string& value)
    {
        DSHeader* const header = m_unit->m_execution.DataBlock()->Header();
        const TDR type = DCOValueType(header, DSFPElement(header, int32_t(element)));
        TempDatum datum;
        datum.Init(type);
        MgErr err = kNoErr;
        (void)UnflattenDataFromBuffer(value.data(), uint32_t(value.size()), type, datum.GetData(), nullptr, &err, kFlatDataVersion,
                                      GetNonSwappingEndianizer(), 0);
        EXPECT_EQ(err, kNoErr);
        // The method gets the address of a pointer to the variant, so both must live until the
        // call returns.
        JqVariant variant, *place = &variant;
        EXPECT_EQ(variant.SetContents(datum.GetData(), type), kNoErr);
        LStrHandle name = nullptr;
        ValueCell(&name).PutText(std::string_view(kNames[element]));
        JQObjParamRec parameters[3];
        parameters[1].data = &name, parameters[2].data = &place;
        err = KQRefDoMethod(m_ref, nullptr, 1051, 3, parameters, PropMethOptions(PropMethOptions::kLocalCaller), nullptr, nullptr, nullptr);
        // The handle of the name was made for this call. If it stayed, each value set would add to
        // the handles counted at the end of the test.
        DSDisposeHandle(name);
        return err;
    }
    // Picks one of the open clients at random and sees to it that he has control, which he needs
    // before he sets or runs anything. Null means that no client is open, and callers then do
    // without.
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
            // Waits until the release has been carried out, so that control is free when the next
            // client asks for it.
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
        const uint32_t element = m_random->Below(kInputs);
        Note("client sets", "", element);
        // The value is drawn once and kept in the model on its way to the client, so both have the
        // same bytes.
        client->Set(element, m_model.values[element] = AnyValue(*m_random, element));
        ListenTo(*client);
    }
    void HostSets()
    {
        if (!m_host || !m_host->isOpen)
            return;
        const uint32_t element = m_random->Below(kInputs);
        Note("host sets", "", element);
        HearAll();  // his protocol acknowledges nothing: whoever sets the same in that moment, he may see last what was first
        m_host->Set(element, m_model.values[element] = AnyValue(*m_random, element));
        // Listens even while many act at once, so his value has arrived before anybody else sets
        // one.
        m_host->Listen();
    }

    // -- Runs

    void SomebodyRuns()
    {
        // A client is tried one time in three, and the host, if there is one, in half of the
        // remaining cases. What is left falls to the program, also when no client is open, so the
        // unit runs in any case.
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
            EXPECT_EQ(ContextRunKQ(m_unit, 0, 0, 0), kNoErr);
        }
        // That a request to run was heard does not mean the run is over. The model follows when
        // the unit is idle, and the next step finds it so.
        RunUntil([this] { return !IsActive(m_unit); });
        m_model.Run();
    }
    void SomebodyEmptiesTheChart()
    {
        Client* const client = m_random->OneIn(2) ? Operator() : nullptr;
        Note(client ? "client" : "program", "empties the chart");
        if (client) {
            client->Say(kFPPanelEvent, "", {kDrawn, 0});
            client->Listen();
        } else {
            ClearChartHistory(m_unit->m_execution.DataBlock(), kDrawn, 0);
        }
        // Only the history goes; the last value of the chart stays in the model.
        m_model.points.clear();
    }

    // -- Who shows it

    void ClientComesOrGoes()
    {
        // Keeps the clients to three at most. With two there, a 2 brings another and 0 or 1 sends
        // that one away; with three, each draw sends one away.
        const size_t which = m_random->Below(3);
        if (which >= m_viewers.size()) {
            Note("client", "comes");
            m_viewers.push_back(std::make_unique<Client>([](const std::function<bool()>& done) { RunUntil(done); }));
            m_viewers.back()->Open();
            return;
        }
        // Cleared before the client is destroyed, or Operator would later ask him to release
        // control.
        if (m_viewers[which].get() == m_controller)
            m_controller = nullptr;
        Note("client " + std::to_string(which), "goes");
        m_viewers.erase(m_viewers.begin() + ptrdiff_t(which));
        // The engine must have dropped the connection too, so that the next step does not meet the
        // client who left.
        RunUntil([this] { return AllFPConnections().size() == m_viewers.size(); });
    }
    void HostLeaves()
    {
        m_host.reset();
        // The next host may come only when the engine no longer lists this one.
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }
    void HostComesOrGoes()
    {
        if (m_host && m_random->OneIn(3)) {
            Note("host", "goes");
            return HostLeaves();
        }
        if (!m_host) {
            Note("host", "comes");
            m_host.emplace(m_unit, [](const std::function<bool()>& done) { RunUntil(done); });
        }
        // A new host has the panel closed, so he opens it in the same step. One who was there and
        // has not left turns it over.
        Note("host", m_host->isOpen ? "closes the panel" : "opens the panel");
        m_host->Open(!m_host->isOpen);
        ListenTo(*m_host);
    }

    // Nobody waits for the others: who is last only the engine knows.
    void ManyActAtOnce()
    {
        // Runs and emptied charts are not in this list: afterwards only the values are taken over
        // from the unit, so the model's points must still be right.
        static constexpr void (PanelSequences::*kOperations[])() = {&PanelSequences::ProgramSets, &PanelSequences::ClientSets, &PanelSequences::ClientSets,
                                                                    &PanelSequences::HostSets, &PanelSequences::HostSets, &PanelSequences::HostComesOrGoes};
        Note("many", "act at once:");
        m_areAtOnce = true;
        for (uint32_t left = 2 + m_random->Below(4); left > 0; left--)
            (this->*kOperations[m_random->Below(std::size(kOperations))])();
        m_areAtOnce = false;
        // Everybody is heard before the unit is read, so that all that was sent has been carried
        // out. The model then takes what the engine has settled on, and the viewers must come to
        // believe the same.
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
    }
    template <class Viewer> void ListenTo(Viewer& viewer) const
    {
        // While many act the wait is left out, so that their messages can cross. HearAll makes up
        // for it at the end.
        if (!m_areAtOnce)
            viewer.Listen();
    }

    // -- What changes nothing

    void SomebodyIsWrong()
    {
        // Half of the draws give 18 to 20, just past the last element, a quarter give ~0u, and a
        // quarter a real input, whose value is then torn.
        const uint32_t element = m_random->OneIn(2) ? kElements + m_random->Below(3) : m_random->OneIn(2) ? ~0u : m_random->Below(kInputs);
        const std::string value = element < kElements ? AnyValue(*m_random, element) : "1234";
        // A real element's value loses its last byte and is too short for its type; an unknown
        // element gets its four bytes whole. A value of one byte becomes empty, and the host does
        // not send that. The model is left alone, so the comparison after the step shows whether
        // anything changed.
        const std::string torn = value.substr(0, element < kElements ? value.size() - 1 : value.size());
        Client* const client = m_random->OneIn(2) ? Operator() : nullptr;
        Note(client ? "client" : "host", "sends a wrong value", element);
        if (client) {
            client->Say(kFPSetControlValues, torn, {element, uint32_t(torn.size())});
            client->Listen();
        } else if (m_host && m_host->isOpen && !torn.empty()) {
            m_host->SendWrong(element, torn);
            m_host->Listen();
        }
    }

    // -- The comparison

    std::string ValueOf(uint32_t element)
    {
        // Reads the value from the unit itself, past all viewers, and flattens it in the form
        // AnyValue makes, so that plain bytes can be compared.
        DSHeader* const header = m_unit->m_execution.DataBlock()->Header();
        const TDR type = DCOValueType(header, DSFPElement(header, int32_t(element)));
        TempDatum datum;
        datum.Init(type);
        EXPECT_EQ(ReadDCOTransferData(header, int32_t(element), datum.GetData(), kTransferAlways, nullptr, nullptr), kNoErr);
        const AutoDSHandle<UHandle> flat(FlattenInHandle(nullptr, type, datum.GetData(), kFlatDataVersion, GetNonSwappingEndianizer()));
        return Bytes(*flat.Get(), DSGetHandleSize(flat));
    }
    // News may be on their way still.
    template <class Viewer> void Compare(const char* who, Viewer& viewer)
    {
        constexpr std::chrono::seconds kPatience{60};
        // Each Listen is a round trip that takes in more updates. Only a difference that outlasts
        // the sixty seconds is reported, and a viewer who agrees at once is not asked.
        const auto end = std::chrono::steady_clock::now() + kPatience;
        std::string difference = viewer.shown.DifferenceFrom(m_model);
        while (!difference.empty() && std::chrono::steady_clock::now() < end) {
            viewer.Listen();
            difference = viewer.shown.DifferenceFrom(m_model);
        }
        EXPECT_EQ(difference, "") << "for the " << who;
    }
    void Compare()
    {
        // The unit gets no patience: each operation has been waited for, so it must agree with the
        // model now.
        for (uint32_t element = 0; element < kElements; element++)
            EXPECT_EQ(ValueOf(element), m_model.values[element]) << kNames[element];
        for (const auto& client : m_viewers)
            if (client->IsOpen())
                Compare("client", *client);
        // A host with the panel closed is passed over, as his values start afresh when he opens
        // it.
        if (m_host && m_host->isOpen)
            Compare("host", *m_host);
    }

    Sequence* m_random = nullptr;
    Gexon* m_unit = nullptr;
    uint32_t m_ref = 0;
    Picture m_model;
    // Held by pointer, so m_controller stays good while other clients come and go.
    std::deque<std::unique_ptr<Client>> m_viewers;
    Client* m_controller = nullptr;
    std::optional<Host> m_host;
    bool m_areAtOnce = false;
};

}  // namespace

TEST_F(PanelSequences, ShowTheSameToEverybody)
{
    uint32_t handles = 0;  // after the first sequence, which makes what stays
    RunSequences(3, [&](Sequence& random) {
        Begin(random);
        // Stops at the first failure, so the last operation noted is the one that led to it.
        for (int32_t steps = 60; steps > 0 && !HasFailure(); steps--)
            Step();
        End();
        // Taken once, while it is still zero. The two later sequences together may add 20 handles
        // at most.
        handles = handles ? handles : HandlesInUse();
    });
    EXPECT_LE(HandlesInUse(), handles + 20) << "somebody keeps what a panel had";
}
