/*
 * Sends requests to a ParamVector and examines the replies it writes. Built makes the bytes of a
 * request, Read lets a vector take them in together with the engine's own type for each entry, and
 * the vector's Put writes the reply, which a TCPPacketInflateHelper takes apart. Types that the
 * client has sent are remembered in m_sent, which all reads of a test share. Further tests check
 * that requests with too many entries, too long paths, unsuitable types or too much data are
 * refused.
 */
#include "remotecall/ParamVector.h"
#include "remotecall/Messages.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/TestDatum.h"
#include <cstring>

namespace {

constexpr uint32_t kOldPeer = 0x08007FFF, kProperty = 7;

class ParamVectors : public testing::Test {
protected:
    using Put = std::function<void(TCPServerParamPacket&)>;

    // Returns the packet's bytes in a handle, as the reader needs them. Build runs put more than
    // once, so put must write the same each time.
    static AutoDSHandle<UHandle> Built(const Put& put)
    {
        TCPServerParamPacket packet;
        // Enough for the sizes that the tests set, at indexes 0 to 3. Requests with more entries
        // write plain zeros as their sizes.
        EXPECT_EQ(packet.SetNParams(4), kNoErr);
        EXPECT_EQ(packet.Build([&] { put(packet); }), kNoErr);
        AutoDSHandle<UHandle> body(DSNewHandle(packet.GetSize()));
        const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
        MoveBlock(bytes.Get(), *body.Get(), DSGetHandleSize(body));
        return body;
    }
    // Writes the size, the type and, unless datum is null, the value, then pads to an even length.
    // A null datum is for entries that the client wants to read, where only the type is needed.
    static void PutValue(TCPServerParamPacket& packet, uint32_t i, const TDR& type, const void* datum, uint32_t version)
    {
        // Comes from the measuring run, since SetParamSize is called only below. The size includes
        // the padding byte.
        packet.PutLong(packet.GetParamSize(i));
        const int32_t size = packet.PutTypeDescriptor(type, version) + (datum ? packet.PutData(datum, type, version) : 0);
        packet.SetParamSize(i, size + packet.Align2());
    }

    // Lets the vector read one request. The engine's type is ours for all entries; expected and
    // optional say how many parameters there should be and how many of them may be missing.
    MgErr Read(ParamVector* vector, ParamVector::Kind kind, const Put& put, const TDR& ours = GetiL(), uint32_t version = gJQEditorVersion,
               int32_t expected = -1, int32_t optional = 0)
    {
        const auto body = Built(put);
        TCPPacketInflateHelper reader(nullptr, body);
        const MgErr err = vector->Read(reader, m_sent, kind, version, expected, optional, [&](const JQObjParamRec&, int32_t) -> const TDR& { return ours; });
        // A refused request may leave bytes unread, so the rest is skipped whatever the result
        // was.
        reader.Skip(uint32_t(reader.Left()));
        return err;
    }

