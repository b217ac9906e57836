/*
 * Writes packets and reads them back: TCPServerPacket turns numbers, strings, types, data and
 * paths into bytes, and TCPPacketInflateHelper takes them apart again. Built gives a test the
 * bytes of a packet, and Body wraps bytes in the handle that a reader needs. Other tests hand the
 * reader bytes that are too short, damaged or announce too much. The last ones check FlatPanes,
 * which supplies the flattened types of a unit's terminals. A type has to be read with the version
 * for which it was written.
 */
#include "remotecall/FlatPanes.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/Messages.h"
#include "remotecall/TCPServerPacket.h"
#include "support/DebugLines.h"
#include "support/Each.h"
#include "support/FailingMemory.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/TestDatum.h"
#include <random>

namespace {

// The first two are neighbours, 0x08007FFF + 1 being 0x08008000, so a comparison that is off by
// one at this limit would show.
constexpr uint32_t kShortForm = 0x08007FFF, kFirstLongForm = 0x08008000, kOwnData = 0x08504007;

class Packets : public testing::Test {
protected:
    // Build runs put more than once, first to measure and then to write. What put does must
    // therefore be repeatable, and sizes found in the first run are known in the next. The result
    // is a copy that doesn't depend on the packet.
    template <class Put> std::string Built(Put put)
    {
        TCPServerPacket packet;
        EXPECT_EQ(packet.Build([&] { put(packet); }), kNoErr);
        const uint32_t size = packet.GetSize();
        const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
        return std::string(bytes.Get(), bytes.Get() + size);
    }

    // Makes a handle that lives as long as the test.
    UHandle Body(const std::string& bytes)
    {
        m_bodies.emplace_back(DSNewHandle(uint32_t(bytes.size())));
        MoveBlock(bytes.data(), *m_bodies.back().Get(), uint32_t(bytes.size()));
        return m_bodies.back();
    }

