// Programs open references on other machines. The answers come later, and sometimes too late.
#include "core/signals/Occurrence.h"
#include "engine/support/RunningEngine.h"
#include "exec/posted/ExecPostedProc.h"
#include "net/ServiceLocator.h"
#include "server/AsyncRef.h"
#include "server/posted/PostedRefs.h"
#include "server/ThisApp.h"
#include "text/strings/StringUtils.h"

namespace {

// Checks how a request for a reference to an application elsewhere is posted and answered by way
// of a GetAppRefPB. OtherMachine stands in for the connecting function: Open notes the address and
// keeps the async reference, and Answer finishes it when the test wants. Ask fills the block and
// returns 1 if the answer is still to come, or 0 if the block has it already. The block has to
// outlive the request, because the answer is written there.
struct OtherMachine {
    static MgErr Open(JQContext* context, ConstPStr machine, uint16_t port, int32_t, uint32_t* ref, PStr, GetAppAsyncRef** async, uint32_t)
    {
        s_asked = StdStringFromPStr(machine) + ":" + std::to_string(port);
        s_async = *async = new GetAppAsyncRef(context->GetThisApp(), *ref = 77);
        return kInProgressErr;
    }
    static void Answer(MgErr err, const std::string& text)
    {
        s_async->Finish(err, text, nullptr);
        // Each Open makes a new reference, so it can be answered just once.
        delete s_async;
    }
    static inline std::string s_asked;
    static inline GetAppAsyncRef* s_async;
};

class PostedRefs : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        gJQAppRefGetByTCP = OtherMachine::Open;
        m_unit = Load("hello.kq");
        m_answered = AllocOccur();
        ASSERT_EQ(LStrFromPtr(&m_machine, 9, "127.0.0.1"), kNoErr);
    }
    void TearDown() override
    {
        DSDisposeHandle(m_block.errorText);
        DSDisposeHandle(m_machine);
        RemoveUnit(m_unit);
        gJQAppRefGetByTCP = nullptr;
        RunningEngine::TearDown();
    }
    int32_t Ask()
    {
        m_block.clump = &m_unit->m_execution.dataBlock->Header()->goElement;
        m_block.machine = m_machine;
        m_block.timeOut = 5000;
        // The record leads from the answer back to the block and the occurrence, so it has to live
        // until the answer comes.
        m_block.record = new ExecPostedProcRec{GetJQAppRefEventProc, reinterpret_cast<ExecPostedProcPB*>(&m_block), m_answered, nullptr, nullptr, 0};
        return GetJQAppRefEventProc(&m_block);
    }

    Gexon* m_unit = nullptr;
    LStrHandle m_machine = nullptr;
    uint32_t m_answered = 0;
    GetAppRefPB m_block;
};

TEST_F(PostedRefs, ApplicationsElsewhereAnswerLater)
{
    m_block.port = 3363;
    ASSERT_EQ(Ask(), 1);
    EXPECT_EQ(OtherMachine::s_asked, "127.0.0.1:3363");
    EXPECT_EQ(m_block.reply, OtherMachine::s_async);
    OtherMachine::Answer(kNoErr, "");
    EXPECT_EQ(m_block.ref, 77u);
    EXPECT_EQ(m_block.error, kNoErr);
    EXPECT_EQ(m_block.reply, nullptr);

    ASSERT_EQ(Ask(), 1);
    OtherMachine::Answer(63, "nobody there");
    EXPECT_EQ(m_block.error, 63);
    EXPECT_EQ(StdStringFromLStr(m_block.errorText), "nobody there");

    ASSERT_EQ(Ask(), 1);
    m_block.record->proc = nullptr;  // the program has ended
    // A mark that the late answer must not overwrite: kNoErr here would mean that it was still
    // written into the block.
    m_block.error = 5;
    OtherMachine::Answer(kNoErr, "");
    EXPECT_EQ(m_block.error, 5);
}

TEST_F(PostedRefs, ServicesAreLookedUp)
{
    const uint16_t port = std::exchange(gServiceLocatorPort, 1);  // no service listens there
    m_block.hasServiceName = 1;
    m_block.serviceName = nullptr;
    EXPECT_EQ(Ask(), 0);
    EXPECT_EQ(m_block.error, kArgErr);
    // After a 0 no answer follows that would need the record, so the test deletes it.
    delete m_block.record;
    ASSERT_EQ(LStrFromPtr(&m_block.serviceName, 5, "myapp"), kNoErr);
    m_block.error = kNoErr;
    OtherMachine::s_asked = "";
    ASSERT_EQ(Ask(), 1);
    RunUntil([&] { return m_block.error != kNoErr; });
    // The lookup has failed, so there was no port to connect to and Open wasn't called.
    EXPECT_EQ(OtherMachine::s_asked, "");
    DSDisposeHandle(m_block.serviceName);
    gServiceLocatorPort = port;
}

}  // namespace
