/*
 * Reads and writes an application's properties by number, singly through AppGetAttribute and
 * AppSetAttribute or as a list through AppAttrVector, and checks values, error codes and what
 * reaches the stored settings. The fixture's context uses the main settings, which GetPrefs shows
 * as text, so tests can compare what is in effect with what was saved. A list reports in two ways:
 * the call returns an error if it was refused as a whole, while a property's own error and its
 * position are put in the outcome.
 */
#include "context/ContextTesting.h"
#include "headless/AppSwitches.h"
#include "net/NetErrors.h"
#include "server/AccessSettings.h"
#include "server/NetworkServers.h"
#include "server/properties/AppProperties.h"
#include "server/properties/ValueCell.h"
#include "server/ThisApp.h"
#include "support/FailingMemory.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"

namespace {

constexpr uint32_t kVersion = 2, kOSCode = 4, kUnitAccess = 26, kServerOn = 32, kWebStatus = 46, kPort = 93, kServiceName = 148,
                   kCompression = 150, kKeepsOpen = 175, kKeepsOpenToo = 234;

// Takes the place of the real server. It "listens" on whatever tcpPort the context's configuration
// holds at the moment of starting, and refuses the port in m_taken, as if another program had it.
class FakeCallServer : public IRemoteCallServer {
public:
    uint32_t ListeningPort(const JQContext*) override { return m_port; }
    MgErr SetServerStatus(JQContext* context, bool on) override
    {
        // A refused start leaves m_port as it was, so a test can tell it from a successful one.
        if (on && context->Config().tcpPort == m_taken)
            return kConnRefusedErr;
        m_port = on ? uint32_t(context->Config().tcpPort) : 0;
        return kNoErr;
    }
    uint32_t m_port = 0;
    int32_t m_taken = 0;
};

class AppProperties : public ContextTest {
protected:
    AppProperties() : m_context(Open("Props", 0, GetConfigManager()))
    {
        EXPECT_EQ(gAppRefJar.Create(), kNoErr);
        m_self = std::make_unique<ThisApp>(m_context);
    }
    ~AppProperties() override
    {
        m_self.reset();
        gAppRefJar.Dispose();
        CloseJQContextObj(&m_context), m_main.RunPosted();
    }

    // T must match the width of the property's value, since just its address is passed on. After
    // an error the value-initialized T comes back, unless the property wrote something.
    template <class T> T Read(uint32_t id, MgErr expected = kNoErr)
    {
        T value{};
        EXPECT_EQ(AppGetAttribute(*m_self, FindAppProperty(id), &value), expected) << id;
        return value;
    }
    // The two nulls mean that there is no place for an answer that comes later, so a property that
    // needs one fails with kArgErr.
    template <class T> MgErr Write(uint32_t id, T value) { return AppSetAttribute(*m_self, FindAppProperty(id), &value, nullptr, nullptr); }

    MgErr Vector(std::span<JQObjParamRec> entries, const Caller& caller, uint32_t options = 0)
    {
        // A new outcome for each call keeps an error or index of the previous list from being read
        // as the result of this one.
        m_outcome = VectorOutcome();
        return m_self->AppAttrVector(0, {entries, caller, PropMethOptions(options)}, &m_outcome);
    }

