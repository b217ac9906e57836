// Programs at both ends of a stream, with a stand-in for the real module.
#include "support/LeakCheck.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "variables/StandIn.h"
#include "variables/objects/StreamCallbacks.h"
#include "variables/objects/TagCalls.h"
#include "variables/objects/VariableCallbacks.h"
#include "variables/objects/WithFileVariables.h"
#include "variables/streams/P2PStream.h"
#include "variables/streams/StreamLibrary.h"
#include <chrono>
#include <thread>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// Holds the two ends of one stream in one process. Connect opens a writer and a reader and links
// them; Write, Read and their forms for several elements then pass values through the callbacks.
// Their results stay in timedOut, wait and isError until the next call, so a test must check them
// right after the call it means. A timedOut of 1 means that nothing could be moved at once, and
// wait then holds an occurrence to wait for.
class NetworkStreams : WithSettings, public WithFileVariables {
protected:
    ~NetworkStreams() override
    {
        // Tests may have opened neither end, or closed one themselves, so the results are ignored.
        for (const uint32_t refnum : {m_writer, m_reader})
            (void)fq_variable_dynamic_VariableObject_TagClose(refnum);
    }

    // Opens and links both ends for elements of the type, and adds the type and that of several elements to the type map.
    void Connect(const TDR& type, const TDR& several, StreamFormat format, int32_t room = 4)
    {
        // The module is told the format before the ends exist, so that both are created with it.
        Call("StreamsUseFormat", format);
        // An entry's index is the map's size before it is added: with 5 entries, type becomes 5
        // and several 6.
        m_type = int32_t(dataSpace.typeMap->GetSize());
        m_several = m_type + 1;
        for (const TDR& entry : {type, several})
            ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(entry, 0)), kNoErr);
        m_writer = OpenEnd("fq.dex:/out", kStreamWriter, room);
        m_reader = OpenEnd("fq.dex:/in", kStreamReader, room);
        const Text address("/in");
        const LStrHandle peer = address;
        // Linking from the writer's side is enough; the reader's end then counts as linked too.
        ASSERT_EQ(LinkStreamCallback(&m_writer, &dataSpace, &peer, &isError), kNoErr);
    }
    uint32_t OpenEnd(const char* address, uint8_t kind, int32_t room)
    {
        const Text text(address);
        const LStrHandle name = text;
        uint32_t refnum = 0;
        // The three steps depend on each other: the end point is created under its address, the
        // address is opened for a refnum, and the stream is created on that refnum with the same
        // type and kind. EXPECT is used because ASSERT can't stand in a function that returns a
        // value.
        EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, m_type, kRefnum, StreamEndPointKind(kind), room, &isError), kNoErr);
        EXPECT_EQ(fq_variable_dynamic_DataExchange_TagOpen(nullptr, nullptr, text, &refnum, nullptr), kNoErr);
        EXPECT_EQ(CreateStreamCallback(&refnum, &dataSpace, m_type, kRefnum, &kind, nullptr, &isError), kNoErr);
        return refnum;
    }
    MgErr Write(const void* data)
    {
        return SharedVariableDynamicWriteWithTimeoutCallback(1, &m_writer, &dataSpace, m_type, 0, data, &timedOut, &mustWait, &wait, &isError);
    }
    MgErr Read(void* data)
    {
        return SharedVariableDynamicReadWithTimeoutCallback(1, &m_reader, &dataSpace, m_type, 0, 0, data, nullptr, &timedOut, &mustWait, &wait, &isError);
    }
    MgErr WriteSeveral(const void* data)
    {
        return StreamMultiElementWriteWithTimeoutCallback(1, &m_writer, &dataSpace, m_several, 0, data, &timedOut, &mustWait, &wait, &isError);
    }
    MgErr ReadSeveral(int32_t count, void* data)
    {
        // A count of -1 takes the elements that were sent, however many; -2 is refused with
        // kArgErr.
        return StreamMultiElementReadWithTimeoutCallback(1, &count, &m_reader, &dataSpace, m_several, 0, 0, data, nullptr, &timedOut, &mustWait, &wait,
                                                         &isError);
    }
    template <class... Args> static void Call(const char* name, Args... args)
    {
        MgErr err;
        // Loads the module first, so that TellModule finds it in memory.
        ASSERT_TRUE(GetStreamLibrary(&err)) << err;
        TellModule("fq_nwstreams.out", name, args...);
    }

    uint32_t m_writer = 0, m_reader = 0, wait = 0;
    int32_t m_type = 0, m_several = 0, isError = 0;
    // 7 is neither of the values 0 and 1 that the tests expect, so a callback that leaves these
    // untouched is noticed.
    uint8_t timedOut = 7, mustWait = 7;
};

