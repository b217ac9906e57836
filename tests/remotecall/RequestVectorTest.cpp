// One engine writes a request and reads the answer, the other reads the request and writes the answer.
#include "remotecall/RequestVector.h"
#include "objects/JQObjClasses.h"
#include "remotecall/Messages.h"
#include "server/members/Members.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/TestDatum.h"

namespace {

constexpr int32_t kPanelClass = 7, kPlugInContainer = 71;  // classes whose members have no rows: they accept any type

class RequestVectors : public testing::Test {
protected:
    static AutoDSHandle<UHandle> BodyOf(TCPServerPacket& packet)
    {
        AutoDSHandle<UHandle> body(DSNewHandle(packet.GetSize()));
        const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
        MoveBlock(bytes.Get(), *body.Get(), DSGetHandleSize(body));
        return body;
    }
    static AutoDSHandle<UHandle> Written(const MemberRequest& request, uint32_t version)
    {
        TCPServerParamPacket packet;
        EXPECT_EQ(CliFlattenParamVector(request, version, &packet), kNoErr);
        return BodyOf(packet);
    }
    static std::string Hex(UHandle bytes)
    {
        std::string text;
        char digits[3];
        for (uint32_t i = 0; i < DSGetHandleSize(bytes); i++)
            text.append(digits, size_t(snprintf(digits, sizeof digits, "%02X", (*bytes)[i])));
        return text;
    }
    static std::string Packed(std::string text) { return std::erase(text, ' '), text; }

    // Plays the engine that is asked: returns `given` for each number that is to be read.
    static AutoDSHandle<UHandle> Answer(const MemberRequest& request, UHandle body, uint32_t version, int32_t given)
    {
        const bool hasOwnFlags = HaveOwnFlags(request.message == kTSObjAttrVectorSendForPlugInObject || request.message == kTSObjDoExternalMethodSend,
                                              request.classId);
        TCPPacketInflateHelper reader(nullptr, body);
        reader.Skip(sizeof(TSMessageHeader));
        EXPECT_EQ(reader.ReadLong(), request.ref);
        EXPECT_EQ(int32_t(reader.ReadLong()), request.classId);
        if (request.isMethod) {
            EXPECT_EQ(int32_t(reader.ReadLong()), request.method);
            if (HasMethodOwnFlags(hasOwnFlags, request.classId, request.method, version)) {
                EXPECT_EQ(version >= kFirstWithLongOwnFlags ? reader.ReadQuad() : reader.ReadLong(), request.ownFlags);
            }
        }
        const ParamVector::Kind kinds[] = {ParamVector::kProperties, ParamVector::kPropertiesWithOwnFlags, ParamVector::kParameters,
                                           ParamVector::kParametersWithOwnFlags};
        ParamVector vector;
        SentTypes types;
        EXPECT_EQ(vector.Read(reader, types, kinds[2 * request.isMethod + hasOwnFlags], version, -1, 0,
                              [](const JQObjParamRec&, int32_t) -> const TDR& { return GNullTD(); }), kNoErr);
        if (!request.isMethod) {
            EXPECT_EQ(reader.ReadLong(), request.options.Word());
        }
        EXPECT_EQ(reader.Left(), 0);
        for (uint32_t i = 0; i < request.count; i++)
            if (JQObjParamRec& entry = vector.Entries()[i]; entry.flags & kParamIsRead)
                *static_cast<int32_t*>(entry.data) = given++;
            else
                EXPECT_EQ(*static_cast<int32_t*>(entry.data), *static_cast<int32_t*>(request.entries[i].data));
        TCPServerParamPacket packet;
        EXPECT_EQ(packet.SetNParams(request.count), kNoErr);
        const ParamVector::Outcome outcome{2, 17, reinterpret_cast<ConstPStr>("\2no")};
        EXPECT_EQ(packet.Build([&] { vector.Put(packet, version, request.isMethod ? nullptr : &outcome, hasOwnFlags); }), kNoErr);
        return BodyOf(packet);
    }

