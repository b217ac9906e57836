#include "host/HostUnits.h"
#include "host/TalkingHost.h"
#include "files/resources/ResourceManager.h"
#include "host/downloads/DownloadSession.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include <fstream>

class Downloads : public HostUnitTest {
protected:
    Downloads() : HostUnitTest("panel.kq", "RTTarget.KQPath=/c\n")
    {
        s_test = this;
        SetThMsgPumpHook([](int32_t) { s_test->RunLoop(); });
        std::ifstream file(std::string(UNIT_FILES) + "/callee.kq", std::ios::binary);
        m_file = {std::istreambuf_iterator<char>(file), {}};
    }
    ~Downloads() override { SetThMsgPumpHook(nullptr); }

    void Talk(const std::function<void(TalkingHost&)>& script)
    {
        std::atomic<bool> done = false;
        EngineThread thread([&] {
            TalkingHost host(PortForHosts());
            script(host);
            done = true;
        });
        RunLoopUntil([&] { return done && !m_protocol->ListedConnection(); });  // while the engine still lists this host, it refuses the next one
    }

    // Checks that no memory was released twice, and that every file was closed by the code that opened it.
    void ExpectCleanHandling()
    {
        for (const DebugLine& line : m_lines.Take()) {
            EXPECT_EQ(line.text.find("Memory error"), std::string::npos) << line.text;
            EXPECT_EQ(line.text.find("why are we using"), std::string::npos);
        }
    }

    std::string Manifest(const std::vector<std::string>& units) const { return DownloadManifest(units, m_context); }
    std::string Image(const std::string& name) const { return UnitImage(name, m_file); }

    static inline Downloads* s_test;
    std::string m_file;
};

TEST_F(Downloads, BringWhatIsMissing)
{
    const std::string manifest = Manifest({"sent.kq", m_unit->m_identity.SimpleName()}), image = Image("sent.kq");
    Talk([&](TalkingHost& host) {
        host.Tell(kOpDownloadManifest, manifest);
        EXPECT_EQ(host.Hear().opCode, kOpRequestLinkObjImage);
        EXPECT_NE(host.tail.find("sent.kq"), std::string::npos);
        host.Tell(kOpPing, "");
        EXPECT_EQ(host.Hear().opCode, kOpPingAck);
        host.Tell(kOpDownLoadImage, image, 77);
        RTCommandHeader answer = host.Hear();
        while (answer.opCode != kOpDownLoadAck)
            answer = host.Hear();
        EXPECT_EQ(answer.error, 1003);  // the unit's code needs routines that the test doesn't have
        EXPECT_EQ(answer.hostChannel, 77u);
        answer = host.Hear();
        EXPECT_EQ(answer.opCode, kOpDownloadManifestAck);
        EXPECT_EQ(answer.error, 10);
    });
    ExpectCleanHandling();
}

// Some hosts announce a wrong length for a signature, and still send the whole signature.
TEST_F(Downloads, TakeSignaturesWhoseLengthIsWrong)
{
    const std::string manifest = Manifest({"sent.kq"});
    constexpr size_t kFirst = sizeof(KQImageRecord), kSecond = kFirst + 20;
    std::string longFirst = Image("sent.kq"), wrongSecond = longFirst;
    longFirst[kFirst + 3] = 20;
    longFirst.insert(kSecond, 4, 'x');
    wrongSecond[kSecond + 3] = 20;
    for (const std::string& image : {longFirst, wrongSecond})
        Talk([&](TalkingHost& host) {
            host.Tell(kOpDownloadManifest, manifest);
            (void)host.HearUntil(kOpRequestLinkObjImage);
            host.Tell(kOpDownLoadImage, image, 77);
            EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, 1003) << "the unit must have the same error as in the answer before";
        });
    ExpectCleanHandling();
}

// The host tries again, and sends the unit again.
TEST_F(Downloads, LeaveNothingOfAUnitThatWasRefused)
{
    const LinkIdentity refused(QualifiedName("sent.kq"), m_context, nullptr);
    const std::string manifest = Manifest({"sent.kq"}), image = Image("sent.kq");
    for (int32_t tries = 0; tries < 3; tries++) {
        Talk([&](TalkingHost& host) {
            host.Tell(kOpDownloadManifest, manifest);
            host.HearUntil(kOpRequestLinkObjImage);
            host.Tell(kOpDownLoadImage, image, 77);
            EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, 1003);
            EXPECT_EQ(host.HearUntil(kOpDownloadManifestAck).error, 10);
        });
        EXPECT_EQ(FindKQByIdentity(refused), nullptr);
    }
    ExpectCleanHandling();
}

