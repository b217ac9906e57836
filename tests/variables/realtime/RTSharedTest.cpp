#include "variables/realtime/RTShared.h"
#include "services/fifos/FifoLibrary.h"
#include "services/fifos/RTFifos.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "variables/StandIn.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/realtime/RealTimeNodes.h"
#include <chrono>
#include <thread>

using namespace fq::variable;

namespace {

// Modules have to be in place before the code under test looks for them, so the constructor
// installs them ahead of any link or reservation.
class FifoOnNetwork : public RealTimeNodes {
protected:
    explicit FifoOnNetwork(bool installed = true)
    {
        if (!installed)
            return;
        InstallModule("fqtagjq.out");
        InstallFifos();
    }
    void LinkTo(const TDR& type, uint32_t arrayLength = 0)
    {
        // The second number is the room for elements: MovesTexts passes 6 and finds a string of 6
        // bytes after its reservation.
        config.shape = {4, arrayLength, 0};
        ASSERT_EQ(Link(RTSharedRunTimeInterface().GetID(), type, &config), kNoErr);
    }
    int32_t Reserve(NodeData* node, void* datum, uint32_t* fifo)
    {
        // Starts at -1, so a call that never sets the status can't pass for kNoErr.
        int32_t status = -1;
        uint32_t word = 0;
        SharedVariableRTSharedReserve(&dataSpace, Type(), node, datum, fifo, &word, &status, 0, 0);
        return status;
    }
    // Reads until the module has moved a value there.
    template <class Read> static void Await(Read read)
    {
        uint8_t isEmpty = 1;
        // The pause is 1 ms while the FIFO is empty and 0 once a value is there, so 60000 rounds
        // give the module at least a minute. A failing ASSERT_EQ leaves just this function, and
        // the test goes on.
        for (int i = 0; i < 60000 && isEmpty; i++) {
            ASSERT_EQ(read(&isEmpty), kNoErr);
            std::this_thread::sleep_for(std::chrono::milliseconds(isEmpty));
        }
        EXPECT_FALSE(isEmpty);
    }

    RTSharedStaticConfig config{};
};

struct FifoWithoutModules : FifoOnNetwork {
    FifoWithoutModules() : FifoOnNetwork(false) {}
};

TEST_F(FifoOnNetwork, MovesNumbers)
{
    LinkTo(GetfD());
    NodeData *const reader = Node(kReads), *const writer = Node(kWrites);
    double read = 0;
    const double written = 2.5;
    uint32_t out = 0, in = 0;
    uint8_t isFull = 0;
    ASSERT_EQ(Reserve(writer, &read, &out), kNoErr);
    ASSERT_EQ(Reserve(reader, &read, &in), kNoErr);
    EXPECT_NE(out, in);
    EXPECT_EQ(RTFIFOWrite(&out, &written, nullptr, &isFull, 0, nullptr, nullptr), kNoErr);
    Await([&](uint8_t* isEmpty) { return RTFIFORead(&in, &read, nullptr, isEmpty, 0, nullptr, nullptr); });
    EXPECT_EQ(read, 2.5);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(writer, out), kNoErr);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(reader, in), kNoErr);
    EXPECT_FALSE(IsFIFORefNum(nullptr, int32_t(in), 0));
}

// Texts are moved as arrays of their bytes. Bytes without room are cut off.
TEST_F(FifoOnNetwork, MovesTexts)
{
    LinkTo(GetStringTD(), 6);
    NodeData *const reader = Node(kReads), *const writer = Node(kWrites);
    // The digits of written are the length 4 and then the four bytes of "Halo", two fewer than the
    // room of 6.
    TestDatum read(GetStringTD()), written(GetStringTD(), "00000004" "48616C6F");
    uint32_t out = 0, in = 0;
    uint8_t isFull = 0;
    ASSERT_EQ(Reserve(writer, written.Data(), &out), kNoErr);
    ASSERT_EQ(Reserve(reader, read.Data(), &in), kNoErr);
    EXPECT_EQ(read.Sizes()[0], 6);
    EXPECT_EQ(RTFIFOWriteArray(&out, written.Handle(), nullptr, &isFull, 0, nullptr, nullptr), kNoErr);
    Await([&](uint8_t* isEmpty) { return RTFIFOReadArray(&in, &read.Handle(), nullptr, isEmpty, 0, nullptr, nullptr); });
    // Skips the eight digits of the length and compares the next eight, which are the four bytes
    // that were written.
    EXPECT_EQ(read.Digits().substr(8, 8), "48616C6F");
    EXPECT_EQ(SharedVariableRTSharedUnreserve(writer, out), kNoErr);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(reader, in), kNoErr);
}

TEST_F(FifoOnNetwork, AnswersWhatTheModuleDoes)
{
    LinkTo(GetfD());
    NodeData* const node = Node(kWrites);
    double value = 0;
    uint32_t fifo = 0;
    GetPubSubLibrary();  // loads the module, so that the test can call it
    TellModule("fqtagjq.out", "TaggerAnswer", "subscribe", -5);
    // The module's error comes back unchanged, but the reservation must still be undone;
    // afterwards the number in fifo names no FIFO.
    EXPECT_EQ(Reserve(node, &value, &fifo), -5);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(node, fifo), kNoErr);
    EXPECT_FALSE(IsFIFORefNum(nullptr, int32_t(fifo), 0));
    EXPECT_EQ(Reserve(nullptr, &value, &fifo), kFailureErr);
}

