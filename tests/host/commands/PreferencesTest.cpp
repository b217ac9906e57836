#include "host/HostFixture.h"
#include "components/Component.h"
#include "config/CfgTokens.h"
#include "context/ContextConfig.h"
#include "core/ByteOrder.h"
#include "server/NetworkServers.h"
#include <map>

namespace {

std::string Word(uint32_t word) { return {reinterpret_cast<const char*>(&word), 4}; }  // this machine is big-endian
std::string WithSize(const std::string& text) { return Word(uint32_t(text.size())) + text; }
// The size of all strings, their number, and then each text behind one byte with its length, so a
// text must be shorter than 256 bytes. {"+*"} gives the size 3, the count 1 and the bytes 2, '+',
// '*'.
std::string Texts(const std::vector<std::string>& texts)
{
    std::string strings;
    for (const std::string& text : texts)
        strings += char(text.size()) + text;
    return Word(uint32_t(strings.size())) + Word(uint32_t(texts.size())) + strings;
}

struct CallServer : IRemoteCallServer {
    uint32_t ListeningPort(const JQContext*) override { return m_port; }
    // Takes the port from the configuration at the moment it is switched on, so the new port must
    // have been stored before this call.
    MgErr SetServerStatus(JQContext* context, bool on) override
    {
        m_port = on ? uint32_t(context->Config().tcpPort) : 0;
        return kNoErr;
    }
    uint32_t m_port = 0;
};

class Preferences : public HostTest {
protected:
    // Returns each preference's present value, by number.
    std::map<uint32_t, std::string> Ask()
    {
        host.SendCommand(kOpGetCfgInfo);
        const Host::Message answer = host.ReceiveMessage();
        EXPECT_EQ(answer.header.opCode, kOpGetCfgInfoAck);
        const char* at = answer.tail.data();
        // Moves on first and then reads the four bytes just passed. `bytes` works in the same way
        // with a size in front.
        const auto word = [&] { return at += 4, ReadBE32(at - 4); };
        const auto bytes = [&] { const uint32_t size = word(); return at += size, std::string(at - size, size); };
        EXPECT_EQ(word(), 1u);
        EXPECT_EQ(word(), 1u);
        std::map<uint32_t, std::string> values;
        // The two are read in the order they are declared, so they must not be swapped.
        const uint32_t count = word(), size = word();
        const char* const end = at + size;
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t index = word();
            values[index] = bytes();
            // Each entry holds two values. The second is read only to get past it.
            bytes();
        }
        EXPECT_EQ(at, end);
        // The name has a size of its own inside the sized block, which is cut off here.
        m_serviceName = bytes().substr(4);
        EXPECT_EQ(bytes(), Word(0));
        return values;
    }
    // Writes each value twice, as an entry needs two. An empty name or web text becomes an empty
    // block, without the inner size.
    static std::string Section(const std::vector<std::pair<uint32_t, std::string>>& values, const std::string& name = "", const std::string& web = "")
    {
        std::string entries;
        for (const auto& [index, value] : values)
            entries += Word(index) + WithSize(value) + WithSize(value);
        return Word(1) + Word(uint32_t(values.size())) + WithSize(entries) + WithSize(name.empty() ? "" : WithSize(name)) + Word(0) +
               WithSize(web.empty() ? "" : WithSize(web));
    }
    void Tell(const std::string& sections, uint32_t count = 1)
    {
        host.SendCommand(kOpSendCfgInfo, Word(count) + sections);
        // The change itself isn't answered. The answer to the ping shows that the engine has dealt
        // with it and sent nothing before.
        host.SendCommand(kOpPing);
        EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingAck);
    }
    std::string Stored(int32_t token)
    {
        // Stays as it is if nothing is stored under the token, so "none" stands for a missing
        // entry.
        std::string text = "none";
        (void)::CfgGetDefault(kCfgStdString, CfgToken(token), &text);
        return text;
    }

    Provided<IRemoteCallServer, CallServer> m_server;
    Host& host = ConnectAndEstablish();
    std::string m_serviceName;
};

}  // namespace

