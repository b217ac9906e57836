/*
 * Moves values through the transfer buffer between a unit's code and its panel, and checks who
 * gets a value, how often, and when the panel is told of it. The fixture builds a unit with a
 * number, a text and an array, and its Write and Read go through the general transfer calls, where
 * the mode names the side that acts. The flat calls are tested next to them, since they store raw
 * bytes or arrays without a mode. A counting panel component shows the update requests, which
 * depend on whether the header says that a window is open.
 */
#include "exec/panel/DCOTransfer.h"
#include "core/memory/MemoryManager.h"
#include "components/IFrontPanelExec.h"
#include "exec/panel/StatusLock.h"
#include "support/DebugLines.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"
#include "types/kinds/containers/DataCopy.h"
#include <functional>
#include <thread>

namespace {

struct Panel : IFrontPanelExec {
    Panel() { Component<IFrontPanelExec>::Provide(this); }
    ~Panel() { Component<IFrontPanelExec>::Provide(nullptr); }
    MgErr QueueUpdate(DSHeader*, int32_t, int32_t, UpdateKind) override { return updates++, kNoErr; }
    int32_t updates = 0;
};

class Transfer : public testing::Test {
protected:
    // The tests address these by index: 0 is the number, 1 the text and 2 the array of words.
    Transfer() : m_unit({{GetiL(), 3, true, true}, {GetStringTD(), 7, false}, {TDRArray(1, GetiW()), 9, false}}), m_header(m_unit.MakeReady()) {}

    MgErr Write(int32_t value, int32_t mode) { return WriteDCOTransferData(m_header, 0, &value, TransferMode(mode), nullptr, nullptr, 0); }
    int32_t Read(int32_t mode)  // returns -1 if there is nothing to read now
    {
        // A read that finds nothing new still returns kNoErr and leaves the variable alone, so the
        // -1 survives. Tests therefore must not write -1 themselves.
        int32_t value = -1;
        EXPECT_EQ(ReadDCOTransferData(m_header, 0, &value, TransferMode(mode), nullptr, nullptr), kNoErr);
        return value;
    }
    void OpenPanel() { m_header->fpHeapStatus = m_header->windowOpen = 1; }

    Panel m_panel;
    TestKQ m_unit;
    DSHeader* m_header;
};

}  // namespace

TEST_F(Transfer, HandsAnIndicatorToThePanelOnce)
{
    EXPECT_EQ(Write(7, kTransferCode), kNoErr);  // no panel shows the value
    EXPECT_EQ(Read(kTransferPanel), -1);
    // With the latch set, the same write is kept for the panel although no window is open. The
    // first panel read uses it up, while kTransferAlways still gets the 7 afterwards.
    m_header->panelUpdateLatch = 1;
    EXPECT_EQ(Write(7, kTransferCode), kNoErr);
    EXPECT_EQ(Read(kTransferPanel), 7);
    EXPECT_EQ(Read(kTransferPanel), -1);
    EXPECT_EQ(Read(kTransferAlways), 7);
}

TEST_F(Transfer, HandsAControlToTheCodeOnce)
{
    EXPECT_EQ(Write(8, kTransferPanel), kNoErr);
    EXPECT_EQ(Read(kTransferCode), 8);
    EXPECT_EQ(Read(kTransferCode), -1);
}

TEST_F(Transfer, KeepsAValueThatCouldNotBeFetched)
{
    uint8_t& routine = m_unit.Element(0)->copyProcIdx;
    for (int32_t mode : {kTransferCode, kTransferPanel}) {
        // The writer is the opposite side of the reader. For the panel the write has to be forced,
        // because a plain kTransferCode write isn't handed to a panel that is closed.
        EXPECT_EQ(Write(9 + mode, mode == kTransferCode ? kTransferPanel : kTransferForced), kNoErr);
        DebugLines reports;
        int32_t value = 0;
        // With this routine index the fetch fails with kArgErr. The failure must not mark the
        // value as fetched, so the same read gets 9 + mode once the index is restored.
        const uint8_t sound = std::exchange(routine, 17);
        EXPECT_EQ(ReadDCOTransferData(m_header, 0, &value, TransferMode(mode), nullptr, nullptr), kArgErr);
        routine = sound;
        EXPECT_EQ(Read(mode), 9 + mode);
    }
}