    TestApp m_app;
    SettingsServices m_settings;
    AlignedTypes m_types;
    DebugLines m_lines;
    // What a connection remembers from one request to the next. It must stay with one client and
    // one version.
    SentTypes m_sent;
};

TEST_F(ParamVectors, GoBackInTheFormOfTheClient)
{
    // An old peer uses other flags and gets no error text, but the vector holds the same entries
    // for both.
    for (const uint32_t version : {kOldPeer, uint32_t(gJQEditorVersion)}) {
        const bool isOld = version == kOldPeer;
        const int32_t number = 5;
        ParamVector vector;
        ASSERT_EQ(Read(&vector, ParamVector::kProperties, [&](TCPServerParamPacket& packet) {
            // Two entries follow. The first has flags, then ~0, then a path of 2 steps, 11 and 7.
            // The second one, with flags 0, has just its property number.
            for (const uint32_t word : {2u, isOld ? 5u : uint32_t(kParamIsRead | kParamHasPath), ~0u, 2u, 11u, kProperty})
                packet.PutLong(word);
            PutValue(packet, 0, GetiL(), nullptr, version);
            packet.PutLong(0);
            packet.PutLong(kProperty);
            PutValue(packet, 1, GetiL(), &number, version);
        }, GetiL(), version), kNoErr);
        JQObjParamRec* const entries = vector.Entries();
        // The old peer's 5 must have been translated to the flags of today.
        EXPECT_EQ(entries[0].flags, uint32_t(kParamIsRead | kParamHasPath));
        EXPECT_EQ(*static_cast<int32_t*>(entries[1].data), 5);
        *static_cast<int32_t*>(entries[0].data) = 42;

        const auto body = Built([&](TCPServerParamPacket& packet) {
            // The text has 3 bytes, its length and "no".
            const ParamVector::Outcome outcome{2, kFailureErr, reinterpret_cast<ConstPStr>("\2no")};
            vector.Put(packet, version, &outcome, false);
        });
        TCPPacketInflateHelper reader(nullptr, body);
        // After the count and the outcome, the reply repeats the path of the request. The old peer
        // gets only the flag for reading, though the path is still there.
        for (const uint32_t word : {2u, 2u, uint32_t(kFailureErr), isOld ? uint32_t(kParamIsRead) : entries[0].flags, ~0u, 2u, 11u, kProperty})
            EXPECT_EQ(reader.ReadLong(), word);
        const uint32_t size = reader.ReadLong();
        uint32_t typeSize = 0;
        int32_t value = 0;
        EXPECT_TRUE(reader.ReadTypeDescriptor(true, version, &typeSize).IsNumeric());
        // The size covers type and value together, so the value has what is left after the type.
        EXPECT_EQ(reader.UnFlattenData(GetiL(), &value, version, 0, int32_t(size - typeSize), nullptr), kNoErr);
        EXPECT_EQ(value, 42);
        reader.SkipToEven();
        EXPECT_EQ(reader.ReadLong(), 0u);
        EXPECT_EQ(reader.ReadLong(), kProperty);
        reader.Skip(reader.ReadLong());
        // The new peer finds the 3 bytes of the error text here, the old one nothing.
        EXPECT_EQ(reader.Left(), isOld ? 0 : 3);
        reader.Skip(uint32_t(reader.Left()));
    }
}

// The connection remembers simple types by their bytes. No type may be taken for another one.
TEST_F(ParamVectors, HaveTheTypesThatTheClientSent)
{
    constexpr int32_t kTypes = 24;
    std::vector<TDR> types;
    for (int32_t i = 0; i < kTypes; i++) {
        // Kind and label change at different paces: i = 6 is a Float64 without a label, i = 8 an
        // Int32 labelled "aa". Each fourth type is a block of i elements, so types of the same
        // kind differ in their labels or their sizes, or are equal.
        const std::string label(size_t(i % 6), 'a');
        types.push_back(i % 4 == 0 ? TDR(TDRInt32(label.c_str())) : i % 4 == 1 ? TDR(TDRUInt32(label.c_str())) : i % 4 == 2 ? TDR(TDRFloat64(label.c_str()))
                                                                                                                  : TDRRepeatedBlock(TDWRepeatedBlock(i, GetiB(), nullptr)));
    }
    for (const uint32_t version : {kLastOldTypeDescriptorsVersion, uint32_t(gJQEditorVersion)}) {
        // The other version stands for another connection, which has remembered nothing yet.
        m_sent = {};
        for (int32_t step = 0; step < 20 * kTypes; step++) {
            // Steps 0 to 8 choose types 0, 0, 0, 1, 2, 3, 5, 7 and 9, so some types return at once
            // and others after a while.
            const TDR& type = types[size_t(step * step / 7 % kTypes)];
            SCOPED_TRACE(step);
            ParamVector vector;
            ASSERT_EQ(Read(&vector, ParamVector::kParameters, [&](TCPServerParamPacket& packet) {
                packet.PutLong(1);
                packet.PutLong(kParamIsRead);
                PutValue(packet, 0, type, nullptr, version);
            }, GetVoidTD(), version), kNoErr);
            // With void as the engine's type, the entry takes over the type of the client.
            EXPECT_EQ(vector.Entries()[0].type, type);
            const auto body = Built([&](TCPServerParamPacket& packet) { vector.Put(packet, version, nullptr, false); });
            TCPPacketInflateHelper reader(nullptr, body);
            // Skips the count, the flags and the size, which come before the type.
            reader.Skip(3 * sizeof(uint32_t));
            EXPECT_EQ(reader.ReadTypeDescriptor(true, version, nullptr), type) << "the reply has another type than the client's request";
            reader.Skip(uint32_t(reader.Left()));
        }
    }
}

TEST_F(ParamVectors, EnumsMayHaveOtherItems)
{
    const auto items = [](std::initializer_list<const char*> texts) {
        TDWEnum made;
        for (const char* text : texts)
            made << text;
        return TDREnum(made);
    };
    const TDR ours = TDRUInt16(items({"no", "yes"}), nullptr);
    // The first enum has the same size but other texts, the second is 32 bits wide and has one
    // more item.
    for (const TDR& theirs : {TDR(TDRUInt16(items({"off", "on"}), nullptr)), TDR(TDRUInt32(items({"no", "yes", "both"}), nullptr))}) {
        ParamVector vector;
        ASSERT_EQ(Read(&vector, ParamVector::kParameters, [&](TCPServerParamPacket& packet) {
            packet.PutLong(1);
            packet.PutLong(kParamIsRead);
            PutValue(packet, 0, theirs, nullptr, gJQEditorVersion);
        }, ours), kNoErr);
        *static_cast<uint16_t*>(vector.Entries()[0].data) = 1;
        const auto body = Built([&](TCPServerParamPacket& packet) { vector.Put(packet, gJQEditorVersion, nullptr, false); });
        TCPPacketInflateHelper reader(nullptr, body);
        EXPECT_EQ(reader.ReadLong(), 1u);
        EXPECT_EQ(reader.ReadLong(), uint32_t(kParamIsRead));
        (void)reader.ReadLong();
        // The second client asked with a type of 4 bytes, but the engine's value has 2.
        EXPECT_EQ(reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr).DataSize(), 2) << "the reply must have the value's actual size";
        EXPECT_EQ(reader.ReadWord(), 1);
        reader.Skip(uint32_t(reader.Left()));
    }
    const uint16_t yes = 1;
    ParamVector written;
    EXPECT_EQ(Read(&written, ParamVector::kParameters, [&](TCPServerParamPacket& packet) {
        packet.PutLong(1);
        packet.PutLong(kParamIsWritten);
        packet.PutLong(packet.GetParamSize(0));
        // The client's type has 16 bits here, while the engine's, given to Read below, has 8. For
        // a value to be written, this must be refused.
        packet.SetParamSize(0, packet.PutTypeDescriptor(ours, gJQEditorVersion) + packet.PutData(&yes, ours, gJQEditorVersion));
    }, GetDependDynDispTD()), kFailureErr) << "a value of 16 bits was read as one of 8";
}

