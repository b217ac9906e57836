/*
 * Checks the parsers for device addresses and for orders, the packing of two numbers into one
 * address, and the rounding of timeouts. The parsers report through output parameters, which have
 * to be written on failure too, so the tables list the full set of outputs for each text. Outputs
 * are preset to 77, which no case expects, so one that was left alone shows up.
 */
#include "instruments/gpib/GPIBStrings.h"
#include "support/Texts.h"
#include <gmock/gmock.h>

TEST(GPIBStrings, NameDevices)
{
    // The low byte of an address is the primary number and the high byte is the secondary plus
    // 0x60: "0:5+3" gives 0x6305, and 30+30 gives 0x7E1E. 0xFFFF means no device. A primary of 31
    // gives that without an error, while 32 is error 30. What was read before the error stays, as
    // in "5x" with address 5. 4294967301 is 2^32 + 5 and must not wrap around to 5.
    static constexpr struct {
        const char* text;
        uint32_t board;
        uint16_t address;
        uint32_t error;
    } kCases[] = {
        {"", 0, 0xFFFF, 0},          {"5", 0, 0x0005, 0},       {"0:5+3", 0, 0x6305, 0},      {"2:12", 2, 0x000C, 0},   {"999:30+30", 999, 0x7E1E, 0},
        {"5+", 0, 0x0005, 0},        {"2:", 2, 0xFFFF, 0},      {"2:+3", 2, 0xFFFF, 0},       {"31", 0, 0xFFFF, 0},     {"31+3", 0, 0xFFFF, 0},
        {"32", 0, 0xFFFF, 30},       {"1000:5", 0, 0xFFFF, 30}, {"5x", 0, 0x0005, 30},        {"5+31", 0, 0xFFFF, 30},  {"5+3x", 0, 0x6305, 30},
        {" 5", 0, 0xFFFF, 30},       {":5", 0, 0xFFFF, 30},     {"1:2:3", 1, 0x0002, 30},     {"31x", 0, 0xFFFF, 30},   {"-5", 0, 0xFFFF, 30},
        {"4294967301", 0, 0xFFFF, 30}, {"4294967297:5", 0, 0xFFFF, 30},
    };
    for (const auto& c : kCases) {
        uint32_t board = 77, error = 77;
        uint16_t address = 77;
        ParseAddressString(LText(c.text).h, &board, &address, &error);
        EXPECT_EQ(std::tuple(board, address, error), std::tuple(c.board, c.address, c.error)) << c.text;
    }
    uint32_t board = 77, error = 77;
    uint16_t address = 77;
    // A null handle counts as empty text: board 0, no device, no error.
    ParseAddressString(nullptr, &board, &address, &error);
    EXPECT_EQ(std::tuple(board, address, error), std::tuple(0u, 0xFFFF, 0u));
}

TEST(GPIBStrings, GiveOrders)
{
    // Error 39 is for a bad board prefix and resets the board to 0; error 38 is for a missing or
    // bad order or argument and keeps what was read, so "12:" still gives board 12. Orders are in
    // lower case. "cmd" needs a space, not a tab, and takes the rest as data. "off x" passes
    // without a device, but "loc x" doesn't. In "pct4+ 7" the address ends at the plus, and the
    // rest is ignored.
    static constexpr struct {
        const char* text;
        uint32_t error, board, command;
        uint32_t value = 0;
        uint16_t address = 0xFFFF;
        const char* data = "";
    } kCases[] = {
        {"sre 1", 0, 0, kMiscSre, 1},
        {"  3:cac0", 0, 3, kMiscCac},
        {"3: \tgts\t1", 0, 3, kMiscGts, 1},
        {"sre 2", 38, 0, kMiscSre},
        {"SRE 1", 38, 0, kNoMiscCommand},
        {"cmd ?_", 0, 0, kMiscCmd, 0, 0xFFFF, "?_"},
        {"cmd ", 0, 0, kMiscCmd},
        {"cmd", 38, 0, kMiscCmd},
        {"cmd\t?", 38, 0, kMiscCmd},
        {"llo whatever", 0, 0, kMiscLlo},
        {"rsv A", 0, 0, kMiscRsv, 'A'},
        {"rsv ", 38, 0, kMiscRsv},
        {"ppc A 7", 0, 0, kMiscPpc, 'A', 7},
        {"ppc A", 38, 0, kMiscPpc, 'A'},
        {"off", 0, 0, kMiscOff},
        {"off x", 0, 0, kMiscOff},
        {"off 31", 38, 0, kMiscOff},
        {"pct", 38, 0, kMiscPct},
        {"pct 4+31", 38, 0, kMiscPct},
        {"pct4+ 7", 0, 0, kMiscPct, 0, 4},
        {"loc 3+4", 0, 0, kMiscLoc, 0, 0x6403},
        {"loc ", 0, 0, kMiscLoc},
        {"loc x", 38, 0, kMiscLoc},
        {"12x cac 1", 39, 0, kNoMiscCommand},
        {"1000:cac 1", 39, 0, kNoMiscCommand},
        {"12", 38, 0, kNoMiscCommand},
        {"12:", 38, 12, kNoMiscCommand},
        {"", 38, 0, kNoMiscCommand},
    };
    for (const auto& c : kCases) {
        uint32_t board = 77;
        MiscCommand command = MiscCommand(77);
        uint32_t value = 77, length = 77, error = 77;
        uint16_t address = 77;
        const uint8_t* data = nullptr;
        // The text lives until the end of the loop body, so data may point into it when they are
        // compared.
        const LText text(c.text);
        ParseMiscString(text.h, &board, &command, &address, &value, &data, &length, &error);
        EXPECT_EQ(std::tuple(error, board, command, value, address), std::tuple(c.error, c.board, c.command, c.value, c.address)) << c.text;
        EXPECT_EQ(std::string(data, data + length), c.data) << c.text;
    }
}

TEST(GPIBStrings, AddressesAreMadeOfTwoNumbers)
{
    // Here 31 means "none" for either number. A secondary without a primary is refused, and a bad
    // secondary still leaves the primary in the address: 5 and 32 give 0x0005 with error 38.
    static constexpr struct {
        uint32_t primary, secondary;
        uint16_t address;
        int32_t result;
    } kCases[] = {{5, 31, 0x0005, 0}, {5, 3, 0x6305, 0}, {5, 32, 0x0005, 38}, {31, 31, 0xFFFF, 0}, {31, 3, 0xFFFF, 38}, {40, 31, 0xFFFF, 38}};
    for (const auto& c : kCases) {
        uint16_t address = 77;
        EXPECT_EQ(MakeAddress(c.primary, c.secondary, &address), c.result) << c.primary << "+" << c.secondary;
        EXPECT_EQ(address, c.address) << c.primary << "+" << c.secondary;
    }
}

TEST(GPIBStrings, TimeoutsAreRoundedUp)
{
    // SetGPIBTimeout returns the former value, so each result belongs to the call before: 2 became
    // 3, 5000 became 10000, 2000000 was cut to 1000000, and 0 and 1 stayed. The last call sets
    // 10000 again, the value found at the start.
    std::vector<uint32_t> former;
    for (const uint32_t next : {0xFFFFFFFFu, 2u, 5000u, 2000000u, 0u, 1u, 10000u})
        former.push_back(SetGPIBTimeout(next));
    EXPECT_THAT(former, testing::ElementsAre(10000, 10000, 3, 10000, 1000000, 0, 1));
}