    TestApp m_app;
    SettingsServices m_settings;
    AlignedTypes m_types;
    DebugLines m_lines;
    std::vector<AutoDSHandle<UHandle>> m_bodies;
};

std::string Bytes(std::initializer_list<int> values) { return std::string(values.begin(), values.end()); }

TEST_F(Packets, HoldBigEndianValuesWithoutGaps)
{
    const std::string text = "hey";
    const std::string bytes = Built([&](TCPServerPacket& packet) {
        // Written before the body, yet it holds the body's length, which is known from the
        // measuring run.
        WriteMessageHeader(packet, -2, kTSPingSend, 7);
        packet.PutWord(0x0102);
        packet.PutQuad(0x0102030405060708);
        packet.PutPStr(reinterpret_cast<ConstPStr>("\2ab"));
        // This empty string and the null one after it take one byte together, so the body has 2 +
        // 8 + 3 + 1 = 14 bytes here and needs no padding.
        packet.PutPStr(reinterpret_cast<ConstPStr>("\0"));
        packet.PutPStr(nullptr);
        EXPECT_EQ(packet.Align2(), 0);
        packet.PutLStrHandle(nullptr);
        packet.PutLStr("");
        packet.PutLStr(text);
        // Returns the number of bytes added: "hey" ends at 14 + 8 + 7 = 29, so one zero follows.
        EXPECT_EQ(packet.Align2(), 1);
        EXPECT_EQ(packet.Align2(), 0);
        packet.PutJQBounds({1, 2});
    });
    // The header has four big-endian words. The last one, 38, counts the body without the 16 bytes
    // of the header.
    EXPECT_EQ(bytes, Bytes({-1, -1, -1, -2, 0, 0, 0, 32, 0, 0, 0, 7, 0, 0, 0, 38}) + Bytes({1, 2, 1, 2, 3, 4, 5, 6, 7, 8}) + "\2ab" + Bytes({0}) +
                         Bytes({0, 0, 0, 0, 0, 0, 0, 0}) + Bytes({0, 0, 0, 3}) + "hey" + Bytes({0}) + Bytes({0, 0, 0, 1, 0, 0, 0, 2}));
}

TEST_F(Packets, TellHowLongTheirParametersAre)
{
    TCPServerParamPacket packet;
    ASSERT_EQ(packet.SetNParams(2), kNoErr);
    ASSERT_EQ(packet.Build([&] {
        for (uint32_t i = 0; i < 2; i++) {
            // The size goes out before the parameter it belongs to. It can be right only because
            // SetParamSize stored it in an earlier run: 4 for the empty string, and 4 + 1 = 5 for
            // "x".
            packet.PutLong(packet.GetParamSize(i));
            packet.SetParamSize(i, packet.PutLStr(std::string(i, 'x')));
        }
        // With two parameters, index 2 is out of range. The call must be ignored, and asking for
        // that size gives 0.
        packet.SetParamSize(2, 9);
    }), kNoErr);
    EXPECT_EQ(packet.GetParamSize(2), 0u);
    const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
    EXPECT_EQ(std::string(bytes.Get(), bytes.Get() + packet.GetSize()), Bytes({0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 1}) + "x");
}

TEST_F(Packets, CarryTypesAndDataToPeersOfAllVersions)
{
    TestDatum text(GetStringTD(), "00000003 616263");
    for (const uint32_t version : {0x05002000u, kShortForm, kFirstLongForm, kOwnData, gJQEditorVersion}) {
        uint32_t typeSize = 0;
        const std::string bytes = Built([&](TCPServerPacket& packet) {
            typeSize = uint32_t(packet.PutTypeDescriptor(GetStringTD(), version));
            // Four bytes of length and three characters make 7 in all versions.
            EXPECT_EQ(packet.PutData(text.Data(), GetStringTD(), version), 7);
        });
        TCPPacketInflateHelper reader(nullptr, Body(bytes));
        uint32_t read = 0;
        // With false the reader stays where it is, so the next line reads the same type again,
        // this time moving past it.
        EXPECT_EQ(reader.ReadTypeDescriptor(false, version, nullptr), GetStringTD());
        EXPECT_EQ(reader.ReadTypeDescriptor(true, version, &read), GetStringTD()) << std::hex << version;
        EXPECT_EQ(read, typeSize);
        TestDatum copy(GetStringTD());
        EXPECT_EQ(reader.UnFlattenData(GetStringTD(), copy.Data(), version, 0, 7, nullptr), kNoErr);
        EXPECT_EQ(copy.Digits(), text.Digits());
        EXPECT_EQ(reader.Left(), 0);
    }
}

// Each value is measured before it is written. Another thread may change it meanwhile.
TEST_F(Packets, KeepTheirFormWhenAValueChanges)
{
    // One text is shorter and one longer than the three characters that were measured.
    for (const char* const digits : {"00000001 78", "00000005 6162636465"}) {
        TestDatum before(GetStringTD(), "00000003 616263"), after(GetStringTD(), digits);
        const void* value = before.Data();
        const std::string bytes = Built([&](TCPServerPacket& packet) {
            // The first run gets the old value and later runs the new one. Both must take 7 bytes.
            EXPECT_EQ(packet.PutData(std::exchange(value, after.Data()), GetStringTD(), gJQEditorVersion), 7);
            packet.PutLong(5);
        });
        // The next number has to start at offset 7. If the size of the new text were used, it
        // would start at 4 + 1 = 5 or 4 + 5 = 9, and the client would misread all that follows.
        EXPECT_EQ(bytes.substr(7), Bytes({0, 0, 0, 5}));
    }
}

TEST_F(Packets, CarryConnectorPanes)
{
    TDWFunction pane(nullptr);
    for (const bool isOutput : {false, true}) {
        pane << TDRInt32("number");
        EXPECT_EQ(pane.AppendTerminalFlags(isOutput ? kTerminalOutput : kTerminalPlain), kNoErr);
    }
    const TDRFunction type(pane);
    const std::string bytes = Built([&](TCPServerPacket& packet) { packet.PutTypeDescriptor(type, gJQEditorVersion); });
    TCPPacketInflateHelper reader(nullptr, Body(bytes));
    const TDR read = reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr);
    ASSERT_TRUE(read.IsValid());
    // CmpTD gives 0 for equal types.
    EXPECT_EQ(read.CmpTD(type, 0), 0u);
}

TEST_F(Packets, CarryPaths)
{
    const PathRef path("/c/units/a.kq", PathRef::kStringUnix);
    int32_t size = 0;
    const std::string bytes = Built([&](TCPServerPacket& packet) { size = packet.PutPath(path); });
    TCPPacketInflateHelper reader(nullptr, Body(bytes));
    // One byte more than there is must give no path and must not move the reader, since the next
    // call reads the path from its start.
    EXPECT_EQ(reader.ReadPath(size + 1), nullptr);
    Path read = reader.ReadPath(size);
    ASSERT_NE(read, nullptr);
    EXPECT_TRUE(read->IsEqual(path, kExactCase));
    // The path that ReadPath returned belongs to the caller.
    PathRef::DisposePath(&read);
}

// -- What a client may send instead

