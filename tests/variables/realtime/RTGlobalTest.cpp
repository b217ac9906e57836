/*
 * Tests two ways in which nodes share a real-time variable. A cell keeps just the last value:
 * LinkCell describes it, Reserved joins a node, Read and Write pass data, and the last Release
 * ends it. A buffered variable gives out the number of a FIFO through Join, and the tests then
 * move data with the FIFO functions themselves. CellSequence checks random steps on a cell against
 * a model of its value.
 */
#include "variables/realtime/RTGlobal.h"
#include "core/Guarded.h"
#include "data/waveforms/MeasureClasses.h"
#include "platform/Modules.h"
#include "services/fifos/FifoLibrary.h"
#include "services/fifos/RTFifos.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "variables/StandIn.h"
#include "variables/realtime/RealTimeNodes.h"
#include <deque>
#include <optional>

using namespace fq::variable;

namespace {

void TellCells(const char* routine, int32_t* value) { TellModule("rtvarsup.out", routine, value); }

int32_t Cells()
{
    int32_t count = -1;
    TellCells("PointCells", &count);
    return count;
}

class Cell : public RealTimeNodes {
protected:
    explicit Cell(bool installed = true)
    {
        SetMDTManagerForTDCore(GetMDTManager());
        if (installed)
            InstallModule("rtvarsup.out");
    }
    ~Cell() override { SetMDTManagerForTDCore(nullptr); }
    // Returns the error instead of expecting success, as some tests want the link refused. Link
    // gets the address of config, a member that outlives this call.
    MgErr LinkCell(const TDR& type, uint32_t arrayLength = 0, uint32_t points = 0, uint32_t depth = 1)
    {
        config = {1, {}, {depth, arrayLength, points}};
        return Link(RTGlobalNonBufferedRunTimeInterface().GetID(), type, &config);
    }
    // The node comes back still reserved, and the caller has to pair it with Release, or the cell
    // stays.
    NodeData* Reserved(Direction direction)
    {
        NodeData* const node = Node(direction);
        EXPECT_EQ(SharedVariableReserve(&dataSpace, Type(), node), kNoErr);
        return node;
    }
    int32_t Read(NodeData* node, void* data) { return SharedVariableProcsRead(&dataSpace, Type(), node, data, &time, &status, nullptr); }
    int32_t Write(NodeData* node, const void* data) { return SharedVariableProcsWrite(&dataSpace, Type(), node, data, &status, nullptr); }
    void Release(NodeData* node) { EXPECT_EQ(SharedVariableUnreserve(&dataSpace, Type(), node), kNoErr); }

