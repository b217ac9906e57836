/*
 * Fixes the byte form of a profile snapshot, first without rows and then with a row that has two
 * parts. Whoever reads snapshots depends on these bytes, so a change of the order or width of a
 * field has to show here.
 */
#include "context/KQTypes.h"
#include "debugger/profiler/ProfileSnapshot.h"
#include "support/Written.h"

static std::string BytesOf(const ProfileSnapshot& snapshot)
{
    return Written([&](BinDataWriter& writer) { FlattenSnapshot(snapshot, writer); });
}

static std::string Zeros(size_t count) { return std::string(count, '\0'); }

TEST(ProfileSnapshot, HasTheseBytes)
{
    ProfileSnapshot snapshot{.time = 0x01020304, .withMemory = false, .rows = {}};
    EXPECT_EQ(BytesOf(snapshot), std::string("\0\0\0\0\1\2\3\4\0\0\0\0\0", 13));

    ProfSnapshotRow& row = snapshot.rows.emplace_back();
    row.kind = kStandardKQ;
    row.name = "Pump";
    row.figures.times[ProfRec::kOwn] = {3, 0};
    row.figures.runs = 2;
    row.parts.resize(2);
    row.parts[0].name = row.parts[0].displayName = "Add";
    row.parts[1].kind = kRowOfGlobal;
    row.parts[1].id = 7;
    row.parts[1].globalUnit = "G";
    const std::string three("\x40\x08\0\0\0\0\0\0", 8), half("\x3F\xF8\0\0\0\0\0\0", 8);
    // The own time 3 stands among the times as a double. After the 2 runs comes the average, 3 / 2
    // = 1.5, and then the number of parts.
    const std::string expected = std::string("\0\0\0\0\1\2\3\4\0\0\0\0\1", 13) + std::string("\0\2\0\0\0\4Pump\0", 11) + Zeros(40) + three + Zeros(32) +
                                 std::string("\0\0\0\2", 4) + half + std::string("\0\0\0\2", 4) +
                                 std::string("\0\0", 2) + Zeros(84 + 8) + std::string("\0\0\0\3Add\3Add\0\0\0\0", 15) +
                                 std::string("\0\2", 2) + Zeros(84 + 8) + std::string("\0\0\0\7\0\0\0\1G", 9);
    EXPECT_EQ(BytesOf(snapshot), expected);

    snapshot.withMemory = true;
    // Memory figures take 24 bytes in each of the three rows, which are Pump and its two parts.
    EXPECT_EQ(BytesOf(snapshot).size(), expected.size() + 3 * 24);
}
