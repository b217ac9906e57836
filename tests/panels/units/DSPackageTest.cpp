/*
 * Checks how a panel's values are packed into one block of bytes and unpacked again, and how
 * single blocks are written to and read from packets. The fixture turns the packing on in the
 * unit's header, and its helpers turn handles into vectors that can be compared. Damaged packages
 * must be refused with an error and a debug line, though values ahead of the damage may already
 * have been stored. The PacketBlocks tests need no unit and work on small arrays and handles.
 */
#include "panels/units/DSPackage.h"
#include "core/ByteOrder.h"
#include "exec/panel/DCOTransfer.h"
#include "host/HostUnits.h"
#include "net/PacketBlocks.h"
#include <random>

namespace {

using Bytes = std::vector<uint8_t>;

// The values are: number 3, no text, sum 0.
const Bytes kDefaults = {0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 4, 0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 0};
// Big-endian words: the count 3, then for each value its index, its size and its bytes. The text
// takes 6 bytes, 4 for its length and 2 for the letters, without padding, which makes 42 bytes
// against 40 for the defaults.
const Bytes kOthers = {0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 4,   0,   0, 0, 7, 0, 0, 0, 1,
                       0, 0, 0, 6, 0, 0, 0, 2, 'h', 'i', 0, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 9};

class DSPackage : public HostUnitTest {
protected:
    // With fpHeapStatus at 0 the package comes out empty, so the tests need it set.
    DSPackage() { Header()->fpHeapStatus = 1; }

    Bytes Package(bool onlyIfNotDefault = false)
    {
        UHandle package = nullptr;
        EXPECT_EQ(PackageDSData(m_unit, onlyIfNotDefault, &package), kNoErr);
        // No error does not mean that there is a package: the handle stays null when nothing is
        // packed, which counts as empty here.
        const Bytes bytes = package ? Bytes(*package, *package + DSGetHandleSize(package)) : Bytes();
        DSDisposeHandle(package);
        return bytes;
    }
    MgErr Unpack(const Bytes& package, bool direct = true) { return UnpackDSData(Space(), package, direct); }
};

}  // namespace

TEST_F(DSPackage, HoldsEachValueOfThePanel)
{
    EXPECT_EQ(Package(), kDefaults);
    EXPECT_EQ(Unpack(kOthers), kNoErr);
    EXPECT_EQ(Package(), kOthers);
    Header()->fpHeapStatus = 0;
    EXPECT_EQ(Package(), Bytes());
}

TEST_F(DSPackage, IsLeftOutWhenAllValuesAreDefaults)
{
    EXPECT_EQ(Package(true), Bytes());
    EXPECT_TRUE(m_lines.Take().back().text.ends_with(" All operate data same as defaults"));
    Operate<int32_t>(2) = 1;
    // One changed value brings back the whole package, not just that value, hence the full 40
    // bytes.
    EXPECT_EQ(Package(true).size(), kDefaults.size());
    Operate<int32_t>(2) = 0;
    LText text("hi");
    // The swap gives the new string to the unit and leaves the old handle to the local text, so
    // neither has two owners.
    std::swap(Operate<LStrHandle>(1), text.h);
    EXPECT_EQ(Package(true).size(), kOthers.size());
}

TEST_F(DSPackage, GivesValuesToTheCodeWithoutThePanel)
{
    EXPECT_EQ(Unpack(kOthers, false), kNoErr);
    // Without direct unpacking the panel's own value stays 3, and the 7 can only be read from the
    // transfer data.
    EXPECT_EQ(Operate<int32_t>(0), 3);
    int32_t number = 0;
    EXPECT_EQ(ReadDCOTransferData(Header(), 0, &number, kTransferAlways, nullptr, nullptr), kNoErr);
    EXPECT_EQ(number, 7);
}

TEST_F(DSPackage, IsRefusedWhereItDoesNotFit)
{
    // Changes one byte of the good package. Bytes 0 to 3 are the count, 8 to 11 the first size, 16
    // to 19 the second index and 24 to 27 the text's length.
    const auto with = [](size_t place, uint8_t value) {
        Bytes bytes = kOthers;
        bytes[place] = value;
        return bytes;
    };
    const struct {
        Bytes package;
        // 7 shows that the first value was stored before the fault was met, 3 that unpacking
        // stopped ahead of it.
        int32_t number;  // the unit's number afterwards
        DebugLine line;
    } cases[] = {
        {with(3, 2), 3, {kDWarn, "NDCOs doesn't match"}},
        {{0, 0}, 3, {kDWarn, "NDCOs doesn't match"}},
        {with(19, 2), 7, {kDWarn, "dcoIndex mismatch"}},
        {Bytes(kOthers.begin(), kOthers.end() - 1), 7, {kDWarn, "Bad packet"}},
        {with(8, 0xFF), 3, {kDWarn, "Bad packet"}},
        {with(27, 200), 7, {kDWarn, "Bad packet"}},  // the text is longer than its value
    };
    for (const auto& [package, number, line] : cases) {
        Operate<int32_t>(0) = 3;
        m_lines.Take();
        EXPECT_EQ(Unpack(package), kFailureErr);
        EXPECT_EQ(Operate<int32_t>(0), number) << line.text;
        EXPECT_EQ(m_lines.Take().back(), line);
    }
    // An empty package is no error, unlike one of two bytes, which is too short for the count.
    EXPECT_EQ(Unpack({}), kNoErr);
}

