/*
 * Checks how data spaces are made from a type map, grown, shrunk, read from saved bytes, cloned
 * and disposed of. The map decides the layout: its first entry is the header, and the flags of the
 * others say whether they are saved, may shrink or take storage at all. The Space fixture builds
 * small maps by hand, where entries are added before Make creates the data space. SavedSpace uses
 * the map of a complete unit, since reading and cloning go by the unit's start block and elements.
 * In each case the header has to belong to its own data space.
 */
#include "exec/dataspace/DataSpace.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/SettingsServices.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <utility>

namespace {

// A data space with a header and the entries that a test adds.
class Space : public testing::Test {
protected:
    Space() { EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRAlignedBlock(sizeof(DSHeader), 4), 0)), kNoErr); }
    // Disposes of whatever m_space holds, so a test that disposes of it earlier has to set it to
    // null.
    ~Space() override { DataSpaceDispose(m_space); }

    // Extends only the map, so it has to come before Make. Once the data space exists,
    // DataSpaceAddEntry is used to extend both.
    uint32_t Add(const TDR& type, uint32_t flags)
    {
        uint32_t index;
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(type, flags), &index), kNoErr);
        return index;
    }
    void Make(int32_t alignment = 16)
    {
        MgErr err;
        m_space = DataSpaceCreate(&err, nullptr, alignment, 0, &m_map);
        ASSERT_EQ(err, kNoErr);
    }

    DSTM m_map;
    DataSpace* m_space = nullptr;
};

}  // namespace