struct WithModule : NetworkStreams {
    WithModule()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("fq_nwstreams.out");
    }
};

TEST_F(NetworkStreams, FindTheModuleWithoutAnExtension)
{
    EXPECT_EQ(InitExtCode(), kNoErr);
    InstallModule("fq_nwstreams.out");
    const std::string folder = RootFolder() + "/c/fq-rt/system/";
    // Only the file without the extension is left, so finding the library shows that this name is
    // tried as well.
    std::filesystem::rename(folder + "fq_nwstreams.out", folder + "fq_nwstreams");
    MgErr err = 0;
    EXPECT_TRUE(GetStreamLibrary(&err));
    EXPECT_EQ(err, kNoErr);
}

TEST_F(NetworkStreams, AnswerWithoutTheModule)
{
    EXPECT_EQ(InitExtCode(), kNoErr);
    const Text address("fq.dex:/out"), other("fq.var.net:/out");
    LStrHandle name = address;
    EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, kStreamWriter, 5, &isError), kNoStreamLibraryErr);
    EXPECT_EQ(isError, 1);
    // Room for 0 elements and an unknown kind get errors of their own although the module is
    // absent, so the arguments are checked before the library is looked for.
    EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, kStreamWriter, 0, &isError), -314102);
    EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, StreamEndPointKind(2), 5, &isError), kArgErr);
    EXPECT_EQ(CreateNetworkEndPointCallback(nullptr, &dataSpace, kInteger, kRefnum, kStreamWriter, 5, &isError), kNoErr);
    name = other;
    EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, kStreamWriter, 5, &isError), int32_t(0x8BBB0069));
    ASSERT_EQ(fq_variable_dynamic_DataExchange_TagOpen(nullptr, nullptr, address, &m_writer, nullptr), kNoErr);
    uint32_t value = 0;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(m_writer, 23, &value), kNoStreamLibraryErr);
    EXPECT_EQ(LinkTimedOutCallback(&m_writer, &isError), kNoStreamLibraryErr);
    const auto variable = Add(&m_reader);
    EXPECT_EQ(LinkTimedOutCallback(&m_reader, &isError), 1055);  // the end isn't linked
}

// The type comes from a function because kElements is initialized before main, when no fixture has
// set up the types yet. The digits of several start with the number of elements, as it is an array
// with one dimension more than the type.
struct ElementCase {
    const char* name;
    TDR (*type)();
    const char *value, *several;  // flattened elements
};

class StreamElements : public WithModule, public testing::WithParamInterface<std::tuple<int, StreamFormat>> {};

// The Plain suite takes the indices below this number, so a new case for the flexible format alone
// must not be put among the first.
constexpr int kWithPlainFormats = 2;  // the first ones; the others have only the flexible format
const ElementCase kElements[] = {
    {"Integer", [] { return GetiL(); }, "12345678", "00000002 00000001 FFFFFFFF"},
    {"Doubles", [] { return TDR(TDRArray(1, GetfD())); }, "00000002 3FF0000000000000 4000000000000000",
     "00000002 00000001 3FF0000000000000 4000000000000000"},
    {"Text", [] { return GetStringTD(); }, "00000003 616263", "00000002 00000001 61 00000002 6263"},
    {"Table", [] { return TDR(TDRArray(2, GetuW())); }, "00000001 00000002 0001 0002", "00000002 00000001 00000002 0001 0002 0003 0004"},
    {"Cluster",
     [] {
         TDWCluster cluster(nullptr);
         cluster << GetiL() << GetStringTD();
         return TDR(TDRCluster(cluster));
     },
     "00000007 00000001 78", "00000001 00000007 00000001 78"},
};