TEST_F(DSPackage, SurvivesDamage)
{
    // The fixed seed repeats the same damage in every run, so a failure can be reproduced.
    std::minstd_rand random(1);
    for (int i = 0; i < 2000; i++) {
        Bytes bytes = kOthers;
        for (int changes = 1 + random() % 3; changes > 0; changes--)
            bytes[random() % bytes.size()] = uint8_t(random());
        // The new size runs from 0 to the full length, so some packages are only altered and not
        // cut.
        bytes.resize(random() % (bytes.size() + 1));
        const MgErr err = Unpack(bytes, random() % 2);
        ASSERT_TRUE(err == kNoErr || err == kFailureErr);
        m_lines.Take();
    }
    // After all the damage the unit must still take a good package and give it back unchanged.
    EXPECT_EQ(Unpack(kOthers), kNoErr);
    EXPECT_EQ(Package(), kOthers);
}

TEST_F(DSPackage, TakesSingleValuesOfRemotePanels)
{
    const auto update = [&](DataSpace* dataSpace, PanelUpdate what, const Bytes& payload) {
        FinishUserUpdateDCODisplay(dataSpace, what, payload);
        return Operate<int32_t>(0);
    };
    DataSpace gone = {};
    EXPECT_EQ(update(Space(), {0, 4, 0}, {0, 0, 0, 9}), 9);
    // This also puts the number back to 0, so that a 9 wrongly accepted by one of the next updates
    // would show.
    EXPECT_EQ(update(Space(), {0, 4, 1}, Bytes(16, 0)), 0);
    // 0x15555556 times 12 is 0x100000008, which is 8 in 32 bits and so equals this payload's
    // length.
    EXPECT_EQ(update(Space(), {0, 4, 0x15555556}, {0, 0, 0, 9, 9, 9, 9, 9}), 0);  // the size of all records wraps
    // The values have the indices 0 to 2, so 3 is one too far. The update after it gives 3 bytes
    // for a number of 4.
    EXPECT_EQ(update(Space(), {3, 4, 0}, {0, 0, 0, 9}), 0);
    EXPECT_EQ(update(Space(), {0, 3, 0}, {0, 0, 9}), 0);
    EXPECT_EQ(update(&gone, {0, 4, 0}, {0, 0, 0, 9}), 0);
}

TEST(PacketBlocks, AreReadAsTheyWereWritten)
{
    uint8_t packet[16] = {};
    // Of the 15 bytes the first block takes 4 + 3 and the null handle 4 for its length 0. The 4
    // left are too few for the 5 of the next block, which must leave the room as it was.
    PacketWriter writer{packet, 15};
    PackageBlock(&writer, 3, "abc");
    PackageHandle(&writer, 0, nullptr);
    {
        DebugLines lines;
        PackageBlock(&writer, 1, "d");
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "Error packaging"}}));
    }
    EXPECT_EQ(writer.room, 4u);
    // Starting with an error proves that success is really written to err.
    MgErr err = kArgErr;
    PacketReader reader{packet, 11};
    const AutoDSHandle<UHandle> block(ExtractHandle(&reader, &err));
    EXPECT_EQ(err, kNoErr);
    ASSERT_EQ(DSGetHandleSize(block), 3u);
    EXPECT_EQ(Bytes(*block.Get(), *block.Get() + 3), (Bytes{'a', 'b', 'c'}));
    EXPECT_EQ(ExtractHandle(&reader, &err), nullptr);
    EXPECT_EQ(reader.room, 0u);
}

TEST(PacketBlocks, LeaveTheReaderBeforeAWrongLength)
{
    DebugLines lines;
    // The first length is negative when read as signed. The second asks for 2 bytes where only 1
    // follows the length.
    for (const auto& [length, text] : {std::pair{0xFFFFFFFEu, "ExtractHandle: bogus data size: -2"},
                                       std::pair{2u, "ExtractHandle: given size is too large"}}) {
        uint8_t packet[5] = {};
        WriteBE32(packet, length);
        MgErr err = kArgErr;
        PacketReader reader{packet, 5};
        EXPECT_EQ(ExtractHandle(&reader, &err), nullptr);
        EXPECT_EQ(reader.at, packet);
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, text}}));
    }
}

TEST(PacketBlocks, PacketsOnlyGrow)
{
    const AutoDSHandle<UHandle> packet(DSNewHandle(10));
    uint32_t size = 0;
    EXPECT_EQ(SetPacketSize(packet, 4, &size), kNoErr);
    // The size reported is the one asked for, while the handle keeps its 10 bytes.
    EXPECT_EQ(size, 4u);
    EXPECT_EQ(DSGetHandleSize(packet), 10u);
    EXPECT_EQ(SetPacketSize(packet, 20, &size), kNoErr);
    EXPECT_EQ(DSGetHandleSize(packet), 20u);
    EXPECT_EQ(SetPacketSize(packet, UINT32_MAX - 8, &size), kMemErr);
    // After a failure the size is 0, not the one asked for.
    EXPECT_EQ(size, 0u);
}
