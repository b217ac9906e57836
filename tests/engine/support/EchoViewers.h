// Panel clients, a development host and a remote debugger that show the panel of echoes.unit, each with its own picture of the panel.
#pragma once
#include "context/ContextHelpers.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatString.h"
#include "engine/support/PanelClients.h"
#include "engine/support/PanelHost.h"
#include "panels/connection/RDListener.h"
#include "support/Sequences.h"
#include "types/core/variants/TDJQVariant.h"
#include <map>

namespace echoes {

// The terminals of echoes.unit. A run copies the values of the inputs to the outputs, three of which also draw values in charts.
enum : uint32_t { kNumber, kInputs = 11, kDrawn = 11, kTracks = 22, kWaves, kElements };
// The order follows the enum: the inputs, then the outputs in the same order, so that element i +
// kInputs copies input i, and last the two charts that have no input. DifferenceFrom takes its
// wording from here.
constexpr const char* kNames[kElements] = {
    "number", "small",     "large",     "real",     "ready",     "word",     "list",     "words",     "reading",     "series",     "table",
    "drawn",  "sameSmall", "sameLarge", "sameReal", "sameReady", "sameWord", "sameList", "sameWords", "sameReading", "sameSeries", "sameTable",
    "tracks", "waves"};
// The elements for which a Picture keeps lines. The first of them is also the copy of "number".
constexpr uint32_t kCharts[] = {kDrawn, kTracks, kWaves};

// The width comes from the type of the argument, so the form of a literal matters: Flat(0) gives
// four bytes, Flat(0.0) eight and Flat(char(0)) one.
template <class T> std::string Flat(T value) { return Bytes(&value, sizeof value); }  // this machine is big-endian
inline std::string FlatDatum(const TDR& type, const void* datum)
{
    // The endianizer doesn't swap, so these bytes can be joined to those of Flat.
    const AutoDSHandle<UHandle> flat(FlattenInHandle(nullptr, type, datum, kFlatDataVersion, GetNonSwappingEndianizer()));
    return Bytes(*flat.Get(), DSGetHandleSize(flat));
}

// Sizes are mostly small, so that two values often differ by only an element or two.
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
    // An element depends on its index alone: size 3 gives the count 3 and then 0, 0.25 and 0.5.
    // Two lists can therefore differ in nothing but their length.
    const uint32_t size = AnySize(random);
    std::string list = Flat(size);
    for (uint32_t i = 0; i < size; i++)
        list += Flat(i / 4.0);
    return list;
}
inline std::string AnyReading(Sequence& random) { return Flat(float(random.Below(100)) / 4) + AnyText(random); }

inline std::string Tracks(uint32_t rows, uint32_t plots, uint32_t first)
{
    // The numbers run on row by row: Tracks(2, 3, 10) is 2, 3, then 10 to 12 and 13 to 15.
    // DrawTracks cuts its rows out of this layout.
    std::string tracks = Flat(rows) + Flat(plots);
    for (uint32_t i = 0; i < rows * plots; i++)
        tracks += Flat(first + i);
    return tracks;
}
// Two samples of a second, without an error or attributes.
inline std::string Wave(uint32_t plot, uint32_t seconds)
{
    static const JqVariant* const nothing = nullptr;
    // Both parts are constant, so waves are equally long, and the length of a line tells its
    // number of plots, which Draw relies on.
    static const std::string none = Flat(char(0)) + Flat(0) + Flat(0), noAttributes = FlatDatum(GetJqVariantTD(), &nothing);
    // The seconds must stay in the first eight bytes, where Draw looks for them. The count 2
    // precedes the samples, 0.0 and the number of the plot.
    return Flat(int64_t(seconds)) + Flat(int64_t(0)) + Flat(0.5) + Flat(2) + Flat(0.0) + Flat(double(plot)) + none + noAttributes;
}
inline std::string Waves(uint32_t plots, uint32_t seconds)
{
    std::string waves = Flat(plots);
    for (uint32_t i = 0; i < plots; i++)
        waves += Wave(i, seconds);
    return waves;
}

