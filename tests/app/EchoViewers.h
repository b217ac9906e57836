// Panel clients, a development host and a remote debugger who show the panel of echoes.unit, each with what he believes to be on it.
#pragma once
#include "app/PanelClients.h"
#include "app/PanelHost.h"
#include "context/ContextHelpers.h"
#include "panels/connection/RDListener.h"
#include "support/Sequences.h"

namespace echoes {

// The terminals of echoes.unit: what inputs hold, a run shows on the outputs.
enum : uint32_t { kNumber, kInputs = 11, kDrawn = 11, kElements = 22 };
// An output stands kInputs behind its input: small is 1 and sameSmall 12. So element % kInputs
// finds the type of both, and number and drawn, 0 and 11, are such a pair too.
constexpr const char* kNames[kElements] = {
    "number", "small",     "large",     "real",     "ready",     "word",     "list",     "words",     "reading",     "series",     "table",
    "drawn",  "sameSmall", "sameLarge", "sameReal", "sameReady", "sameWord", "sameList", "sameWords", "sameReading", "sameSeries", "sameTable"};

template <class T> std::string Flat(T value) { return Bytes(&value, sizeof value); }  // this machine is big-endian

// Mostly short, so that they often differ by an element or two.
inline uint32_t AnySize(Sequence& random) { return random.Below(random.OneIn(20) ? 5000 : 6); }

inline std::string AnyText(Sequence& random)
{
    std::string text(AnySize(random), ' ');
    for (char& letter : text)
        letter = char(random.Below(256));
    return Counted(text);
}

inline std::string AnyList(Sequence& random)
{
    const uint32_t size = AnySize(random);
    // The count goes first, then so many doubles in steps of a quarter, which binary fractions
    // hold exactly: size 3 gives 0, 0.25 and 0.5, in 28 bytes.
    std::string list = Flat(size);
    for (uint32_t i = 0; i < size; i++)
        list += Flat(i / 4.0);
    return list;
}
inline std::string AnyReading(Sequence& random) { return Flat(float(random.Below(100)) / 4) + AnyText(random); }

// Flattens a random value of the element's type. The cases must go with kSizes in Picture, which
// has the length of an empty value for the same eleven types.
inline std::string AnyValue(Sequence& random, uint32_t element)
{
    switch (element % kInputs) {
    case 0: return Flat(random.Below(1000));
    case 1: return Flat(char(random.Below(256)));
    // Widened to 64 bits before the shift by up to 32 places, so that no high bits are lost and
    // numbers beyond 32 bits come up too.
    case 2: return Flat(uint64_t(random.Below(~0u)) << random.Below(33));
    case 3: return Flat(random.Below(1000) / 8.0);
    case 4: return Flat(char(random.Below(2)));
    case 5: return AnyText(random);
    case 6: return AnyList(random);
    case 7: {
        // Without rows there are no columns either, so an empty table has 0 for both.
        const uint32_t rows = random.Below(3), columns = rows ? random.Below(3) : 0;
        std::string table = Flat(rows) + Flat(columns);
        for (uint32_t i = 0; i < rows * columns; i++)
            table += AnyText(random);
        return table;
    }
    case 8: return AnyReading(random);
    case 9: return AnyText(random) + AnyList(random);
    default: {
        const uint32_t size = random.Below(5);
        std::string readings = Flat(size);
        for (uint32_t i = 0; i < size; i++)
            readings += AnyReading(random);
        return readings;
    }
    }
}

// The points that a run draws, the last of which is the number.
inline std::vector<uint32_t> DrawnBy(uint32_t number)
{
    std::vector<uint32_t> points;
    // Multiples of 8 draw more than one point: 16 gives 20, 19, 18, 17 and 16, while 7 gives just
    // 7. For 0 there is nothing to add, and the number alone is drawn.
    for (uint32_t left = number % 8 ? 0 : number / 4; left > 0; left--)
        points.push_back(number + left);
    points.push_back(number);
    return points;
}

// What somebody believes to be shown.
struct Picture {
    std::vector<std::string> values;
    std::vector<uint32_t> points;  // of the chart, since it was emptied