    TestApp m_app;
    SettingsServices m_settings;
    AlignedTypes m_types;
    DebugLines m_lines;
};

struct Case {
    TSMessage message;
    int32_t classId;
};

TEST_F(RequestVectors, AreReadAsTheyWereWritten)
{
    const uint32_t path[] = {2, 11, 12};
    for (const uint32_t version : {0x08007FFFu, 0x08008000u, 0x08506008u, 0x08506009u, 0x08601FFFu, 0x08602000u, gJQEditorVersion})
        for (const auto& [message, classId] : {Case{kTSObjAttrVectorSend, kPanelClass}, {kTSObjAttrVectorSendForPlugInObject, kPanelClass},
                                               {kTSObjAttrVectorSend, kPlugInContainer}, {kTSObjDoMethodSend, kPanelClass},
                                               {kTSObjDoExternalMethodSend, kPanelClass}, {kTSObjDoMethodSend, kPlugInContainer}}) {
            SCOPED_TRACE(std::string(TSMessageName(message)) + " " + std::to_string(version));
            char text[] = "of a plug-in";
            ParamDescriptor descriptor{{text, nullptr}, {3, uint16_t(-4)}};
            int32_t values[3] = {0, 55, 0};
            JQObjParamRec entries[3];
            entries[0].flags = kParamIsRead;
            entries[0].id = 0x7000;
            entries[1].id = 0x7001;
            entries[1].ownFlagsLow = 9;
            if (version >= kFirstWithFlags) {
                entries[1].flags = kParamHasOwnFlagsAndDescriptor;
                entries[1].descriptor = &descriptor;
            }
            entries[2].flags = kParamIsRead;
            entries[2].id = 0x7002;
            MemberRequest request{.message = TSMessage(message), .uniqueID = 5, .ref = 0x77, .classId = classId, .count = 3, .entries = entries};
            request.isMethod = message == kTSObjDoMethodSend || message == kTSObjDoExternalMethodSend;
            if (request.isMethod) {
                request.method = -5;
                request.ownFlags = 0x1234;
            } else if (version >= kFirstWithFlags) {
                entries[2].path = path;
                entries[2].flags |= kParamHasPath;
            }
            for (int32_t i = 0; i < 3; i++) {
                entries[i].type = GetiL();
                entries[i].data = &values[i];
            }
            const auto body = Answer(request, Written(request, version), version, 100);
            TCPPacketInflateHelper reader(nullptr, body);
            MgErr err = -1;
            if (request.isMethod) {
                ProxyAppMethAsyncRef answer(nullptr, classId, request.method, 3, entries, nullptr, 0);
                answer.uDat = &err;
                answer.cbak = [](MethAsyncRef* ref, void* out) { *static_cast<MgErr*>(out) = ref->err; };
                answer.FinishWith({reader, version, nullptr});
            } else {
                PropAsyncRef answer(nullptr, classId, 3, entries, nullptr);
                answer.uDat = &err;
                answer.cbak = [](PropAsyncRefBase* ref, void* out) { *static_cast<MgErr*>(out) = ref->err; };
                answer.FinishWith({reader, version, nullptr});
                EXPECT_EQ(answer.erri, 2u);
                EXPECT_EQ(answer.ierr, 17);
                EXPECT_EQ(answer.eStr, version >= kFirstWithFlags ? "no" : "");
            }
            EXPECT_EQ(err, kNoErr);
            EXPECT_EQ((std::vector{values[0], values[1], values[2]}), (std::vector{100, 55, 101}));
        }
}

TEST_F(RequestVectors, HaveTheseBytes)
{
    int32_t number = 41;
    JQObjParamRec entries[2];
    entries[0].flags = kParamIsRead;
    entries[0].id = 500;
    entries[1].id = 554;
    entries[0].type = entries[1].type = GetiL();
    entries[0].data = entries[1].data = &number;
    const MemberRequest request{.message = kTSKQAttrVectorSend, .uniqueID = 0x1234, .ref = 0x77, .classId = 2, .count = 2, .entries = entries,
                                .options = PropMethOptions(PropMethOptions::kLocalCaller)};
    EXPECT_EQ(Hex(Written(request, gJQEditorVersion)),
              Packed("00000000 00000002 00001234 0000004F 00000077 00000002 00000002"
                     "00000001 000001F4 00000012 0000000D 00000001 0005 0003 00 0001 0000 00"
                     "00000000 0000022A 00000015 0000000D 00000001 0005 0003 00 0001 0000 00000029 00000200"));
    EXPECT_EQ(Hex(Written(request, 0x08007FFF)),
              Packed("00000000 00000002 00001234 00000030 00000077 00000002"
                     "00000001 000001F4 00000004 0004 0003 00000000 0000022A 00000008 0004 0003 00000029 00000200"));
}

// The peer's answer must not decide how much is written to the caller's memory, or where.
TEST_F(RequestVectors, TakeOnlyWhatWasAskedFor)
{
    struct Bad {
        const char* what;
        uint32_t count, flags, id;
        const TDR& type;
        MgErr err;
    };
    const Bad cases[] = {
        {"another count", 2, kParamIsRead, 500, GetiL(), kArgErr},          {"nothing", 0, kParamIsRead, 500, GetiL(), kArgErr},
        {"what was not to be read", 1, 0, 500, GetiL(), kFailureErr},       {"another property", 1, kParamIsRead, 501, GetiL(), kFailureErr},
        {"a larger type", 1, kParamIsRead, 500, GetfD(), kFailureErr},      {"a handle", 1, kParamIsRead, 500, GetStringTD(), kFailureErr},
        {"a good one", 1, kParamIsRead, 500, GetiL(), kNoErr},              {"an enum of that size", 1, kParamIsRead, 500, GetAppTargOSTD(), kNoErr},
    };
    for (const Bad& c : cases) {
        TCPServerParamPacket packet;
        EXPECT_EQ(packet.SetNParams(1), kNoErr);
        const double zeros[2] = {};
        EXPECT_EQ(packet.Build([&] {
            for (const uint32_t word : {c.count, 0u, 0u, c.flags, c.id, packet.GetParamSize(0)})
                packet.PutLong(word);
            packet.SetParamSize(0, packet.PutTypeDescriptor(c.type, gJQEditorVersion) + packet.PutData(zeros, c.type, gJQEditorVersion) + packet.Align2());
            packet.PutPStr(reinterpret_cast<ConstPStr>(""));
        }), kNoErr);
        const auto body = BodyOf(packet);
        int32_t values[2] = {7, 8};
        JQObjParamRec entry;
        entry.flags = kParamIsRead;
        entry.id = 500;
        entry.type = GetiL();
        entry.data = values;
        PropAsyncRef answer(nullptr, 2, 1, &entry, nullptr);
        answer.cbak = [](PropAsyncRefBase*, void*) {};
        TCPPacketInflateHelper reader(nullptr, body);
        answer.FinishWith({reader, gJQEditorVersion, nullptr});
        EXPECT_EQ(answer.err, c.err) << c.what;
        EXPECT_EQ(values[0], c.err ? 7 : 0) << c.what;
        EXPECT_EQ(values[1], 8) << c.what;
    }
}

// References in an answer are numbers of the other engine. Here, the same number may mean another object.
TEST_F(RequestVectors, LeaveNoNumberOfTheOtherSides)
{
    SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore());
    for (const uint32_t tooMuch : {0u, 4u}) {
        TCPServerParamPacket packet;
        EXPECT_EQ(packet.SetNParams(1), kNoErr);
        const uint32_t theirs = 0x77;
        EXPECT_EQ(packet.Build([&] {
            for (const uint32_t word : {1u, 0u, 0u, uint32_t(kParamIsRead), 554u, packet.GetParamSize(0)})
                packet.PutLong(word);
            int32_t size = packet.PutTypeDescriptor(GetKQObjRefTD(), gJQEditorVersion) + packet.PutData(&theirs, GetKQObjRefTD(), gJQEditorVersion);
            for (uint32_t i = 0; i < tooMuch; i += 4)
                size += packet.PutLong(0);
            packet.SetParamSize(0, size + packet.Align2());
            packet.PutPStr(reinterpret_cast<ConstPStr>(""));
        }), kNoErr);
        const auto body = BodyOf(packet);
        uint32_t ref = 0;
        JQObjParamRec entry;
        entry.flags = kParamIsRead;
        entry.id = 554;
        entry.type = GetKQObjRefTD();
        entry.data = &ref;
        PropAsyncRef answer(nullptr, 2, 1, &entry, nullptr);
        answer.cbak = [](PropAsyncRefBase*, void*) {};
        TCPPacketInflateHelper reader(nullptr, body);
        answer.FinishWith({reader, gJQEditorVersion, [](const TDR&, uint32_t* number) { return *number = 5, kNoErr; }});
        EXPECT_EQ(answer.err, tooMuch ? kFailureErr : kNoErr);
        EXPECT_EQ(ref, tooMuch ? 0u : 5u);
    }
    SetJQObjectManagerForTDCore(nullptr);
}

}  // namespace