// If the call began the transfer and still returned an error, the module goes on until it is told to end.
TEST_F(FifoOnNetwork, EndsWhatAnsweredAnErrorAndBegan)
{
    LinkTo(GetfD());
    NodeData* const node = Node(kWrites);
    double value = 0;
    uint32_t fifo = 0;
    int32_t count = -1;
    GetPubSubLibrary();
    // The second round can use the same node because the first has unreserved it. With the
    // negative and the positive code alike, one subscription is open until Unreserve brings the
    // count to 0.
    for (const int32_t code : {-5, 5}) {
        TellModule("fqtagjq.out", "TaggerAnswer", "subscribed", code);
        EXPECT_EQ(Reserve(node, &value, &fifo), code);
        TellModule("fqtagjq.out", "TaggerCountSubscriptions", &count);
        EXPECT_EQ(count, 1);
        EXPECT_EQ(SharedVariableRTSharedUnreserve(node, fifo), kNoErr);
        TellModule("fqtagjq.out", "TaggerCountSubscriptions", &count);
        EXPECT_EQ(count, 0);
    }
}

TEST_F(FifoWithoutModules, AnswersThatAtItsReservation)
{
    LinkTo(GetfD());
    NodeData* const node = Node(kWrites);
    double value = 0;
    uint32_t fifo = 7;
    // The network library is looked for ahead of the FIFO library. A failed reservation overwrites
    // the 7 with 0, which Unreserve accepts. Once the first module is installed, the error moves
    // on to the next library, so the earlier failure isn't remembered.
    EXPECT_EQ(Reserve(node, &value, &fifo), kNoPubSubLibraryErr);
    EXPECT_EQ(fifo, 0u);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(node, fifo), kNoErr);
    InstallModule("fqtagjq.out");
    EXPECT_EQ(Reserve(node, &value, &fifo), kNoFifoLibraryErr);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(node, fifo), kNoErr);
}

class ValuesOfVariants : public testing::Test {
    AlignedTypes m_types;

protected:
    static std::unique_ptr<JqVariant> Of(const TDR& type, const char* digits)
    {
        TestDatum datum(type, digits);
        auto variant = std::make_unique<JqVariant>();
        EXPECT_EQ(variant->SetContents(datum.Data(), type), kNoErr);
        return variant;
    }
};

TEST_F(ValuesOfVariants, AreFoundAndConverted)
{
    const TDR integers = TDRArray(1, GetiL());
    const auto array = Of(integers, "00000002" "00000005" "00000006"), number = Of(GetiL(), "00000007"), text = Of(GetStringTD(), "00000003" "616263"),
               table = Of(TDRArray(2, GetiL()), "00000005" "00000000"), real = Of(GetfD(), "0000000000000000");
    uint32_t bytes = 0, elementSize = 9;
    void *start = nullptr, *data = nullptr;
    // An array's elements lie behind its length of 4 bytes, hence start + 4, and two integers of 4
    // bytes make 8.
    EXPECT_EQ(SharedVariableRTSharedGetDataPtr(array.get(), &bytes, &elementSize, &start), static_cast<uint8_t*>(start) + 4);
    EXPECT_EQ(bytes, 8u);
    EXPECT_EQ(elementSize, 4u);
    EXPECT_EQ(SharedVariableRTSharedGetDataPtr(number.get(), &bytes, &elementSize, &start), number->GetData());
    EXPECT_EQ(bytes + elementSize, 4u);
    EXPECT_EQ(SharedVariableRTSharedGetDataPtr(nullptr, &bytes, &elementSize, &start), nullptr);

    EXPECT_EQ(SharedVariableRTSharedConvertAndGetDataPtr(text.get(), text.get(), &data, &bytes), kNoErr);
    EXPECT_EQ(std::string(static_cast<char*>(data), bytes), "abc");
    // The first variant gives the type wanted and the second the value: the integer 7 arrives as a
    // double.
    EXPECT_EQ(SharedVariableRTSharedConvertAndGetDataPtr(real.get(), number.get(), &data, &bytes), kNoErr);
    EXPECT_EQ(*static_cast<double*>(data), 7);
    EXPECT_EQ(SharedVariableRTSharedConvertAndGetDataPtr(table.get(), table.get(), &data, &bytes), kNoErr);
    EXPECT_EQ(bytes, 0u);  // five rows without columns
    // Text can't become an integer here, and the failure clears data.
    EXPECT_EQ(SharedVariableRTSharedConvertAndGetDataPtr(number.get(), text.get(), &data, &bytes), kVariableTypeErr);
    EXPECT_EQ(data, nullptr);
}

TEST_F(ValuesOfVariants, HaveTheModulesNumbersForSamples)
{
    EXPECT_EQ(GetWaveformYArrayFlexType(TDRInt8Waveform(nullptr)), 0x100);
    EXPECT_EQ(GetWaveformYArrayFlexType(TDRUInt64Waveform(nullptr)), 0x401);
    EXPECT_EQ(GetWaveformYArrayFlexType(TDRFloat32Waveform(nullptr)), 0x302);
    EXPECT_EQ(GetWaveformYArrayFlexType(TDRFloat64Waveform(nullptr)), 0x402);
}

}  // namespace