TEST_F(Transfer, TellsAnOpenPanelOfNewValuesOnly)
{
    OpenPanel();
    Write(1, kTransferForced);
    EXPECT_EQ(m_panel.updates, 1);
    EXPECT_EQ(Read(kTransferPanel), 1);
    // Writing 1 over 1 changes nothing, so the count stays at 1 and the panel finds nothing to
    // read. The 2 that follows raises the count again.
    Write(1, kTransferForced);
    EXPECT_EQ(m_panel.updates, 1);
    EXPECT_EQ(Read(kTransferPanel), -1);
    Write(2, kTransferForced);
    EXPECT_EQ(m_panel.updates, 2);
}

TEST_F(Transfer, LeavesFlatValuesForAPanelThatIsClosed)
{
    int32_t value = 5;
    EXPECT_EQ(WriteFlatTransferData(m_header, 0, &value, nullptr, nullptr), kNoErr);
    EXPECT_EQ(m_panel.updates, 0);
    OpenPanel();
    EXPECT_EQ(WriteFlatTransferData(m_header, 0, &(value = 6), nullptr, nullptr), kNoErr);
    EXPECT_EQ(m_panel.updates, 1);
    int32_t read = 0;
    EXPECT_EQ(ReadFlatTransferData(m_header, 0, &read, nullptr, nullptr), kNoErr);
    EXPECT_EQ(read, 6);
}

// The panel that is being opened reads each value under the element's lock. The code writes a new value at that moment.
TEST_F(Transfer, TellsAPanelThatIsJustBeingOpened)
{
    const int32_t number = 5;
    UHandle array = DSNewHClr(8);
    // Indexed by element / 2, so element 0 takes the flat number and element 2 the flat array.
    const std::function<MgErr()> writes[] = {[&] { return WriteFlatTransferData(m_header, 0, &number, nullptr, nullptr); },
                                             [&] { return WriteFlatHandleTransferData(m_header, 2, &array, nullptr, nullptr, 0); }};
    for (const int32_t element : {0, 2}) {
        m_header->fpHeapStatus = m_header->windowOpen = m_panel.updates = 0;
        FPDCOStatus* const status = DSFPStatus(m_header, m_unit.Element(element));
        std::thread writer;
        {
            // The lock is taken before the thread starts, so the writer can't get past it while
            // the panel is still closed.
            const StatusLock fetching(status);
            writer = std::thread([&] { EXPECT_EQ(writes[element / 2](), kNoErr); });
            while (!(__atomic_load_n(&status->lock, __ATOMIC_RELAXED) & 1))  // waits until the writer waits for the lock
                std::this_thread::yield();
            // Happens before the lock is released. A writer that looked for an open panel before
            // it had the lock, and not again afterwards, would miss this and leave the count at 0.
            OpenPanel();
        }
        // The count is a plain integer that the writer's thread changes, so it may be read only
        // after the join.
        writer.join();
        EXPECT_EQ(m_panel.updates, 1) << element;
    }
    DSDisposeHandle(array);
}

// Numbers are copied in a faster way than other flat values.
TEST_F(Transfer, StoresFlatValuesOfAnySize)
{
    const std::string letters = "abcdefghijklmnopqrst";
    FPDCOInfoTableEntry* const element = m_unit.Element(1);  // the elements behind this one aren't used here
    for (const int32_t size : {1, 2, 3, 4, 8, 12, 16}) {
        element->flatSize = size;
        std::string space(24, '-');
        // Offsets count from the header. The distance to the local string makes that string the
        // element's transfer buffer, where bytes written too far become visible.
        element->transferOffset = int32_t(reinterpret_cast<uint8_t*>(space.data()) - reinterpret_cast<uint8_t*>(m_header));
        DSFPStatus(m_header, element)->hasTransferData = 0;
        EXPECT_EQ(WriteFlatTransferData(m_header, 1, letters.data(), nullptr, nullptr), kNoErr);
        // For size 3 this expects "abc" and 21 untouched dashes. Even size 16 leaves 8 dashes to
        // show an overrun.
        EXPECT_EQ(space, letters.substr(0, size_t(size)) + std::string(size_t(24 - size), '-'));
        EXPECT_EQ(DSFPStatus(m_header, element)->hasTransferData, 1);
    }
}