TEST_F(Packets, EndWhereTheirBytesEnd)
{
    {
        TCPPacketInflateHelper reader(nullptr, Body("abc"));
        // Four bytes are wanted and three are left, so the result is 0 and nothing is consumed.
        // The failure is remembered in HasFailed, but smaller reads still work afterwards, as
        // ReadWord shows below.
        EXPECT_EQ(reader.ReadLong(), 0u);
        EXPECT_EQ(reader.ReadQuad(), 0u);
        EXPECT_EQ(reader.Left(), 3);
        EXPECT_TRUE(reader.HasFailed());
        // 'a' is 97 when taken as a length, and only two bytes follow it.
        EXPECT_EQ(reader.ReadPStr(), nullptr) << "a string was read that announces more bytes than are left";
        EXPECT_EQ(reader.ReadWord(), 0x6162);
    }
    // Only one byte follows each count. A count of 2 is the smallest that is too large, and
    // 0xFFFFFFFC wraps to 0 in 32 bits if the 4 bytes of the count itself are added.
    for (const std::string& count : {Bytes({-1, -1, -1, -1}), Bytes({127, -1, -1, -1}), Bytes({0, 0, 0, 2}), Bytes({-1, -1, -1, -4})}) {
        TCPPacketInflateHelper reader(nullptr, Body(count + "x"));
        EXPECT_EQ(reader.ReadLStrHandle(), nullptr);
        EXPECT_FALSE(reader.ReadTypeDescriptorFromFlatTDR(true, gJQEditorVersion, nullptr).IsValid());
        EXPECT_FALSE(reader.ReadTypeDescriptorFromTDP(true, nullptr).IsValid());
        EXPECT_TRUE(reader.HasFailed());
    }
    TCPPacketInflateHelper nothing(nullptr, nullptr);
    EXPECT_EQ(nothing.ReadLong(), 0u);
    EXPECT_EQ(nothing.ReadLStrHandle(), nullptr);
    EXPECT_FALSE(nothing.ReadTypeDescriptor(true, gJQEditorVersion, nullptr).IsValid());
    // Not 0, so the check below can tell a value left alone from one that was cleared.
    uint32_t number = 5;
    EXPECT_EQ(nothing.UnFlattenData(GetuL(), &number, gJQEditorVersion, 0, 4, nullptr), kNoErr);
    EXPECT_EQ(number, 5u);
}

TEST_F(Packets, GiveUpDataThatDontFitTheirType)
{
    // Eight bytes, of which the text takes 4 + 2 = 6. The two nines belong to nothing.
    const std::string data = Bytes({0, 0, 0, 2}) + "ab" + Bytes({9, 9});
    struct Case { int32_t extra, size; MgErr err; int32_t left; };
    // A size of 6 fits, and 7 is still accepted with two bytes left, but 8 is too much and 5 too
    // little. An extra of 9 or -1 is refused before anything is consumed. A negative size is no
    // error: it reads nothing and leaves no text.
    for (const Case& c : {Case{0, 6, kNoErr, 2}, {0, 7, kNoErr, 2}, {0, 8, kFailureErr, 0}, {0, 5, kFlattenedDataErr, 0}, {9, 1, kFailureErr, 8},
                          {-1, 1, kFailureErr, 8}, {0, -5, kNoErr, 8}, {0, INT32_MAX, kFailureErr, 0}, {8, 5, kFlattenedDataErr, 0}}) {
        TCPPacketInflateHelper reader(nullptr, Body(data));
        TestDatum text(GetStringTD());
        EXPECT_EQ(reader.UnFlattenData(GetStringTD(), text.Data(), gJQEditorVersion, c.extra, c.size, nullptr), c.err) << c.extra << " " << c.size;
        EXPECT_EQ(reader.Left(), c.left) << c.extra << " " << c.size;
        EXPECT_EQ(!text.Handle(), c.err || c.size < 0) << "after an error no text may be left";
        if (c.left)
            (void)reader.ReadPath(c.left);
    }
}

// A damaged type may still be a valid one, so the results aren't compared. Reading the type, and
// making and releasing a value of it, just has to end without a crash.
TEST_F(Packets, SurviveDamagedTypes)
{
    const TDR& cluster = GetFPConnStatusTD();
    std::mt19937 random(5);
    for (const uint32_t version : {kShortForm, gJQEditorVersion}) {
        const std::string good = Built([&](TCPServerPacket& packet) { packet.PutTypeDescriptor(cluster, version); });
        ASSERT_GT(good.size(), 20u);
        for (int32_t i = 0; i < 3000 / kEach; i++) {
            std::string bad = good;
            // Changes one to four bytes. A third of the new values are below 8, because small
            // numbers are more likely to pass as counts or sizes than random ones.
            for (uint32_t changes = 1 + random() % 4; changes; changes--)
                bad[random() % bad.size()] = char(random() % 3 ? random() : random() % 8);
            TCPPacketInflateHelper reader(nullptr, Body(bad));
            const TDR type = reader.ReadTypeDescriptor(true, version, nullptr);
            // Whole 8-byte words, rounded up: 12 bytes need 12 / 8 + 1 = 2 words. Types above 4096
            // bytes get no value, so the buffer needn't grow for them.
            std::vector<uint64_t> datum(std::min(type.DataSize(), 4096) / 8 + 1);
            if (type.DataSize() <= 4096 && !type.InflateDefData(datum.data(), kForNewDatum, kClearsFirst))
                type.DeflateDatum(datum.data(), true);
            m_bodies.clear();
        }
    }
}