TEST_P(StreamElements, ArriveAsTheyWere)
{
    const ElementCase& c = kElements[std::get<0>(GetParam())];
    const StreamFormat format = std::get<1>(GetParam());
    const TDR type = c.type();
    const TDRArray array(type);
    // Adds a dimension: an integer becomes a list, a list of doubles a table, and a table of words
    // an array of three dimensions. For a type that isn't an array, array is false and the type
    // itself is the element.
    const TDR several = TDRArray(int32_t(array.GetNumDims() + 1), array ? array.GetEltTD() : type);
    Connect(type, several, format);

    TestDatum sent(type, c.value), got(type), sentArray(several, c.several), gotArray(several);
    EXPECT_EQ(Read(got.Data()), kNoErr);
    EXPECT_EQ(timedOut, 1);
    EXPECT_TRUE(IsOccurrence(wait));
    for (int i = 0; i < 2; i++) {  // the second value replaces the first
        EXPECT_EQ(Write(sent.Data()), kNoErr);
        EXPECT_EQ(timedOut, 0);
        EXPECT_EQ(Read(got.Data()), kNoErr);
        EXPECT_EQ(timedOut, 0);
        EXPECT_EQ(got.Digits(), Compact(c.value));
    }
    const auto passSeveral = [&] {
        EXPECT_EQ(WriteSeveral(sentArray.Data()), kNoErr);
        EXPECT_EQ(ReadSeveral(-1, gotArray.Data()), kNoErr);
        EXPECT_EQ(gotArray.Digits(), Compact(c.several));
    };
    // The first pass runs ahead of the leak check, so memory that is taken once, such as the array
    // now in gotArray, isn't counted.
    passSeveral();
    const LeakCheck leaks(0);
    for (int i = 0; i < 5; i++)  // each array replaces the former one, which is released
        passSeveral();
    EXPECT_EQ(isError, 0);
}
// Googletest needs distinct names within a suite. The element's name alone would repeat, since the
// Plain suite runs each element with two formats, so the format's number is added.
constexpr auto kNameOfCase = [](const auto& info) { return kElements[std::get<0>(info.param)].name + std::to_string(std::get<1>(info.param)); };
INSTANTIATE_TEST_SUITE_P(Flexible, StreamElements, testing::Combine(testing::Range(0, int(std::size(kElements))), testing::Values(kFlexFormat)), kNameOfCase);
INSTANTIATE_TEST_SUITE_P(Plain, StreamElements, testing::Combine(testing::Range(0, kWithPlainFormats), testing::Values(kBigEndianFormat, kLittleEndianFormat)),
                         kNameOfCase);