    AlignedTypes m_types;
    JQContext* m_context;
    std::unique_ptr<ThisApp> m_self;
    VectorOutcome m_outcome;
};

TEST_F(AppProperties, AnswerWhatTheyHaveAndSayWhatTheyLack)
{
    TestDatum version(GetStringTD());
    EXPECT_EQ(AppGetAttribute(*m_self, FindAppProperty(kVersion), version.Data()), kNoErr);
    EXPECT_EQ(ValueCell(version.Data()).Text(), "10.0.1");
    EXPECT_EQ(Read<uint32_t>(kOSCode), 14u);
    EXPECT_EQ(Read<uint32_t>(140, kNotSupportedErr), 0u);
    Read<uint32_t>(9, kNotInThisSystemErr);
    Read<uint32_t>(62);
    // Numbers outside the known ones give 1028 for reading and writing alike; 0 and 245 below are
    // such numbers for writing.
    Read<uint32_t>(246, 1028);
    EXPECT_EQ(Write(0, 1), 1028);
    EXPECT_EQ(Write(245, 1), 1028);
    EXPECT_EQ(Write(158, 1), 1029);
    // This property can be read here but not written, although 234, which shares its value,
    // accepts writes.
    EXPECT_EQ(Write(175, 1), kNotInThisSystemErr);
    EXPECT_EQ(Write(kWebStatus, uint8_t(1)), kArgErr) << "the web server can't be started without a place for its answer";
}

TEST_F(AppProperties, SettingsKeepToTheirRange)
{
    // Values beyond the range 0 to 9 are moved to its nearest end and not refused: -3 is kept as
    // 0, 12 as 9, and 6 stays.
    for (const auto& [given, kept] : {std::pair(-3, 0), {12, 9}, {6, 6}}) {
        EXPECT_EQ(Write(kCompression, given), kNoErr);
        EXPECT_EQ(Read<int32_t>(kCompression), kept);
    }
    EXPECT_EQ(Write(kKeepsOpenToo, uint8_t(0)), kNoErr);
    EXPECT_EQ(Read<uint8_t>(kKeepsOpen), 0);
    // A truth value is normalized on the way in, so the byte 7 reads back as 1. It is written
    // under one number and read under the other to show that both reach the same setting.
    EXPECT_EQ(Write(kKeepsOpenToo, uint8_t(7)), kNoErr);
    EXPECT_EQ(Read<uint8_t>(kKeepsOpen), 1);
}

TEST_F(AppProperties, APortOfThisRunLeavesTheSettingAlone)
{
    Provided<IRemoteCallServer, FakeCallServer> server;
    m_context->Config().tcpPort = 3000;
    // 70000 doesn't fit into the 16 bits of a port. The error must leave the former port, as the
    // next line checks.
    EXPECT_EQ(Write(kPort, 70000), 8);
    EXPECT_EQ(Read<uint32_t>(kPort), 3000u);
    EXPECT_EQ(Write(kPort, 3363), kNoErr);
    EXPECT_EQ(Read<uint32_t>(kPort), 3363u);
    // Choosing a port doesn't start the server; it is merely remembered until the server is
    // switched on.
    EXPECT_EQ(Read<uint8_t>(kServerOn), 0);
    EXPECT_EQ(Write(kServerOn, uint8_t(1)), kNoErr);
    EXPECT_EQ(server.m_port, 3363u);
    EXPECT_EQ(Write(kPort, 3364), kNoErr);
    EXPECT_EQ(server.m_port, 3364u) << "the running server must move to the new port";
    server.m_taken = 3365;
    // The move fails because the new port is taken, and the property must then name the old port
    // 3364 again, not the one that was refused.
    EXPECT_EQ(Write(kPort, server.m_taken), kConnRefusedErr);
    EXPECT_EQ(Read<uint32_t>(kPort), 3364u);
    EXPECT_EQ(Write(kServerOn, uint8_t(0)), kNoErr);
    EXPECT_EQ(Write(kServerOn, uint8_t(1)), kNoErr) << "the server can't be started again on its former port";
    // The fake server took 3363 and 3364 from this very field, yet it ends at 3000: a port chosen
    // for the run may stand here while the server starts but has to be put back, or it would
    // become the setting.
    EXPECT_EQ(m_context->Config().tcpPort, 3000);
}

TEST_F(AppProperties, AccessListsAreKeptInTheApplicationsOwnSettings)
{
    const PathRef file("/c/second.ini", PathRef::kStringUnix);
    ConfigManager* settings = nullptr;
    ASSERT_EQ(CreateConfigManagerForPath(&file, &settings), kNoErr);
    TestDatum list(GetStr1DTD());
    // The first round has a settings file of its own, the second has none. In both the list must
    // take effect in the context without showing up in the main settings.
    for (ConfigManager* const own : {settings, static_cast<ConfigManager*>(nullptr)}) {
        JQContext* context = Open("Second", 0, own);
        {
            ThisApp app(context);
            ValueCell(list.Data()).PutTexts(std::vector<std::string>{"+Valve*"});
            EXPECT_EQ(AppSetAttribute(app, FindAppProperty(kUnitAccess), list.Data(), nullptr, nullptr), kNoErr);
        }
        EXPECT_EQ(CPStrTexts(context->Config().kq.patterns), std::vector<std::string>{"+Valve*"});
        EXPECT_EQ(GetPrefs().find("+Valve*"), std::string::npos) << "only the main application's access list may be stored";
        CloseJQContextObj(&context);
        // The next round opens a context with the same name, so this one has to be gone by then.
        m_main.RunPosted();
    }
    std::string saved;
    // Read after both rounds: the one without settings must not have disturbed what the first one
    // stored.
    EXPECT_EQ(settings->GetDefault(kCfgStdString, "server.kq.access", &saved), kNoErr);
    EXPECT_EQ(saved, "+Valve*");
    // Gives back the reference from CreateConfigManagerForPath, after the last use of the
    // settings.
    settings->RemoveRef();
}

TEST_F(AppProperties, TheDecimalPointIsKeptWhereTheStartLooksForIt)
{
    EXPECT_EQ(Write(107, uint8_t(1)), kNoErr);
    EXPECT_NE(GetPrefs().find("useLocaleDecimalPt=True"), std::string::npos) << GetPrefs();
    EXPECT_EQ(Write(107, uint8_t(0)), kNoErr);
}

TEST_F(AppProperties, AccessListsChangeAsAWhole)
{
    TestDatum list(GetStr1DTD());
    const ValueCell cell(list.Data());
    cell.PutTexts(std::vector<std::string>{"+Pump*", "-Secret"});
    EXPECT_EQ(AppSetAttribute(*m_self, FindAppProperty(kUnitAccess), list.Data(), nullptr, nullptr), kNoErr);
    EXPECT_NE(GetPrefs().find("server.kq.access"), std::string::npos);
    const std::string saved = GetPrefs();
    // One text has 256 characters, one lacks the leading + or -, and one contains a |. A valid
    // "+*" stands before each, so accepting entries one by one would already have opened
    // everything.
    for (const std::string& bad : {std::string(256, '+'), std::string("no sign"), std::string("+a|b")}) {
        cell.PutTexts(std::vector<std::string>{"+*", bad});
        EXPECT_EQ(AppSetAttribute(*m_self, FindAppProperty(kUnitAccess), list.Data(), nullptr, nullptr), kArgErr) << bad;
    }
    EXPECT_EQ(GetPrefs(), saved);
    // The cell still holds the last refused list, so the old entries can only come from the
    // property.
    EXPECT_EQ(AppGetAttribute(*m_self, FindAppProperty(kUnitAccess), list.Data()), kNoErr);
    EXPECT_EQ(cell.Texts(), (std::vector<std::string>{"+Pump*", "-Secret"}));
    const auto allows = [&](const std::string& name, ConstPath path = nullptr) {
        return GetKQServerSecurity()->ExportListAllows(m_context->Config().kq.list, name, path);
    };
    const PathRef endless("/" + std::string(300, 'x'), PathRef::kStringUnix);
    EXPECT_TRUE(allows("Pump 1")) << "clients must be allowed to open this unit";
    // "Secret" is excluded by its own entry, "Valve" by having none: what no entry allows is
    // refused.
    EXPECT_FALSE(allows("Secret") || allows("Valve"));
    EXPECT_TRUE(allows("Pump 1", &endless));
    // An overlong path doesn't stop a permitted name, but an overlong name is refused even though
    // it ends in "Pump 1".
    EXPECT_FALSE(allows(std::string(300, 'x') + ":Pump 1"));
}

TEST_F(AppProperties, AnAccessListThatIsNotReplacedStays)
{
    const std::vector<std::string> kOld{"+Pump*"}, kNew{"+Valve*"};
    TestDatum before(GetStr1DTD()), after(GetStr1DTD());
    ValueCell(before.Data()).PutTexts(kOld);
    ValueCell(after.Data()).PutTexts(kNew);
    const auto write = [&](TestDatum& list) { return AppSetAttribute(*m_self, FindAppProperty(kUnitAccess), list.Data(), nullptr, nullptr); };
    bool hasFailed = true;
    // Lets the first allocation fail, then the second and so on, until a write gets through
    // without reaching the failing one. HasFailure ends the loop early once an expectation is
    // broken.
    for (int32_t failing = 0; hasFailed && !HasFailure(); failing++) {
        // Each round starts from the old list again, written while memory still works.
        ASSERT_EQ(write(before), kNoErr);
        MgErr err = kNoErr;
        {
            const FailingAllocation fails(failing);
            err = write(after);
            hasFailed = FailingAllocation::HasFailed();
        }
        // Whatever step failed, the list is wholly the old one after an error and wholly the new
        // one after success, never a mixture.
        EXPECT_EQ(CPStrTexts(m_context->Config().kq.patterns), err ? kOld : kNew) << failing;
    }
}

TEST_F(AppProperties, AVectorStopsAtItsFirstErrorUnlessItGoesOn)
{
    // The two values of 5 make it visible that unread properties are set to 0.
    uint32_t os = 0, unknown = 5, processor = 5;
    JQObjParamRec entries[4];
    const uint32_t ids[] = {kOSCode, 9999, kOSCode, 9998};
    void* const data[] = {&os, &unknown, &processor, nullptr};
    for (int i = 0; i < 4; i++) {
        entries[i].flags = kParamIsRead;
        entries[i].id = ids[i];
        entries[i].data = data[i];
        entries[i].type = GetuL();
    }
    EXPECT_EQ(Vector(entries, kLocalCaller), kNoErr);
    EXPECT_EQ(m_outcome.error, 1028);
    // The index counts from 1: the unknown 9999 is at position 1 of the array and is reported as
    // 2. Zero is left for "no failure".
    EXPECT_EQ(m_outcome.failingIndex, 2u);
    EXPECT_EQ(os, 14u);
    EXPECT_EQ(unknown + processor, 0u) << "a property that wasn't read must have its default";

    EXPECT_EQ(Vector(entries, kLocalCaller, PropMethOptions::kGoOnAfterErrors), kNoErr);
    // The fourth entry fails as well, but the index stays with the first error. The third entry is
    // now read and gives 14.
    EXPECT_EQ(m_outcome.failingIndex, 2u);
    EXPECT_EQ(processor, 14u);
}

TEST_F(AppProperties, WhatAnswersLaterNeedsSomebodyToCallBack)
{
    uint8_t on = 1;
    JQObjParamRec entry;
    entry.id = kWebStatus, entry.data = &on;
    m_outcome = {.mayWait = false};
    // The call itself succeeds; the refusal belongs to the property. The entry lacks kParamIsRead,
    // so it is a write.
    EXPECT_EQ(m_self->AppAttrVector(0, {{&entry, 1}, kLocalCaller}, &m_outcome), kNoErr);
    EXPECT_EQ(m_outcome.error, kArgErr);
    EXPECT_EQ(m_outcome.async, nullptr);
}

TEST_F(AppProperties, ClientsElsewhereMayBeShutOut)
{
    uint32_t os = 0;
    JQObjParamRec entry;
    entry.flags = kParamIsRead, entry.id = kOSCode, entry.data = &os;
    m_context->Config().appPropertiesEnabled = 0;
    // Here the call returns the error itself, and neither the value nor the index is touched,
    // since no entry was looked at.
    EXPECT_EQ(Vector({&entry, 1}, {}), 1032);
    EXPECT_EQ(os + m_outcome.failingIndex, 0u);
    EXPECT_EQ(Vector({&entry, 1}, kLocalCaller), kNoErr);
    EXPECT_EQ(os, 14u);
}

TEST_F(AppProperties, ClientsElsewhereCannotChooseTheTypeOfAValue)
{
    uint8_t tooSmall[4] = {};
    // The version is a text, but the entry claims to be a byte and offers four bytes. With or
    // without the entry's own flags, the mismatch must end in an error before anything is written
    // there.
    for (const uint32_t flags : {0u, uint32_t(kParamHasOwnFlags)}) {
        JQObjParamRec entry;
        entry.flags = JQObjParamFlags(kParamIsRead | flags), entry.id = kVersion, entry.data = tooSmall, entry.type = GetuB();
        EXPECT_EQ(Vector({&entry, 1}, {}), kNoErr);
        EXPECT_EQ(m_outcome.error, kFailureErr);
        MethodOutcome called;
        // The same holds for methods: 2156 would put a text in its first place.
        EXPECT_EQ(m_self->AppDoMethod(0, {.method = 2156, .count = 1, .parameters = &entry}, &called), kFailureErr);
    }
}

}  // namespace