// A connection forgets the types of units that haven't been called for long, and then has to send them again.
TEST_F(Packets, BringTheTypesOfEachUnit)
{
    constexpr int32_t kUnits = 20;
    FlatPanes panes;
    std::vector<TDRFunction> units;
    for (int32_t i = 0; i < kUnits; i++) {
        TDWFunction pane(nullptr);
        // The label differs for each unit, so a type taken from another unit's pane can't pass as
        // the right one.
        pane << TDRInt32(std::to_string(i).c_str());
        ASSERT_EQ(pane.AppendTerminalFlags(kTerminalPlain), kNoErr);
        units.emplace_back(pane);
    }
    // Units come back at once (8, 8), after one other (0, 1, 0) and after eight others (0 again,
    // after 2 to 9). Whether a pane was kept or made anew, its type must equal one that is
    // flattened directly.
    for (const int32_t i : {0, 1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 0, 1, 19, 8, 8})
        EXPECT_EQ(panes.Of(units[i], gJQEditorVersion).at(0).flatType, FlatTypeFor(units[i].GetEltTD(0), gJQEditorVersion)) << i;
}

TEST_F(Packets, ForgetTypesForWhichThereWasNoMemory)
{
    TDWFunction made(nullptr);
    made << TDRInt32("x");
    ASSERT_EQ(made.AppendTerminalFlags(kTerminalPlain), kNoErr);
    const TDRFunction pane(made);
    const std::string whole = FlatTypeFor(pane.GetEltTD(0), kLastOldTypeDescriptorsVersion);
    ForEachFailingAllocation([&] {
        FlatPanes panes;
        bool isWhole = false;
        (void)CodeOf([&] { isWhole = panes.Of(pane, kLastOldTypeDescriptorsVersion).at(0).flatType == whole; });
        // If the first call ran out of memory, the second one must make the whole type. A pane
        // left half filled by the first would show here.
        EXPECT_TRUE(isWhole || panes.Of(pane, kLastOldTypeDescriptorsVersion).at(0).flatType == whole);
        return isWhole;
    });
}

// Numbers may be copied without their types if the bytes are the same as with them.
TEST_F(Packets, CarryValuesOfTerminalsAsOthersDo)
{
    // The first eight bytes are all different, so a lost or swapped one is noticed.
    const uint8_t value[16] = {0x3F, 0xF5, 0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC};
    TDWFunction made(nullptr);
    made << TDRInt8("a") << TDRInt16("b") << TDRInt32("c") << TDRInt64("d") << TDRUInt8("e") << TDRUInt16("f") << TDRUInt32("g") << TDRUInt64("h")
         << TDRFloat32("i") << TDRFloat64("j") << TDRComplex64("k");
    // One call for each of the 11 terminals appended above.
    for (int32_t i = 0; i < 11; i++)
        ASSERT_EQ(made.AppendTerminalFlags(kTerminalPlain), kNoErr);
    const TDRFunction pane(made);
    for (const uint32_t version : {kShortForm, kOwnData, gJQEditorVersion}) {
        FlatPanes panes;
        for (const FlatTerminal& terminal : panes.Of(pane, version)) {
            SCOPED_TRACE(terminal.type.GetTypeCode());
            const std::string plain = Built([&](TCPServerPacket& packet) { terminal.Put(packet, value, version); });
            // The long way: type, value and padding to an even length. The terminal's own Put must
            // give exactly these bytes.
            EXPECT_EQ(plain, Built([&](TCPServerPacket& packet) {
                packet.PutTypeDescriptor(terminal.type, version), packet.PutData(value, terminal.type, version), packet.Align2();
            }));
            uint8_t read[16] = {};
            TCPPacketInflateHelper reader(nullptr, Body(plain));
            EXPECT_EQ(terminal.Read(reader, uint32_t(plain.size()), read, 0, version, nullptr), kNoErr);
            // Only as many bytes as the type has are compared, one for the 8-bit numbers, because
            // the rest of value was never sent.
            EXPECT_EQ(std::string(read, read + terminal.type.DataSize()), std::string(value, value + terminal.type.DataSize()));
            reader.Skip(uint32_t(plain.size()));
        }
    }
}

}  // namespace