TEST_F(WithModule, WakeWhoWaits)
{
    Connect(GetiL(), TDRArray(1, GetiL()), kBigEndianFormat, 1);
    int32_t value = 5, got = 0;
    // The read on the empty stream is needed for its occurrence; the handler below is set on it.
    EXPECT_EQ(Read(&got), kNoErr);
    ASSERT_EQ(timedOut, 1);
    std::atomic<bool> woken = false;
    std::thread([&] {  // on a thread without a record of the engine, the callback runs on the thread that sets the occurrence
        const uint32_t handler = AllocOccurHdlr(wait, [](void* flag) { *static_cast<std::atomic<bool>*>(flag) = true; }, &woken);
        EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    }).join();
    EXPECT_EQ(Write(&value), kNoErr);
    for (int i = 0; i < 3000 && !woken; i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(woken);
    // The first value is still unread and fills the stream's room of 1. This one isn't sent, so a
    // single Read later empties the stream.
    EXPECT_EQ(Write(&value), kNoErr);
    EXPECT_EQ(timedOut, 1);  // there is no room
    uint8_t isPending = 7;
    EXPECT_EQ(FlushAndWaitUntilEmptyStreamCallback(&m_writer, &isPending, 0, &isError), kNoErr);
    EXPECT_EQ(isPending, 1);
    EXPECT_EQ(Read(&got), kNoErr);
    EXPECT_EQ(got, 5);
    EXPECT_EQ(FlushAndWaitUntilEmptyStreamCallback(&m_writer, &isPending, 0, &isError), kNoErr);
    EXPECT_EQ(isPending, 0);
    EXPECT_EQ(FlushAndWaitUntilEmptyStreamCallback(&m_reader, &isPending, 0, &isError), 1055);
}

TEST_F(WithModule, EndWhenThePeerHasGone)
{
    Connect(GetiL(), TDRArray(1, GetiL()), kBigEndianFormat);
    uint8_t notLinked = 7;
    EXPECT_EQ(WaitUntilLinkedStreamCallback(&m_reader, &wait, &notLinked, &isError), kNoErr);
    EXPECT_EQ(notLinked, 0);
    EXPECT_EQ(wait, 0u);
    int32_t value = 5;
    EXPECT_EQ(Write(&value), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(m_writer), kNoErr);
    EXPECT_EQ(Read(&value), kNoErr);  // elements that were sent still arrive
    EXPECT_EQ(isError, 0);
    // The one value has been taken, so only now does the peer's departure become an error.
    EXPECT_LT(Read(&value), 0);
    EXPECT_EQ(isError, 1);
    uint32_t disconnections = 0;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(m_reader, 27, &disconnections), kNoErr);
    EXPECT_EQ(disconnections, 1u);
}

TEST_F(WithModule, RefuseOtherTypesAndDirections)
{
    Connect(GetiL(), TDRArray(1, GetiL()), kBigEndianFormat);
    uint32_t refnum = 0;
    ASSERT_EQ(fq_variable_dynamic_DataExchange_TagOpen(nullptr, nullptr, Text("fq.dex:/in"), &refnum, nullptr), kNoErr);
    const uint8_t reader = kStreamReader, writer = kStreamWriter, other = 2;
    // The end point behind this refnum exists as a reader of integers: a double, a writer and the
    // unknown kind 2 are each refused with a different code.
    EXPECT_EQ(CreateStreamCallback(&refnum, &dataSpace, kDouble, kRefnum, &reader, nullptr, &isError), -314304);
    EXPECT_EQ(CreateStreamCallback(&refnum, &dataSpace, kInteger, kRefnum, &writer, nullptr, &isError), -314002);
    EXPECT_EQ(CreateStreamCallback(&refnum, &dataSpace, kInteger, kRefnum, &other, nullptr, &isError), kArgErr);
    for (const auto& [address, err] : {std::pair("fq.dex://host", -314227), {"fq.dex:in", -314006}, {"fq.var.net:/in", int32_t(0x8BBB0069)}}) {
        const Text text(address);
        const LStrHandle peer = text;
        EXPECT_EQ(LinkStreamCallback(&m_writer, &dataSpace, &peer, &isError), err) << address;
    }
    int32_t several = 0;
    EXPECT_EQ(ReadSeveral(-2, &several), kArgErr);
}

TEST_F(WithModule, BeginAnewWithTheEngine)
{
    const Text address("fq.dex:/out");
    const LStrHandle name = address;
    for (int i = 0; i < 2; i++) {  // the end point isn't closed, and the module counts from the beginning
        EXPECT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, kStreamWriter, 5, &isError), kNoErr);
        VariableComponentUninit();
        EXPECT_EQ(VariableComponentInit(), kNoErr);
    }
    const DebugLine ofCache{kDWarn, "SortedBrowserCache::Init() called twice."};
    // A warning must be the one about the cache, which the repeated Init may bring; lines of other
    // severities pass.
    EXPECT_THAT(lines.Take(), testing::Each(testing::AnyOf(ofCache, testing::Field(&DebugLine::severity, testing::Ne(kDWarn)))));
}