TEST_F(Preferences, AreShownAndChanged)
{
    const auto before = Ask();
    EXPECT_EQ(before.size(), 18u);
    EXPECT_EQ(before.at(206), Word(0));
    EXPECT_EQ(before.at(254), Texts({"+*"}));

    Tell(Section({{206, Word(1)}, {207, Word(4000)}, {214, Texts({"+10.*", "no pattern"})}, {254, Texts({"+*", "-10.0.0.1"})}, {264, Word(1)}}, "Pump"));
    const auto after = Ask();
    EXPECT_EQ(m_serviceName, "Pump");
    EXPECT_EQ(after.at(207), Word(4000));
    EXPECT_EQ(after.at(214), Texts({"+10.*", "no pattern"}));
    EXPECT_EQ(after.at(254), Texts({"+*", "-10.0.0.1"}));
    EXPECT_EQ(m_server.m_port, 4000u);
    // The token is the preference's number less 28: 207 is stored as 179, and 264 as 236 below.
    EXPECT_EQ(Stored(207 - 28), "4000");
    EXPECT_EQ(Stored(236), "True");

    // 206 isn't mentioned, so the server stays on but has to move to the new port.
    Tell(Section({{207, Word(4001)}, {254, before.at(254)}, {264, Word(0)}}));
    EXPECT_EQ(m_server.m_port, 4001u);
    EXPECT_EQ(Stored(236), "none");
    EXPECT_EQ(Stored(233), "none");
    Tell(Section({{206, Word(0)}}));
    EXPECT_EQ(m_server.m_port, 0u);
}

TEST_F(Preferences, LeaveTheWebServerOffWhereThereIsNone)
{
    Tell(Section({{229, Word(1)}}, "", "Listen 80"));
    EXPECT_EQ(Ask().at(229), Word(0));
}

TEST_F(Preferences, KeepWhatTheHostNames)
{
    // Two sections, hence the count of 2. The first, of kind 2, names two values, one of them
    // empty, and the second, of kind 3, names one.
    Tell(Word(2) + Word(2) + WithSize(WithSize("one") + WithSize("1") + WithSize("two") + WithSize("")) + Word(3) + Word(1) + WithSize(WithSize("three") + WithSize("3")), 2);
    std::string text;
    EXPECT_EQ(m_context->CfgGetDefault(kCfgStdString, "one", &text), kNoErr);
    EXPECT_EQ(text, "1");
    EXPECT_EQ(m_context->CfgGetDefault(kCfgStdString, "three", &text), kNoErr);
    EXPECT_EQ(text, "3");
}

TEST_F(Preferences, StayWithDamagedData)
{
    const auto before = Ask();
    const std::string whole = Section({{254, Texts({"-*"})}});
    // The count promises far more sections than there are. The only entry ends at byte 46 (4 + 4 +
    // 4 + 34), so each cut falls before its end, and from 31 on its first value is complete.
    for (size_t length = 0; length < 40; length++)
        Tell(whole.substr(0, length), 0x7FFFFFFF);
    // No room for the two words, a size of 9 with 2 bytes left, 9 texts where there is one, and a
    // text of 2 letters that has one.
    for (const std::string& value : {std::string("x"), Word(9) + Word(1) + "\1x", Word(2) + Word(9) + "\1x", Word(2) + Word(1) + "\2x"})
        Tell(Section({{254, value}, {999, value}}));
    Tell(Section({{206, "xy"}}));
    Tell(Section({{263, "not a path"}}));
    // Compares all the values, so a damaged message must not have been applied in part either.
    EXPECT_EQ(Ask(), before);
}

TEST_F(Preferences, TellWhereApplicationsGo)
{
    host.SendCommand(kOpGetEmbeddedPath);
    EXPECT_EQ(host.ReceiveMessage().tail.substr(0, 4), "PTH0");
}

// The host asks for a kind of names that this target doesn't have.
TEST_F(Preferences, NameTheIOOfTheTarget)
{
    const std::string request = Word(0xFFFFFFFF) + Word(0xFFFFFFFF) + Word(0) + Word(0xFFFFFFFF) + Word(7) + Word(0xFFFFFFFF) + Word(0);
    // The same request is sent twice. The first answer says that the list is new, the second that
    // it isn't.
    for (const uint32_t isNew : {1u, 0u}) {
        host.SendCommand(kOpUpdateRemoteTagList, request);
        const Host::Message answer = host.ReceiveMessage();
        EXPECT_EQ(answer.header.opCode, kOpUpdateRemoteTagListAck);
        EXPECT_EQ(answer.header.answers, host.Sequence());
        EXPECT_EQ(answer.tail.substr(0, 4), Word(isNew));
    }
    // Without its first byte, every word is shifted and the last one is cut short.
    host.SendCommand(kOpUpdateRemoteTagList, request.substr(1));
    EXPECT_EQ(host.ReceiveMessage().header.error, kCorruptErr);
}
