// A development host makes mistakes: he hears which, mends them, and goes on.
#include "engine/support/DeployingHosts.h"
#include "engine/support/Peers.h"
#include "engine/support/WebServerFiles.h"
#include "host/downloads/DownloadSession.h"
#include "server/NetworkServers.h"

namespace {

class Deployments : public DeployingHosts {
protected:
    using DeployingHosts::DeployingHosts;

    // The program runs as it was sent last.
    static void ExpectItRuns(Host& host)
    {
        constexpr int32_t kGiven = 7;
        Picture& program = host.Attach(kProgram, HostChannel(kProgram));
        host.OpenPanel(program);
        host.SetValue(program, kNumber, kGiven);
        host.Run(program);
        host.AwaitEnd(program);
        EXPECT_EQ(host.ValueOf(program, kResult), 6 * kGiven);
    }
    static std::string ErrorsToldBy(Host& host)
    {
        host.Tell(kOpGetEJQErrors, "");
        (void)host.HearUntil(kOpGetEJQErrorsAck);
        return host.tail;
    }
};

// Others show the panels.
class ShownDeployments : public Deployments {
protected:
    ShownDeployments() : Deployments("WebServer.Enabled=True\n") {}

    void SetUp() override
    {
        InstallWebServer();
        Deployments::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
    }
    static void Close(Host& host, const std::string& unit)
    {
        host.Tell(kOpCloseInstrument, "", HostChannel(unit), host.channels[unit]);
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
};

}  // namespace

TEST_F(Deployments, AreTakenOnceTheyAreMended)
{
    Play([&] {
        for (const std::string& mistaken : kWhole) {
            {
                Host host(PortForHosts());
                m_otherFiles = {{mistaken, FileOf("hello.kq")}};  // another unit's, with other terminals
                EXPECT_TRUE(Download(host, kWhole));
                EXPECT_EQ(m_error == kNoErr, mistaken == kProgram) << mistaken;
            }
            Host next(PortForHosts());
            m_otherFiles.clear();
            if (mistaken == kProgram)
                CleanUp(next);  // for the engine it was a program as good as any
            EXPECT_TRUE(Download(next, kWhole));
            ASSERT_EQ(m_error, kNoErr) << mistaken;
            ExpectItRuns(next);
            CleanUp(next);
        }
    });
}

TEST_F(Deployments, KeepWhatAnotherProgramUses)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, kWhole));
        m_otherFiles = {{"tour.kq", FileOf("tour.kq").substr(0, 1000)}};
        EXPECT_TRUE(Download(host, {"tour.kq", kProgram, kChanging, kOther}));
        EXPECT_NE(m_error, kNoErr);
        ExpectItRuns(host);
        CleanUp(host);
    });
}

TEST_F(Deployments, TellOfEachImage)
{
    Play([&] {
        Host host(PortForHosts());
        for (const std::string& damaged : kWhole) {
            m_otherFiles = {{damaged, FileOf(damaged).substr(0, 1000)}};
            EXPECT_TRUE(Download(host, kWhole));
            EXPECT_NE(m_error, kNoErr);
            EXPECT_EQ(m_errors.size(), kWhole.size()) << damaged;
            EXPECT_NE(m_errors[damaged], kNoErr) << damaged;
        }
        // He hasn't got the last one.
        m_otherFiles.clear();
        host.Tell(kOpDownloadManifest, ManifestOf(kWhole));
        for (size_t sent = 0; sent < kWhole.size(); sent++) {
            (void)host.HearUntil(kOpRequestLinkObjImage);
            sent + 1 < kWhole.size() ? Send(host, kWhole[sent]) : host.Tell(kOpDownLoadImageError, "");
        }
        for (size_t sent = 0; sent + 1 < kWhole.size(); sent++) {
            const RTCommandHeader answer = host.Hear();
            EXPECT_EQ(answer.opCode, kOpDownLoadAck);
            EXPECT_EQ(answer.hostChannel, HostChannel(kWhole[sent]));
            EXPECT_NE(answer.error, kNoErr);
        }
        EXPECT_EQ(host.Hear().opCode, kOpDownloadManifestAck);
    });
}

TEST_F(Deployments, CanBeGivenUp)
{
    Play([&] {
        Host host(PortForHosts());
        for (const int32_t end : {kOpEndDeployment, kOpCleanUpTestSet, kOpBeginDeployment}) {
            host.Tell(kOpBeginDeployment, "");
            host.Tell(kOpDownloadManifest, ManifestOf(kWhole));
            (void)host.HearUntil(kOpRequestLinkObjImage);
            host.Tell(end, "");
            EXPECT_EQ(host.HearUntil(kOpDownloadManifestAck).error, kNoImageErr) << end;
            EXPECT_TRUE(Download(host, kWhole));
            EXPECT_EQ(m_error, kNoErr) << end;
            CleanUp(host);
        }
    });
}

TEST_F(Deployments, SayWhichUnitDoesntFit)
{
    Play([&] {
        Host host(PortForHosts());
        m_otherFiles = {{kOther, FileOf("hello.kq")}};
        (void)ErrorsToldBy(host);
        m_lines.Take();
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kTopLevelBadErr);
        const std::string reason = "watched.kq was compiled for other terminals of triples.kq";
        EXPECT_NE(ErrorsToldBy(host).find(reason), std::string::npos);
        EXPECT_NE(Lines().find(reason), std::string::npos);
    });
}

// The program calls the unit still, which its host has closed.
TEST_F(ShownDeployments, StayAsLongAsSomebodyCallsThem)
{
    Play([&] {
        Host host(PortForHosts());
        m_wanted = 4;
        EXPECT_TRUE(Download(host, kWhole));
        RawViewer viewer(PortForViewers());
        const uint32_t shown = viewer.Show(kChanging);
        Close(host, kChanging);
        viewer.Say(shown, kFPKQInfoRequest);
        EXPECT_EQ(viewer.HearUntil(kFPKQInfo).opCode, kFPKQInfo);
        Close(host, kProgram);
        EXPECT_EQ(viewer.HearUntil(kFPKQClosed).opCode, kFPKQClosed);
        m_wanted = 2;
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        ExpectItRuns(host);
        CleanUp(host);
    });
}