TEST_F(Downloads, EndWhenTheHostHasNoImage)
{
    const std::string manifest = Manifest({"a.kq", "b.kq"});
    Talk([&](TalkingHost& host) {
        host.Tell(kOpDownloadManifest, manifest);
        EXPECT_EQ(host.Hear().opCode, kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImageError, "");
        EXPECT_EQ(host.Hear().error, 7);
        host.Tell(kOpDownLoadImage, "late");
        host.Tell(kOpDownloadManifest, manifest.substr(0, 20));
        EXPECT_NE(host.Hear().error, kNoErr);
    });
}

TEST_F(Downloads, RefuseDamagedImages)
{
    const std::string manifest = Manifest({"a.kq"}), image = Image("a.kq");
    Talk([&](TalkingHost& host) {
        for (size_t length : {size_t(0), size_t(100), sizeof(KQImageRecord), sizeof(KQImageRecord) + 30, sizeof(KQImageRecord) + 62, image.size() / 2}) {
            host.Tell(kOpDownloadManifest, manifest);
            EXPECT_EQ(host.Hear().opCode, kOpRequestLinkObjImage);
            host.Tell(kOpDownLoadImage, image.substr(0, length), 77);
            EXPECT_EQ(host.Hear().error, kNoCodeLoadedErr) << length;
            EXPECT_EQ(host.Hear().opCode, kOpDownloadManifestAck);
        }
    });
}

// The file can be opened, but contains no unit and no version.
TEST_F(Downloads, RefuseFilesWithoutAUnit)
{
    ResFile* file = nullptr;
    ASSERT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("JQIN"), MakeQuadChar("JQIN")), kNoErr);
    const int32_t refnum = RMapResFile(file);
    ASSERT_EQ(file->RAddPtr("text", 4, MakeQuadChar("TEXT"), 1, nullptr), kNoErr);
    UHandle bytes = nullptr;
    ASSERT_EQ(file->RGetMemFileHandle(&bytes), kNoErr);
    const std::string empty = Bytes(*bytes, DSGetHandleSize(bytes));
    EXPECT_EQ(DSDisposeHandle(bytes), kNoErr);
    EXPECT_EQ(RCloseFile(refnum), kNoErr);

    const std::string manifest = Manifest({"a.kq"});
    Talk([&](TalkingHost& host) {
        for (const std::string& content : {empty, std::string("no resource file")}) {
            host.Tell(kOpDownloadManifest, manifest);
            EXPECT_EQ(host.Hear().opCode, kOpRequestLinkObjImage);
            host.Tell(kOpDownLoadImage, UnitImage("a.kq", content), 77);
            EXPECT_NE(host.Hear().error, kNoErr);
            EXPECT_EQ(host.Hear().opCode, kOpDownloadManifestAck);
        }
    });
    ExpectCleanHandling();
}

TEST_F(Downloads, EndWithTheirHost)
{
    const std::string manifest = Manifest({"a.kq"});
    for (int32_t hosts = 0; hosts < 2; hosts++) {
        Talk([&](TalkingHost& host) {
            host.Tell(kOpDownloadManifest, manifest);
            EXPECT_EQ(host.Hear().opCode, kOpRequestLinkObjImage);
        });
        EXPECT_EQ(m_protocol->download, nullptr);
    }
}

// The engine waits for the image while the host waits for an answer.
TEST_F(Downloads, EndWhenThereIsNoMemoryForAnImage)
{
    constexpr size_t kLarge = 100'000;
    static std::atomic<int32_t> left;  // large allocations that still succeed
    const std::string manifest = Manifest({"a.kq"}), image(kLarge, 'x');
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed; after++) {
        Talk([&](TalkingHost& host) {
            host.Tell(kOpDownloadManifest, manifest);
            host.HearUntil(kOpRequestLinkObjImage);
            left = after;
            gAllocRefuseProc = [](size_t size) { return ThIsStartUpThread() && size >= kLarge && left-- == 0; };
            try {
                host.Tell(kOpDownLoadImage, image, 77);
                EXPECT_NE(host.HearUntil(kOpDownloadManifestAck).error, kNoErr);
            } catch (const std::runtime_error&) {
                EXPECT_LT(left, 0) << "the engine disconnected the host although no allocation had failed";
            }
            gAllocRefuseProc = nullptr;
        });
        hasFailed = left < 0;
    }
}
