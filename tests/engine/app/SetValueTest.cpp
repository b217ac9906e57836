// Runs the client that the guide shows beside an example.
#include "context/JQContext.h"
#include "engine/app/clients/HostThreads.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TSServer.h"
#include "support/HostCommand.h"

class SetValue : public OutsideCode {
protected:
    // The system chooses the port, and Say asks for it with PortForCallers.
    SetValue() : OutsideCode("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserver.kq.access=\"+*\"\n") {}

    // Without a refusal the client has to succeed; with one it has to fail and print that text.
    static void Say(const std::string& words, const char* refusal = nullptr, const std::string& program = "warm")
    {
        const std::string port = std::to_string(PortForCallers());
        AsHost([&] {
            HostCommand client(std::string("cd '") + gSourceFolder + "/examples/warm' && PORT=" + port + " FILE=c/warm.kq ../../tools/set-value " + program + ' ' + words);
            EXPECT_EQ(client.EndByItself() == 0, !refusal) << client.Seen();
            // An empty text is found in any output, so this checks something only when a refusal
            // is expected.
            EXPECT_NE(client.Seen().find(refusal ? refusal : ""), std::string::npos) << client.Seen();
        });
    }
};

TEST_F(SetValue, TurnsAValueAndPressesAButton)
{
    // The order is that of the values in the unit, as Get reads by number.
    enum { kTarget, kStop, kWarmth };
    std::filesystem::copy_file(EXAMPLES "/warm/warm.kq", RootFolder() + "/c/warm.kq");
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt("/c/warm.kq", GetMyComputerJQContext(), &err);
    ASSERT_EQ(err, kNoErr);
    TSAllowIncomingConnections();
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    Say("target 99.5");
    // The warmth can pass 50 only after the new target has reached the running unit.
    RunUntil([=] { return Get<double>(unit, kWarmth) > 50; });
    // A decimal comma, a word, and a number too large for a double.
    for (const char* const odd : {"target 22,5", "target off", "target 1e999"})
        Say(odd, "it must be a number such as 22.5");
    for (const char* const odd : {"stop 1", "stop yes", "stop TRUE"})
        Say(odd, "it must be true or false");
    // None of the refused values for stop may have pressed the button.
    EXPECT_TRUE(IsActive(unit));
    Say("stop true", nullptr, ".");
    RunUntil([=] { return !IsActive(unit); });
}