inline std::string AnyValue(Sequence& random, uint32_t element)
{
    // Both charts have to be handled before the remainder is taken: 22 % 11 is 0 and 23 % 11 is 1,
    // which would yield a plain number and a single byte.
    if (element == kTracks)
        return Tracks(random.Below(3), random.Below(6), random.Below(1000));
    if (element == kWaves)
        return Waves(random.Below(3), random.Below(1000));
    // An output gets a value of the same type as its input: element 18, "sameWords", has the
    // remainder 7, like "words".
    switch (element % kInputs) {
    case 0: return Flat(random.Below(1000));
    case 1: return Flat(char(random.Below(256)));
    // The cast comes before the shift, as a shift by 32 isn't defined for a 32-bit number.
    case 2: return Flat(uint64_t(random.Below(~0u)) << random.Below(33));
    case 3: return Flat(random.Below(1000) / 8.0);
    case 4: return Flat(char(random.Below(2)));
    case 5: return AnyText(random);
    case 6: return AnyList(random);
    case 7: {
        // Without rows there are no columns either, but rows without columns do occur. In both
        // cases the table consists of its two sizes alone.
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

// What a viewer believes to be shown on the panel.
struct Picture {
    using Lines = std::vector<std::string>;  // each has a point for every plot
    // By element, in flat form, so that comparing two values is comparing two strings.
    std::vector<std::string> values;
    std::map<uint32_t, Lines> drawn;  // by chart: all lines since it was last emptied

    Picture() : values(kElements)
    {
        // Flat sizes of the zero or empty value of each input. Empty text or an empty list is just
        // its count of four bytes, "words" has two sizes, and "reading" is a float and an empty
        // text.
        constexpr uint32_t kSizes[kInputs] = {4, 1, 8, 8, 1, 4, 4, 8, 8, 8, 4};
        for (uint32_t i = 0; i < kTracks; i++)
            values[i] = std::string(kSizes[i % kInputs], 0);
        values[kTracks] = std::string(8, 0), values[kWaves] = std::string(4, 0);
        // Creates the empty entry, because the other methods use at(), which throws for a missing
        // chart.
        for (const uint32_t chart : kCharts)
            drawn[chart];
    }
    void Run()
    {
        // The first copy also sets the value of kDrawn to the number, which is the last point
        // drawn there below.
        for (uint32_t i = 0; i < kInputs; i++)
            values[kInputs + i] = values[i];
        // With number 400, there are 3 tracks and 1 wave. A change of either count between two
        // runs empties that chart in Draw.
        const uint32_t number = WordAt(values[kNumber], 0), tracks = 1 + number / 200, waves = 1 + number / 500;
        // Multiples of eight draw many points before the number itself: 16 draws 20, 19, 18, 17
        // and then 16, while 15 draws just 15.
        for (uint32_t left = number % 8 ? 0 : number / 4; left > 0; left--)
            Draw(kDrawn, Flat(number + left));
        Draw(kDrawn, Flat(number));
        if (number % 8 == 0) {
            // tracks % 5 + 1 never equals tracks, so this line and the next call of DrawTracks
            // each empty the chart. Likewise, the wave at 2000 seconds is later than numbers below
            // 1000, and makes the next wave empty its chart.
            DrawTracks(1, tracks % 5 + 1, 0);
            DrawWaves(waves, 2000);
        }
        DrawTracks(1 + number % 3, tracks, number);
        for (uint32_t i = 0; i <= number % 3; i++)
            DrawWaves(waves, number + i);
    }
    // Takes a value from a message: a table for the charts, the value, the number of lines so far, the number of new lines, and the new lines.
    void Take(uint32_t element, const std::string& data, uint32_t length, uint32_t charts)
    {
        constexpr size_t kTable = 12;
        // The table has twelve bytes for each chart and is skipped. Without charts the value
        // begins at once.
        values.at(element) = data.substr(charts * kTable, length);
        if (!charts)
            return;
        const std::string chart = data.substr(charts * kTable + length);
        const uint32_t count = WordAt(chart, 1);
        if (WordAt(chart, 0) == count)
            drawn.at(element).clear();  // these lines are the first ones
        // A chart other than kDrawn has one more word before its lines.
        const std::string lines = chart.substr(element == kDrawn ? 8 : 12);
        // The lines of one message are equally long, so 24 bytes for 3 new lines make 8 bytes
        // each. With no new lines the loop doesn't run, and nothing is divided by zero.
        for (uint32_t i = 0; i < count; i++)
            drawn.at(element).push_back(lines.substr(i * lines.size() / count, lines.size() / count));
    }
    // Takes a value from a method of the unit with this number.
    void TakeMethod(uint32_t unit, const std::string& method)
    {
        using namespace fq::jq::remoteobject;
        // Positions of words in the method. Within this method, kCharts means such a position and
        // hides the array of charts.
        enum { kTarget, kMethod, kFlags, kElement, kCharts, kSize, kWord, kLength, kPacket };
        const Words words = WordsOf(method);
        const bool isValue = words.at(kTarget) == unit && (words.at(kMethod) == kUpdateDCOFromOpData || words.at(kMethod) == kUpdateDCOFromExecData);
        // isValue is tested first, because a method of another kind may be too short to have an
        // element.
        if (!isValue || words.at(kElement) >= kElements)  // viewers are also told what others have sent, even for elements that aren't there
            return;
        if (words.at(kMethod) == kUpdateDCOFromOpData)
            values.at(words.at(kElement)) = method.substr(5 * sizeof(uint32_t));
        else
            Take(words.at(kElement), method.substr(kPacket * sizeof(uint32_t) + DisplayPacket::kHeaderSize), words.at(kSize), words.at(kCharts));
    }
    // A chart keeps only its last lines.
    static Lines LastOf(const Lines& lines, size_t kept) { return {lines.end() - ptrdiff_t(std::min(kept, lines.size())), lines.end()}; }
    std::string DifferenceFrom(const Picture& other, size_t keptLines) const
    {
        // Values are compared before charts, and the first difference is reported. An empty result
        // means that the pictures agree.
        for (uint32_t i = 0; i < kElements; i++)
            if (values[i] != other.values[i])
                return std::string(kNames[i]) + " is " + testing::PrintToString(values[i]) + ", and should be " + testing::PrintToString(other.values[i]);
        for (const uint32_t chart : kCharts) {
            const Lines last = LastOf(drawn.at(chart), keptLines), should = LastOf(other.drawn.at(chart), keptLines);
            if (last != should)
                return std::string(kNames[chart]) + " has drawn " + testing::PrintToString(last) + ", and should have " + testing::PrintToString(should);
        }
        return "";
    }
    // A line of another length has another number of plots, and empties the chart.
    void Draw(uint32_t chart, const std::string& line)
    {
        Lines& lines = drawn.at(chart);
        // The second word is the low half of the first wave's 64-bit seconds. It lies there
        // because lines are stored without the count of plots.
        const auto secondsOf = [](const std::string& waves) { return WordAt(waves, 1); };
        // Waves must also move forward in time: one at 7 seconds after one at 7 or 8 starts the
        // chart anew.
        if (!lines.empty() && (lines.back().size() != line.size() || (chart == kWaves && secondsOf(line) <= secondsOf(lines.back()))))
            lines.clear();
        lines.push_back(line);
    }

private:
    void DrawTracks(uint32_t rows, uint32_t plots, uint32_t first)
    {
        values[kTracks] = Tracks(rows, plots, first);
        // Row i begins behind the two sizes and i whole rows: with 3 plots, row 1 starts at word
        // 5, or byte 20.
        for (uint32_t i = 0; i < rows; i++)
            Draw(kTracks, values[kTracks].substr((2 + i * plots) * sizeof(uint32_t), plots * sizeof(uint32_t)));
    }
    void DrawWaves(uint32_t plots, uint32_t seconds)
    {
        values[kWaves] = Waves(plots, seconds);
        // Drops the count of plots, so that the line begins with the seconds.
        Draw(kWaves, values[kWaves].substr(sizeof(uint32_t)));
    }
};

// Keeps its picture up to date from two sides: Set enters its own changes, and Await enters what
// the engine tells while something else is awaited. Call Listen before comparing the picture.
class Client {
public:
    explicit Client(PanelClient::RunUntil runUntil) : m_peer(PortForViewers(), std::move(runUntil))
    {
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
    }
    void Open()
    {
        // Starts from zeros and empty charts, which the messages heard below then fill.
        shown = Picture();
        // The name is preceded by its length: octal 11 is 9, the number of letters in "echoes.kq".
        m_peer.Say(kFPClientKQRequest, "\11echoes.kq");
        // The reference must be known before the acknowledgement, which is sent under it, and
        // before values arrive, as Await ignores those with another reference.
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
        shown.values.at(element) = value;
    }
    // Afterwards the engine has carried out all that was said before, and all that it told before has arrived.
    void Listen()
    {
        // Sent without a reference, so it works while no unit is open, too.
        m_peer.Say(kFPPing);
        (void)Await(kFPPingReply);
    }
    Picture shown;

private:
    FPHeader Await(int32_t opCode)
    {
        while (true) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            EXPECT_NE(header.opCode, kFPKQRefused) << header.error;
            // Messages are entered in the picture before the code is compared, so that none is
            // lost on the way to the awaited one.
            if (header.opCode == kFPControlValue && header.serverRef == m_ref)
                shown.Take(header.args[0], message.data, header.args[1], header.args[2]);
            else if (header.opCode == kFPChartReset)
                shown.drawn.at(header.args[0]).clear();
            if (header.opCode == opCode)
                return header;
        }
    }
    PanelClient m_peer;
    // Zero while no unit is open, which is what IsOpen tests.
    uint32_t m_ref = 0;
};

class Host {
public:
    Host(const std::string& unit, TestHost::RunUntil runUntil) : m_peer(unit, std::move(runUntil)) {}
    // While the panel is closed, the viewer keeps what the charts have drawn, and is told the rest when the panel opens again.
    void Open(bool opens)
    {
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
    // Leaves the picture as it is, unlike Set, so that a later comparison notices if the value was
    // accepted after all.
    void SendWrong(uint32_t element, const std::string& value) { m_peer.SetValue(element, value); }
    void UseDefaults(bool makes) { m_peer.UseDefaults(makes); }
    void Listen()
    {
        m_peer.SendCommand(kOpPing);
        // Enters all that arrives before the reply to the ping.
        for (TestHost::Message message = m_peer.ReceiveMessage(); message.header.opCode != kOpPingAck; message = m_peer.ReceiveMessage())
            Take(message);
    }
    Picture shown;
    bool isOpen = false;

private:
    void Take(const TestHost::Message& message)
    {
        if (message.header.opCode == kOpClearChartHistory)
            shown.drawn.at(message.header.args[0]).clear();
        else if (message.header.opCode == kOpScheduleUpdateDCODisplay)
            shown.Take(message.header.args[0], message.tail, message.header.args[1], message.header.args[2]);
        else if (message.header.opCode == kOpRAsyncMethod)
            shown.TakeMethod(m_peer.Execution(), message.tail);
    }
    PanelHost m_peer;
};

// Another development host, which connects to the port for applications.
class Debugger {
public:
    explicit Debugger(PanelClient::RunUntil runUntil) : m_peer(PortForDebuggers(), std::move(runUntil))
    {
        constexpr size_t kExecution = 145;
        EXPECT_EQ(m_peer.AskIn(), kNoErr);
        m_peer.Say(kFPDbgKQsRequest);
        // HearUntil is used here because the data of the message is needed, and Await returns
        // nothing.
        const PanelClient::Message unit = HearUntil(m_peer, kFPKQDownload);
        m_ref = unit.header.serverRef;
        // Has to be set before the first Await, which passes it to TakeMethod to recognize methods
        // of this unit.
        m_execution = WordAt(unit.data, kExecution);
        m_peer.SayOf(m_ref, kFPClientDownloadKQAck);
        Await(kFPMainKQDone);
        m_peer.SayOf(m_ref, kFPReserveKQ);
        Await(kFPReservedForDebugger);
    }
    void Set(uint32_t element, const std::string& value)
    {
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
        // The execution goes first, as the target, and the words of the method follow.
        m_peer.Say(kFPAsyncMethodCall, Word(m_execution) + Bytes(method.data(), method.size() * sizeof(uint32_t)) + data);
    }
    void Await(int32_t opCode)
    {
        for (int32_t heard = -1; heard != opCode;) {
            const PanelClient::Message message = m_peer.HearOfUnits();
            const FPHeader& header = message.header;
            heard = header.opCode;
            if (heard == kFPControlValue)
                shown.Take(header.args[0], message.data, header.args[1], header.args[2]);
            else if (heard == kFPChartReset)
                shown.drawn.at(header.args[0]).clear();
            else if (heard == kFPAsyncMethodCall)
                shown.TakeMethod(m_execution, message.data);
        }
    }
    PanelClient m_peer;
    // Two numbers for the same unit: m_ref goes with messages, m_execution with calls of methods.
    uint32_t m_ref = 0, m_execution = 0;
};

}  // namespace echoes