TEST_F(Space, KnowsWhatLiesBehindTheHeaderAndInside)
{
    Add(TDRAlignedBlock(100, 4), 0);
    Make();
    // The header takes 516 bytes and the block 100, so valid places run from 516 to 616. Offset
    // 616 is allowed only with size 0. With INT32_MAX, the sum of offset and size would overflow,
    // so the check can't simply add them.
    struct { int32_t offset, size; bool inside; } const cases[] = {
        {515, 0, false}, {516, 0, true}, {516, 100, true}, {516, 101, false}, {616, 0, true}, {617, 0, false},
        {600, INT32_MAX, false}, {516, -1, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(DSOffsetInBounds(m_space, c.offset, c.size), c.inside) << c.offset << ", " << c.size;
}

TEST_F(Space, GrowsWithItsMap)
{
    Make();
    uint32_t index;
    ASSERT_EQ(DataSpaceAddEntry(m_space, TDRAlignedBlock(5000 - sizeof(DSHeader), 4), &index, 0), kNoErr);
    EXPECT_EQ(index, 1u);
    EXPECT_EQ(m_space->m_block.size, 7040);
    // Growing may move the block, and the header in it still has to name the same data space as
    // its owner.
    EXPECT_EQ(m_space->Header()->owner, m_space);
    // An entry without storage gets an index in the map but adds no bytes, so the size stays at
    // 7040.
    ASSERT_EQ(DataSpaceAddEntry(m_space, GetStringTD(), &index, kTMENoStorage), kNoErr);
    EXPECT_EQ(m_space->m_block.size, 7040);
}

// A unit's code may have been compiled for other types than its file names. Then it writes other data over the handles.
TEST_F(Space, GoesWithHandlesThatItsCodeHasWrittenOver)
{
    const TDR texts = TDRArray(1, GetStringTD());
    const uint32_t text = Add(GetStringTD(), 0), array = Add(texts, 0), list = Add(texts, 0), sound = Add(GetStringTD(), 0);
    Make();
    // Looks up the handle's slot by entry, so that the lines below can write over it as a unit's
    // code would.
    const auto slot = [&](uint32_t entry) { return static_cast<UHandle*>(DSEntryData(m_space, entry)); };
    const UHandle elements = DSNewHClr(2 * sizeof(int32_t)), kept = DSNewHClr(sizeof(int32_t));
    reinterpret_cast<int32_t*>(*elements)[0] = 1000;  // claims 1000 elements, but has one
    reinterpret_cast<UHandle*>(*elements)[1] = DSNewHClr(sizeof(int32_t));
    *slot(text) = *slot(array) = reinterpret_cast<UHandle>(3);
    *slot(list) = elements;
    *slot(sound) = kept;
    DebugLines lines;
    // The member is set to null first, because the fixture's destructor would otherwise dispose of
    // the data space a second time.
    DataSpaceDispose(std::exchange(m_space, nullptr));
    const std::vector<DebugLine> told = lines.Take();
    // Three entries are damaged, but the data space reports this once. Disposal also goes on past
    // them: the list with the false count and the sound handle are both freed.
    ASSERT_EQ(told.size(), 1u);
    EXPECT_NE(told[0].text.find("has overwritten some of its data"), std::string::npos);
    EXPECT_FALSE(DSIsValidHandle(elements) || DSIsValidHandle(kept));
}

TEST_F(Space, GrowsToWhatItNeedsWhateverTheAlignment)
{
    Make(8192);
    // The alignment of 8192 is larger than the 5000 bytes added, so rounding must not leave the
    // block smaller than the map asks for.
    ASSERT_EQ(DataSpaceAddEntry(m_space, TDRAlignedBlock(5000, 4), nullptr, 0), kNoErr);
    EXPECT_GE(m_space->m_block.size, m_map.GetDSSize());
}

TEST_F(Space, LeavesNothingBehindWithoutMemory)
{
    Add(TDRString("", 10), 0);  // a bounded text has its handle from the start
    Add(TDRString("", 10), 0);
    // With two texts, memory can also run out when the first already has its handle. A failed
    // attempt gives null and kMemErr, and the next starts from the same map.
    ForEachFailingAllocation([&] {
        MgErr err;
        DataSpace* const space = DataSpaceCreate(&err, nullptr, 16, 0, &m_map);
        EXPECT_EQ(err, space ? kNoErr : kMemErr);
        DataSpaceDispose(space);
        return space != nullptr;
    });
}

TEST_F(Space, RefusesAMapWithoutHeader)
{
    MgErr err;
    DSTM empty;
    EXPECT_EQ(DataSpaceCreate(&err, nullptr, 16, 0, &empty), nullptr);
    EXPECT_EQ(err, kArgErr);
    EXPECT_EQ(DataSpaceCreate(&err, nullptr, 16), nullptr);
    EXPECT_EQ(err, kArgErr);
}

TEST_F(Space, GivesBackMemoryOnlyWhereTheMapLetsIt)
{
    // The first text may give back spare memory, and the second is saved data, which has to keep
    // its size. Both are then grown to 1000 bytes.
    const uint32_t places[] = {Add(GetStringTD(), kTMEShrinks), Add(GetStringTD(), kTMEWhole)};
    Make();
    for (uint32_t place : places)
        ASSERT_EQ(DSSetHandleSizeOrNewHandle(DSEntryData(m_space, place), 1000), kNoErr);
    m_map.SetFlags(kDSTMKeepsMemory);
    // The flag on the map overrides those of its entries, so nothing is freed until it is cleared.
    EXPECT_EQ(DataSpaceShrinkData(m_space, false), 0);
    m_map.SetFlags(0);
    EXPECT_GE(DataSpaceShrinkData(m_space, false), 1000);
    EXPECT_EQ(DataSpaceShrinkData(m_space, false), 0);  // saved data aren't shrunk
}

// -- Data of a unit's file

class SavedSpace : public testing::Test {
protected:
    SavedSpace() : m_unit({{GetiL(), 3}, {GetStringTD(), 7, false}}) {}

    // Takes the bytes by value, because the reader gets a pointer that it may write through, and
    // each call then has a copy of its own.
    DataSpace* Read(std::string flat, MgErr* err)
    {
        JQDataOptions options(0x10008000);
        return DataSpaceCreateFromFlatData(err, m_unit.Unit(), 16, flat.data(), flat.size(), &options);
    }
    // Returns all data that are saved: initialisation block, elements, lists, and the values of the terminals.
    static std::string Flat()
    {
        // The start block, two elements and 8 bytes of lists are all zero but for the 9. Numbers
        // are big-endian, so the 9 in the fourth byte makes the first word 9.
        std::string flat(sizeof(DSInit) + 2 * sizeof(FPDCOInfoTableEntry) + 8, '\0');
        flat[3] = 9;
        // The values are 42 in 4 bytes, the length 5 in 4 bytes, and 5 letters. The length of 13
        // is given because the text contains zero bytes, at which it would otherwise end.
        return flat + std::string("\0\0\0\x2A\0\0\0\5hello", 13);
    }

    SettingsServices m_settings;
    TestKQ m_unit;
};

TEST_F(SavedSpace, ReadsTheDefaultsOfAUnit)
{
    MgErr err;
    DataSpace* const space = Read(Flat(), &err);
    ASSERT_EQ(err, kNoErr);
    EXPECT_EQ(DSInitBlock(space->Header())->debugNodeCount, 9);
    // A terminal's entry begins with its status, and the value that was read follows directly
    // behind it.
    const auto value = [&](int32_t place) { return static_cast<uint8_t*>(DSEntryData(space, place)) + sizeof(FPDCOStatus); };
    EXPECT_EQ(*reinterpret_cast<int32_t*>(value(TestKQ::kTerminals)), 42);
    const LStrHandle text = *reinterpret_cast<LStrHandle*>(value(TestKQ::kTerminals + 1));
    ASSERT_NE(text, nullptr);
    EXPECT_EQ(std::string(reinterpret_cast<char*>((*text)->str), (*text)->cnt), "hello");
    DataSpaceDispose(space);
}

TEST_F(SavedSpace, RefusesDataThatEndEarly)
{
    const std::string flat = Flat();
    // Goes in steps of 37 and then byte by byte near the end. The last long step lands before
    // flat.size() - 3, so the last three lengths, with a byte or a few missing, are always tried.
    for (size_t length = 0; length < flat.size(); length += length + 40 < flat.size() ? 37 : 1) {
        DebugLines reports;
        MgErr err;
        EXPECT_EQ(Read(flat.substr(0, length), &err), nullptr) << length;
        EXPECT_NE(err, kNoErr) << length;
    }
}

// In a damaged type map, the header may count as saved data.
TEST_F(SavedSpace, KeepsItsHeaderWhateverTheMapSays)
{
    // Flat() has no bytes for a header, and a copied header would name the wrong owner. Both
    // reading and cloning therefore have to leave it out, although the flag says that it is saved.
    const_cast<TypeMapEntry&>(m_unit.Map().GetTME(TestKQ::kHeader)) = TypeMapEntry(TDRAlignedBlock(sizeof(DSHeader), 4), kTMEWhole);
    MgErr err;
    DataSpace* const saved = Read(Flat(), &err);
    ASSERT_EQ(err, kNoErr);
    EXPECT_EQ(saved->Header()->owner, saved);
    DataSpace* const clone = DataSpaceClone(&err, m_unit.Unit(), saved);
    ASSERT_EQ(err, kNoErr);
    EXPECT_EQ(clone->Header()->owner, clone);
    DataSpaceDispose(clone);
    DataSpaceDispose(saved);
}

// The data spaces of calls, and the signal that wakes an event structure, belong to one instance alone.
TEST_F(SavedSpace, ClonesWhatIsSavedButForTheCallsDataSpacesAndSignals)
{
    // The next two entries get the current size of the map and the number after it, so the indexes
    // are known before they are added.
    const uint32_t calls = m_unit.Map().GetSize(), events = calls + 1;
    const TDRRepeatedBlock fourWords(TDWRepeatedBlock(4, GetiL(), nullptr));
    ASSERT_EQ(m_unit.Map().AddEntry(TypeMapEntry(fourWords, kTMEWhole)), kNoErr);
    ASSERT_EQ(m_unit.Map().AddEntry(TypeMapEntry(fourWords, kTMEWhole | kTMEEventStructure)), kNoErr);
    m_unit.MakeDataSpace();
    DSInitBlock(m_unit.Header())->callOffsetsPlace = calls;
    for (const uint32_t entry : {calls, events})
        for (int32_t i = 0; i < 4; i++)
            static_cast<int32_t*>(DSEntryData(m_unit.dataSpace, entry))[i] = i + 1;
    *reinterpret_cast<int32_t*>(static_cast<uint8_t*>(DSEntryData(m_unit.dataSpace, TestKQ::kTerminals)) + sizeof(FPDCOStatus)) = 77;
    DSSetLinkerFlag(m_unit.dataSpace, true);

    MgErr err;
    DataSpace* const clone = DataSpaceClone(&err, m_unit.Unit(), m_unit.dataSpace);
    ASSERT_EQ(err, kNoErr);
    const auto wordsOf = [&](uint32_t entry) {
        const int32_t* const words = static_cast<int32_t*>(DSEntryData(clone, entry));
        return std::vector<int32_t>(words, words + 4);
    };
    // The table of calls consists of pairs whose first word is a data space, so 1, 2, 3, 4 becomes
    // 0, 2, 0, 4. An event structure has its signal in the first word alone and becomes 0, 2, 3,
    // 4.
    EXPECT_EQ(wordsOf(calls), (std::vector<int32_t>{0, 2, 0, 4}));
    EXPECT_EQ(wordsOf(events), (std::vector<int32_t>{0, 2, 3, 4}));
    EXPECT_EQ(*reinterpret_cast<int32_t*>(static_cast<uint8_t*>(DSEntryData(clone, TestKQ::kTerminals)) + sizeof(FPDCOStatus)), 77);
    EXPECT_TRUE(DSGetLinkerFlag(clone));
    DataSpaceDispose(clone);
}

TEST_F(SavedSpace, TakesItsEventsOutOfTheQueue)
{
    m_unit.MakeDataSpace();
    const int32_t owner = int32_t(uintptr_t(m_unit.dataSpace)), header = int32_t(uintptr_t(m_unit.Header()));
    // Which word has to match, and whether with the data space or its header, depends on the first
    // word: 8 matches the data space but not the header, and 7 matches the header. The last case
    // has the words of the second but another kind of event, so it stays in the queue.
    struct { int32_t what, words[4]; bool purged; } const cases[] = {
        {1000, {1, 0, 0, header}, true}, {-1000, {8, owner}, true}, {1000, {8, header}, false}, {1000, {7, header}, true},
        {1000, {10, 0, header}, true},   {1000, {3, owner, header}, false}, {32, {8, owner}, false},
    };
    for (const auto& c : cases) {
        // The four words of a case begin at index 4 of the event, behind its kind and three other
        // fields.
        int32_t event[13] = {c.what, -2, 0, 0, c.words[0], c.words[1], c.words[2], c.words[3]};
        EXPECT_EQ(PurgeDSHeaderEvents(event, m_unit.dataSpace), c.purged) << c.words[0];
    }
}