TEST_F(Transfer, IgnoresElementsThatDoNotExist)
{
    int32_t value = 5;
    // Valid indexes are 0 to 2, so these are the nearest wrong ones on both sides. The calls
    // succeed without touching the variable.
    for (int32_t index : {-1, 3}) {
        EXPECT_EQ(WriteDCOTransferData(m_header, index, &value, kTransferAlways, nullptr, nullptr, 0), kNoErr);
        EXPECT_EQ(WriteFlatTransferData(m_header, index, &value, nullptr, nullptr), kNoErr);
        EXPECT_EQ(ReadFlatTransferData(m_header, index, &value, nullptr, nullptr), kNoErr);
    }
    EXPECT_EQ(value, 5);
}

TEST_F(Transfer, ConvertsAViewOfAText)
{
    const SString view = {reinterpret_cast<const uint8_t*>("a view"), 6, 1};
    // The last argument is 1 for a view and 0 for a handle. The read then delivers an ordinary
    // text handle with its own count.
    ASSERT_EQ(WriteDCOTransferData(m_header, 1, &view, kTransferForced, nullptr, nullptr, 1), kNoErr);
    LText text;
    ASSERT_EQ(ReadDCOTransferData(m_header, 1, &text.h, kTransferAlways, nullptr, nullptr), kNoErr);
    EXPECT_EQ(std::string(reinterpret_cast<char*>((*text.h)->str), (*text.h)->cnt), "a view");
}

TEST_F(Transfer, MovesFlatArraysWhateverTheirSize)
{
    // An array takes 4 + 2 * elements bytes: 20 elements need 44, the number in the "fixed" case,
    // and far more than the 12 in "longer than promised". The whole array must arrive each time.
    struct { const char* name; int32_t elements, size; } const cases[] = {
        {"whatever it is", 5, 0}, {"by its dimensions", 9, -1}, {"longer than promised", 20, 12}, {"fixed", 20, int32_t(0x80000000 | 44)},
        {"empty", 0, 0}, {"empty by its dimensions", 0, -1},
    };
    for (const auto& c : cases) {
        UHandle source = DSNewHClr(4 + 2 * c.elements), copy = nullptr;
        *reinterpret_cast<int32_t*>(*source) = c.elements;
        // Marks the last byte, so that a copy cut short differs from the source. Without elements
        // this index would be 3, which is inside the count.
        if (c.elements)
            (*source)[4 + 2 * c.elements - 1] = 7;
        EXPECT_EQ(WriteFlatHandleTransferData(m_header, 2, &source, nullptr, nullptr, c.size), kNoErr) << c.name;
        EXPECT_EQ(ReadFlatHandleTransferData(m_header, 2, &copy, nullptr, nullptr, c.size), kNoErr) << c.name;
        // Even an empty array must come back as a handle with a count, and the comparison below
        // dereferences it.
        ASSERT_NE(copy, nullptr) << c.name;
        EXPECT_EQ(BlockCmp(*source, *copy, 4 + 2 * c.elements), 0) << c.name;
        DSDisposeHandle(source);
        DSDisposeHandle(copy);
    }
}

TEST_F(Transfer, TakesAMissingArrayAsEmpty)
{
    UHandle source = nullptr;
    for (int32_t size : {-1, 0, 8})
        EXPECT_EQ(WriteFlatHandleTransferData(m_header, 2, &source, nullptr, nullptr, size), kNoErr) << size;
    // Differs from the null handle above: the handle exists, but there are no 4 bytes to read a
    // count from.
    source = DSNewHandle(0);  // an array without even its size
    EXPECT_EQ(WriteFlatHandleTransferData(m_header, 2, &source, nullptr, nullptr, -1), kNoErr);
    DSDisposeHandle(source);
}