// The module uses a number again as soon as it is free. By then, the thread that closed the former end point may not have finished.
TEST_F(WithModule, HaveOccurrencesOfTheirOwn)
{
    m_type = kInteger;
    const Text address("fq.dex:/in");
    const LStrHandle name = address;
    ASSERT_EQ(CreateNetworkEndPointCallback(&name, &dataSpace, kInteger, kRefnum, kStreamReader, 1, &isError), kNoErr);
    ASSERT_EQ(P2PRemoveStream(1, &isError), kNoErr);
    m_writer = OpenEnd("fq.dex:/out", kStreamWriter, 1);
    const int32_t value = 5;
    EXPECT_EQ(Write(&value), kNoErr);
    // The writer has no peer, so nothing can be sent, and the timeout needs an occurrence that the
    // removal of the former end point hasn't taken away.
    EXPECT_EQ(timedOut, 1);
    EXPECT_TRUE(IsOccurrence(wait));
}

// -- What a hostile peer sends

TEST_F(WithModule, TakeNoNegativeSizes)
{
    const TDR table = TDRArray(2, GetuW()), several = TDRArray(3, GetuW());
    Connect(table, several, kFlexFormat);
    TestDatum sent(table, "00000000 00000000"), got(several, "00000001 00000001 00000001 0005");
    EXPECT_EQ(Write(sent.Data()), kNoErr);
    // The size is spoiled between Write and ReadSeveral, while the element lies in the module. A
    // check of the number of values alone wouldn't notice a negative size, as its product with 0
    // is 0.
    Call("StreamsSpoilFirstSize", uint8_t(0xFF));
    EXPECT_EQ(ReadSeveral(-1, got.Data()), kMemErr);  // the other size is 0, so there can be no values
    EXPECT_EQ(got.Digits(), Compact("00000001 00000001 00000001 0005"));
}

TEST_F(WithModule, TakeNoNonsense)
{
    const TDR doubles = TDRArray(1, GetfD());
    // Three formats with four bytes, less the skipped pair, make 11 rounds. Each opens a stream of
    // its own and closes it.
    for (const StreamFormat format : {kFlexFormat, kBigEndianFormat, kLittleEndianFormat})
        for (const uint8_t byte : {0x00, 0x01, 0x7F, 0xFF}) {
            if (format == kFlexFormat && !byte)
                continue;  // would be an empty array
            Connect(doubles, TDRArray(2, GetfD()), format);
            // The target starts with a value of its own, 1.0, so the comparison after the failed
            // read shows that it was left as it was.
            TestDatum sent(doubles, "00000002 3FF0000000000000 4000000000000000"), got(doubles, "00000001 3FF0000000000000");
            EXPECT_EQ(Write(sent.Data()), kNoErr);
            Call("StreamsSpoil", byte);
            EXPECT_NE(Read(got.Data()), kNoErr) << int(format) << " " << int(byte);
            EXPECT_EQ(got.Digits(), Compact("00000001 3FF0000000000000"));

            TestDatum several(TDRArray(2, GetfD()), "00000001 00000001 3FF0000000000000");
            EXPECT_EQ(Write(sent.Data()), kNoErr);
            Call("StreamsSpoil", byte);
            EXPECT_NE(ReadSeveral(-1, several.Data()), kNoErr) << int(format) << " " << int(byte);
            EXPECT_EQ(several.Digits(), Compact("00000001 00000001 3FF0000000000000")) << int(format) << " " << int(byte);
            // Both ends are closed so that the next round can create the same addresses again; the
            // exchange leaves 0 for the destructor.
            for (uint32_t* const refnum : {&m_writer, &m_reader})
                EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(std::exchange(*refnum, 0)), kNoErr);
        }
}

}  // namespace
