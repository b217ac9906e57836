#include "host/messages/Endianize.h"
#include "core/ByteOrder.h"
#include "host/messages/OpCodes.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <numeric>

using PacketBytes = std::vector<uint8_t>;

// Makes a packet in which each byte contains its own position.
static PacketBytes Packet(int32_t opCode, size_t tail)
{
    PacketBytes packet(100 + tail);
    std::iota(packet.begin(), packet.end(), uint8_t(0));
    WriteBE32(&packet[4], uint32_t(opCode));
    return packet;
}

// Returns the fields whose byte order was changed, with offset and size.
static std::vector<std::pair<int, int>> TurnedBy(int32_t opCode, size_t tail)
{
    const PacketBytes before = Packet(opCode, tail);
    PacketBytes after = before;
    EndianizePacket(after);
    std::vector<std::pair<int, int>> fields;
    for (size_t i = 0; i < before.size();) {
        size_t size = 8;
        while (size > 1 && (i + size > before.size() || before[i] == after[i] || !std::equal(&before[i], &before[i] + size, std::make_reverse_iterator(&after[i] + size))))
            size /= 2;
        if (size > 1)
            fields.emplace_back(i, size);
        i += size;
    }
    return fields;
}

TEST(EndianizePacket, TurnsWhatTheKindHas)
{
    const std::vector<std::pair<int, int>> fixed = {{0, 4}, {4, 4}, {8, 4}, {12, 4}, {16, 4}, {20, 4}, {24, 4}, {28, 4}, {32, 4}, {96, 4}};
    const struct {
        int32_t opCode;
        std::vector<std::pair<int, int>> more;
    } cases[] = {
        {kOpPingAck, {}},
        {kOpRTransaction, {}},
        {kOpDownLoadAck, {{100, 8}, {108, 8}, {116, 8}, {124, 8}}},
        {kOpExecOpenFP, {{36, 4}, {40, 4}, {44, 4}, {48, 4}}},
        {kOpIncDecReservedCount, {{52, 2}}},
        {kOpFPDSStatusUpdate, {{36, 4}, {40, 4}, {44, 4}, {52, 4}}},
        {kOpKQStateInfo,
         {{100, 4}, {104, 4}, {108, 4}, {114, 2}, {116, 2}, {118, 2}, {120, 2}, {122, 2}, {124, 2}, {126, 2}, {128, 2}, {132, 4}}},
    };
    for (const auto& [opCode, more] : cases) {
        auto expected = fixed;
        expected.insert(expected.end() - (more.empty() || more[0].first >= 100 ? 0 : 1), more.begin(), more.end());
        EXPECT_EQ(TurnedBy(opCode, 60), expected) << opCode;
    }
}

TEST(EndianizePacket, TurnsTheListOfLibrariesAsFarAsThePacketGoes)
{
    PacketBytes packet = Packet(kOpTestDLLLoadableAck, 16);
    WriteBE32(&packet[100], 2);
    EndianizePacket(packet);
    EXPECT_EQ(PacketBytes(packet.begin() + 100, packet.end()), (PacketBytes{2, 0, 0, 0, 107, 106, 105, 104, 111, 110, 109, 108, 112, 113, 114, 115}));

    packet = Packet(kOpTestDLLLoadableAck, 8);
    WriteBE32(&packet[100], 0x7FFFFFFF);
    EndianizePacket(packet);
    EXPECT_EQ(packet[104], 107);
}

TEST(EndianizePacket, ReportsAKindThatItDoesNotKnow)
{
    DebugLines lines;
    EXPECT_EQ(TurnedBy(1104, 0).size(), 10u);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "EndianizePacket: unhandled opcode: 1104"}}));
}