    Picture() : values(kElements)
    {
        // Lengths of empty values in bytes: 4 for a single count, 8 for two counts or for a float
        // with the count of its text.
        constexpr uint32_t kSizes[kInputs] = {4, 1, 8, 8, 1, 4, 4, 8, 8, 8, 4};
        for (uint32_t i = 0; i < kElements; i++)
            values[i] = std::string(kSizes[i % kInputs], 0);
    }
    void Run()
    {
        // Outputs take over the inputs as they stand, so drawn gets the number. Points are added
        // to those of earlier runs and don't replace them.
        for (uint32_t i = 0; i < kInputs; i++)
            values[kInputs + i] = values[i];
        for (const uint32_t point : DrawnBy(WordAt(values[kNumber], 0)))
            points.push_back(point);
    }
    // As messages bring them: a table for the charts, the value, how many points there have been, how many are new, and these.
    void Take(uint32_t element, const std::string& data, uint32_t length, uint32_t charts)
    {
        constexpr size_t kTable = 12;
        // With one chart and a value of 4 bytes, the table takes bytes 0 to 11 and the value 12 to
        // 15, and the words about points begin at 16. Without charts the value starts at 0.
        values.at(element) = data.substr(charts * kTable, length);
        if (!charts)
            return;
        const std::vector<uint32_t> words = WordsOf(data.substr(charts * kTable + length));
        // With 3 points so far and 3 new ones the list starts afresh; with 5 and 2, two are added
        // to those that are there.
        if (words.at(0) == words.at(1))
            points.clear();  // these are the first ones
        points.insert(points.end(), words.begin() + 2, words.end());
    }
    // As methods of the unit bring them, whose number is given.
    void TakeMethod(uint32_t unit, const std::string& method)
    {
        using namespace fq::jq::remoteobject;
        // Positions of words in a method. Both kinds share the first four; then one has the length
        // and the value, and the other the fields from kCharts on.
        enum { kTarget, kMethod, kFlags, kElement, kCharts, kSize, kWord, kLength, kPacket };
        const Words words = WordsOf(method);
        const bool isValue = words.at(kTarget) == unit && (words.at(kMethod) == kUpdateDCOFromOpData || words.at(kMethod) == kUpdateDCOFromExecData);
        if (!isValue || words.at(kElement) >= kElements)  // a mirror hears what another one has sent, also about elements that aren't there
            return;
        // Five words precede the value: target, method, flags, element and length. In the other
        // kind the packet starts at word 8, which is byte 32, and behind its header it reads like
        // a message.
        if (words.at(kMethod) == kUpdateDCOFromOpData)
            values.at(words.at(kElement)) = method.substr(5 * sizeof(uint32_t));
        else
            Take(words.at(kElement), method.substr(kPacket * sizeof(uint32_t) + DisplayPacket::kHeaderSize), words.at(kSize), words.at(kCharts));
    }
    // Takes fewer if there are fewer, so that it doesn't reach before the beginning.
    std::vector<uint32_t> LastPoints(size_t count) const { return {points.end() - ptrdiff_t(std::min(count, points.size())), points.end()}; }
    // So many points does the chart keep.
    std::string DifferenceFrom(const Picture& other, size_t keptPoints) const
    {
        // Reports the first element that differs. Points are compared once the values agree, and
        // an empty result means that both do.
        for (uint32_t i = 0; i < kElements; i++)
            if (values[i] != other.values[i])
                return std::string(kNames[i]) + " is " + testing::PrintToString(values[i]) + ", and should be " + testing::PrintToString(other.values[i]);
        // Both are cut to what the chart keeps, so that a difference in older points doesn't
        // count.
        const std::vector<uint32_t> last = LastPoints(keptPoints), should = other.LastPoints(keptPoints);
        return last == should ? "" : "points are " + testing::PrintToString(last) + ", and should be " + testing::PrintToString(should);
    }
};

class Client {
public:
    explicit Client(PanelClient::RunUntil runUntil) : m_peer(uint16_t(atoi(getenv("WEB_SERVER_PORT"))), std::move(runUntil))
    {
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
    }
    void Open()
    {
        // Emptied before the request, so that what arrives while the unit opens isn't lost.
        shown = Picture();
        m_peer.Say(kFPClientKQRequest, "\11echoes.kq");
        m_ref = Await(kFPKQDownload).serverRef;
        m_peer.SayOf(m_ref, kFPClientDownloadKQAck);
        (void)Await(kFPKQState);
    }
    void Close()
    {
        // Said while the number is still known, for 0 means closed from then on.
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
        // Believed at once, without waiting for an answer.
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
    // Takes in what is shown on the way to the awaited message, and that message too, so no caller
    // has to look for values himself.
    FPHeader Await(int32_t opCode)
    {
        while (true) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            EXPECT_NE(header.opCode, kFPKQRefused) << header.error;
            // Values of other units are passed over. The arguments are the element, the length of
            // the value and the number of charts.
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
        // Just the values start anew; a whole new picture would lose the points.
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
    // Unlike Set it leaves the picture alone: he doesn't believe that such a value will be shown.
    void SendWrong(uint32_t element, const std::string& value) { m_peer.SetValue(element, value); }
    void UseDefaults(bool makes) { m_peer.UseDefaults(makes); }
    void Listen()
    {
        // The acknowledgement ends the wait, and messages that come before it are taken in.
        m_peer.SendCommand(kOpPing);
        for (TestHost::Message message = m_peer.ReceiveMessage(); message.header.opCode != kOpPingAck; message = m_peer.ReceiveMessage())
            Take(message);
    }
    Picture shown;
    bool isOpen = false;

private:
    // Values come in two ways, as display messages and as methods, and both end up in the same
    // picture.
    void Take(const TestHost::Message& message)
    {
        if (message.header.opCode == kOpClearChartHistory)
            shown.points.clear();
        else if (message.header.opCode == kOpScheduleUpdateDCODisplay)
            shown.Take(message.header.args[0], message.tail, message.header.args[1], message.header.args[2]);
        else if (message.header.opCode == kOpRAsyncMethod)
            shown.TakeMethod(m_ref, message.tail);
    }
    PanelHost m_peer;
    const uint32_t m_ref;
};

// Another development host, who comes by the port for applications.
class Debugger {
public:
    explicit Debugger(PanelClient::RunUntil runUntil) : m_peer(GetMyComputerJQContext()->RemoteDebug()->GetState()->Port(), std::move(runUntil))
    {
        constexpr size_t kExecution = 145;
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
        m_peer.Say(kFPDbgKQsRequest);
        const PanelClient::Message unit = HearUntil(m_peer, kFPKQDownload);
        m_ref = unit.header.serverRef;
        // Not the same use as m_ref: that one addresses messages of the protocol, while this one
        // heads the method calls, those he sends and those he takes in.
        m_execution = WordAt(unit.data, kExecution);
        m_peer.SayOf(m_ref, kFPClientDownloadKQAck);
        Await(kFPMainKQDone);
        m_peer.SayOf(m_ref, kFPReserveKQ);
        Await(kFPReservedForDebugger);
    }
    void Set(uint32_t element, const std::string& value)
    {
        // Call puts m_execution in front, so with the length from Counted five words precede the
        // value, just as TakeMethod reads them.
        Call({fq::jq::remoteobject::kUpdateDCOFromOpData, 0, element}, Counted(value));
        shown.values.at(element) = value;
    }
    void UseDefaults(bool makes) { Call({fq::jq::remoteobject::kSetDefaultValPrivate, 0, ~0u, makes}); }
    void Listen()
    {
        m_peer.Say(kFPPing);
        Await(kFPPingReply);
    }
    Picture shown;

private:
    void Call(const Words& method, const std::string& data = "")
    {
        m_peer.Say(kFPAsyncMethodCall, Word(m_execution) + Bytes(method.data(), method.size() * sizeof(uint32_t)) + data);
    }
    void Await(int32_t opCode)
    {
        // Values and resets are taken without comparing the unit, as Client does for values; for
        // methods TakeMethod compares the target.
        for (int32_t heard = -1; heard != opCode;) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            heard = header.opCode;
            if (heard == kFPControlValue)
                shown.Take(header.args[0], message.data, header.args[1], header.args[2]);
            else if (heard == kFPChartReset)
                shown.points.clear();
            else if (heard == kFPAsyncMethodCall)
                shown.TakeMethod(m_execution, message.data);
        }
    }
    PanelClient m_peer;
    uint32_t m_ref = 0, m_execution = 0;
};

}  // namespace echoes