// Each value is sent as the highest of its type.
TEST_F(ParamVectors, EnumsStandForNumbersAndBooleansOfTheirSize)
{
    const TDR &enum8 = GetDependDynDispTD(), &enum16 = GetWiringRuleTD(), &enum32 = GetAppTargOSTD();
    // Both directions are tried for each pair. Sent as all ones, a value keeps its bits between an
    // enum and a number or Boolean of its size, except that a number given for an enum becomes 19
    // or 2. Other sizes are refused, and so are a float and a string, the float even though it has
    // 32 bits like the enum.
    const struct {
        const TDR &theirs, &ours;
        uint32_t read;  // 0: the type is refused
    } cases[] = {
        {enum32, GetuL(), ~0u}, {enum32, GetiL(), ~0u}, {GetuL(), enum32, 19}, {enum16, GetuW(), 0xFFFF}, {enum8, GetBoolTD(), 0xFF}, {GetBoolTD(), enum8, 0xFF},
        {GetuB(), enum8, 2},    {enum16, GetuL(), 0},   {GetuL(), enum8, 0},   {enum32, GetfS(), 0},      {enum32, GetStringTD(), 0},
    };
    for (const auto& [theirs, ours, expected] : cases) {
        SCOPED_TRACE(testing::Message() << theirs.GetTypeCode() << " for " << ours.GetTypeCode());
        const auto request = [&](bool reads) {
            return [&theirs, reads](TCPServerParamPacket& packet) {
                // All ones in 4 bytes, enough for the widest type that the client sends. Narrower
                // types take only their part of it.
                const uint32_t highest = ~0u;
                packet.PutLong(1);
                packet.PutLong(reads ? kParamIsRead : kParamIsWritten);
                PutValue(packet, 0, theirs, reads ? nullptr : &highest, gJQEditorVersion);
            };
        };
        ParamVector written, read;
        ASSERT_EQ(Read(&written, ParamVector::kParameters, request(false), ours), expected ? kNoErr : kFailureErr);
        ASSERT_EQ(Read(&read, ParamVector::kParameters, request(true), ours), expected ? kNoErr : kFailureErr);
        if (!expected)
            continue;
        uint32_t value = 0;
        // Puts the value in the last bytes of the number, which are the lowest on a big-endian
        // machine: 2 bytes go to offset 4 - 2 = 2 and give 0xFFFF. The other bytes stay 0.
        std::memcpy(reinterpret_cast<uint8_t*>(&value) + sizeof value - size_t(ours.DataSize()), written.Entries()[0].data, size_t(ours.DataSize()));
        EXPECT_EQ(value, expected);
        const auto body = Built([&](TCPServerParamPacket& packet) { read.Put(packet, gJQEditorVersion, nullptr, false); });
        TCPPacketInflateHelper reader(nullptr, body);
        reader.Skip(3 * sizeof(uint32_t));
        EXPECT_EQ(reader.ReadTypeDescriptor(true, gJQEditorVersion, nullptr), theirs) << "the client reads the reply by its own type";
        reader.Skip(uint32_t(reader.Left()));
    }
}

