/*
 * Checks how board records are looked up, shared and closed. Each test runs between GPIBInit and
 * GPIBUninit, takes boards by number and looks at their devices and access queue. The elements a
 * and b play two users of one board, and NextReady tells which of them may go on.
 */
#include "instruments/gpib/GPIBBoards.h"
#include "support/DebugLines.h"
#include "support/ReadyElements.h"
#include <gmock/gmock.h>

namespace {

class GPIBBoards : public testing::Test, protected ReadyElements {
protected:
    GPIBBoards() { EXPECT_EQ(GPIBInit(), kNoErr); }
    ~GPIBBoards() override { GPIBUninit(); }
    static void AddDevice(GPIBBoard* board, uint16_t address)
    {
        // The handle equals the address, so a handle of -1 can only come from closing.
        board->devices[board->deviceCount++] = {int32_t(address), address, {1, 2, 3}};
    }
};

}  // namespace

TEST_F(GPIBBoards, HaveNumbers)
{
    for (const int32_t number : {-1, 1000}) {
        EXPECT_EQ(GetGPIBBoard(number), nullptr);
        EXPECT_EQ(GPIBUnitAccess(number, &a, kUnitAccessAcquire), -1);
        EXPECT_EQ(GPIBCloseDevOrUnit(number, 5), 39);
    }
    EXPECT_EQ(GetGPIBBoard(999)->number, 999);
    EXPECT_EQ(GetGPIBBoard(999), GetGPIBBoard(999));
    EXPECT_NE(GetGPIBBoard(999), GetGPIBBoard(0));
    DebugLines lines;
    // The fixture has made the first call; this second one still succeeds, but has to leave a
    // debug line.
    EXPECT_EQ(GPIBInit(), kNoErr);
    EXPECT_THAT(lines.Take(), testing::ElementsAre(DebugLine{2, "GPIBInit called twice?"}));
}

// The record of a closed device stays, as clumps may wait in it for other devices.
TEST_F(GPIBBoards, StayWhenTheyAreClosed)
{
    GPIBBoard* const board = GetGPIBBoard(4);
    AddDevice(board, 5);
    AddDevice(board, 6);
    EXPECT_EQ(GPIBCloseDevOrUnit(4, 0x70005), kNoErr) << "only the lower 16 bits may count as the address";
    // Address 5 is already closed: closing it again is no error and must not lower the count from
    // 1 to 0. Device 6 keeps slot 1.
    EXPECT_EQ(GPIBCloseDevOrUnit(4, 5), kNoErr);
    EXPECT_EQ(board->deviceCount, 1);
    EXPECT_EQ(board->devices[0].handle, -1);
    EXPECT_EQ(board->devices[1].address, 6);
    EXPECT_EQ(GPIBUnitAccess(4, &a, kUnitAccessAcquire), kUnitAccessGranted);
    EXPECT_EQ(GPIBUnitAccess(4, &b, kUnitAccessAcquire), kUnitAccessQueued);
    // 0xFFFF means the whole board: its devices go, and b, which was queued behind a, becomes
    // ready and can then acquire the board.
    EXPECT_EQ(GPIBCloseDevOrUnit(4, 0xFFFF), kNoErr);
    EXPECT_EQ(board->deviceCount, 0);
    EXPECT_EQ(NextReady(), &b);
    EXPECT_EQ(GPIBUnitAccess(4, &b, kUnitAccessAcquire), kUnitAccessGranted) << "a board that was closed still belongs to its former user";
    EXPECT_EQ(GetGPIBBoard(4), board);
}