    RTGlobalStaticConfig config{};
    ATime128 time;
    // Becomes 1 with an error, but 0 with success, with a warning and with a read before the first
    // write, so the returned code alone doesn't tell it.
    int32_t status = 0;
};

struct CellWithoutModule : Cell {
    CellWithoutModule() : Cell(false) {}
};

TEST_F(Cell, KeepsTheLastValueAndItsTime)
{
    ASSERT_EQ(LinkCell(GetfD()), kNoErr);
    NodeData *const first = Reserved(kReads), *const second = Reserved(kReads), *const writer = Reserved(kWrites);
    EXPECT_EQ(Cells(), 1);
    // The 7 marks the caller's data, which a read without a value has to leave alone.
    double value = 7;
    EXPECT_EQ(Read(first, &value), kNoValueYetErr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(value, 7);
    for (const double written : {1.5, 2.5})
        EXPECT_EQ(Write(writer, &written), kNoErr);
    for (NodeData* const reader : {first, second}) {
        EXPECT_EQ(Read(reader, &value), kNoErr);
        EXPECT_EQ(value, 2.5);
    }
    EXPECT_GT(time.GetSeconds(), 0);

    int32_t answer = -5;
    TellCells("PointAnswer", &answer);
    EXPECT_EQ(Read(first, &value), -5);
    EXPECT_EQ(status, 1);
    // The module's 5 comes back as -5, the same code as for its error -5 above, and only status
    // tells the two apart.
    answer = 5;
    TellCells("PointAnswer", &answer);
    EXPECT_EQ(Write(writer, &value), -5);  // a warning
    EXPECT_EQ(status, 0);

    Release(first);
    Release(second);
    EXPECT_EQ(Cells(), 1);
    Release(writer);
    EXPECT_EQ(Cells(), 0);
}

// The digits stand for words of eight digits, the length first. With a linked length of 4, two
// elements are filled up with zeros and six are cut to the first four, so a reader gets four
// elements whatever was written.
TEST_F(Cell, HoldsArraysOfOneLength)
{
    const TDR type = TDRArray(1, GetiL());
    ASSERT_EQ(LinkCell(type, 4), kNoErr);
    NodeData *const reader = Reserved(kReads), *const writer = Reserved(kWrites);
    TestDatum read(type);
    const auto pass = [&](const char* digits) {
        const TestDatum written(type, digits);
        EXPECT_EQ(Write(writer, const_cast<TestDatum&>(written).Data()), kNoErr);
        EXPECT_EQ(Read(reader, read.Data()), kNoErr);
        return read.Digits();
    };
    EXPECT_EQ(pass("00000002" "00000001" "00000002"), "00000004" "00000001" "00000002" "00000000" "00000000");
    // Later reads have to fill this same array rather than leave the program with another handle.
    const UHandle swapped = read.Handle();
    EXPECT_EQ(pass("00000006" "00000001" "00000002" "00000003" "00000004" "00000005" "00000006"), "00000004" "00000001" "00000002" "00000003" "00000004");
    EXPECT_EQ(pass("00000001" "00000009"), "00000004" "00000009" "00000000" "00000000" "00000000");  // the elements of the former value are gone
    EXPECT_EQ(read.Handle(), swapped);

    (void)type.DeflateDatum(read.Data(), 1);  // as if the program emptied its array
    // Two cases at once: the reader's array has to grow again, and an empty written array reads as
    // four zeros.
    EXPECT_EQ(pass("00000000"), "00000004" "00000000" "00000000" "00000000" "00000000");
    int32_t answer = -5;
    TellCells("PointAnswer", &answer);
    // A read that fails empties the array, so the four elements of the read before can't be taken
    // for new ones.
    EXPECT_EQ(Read(reader, read.Data()), -5);
    EXPECT_EQ(read.Digits(), "00000000");
    Release(reader);
    Release(writer);
}

// Lays out the block behind a handle to doubles: the length, then padding that puts the doubles at
// offset 8. There is room to index four values, the most that Fill is asked for.
struct Samples {
    int32_t count, padding;
    double values[4];
};
// Lies over a waveform's datum. No test looks at rest, but it has to stay, since the array test
// steps from one waveform to the next by the size of this struct.
struct Waveform {
    uint32_t start[4];
    double step;
    Samples** samples;
    uint32_t rest[5];
};

// Fills the waveform with so many samples, which count from 1.
void Fill(Waveform* waveform, int32_t count)
{
    waveform->start[1] = 5;
    waveform->step = 0.5;
    ASSERT_EQ(Set1DArraySizeFromTDR(GetfD(), reinterpret_cast<UHandle*>(&waveform->samples), uint32_t(count)), kNoErr);
    for (int32_t i = 0; i < count; i++)
        (*waveform->samples)->values[i] = i + 1;
}

// Expects three samples however many were written: after four, 1 2 3 with the last one dropped,
// and after one, 1 0 0.
void ExpectThree(const Waveform& waveform, int32_t written)
{
    EXPECT_EQ(waveform.start[1], 5u);
    EXPECT_EQ(waveform.step, 0.5);
    ASSERT_TRUE(waveform.samples);
    ASSERT_EQ((*waveform.samples)->count, 3);
    for (int32_t i = 0; i < 3; i++)
        EXPECT_EQ((*waveform.samples)->values[i], i < written ? i + 1 : 0);
}

TEST_F(Cell, HoldsWaveforms)
{
    const TDR type = TDRFloat64Waveform(nullptr);
    ASSERT_EQ(LinkCell(type, 0, 3), kNoErr);
    NodeData *const reader = Reserved(kReads), *const writer = Reserved(kWrites);
    TestDatum read(type);
    EXPECT_EQ(Read(reader, read.Data()), kNoValueYetErr);
    // The long waveform goes first and read is kept for both rounds, so a 2 or 3 left over from it
    // would show up after the short one.
    for (const int32_t count : {4, 1}) {
        TestDatum written(type);
        Fill(static_cast<Waveform*>(written.Data()), count);
        EXPECT_EQ(Write(writer, written.Data()), kNoErr);
        EXPECT_EQ(Read(reader, read.Data()), kNoErr);
        ExpectThree(*static_cast<Waveform*>(read.Data()), count);
    }
    Release(reader);
    Release(writer);
}

TEST_F(Cell, HoldsArraysOfWaveforms)
{
    const TDR type = TDRArray(1, TDRFloat64Waveform(nullptr));
    ASSERT_EQ(LinkCell(type, 2, 3), kNoErr);
    NodeData *const reader = Reserved(kReads), *const writer = Reserved(kWrites);
    const auto at = [](TestDatum& datum, int32_t i) { return reinterpret_cast<Waveform*>(*datum.Handle() + 8) + i; };
    TestDatum read(type);
    // Three waveforms are cut to the two that the cell has room for. After the round with one, the
    // second has to be blank again, although the first round put 0.5 into its step.
    for (const int32_t waveforms : {3, 1}) {
        TestDatum written(type);
        ASSERT_EQ(Set1DArraySizeFromTDR(TDRArray(type).GetEltTD(), &written.Handle(), uint32_t(waveforms)), kNoErr);
        for (int32_t i = 0; i < waveforms; i++)
            Fill(at(written, i), 2);
        EXPECT_EQ(Write(writer, written.Data()), kNoErr);
        EXPECT_EQ(Read(reader, read.Data()), kNoErr);
        ASSERT_EQ(read.Sizes()[0], 2);
        ExpectThree(*at(read, 0), 2);
    }
    EXPECT_EQ(at(read, 1)->step, 0);  // nothing of the former value is left
    Release(reader);
    Release(writer);
}

TEST_F(Cell, RefusesWhatHasHandlesInside)
{
    EXPECT_EQ(LinkCell(GetStringTD()), kFailureErr);
    EXPECT_EQ(LinkCell(TDRArray(1, GetStringTD()), 2), kFailureErr);
    EXPECT_EQ(LinkCell(TDRArray(2, GetiL()), 2), kFailureErr);
    EXPECT_EQ(LinkCell(GetErrorIOCTD()), kFailureErr);
    // 0x40000000 doubles of 8 bytes need 0x200000000 bytes, which would wrap to 0 in 32 bits. The
    // answer has to be a memory error and not a tiny cell.
    EXPECT_EQ(LinkCell(TDRArray(1, GetfD()), 0x40000000), kMemErr);
    EXPECT_EQ(LinkCell(GetiL(), 0, 0, 2), kArgErr);
}

TEST_F(Cell, AnswersEachAccessOfANodeThatGotNoMemory)
{
    const TDR type = TDRFloat64Waveform(nullptr);
    ASSERT_EQ(LinkCell(type, 0, 3), kNoErr);
    Release(Reserved(kWrites));  // loads the module
    TestDatum value(type);
    for (const Direction direction : {kWrites, kReads}) {
        NodeData* const node = Node(direction);
        ForEachFailingAllocation([&] {
            // A reservation that fails still leaves its mark in the node: an access afterwards
            // answers kMemErr with status 1.
            const MgErr err = Guarded<&SharedVariableReserve, kErrorCode>(&dataSpace, Type(), node);
            if (err) {
                EXPECT_EQ(direction ? Write(node, value.Data()) : Read(node, value.Data()), kMemErr);
                EXPECT_EQ(status, 1);
            }
            // Follows a failed reservation too, and has to succeed and leave the node ready for
            // the next attempt.
            Release(node);
            return !err;
        });
        EXPECT_EQ(Cells(), 0);
    }
}

TEST_F(CellWithoutModule, HasTheOneBesideTheApplication)
{
    // The module is installed only in this added folder, so reserving has to search there as well.
    AddLibraryFolder("/c/app");
    InstallModule("rtvarsup.out", "/c/app");
    ASSERT_EQ(LinkCell(GetfD()), kNoErr);
    NodeData* const writer = Reserved(kWrites);
    const double value = 1.5;
    EXPECT_EQ(Write(writer, &value), kNoErr);
    Release(writer);
}

TEST_F(CellWithoutModule, AnswersThatWithEachAccess)
{
    ASSERT_EQ(LinkCell(TDRArray(1, GetiL()), 4), kNoErr);
    TestDatum array(TDRArray(1, GetiL()));
    for (const Direction direction : {kReads, kWrites}) {
        NodeData* const node = Node(direction);
        EXPECT_EQ(SharedVariableReserve(&dataSpace, Type(), node), kNoSinglePointLibraryErr);
        // Cleared because the former round ends with 1, which would hide an access that doesn't
        // set it.
        status = 0;
        EXPECT_EQ(direction ? Write(node, array.Data()) : Read(node, array.Data()), kNoSinglePointLibraryErr);
        EXPECT_EQ(status, 1);
        std::string address;
        auto* const interface = static_cast<IVariableRunTimeProcs*>(node->record->interface);
        EXPECT_TRUE(interface->AddErrorStringToErrorCluster(node, kNoSinglePointLibraryErr, &address));  // the error names the variable
        Release(node);
        EXPECT_EQ(Read(node, array.Data()), kMemErr);  // the node isn't reserved
        EXPECT_EQ(status, 1);
    }
}

// Programs reserve and release the variable in random order. Each has its own array, which it also changes itself.
class CellSequence : public Cell {
protected:
    static constexpr int32_t kLength = 3;
    struct User {
        User(NodeData* itsNode, bool itWrites, const TDR& type) : node(itsNode), writes(itWrites), array(type) {}
        NodeData* const node;
        const bool writes;
        bool isReserved = false;
        TestDatum array;
    };

    // The model, value, is empty until the first write and then holds what each read has to give.
    // About one step in six begins or ends a reservation, another one changes an array (a fifth of
    // the remaining five sixths), and the other four pass data, also for users without a
    // reservation, who must get an error.
    void Run(Sequence& sequence)
    {
        std::optional<std::vector<int32_t>> value;  // kept while any program has the variable reserved
        for (int step = 0; step < 150 && !HasFailure(); step++) {
            User& user = m_users[sequence.Below(uint32_t(m_users.size()))];
            sequence.Note(user.writes ? "a writer" : "a reader");
            if (sequence.OneIn(6)) {
                sequence.Note(user.isReserved ? " ends" : " begins");
                EXPECT_EQ(user.isReserved ? SharedVariableUnreserve(&dataSpace, Type(), user.node) : SharedVariableReserve(&dataSpace, Type(), user.node), kNoErr);
                user.isReserved = !user.isReserved;
                // The value goes with the cell, so a program that reserves later finds none.
                if (std::ranges::none_of(m_users, &User::isReserved))
                    value.reset();
                EXPECT_EQ(Cells(), std::ranges::any_of(m_users, &User::isReserved));
            } else if (sequence.OneIn(5)) {
                sequence.Note(" changes its array");
                Change(user, sequence);
            } else {
                user.writes ? WriteOne(user, &value) : ReadOne(user, value);
            }
        }
        // The users serve all sequences, so each sequence has to leave them unreserved for the
        // next.
        for (User& user : m_users)
            if (std::exchange(user.isReserved, false))
                Release(user.node);
        EXPECT_EQ(Cells(), 0);
    }
    void AddUsers(const TDR& type)
    {
        for (const bool writes : {true, false, true, false, false})
            m_users.emplace_back(Node(writes ? kWrites : kReads), writes, type);
    }

private:
    static std::vector<int32_t> Of(TestDatum& array)
    {
        const auto* const words = array.Handle() ? reinterpret_cast<const int32_t*>(*array.Handle()) : nullptr;
        return words ? std::vector<int32_t>(words + 1, words + 1 + words[0]) : std::vector<int32_t>();
    }
    static void Change(User& user, Sequence& sequence)
    {
        ASSERT_EQ(Set1DArraySizeFromTDR(GetiL(), &user.array.Handle(), sequence.Below(6)), kNoErr);
        for (int32_t i = 1; user.array.Handle() && i <= user.array.Sizes()[0]; i++)
            user.array.Sizes()[i] = int32_t(sequence.Below(100));
    }
    // A write without a reservation gives kMemErr and leaves the model as it was. Otherwise the
    // model takes the array as the cell must keep it, with kLength elements: 7 alone becomes 7 0
    // 0, and 1 2 3 4 5 becomes 1 2 3.
    void WriteOne(User& user, std::optional<std::vector<int32_t>>* value)
    {
        const std::vector<int32_t> written = Of(user.array);
        EXPECT_EQ(Write(user.node, user.array.Data()), user.isReserved ? kNoErr : kMemErr);
        EXPECT_EQ(status, !user.isReserved);
        EXPECT_EQ(Of(user.array), written) << "writing has changed the program's own array";
        if (!user.isReserved)
            return;
        *value = written;
        (*value)->resize(kLength);
    }
    void ReadOne(User& user, const std::optional<std::vector<int32_t>>& value)
    {
        const int32_t expected = !user.isReserved ? int32_t(kMemErr) : value ? int32_t(kNoErr) : int32_t(kNoValueYetErr);
        EXPECT_EQ(Read(user.node, user.array.Data()), expected);
        EXPECT_EQ(status, !user.isReserved);
        // The model is looked into only when expected is kNoErr, which is 0, as it may be empty in
        // the other cases.
        EXPECT_TRUE(expected || Of(user.array) == *value) << testing::PrintToString(Of(user.array));
    }

    std::deque<User> m_users;
};

TEST_F(CellSequence, HoldsWhatWasWrittenLast)
{
    const TDR type = TDRArray(1, GetiL());
    ASSERT_EQ(LinkCell(type, kLength), kNoErr);
    AddUsers(type);
    RunSequences(20, [&](Sequence& sequence) { Run(sequence); });
}

class BufferedVariable : public RealTimeNodes {
protected:
    BufferedVariable() { EXPECT_EQ(InitExtCode(), kNoErr); }
    void LinkFifo(const TDR& type, uint32_t arrayLength = 0, uint32_t points = 0)
    {
        config = {0, {}, {3, arrayLength, points}};
        ASSERT_EQ(Link(RTGlobalBufferedRunTimeInterface().GetID(), type, &config), kNoErr);
    }
    // The local status starts from -1, so a call that doesn't set it can't look like success. The
    // number of the FIFO arrives in the member fifo, so a test that needs an earlier number has to
    // keep a copy.
    MgErr Join(NodeData* node, void* datum)
    {
        int32_t status = -1;
        GlobalVariableRTGlobalReserve(&dataSpace, Type(), node, datum, &fifo, &status, 0);
        return status;
    }

    RTGlobalStaticConfig config{};
    uint32_t fifo = 0;
};

TEST_F(BufferedVariable, IsOneFifoForAllNodes)
{
    InstallFifos();
    const TDR type = TDRArray(1, GetiL());
    LinkFifo(type, 2);
    TestDatum read(type), written(type, "00000001" "00000005");
    NodeData *const writer = Node(kWrites), *const reader = Node(kReads);
    EXPECT_EQ(Join(writer, written.Data()), kNoErr);
    const uint32_t first = fifo;
    EXPECT_EQ(written.Digits(), "00000001" "00000005");
    EXPECT_EQ(Join(reader, read.Data()), kNoErr);
    EXPECT_EQ(fifo, first);
    // Joining also sizes the reader's array to the linked length, with two zeros, while the
    // writer's data stayed as it was.
    EXPECT_EQ(read.Digits(), "00000002" "00000000" "00000000");
    uint8_t status = 0;
    EXPECT_EQ(RTFIFOWriteArray(&fifo, written.Handle(), nullptr, &status, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(RTFIFOReadArray(&fifo, &read.Handle(), nullptr, &status, 0, nullptr, nullptr), kNoErr);
    // Unlike a cell, the FIFO keeps the written length: one element comes back as one, without a
    // zero behind it.
    EXPECT_EQ(read.Digits(), "00000001" "00000005");

    GlobalVariableRTGlobalUnreserve(writer, fifo);
    EXPECT_TRUE(IsFIFORefNum(nullptr, int32_t(first), 0));
    GlobalVariableRTGlobalUnreserve(reader, 0);  // releases its own FIFO, whatever number the program passes
    EXPECT_FALSE(IsFIFORefNum(nullptr, int32_t(first), 0));
    GlobalVariableRTGlobalUnreserve(reader, 0);
}

TEST_F(BufferedVariable, HoldsWholeTexts)
{
    InstallFifos();
    LinkFifo(GetStringTD(), 8);
    TestDatum read(GetStringTD()), written(GetStringTD(), "00000003" "616263");
    NodeData* const node = Node(kWrites);
    ASSERT_EQ(Join(node, written.Data()), kNoErr);
    uint8_t status = 0;
    EXPECT_EQ(RTFIFOWriteArray(&fifo, written.Handle(), nullptr, &status, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(RTFIFOReadArray(&fifo, &read.Handle(), nullptr, &status, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(read.Digits(), written.Digits());
    GlobalVariableRTGlobalUnreserve(node, fifo);
}

// 0x20000001 samples of 8 bytes make 0x100000008, which wraps to 8 in 32 bits, the size of a
// single sample. Joining has to refuse this rather than make a FIFO too small for its values.
TEST_F(BufferedVariable, RefusesWaveformsWhoseSizeWraps)
{
    InstallFifos();
    SetMDTManagerForTDCore(GetMDTManager());
    LinkFifo(TDRFloat64Waveform(nullptr), 0, 0x20000001);
    NodeData* const node = Node(kWrites);
    EXPECT_EQ(Join(node, nullptr), kArgErr);
    GlobalVariableRTGlobalUnreserve(node, fifo);
    SetMDTManagerForTDCore(nullptr);
}

// InstallFifos isn't called here, so reserving finds no module. Releasing has to cope with a node
// that got no FIFO, and with no node at all.
TEST_F(BufferedVariable, AnswersWithoutTheModuleAndWithoutAVariable)
{
    LinkFifo(GetiL());
    NodeData* const node = Node(kReads);
    int32_t datum = 0;
    EXPECT_EQ(Join(node, &datum), kNoFifoLibraryErr);
    EXPECT_EQ(fifo, 0u);
    GlobalVariableRTGlobalUnreserve(node, 0);
    EXPECT_EQ(Join(nullptr, &datum), kFailureErr);
    GlobalVariableRTGlobalUnreserve(nullptr, 0);
}

}  // namespace