TEST_F(ParamVectors, TypesOfTheClientCannotAskForMuchMemory)
{
    // Has 33,554,432 elements, though its description takes only a few bytes in the request.
    const TDR large = TDRRepeatedBlock(TDWRepeatedBlock(0x2000000, GetiB(), nullptr));
    for (const uint32_t count : {1u, 4u}) {
        ParamVector vector;
        // One such value is granted, four in one request aren't: the limit applies to the request
        // as a whole. The engine's type is void, so the client's type decides the size.
        EXPECT_EQ(Read(&vector, ParamVector::kParameters, [&](TCPServerParamPacket& packet) {
            packet.PutLong(count);
            for (uint32_t i = 0; i < count; i++) {
                packet.PutLong(kParamIsRead);
                PutValue(packet, i, large, nullptr, gJQEditorVersion);
            }
        }, GetVoidTD()), count == 1 ? kNoErr : kFailureErr);
    }
}

// Other clients wait until a request is done.
TEST_F(ParamVectors, AreOnlySoLong)
{
    // Both limits are still allowed. The largest request therefore has 256 * 17 = 4352 steps.
    constexpr uint32_t kLongestPath = 17, kMostEntries = 256;
    const auto read = [&](uint32_t entries, uint32_t steps) {
        ParamVector vector;
        return Read(&vector, ParamVector::kProperties, [=](TCPServerParamPacket& packet) {
            packet.PutLong(entries);
            for (uint32_t i = 0; i < entries; i++) {
                packet.PutLong(kParamIsRead | kParamHasPath);
                packet.PutLong(~0u);
                packet.PutLong(steps);
                for (uint32_t step = 0; step < steps; step++)
                    packet.PutLong(kProperty);
                // The size of the value: neither a type nor data follow.
                packet.PutLong(0);
            }
        });
    };
    // Reaches both limits at once; the next two calls exceed one of them by 1 each, so that
    // neither can hide the other.
    EXPECT_EQ(read(kMostEntries, kLongestPath), kNoErr);
    EXPECT_EQ(read(kMostEntries + 1, kLongestPath), kFailureErr);
    EXPECT_EQ(read(1, kLongestPath + 1), kFailureErr);
}

TEST_F(ParamVectors, LastParametersMayBeMissing)
{
    const auto read = [&](ParamVector* vector, uint32_t count) {
        return Read(vector, ParamVector::kParameters, [&](TCPServerParamPacket& packet) {
            packet.PutLong(count);
            // Two zeros for each parameter, its flags and its size.
            for (uint32_t i = 0; i < 2 * count; i++)
                packet.PutLong(0);
        }, GetiL(), gJQEditorVersion, 3, 1);
    };
    // Of three expected parameters one may be missing, so two are enough.
    ParamVector vector;
    EXPECT_EQ(read(&vector, 2), kNoErr);
    EXPECT_EQ(vector.Count(), 2) << "the reply must have as many values as the request";
    // One is too few and four are too many. A request without any parameters gets an error code of
    // its own.
    for (const auto& [count, err] : {std::pair(0u, kMemErr), {1u, kArgErr}, {4u, kArgErr}}) {
        ParamVector refused;
        EXPECT_EQ(read(&refused, count), err);
    }
}

}  // namespace
