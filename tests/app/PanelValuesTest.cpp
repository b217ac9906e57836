// Development hosts see what running programs write to their panels.
#include "app/RunningEngine.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/panel/DisplayPacket.h"
#include "host/TalkingHost.h"
#include "host/TestHost.h"
#include "host/connection/RTProtocol.h"
#include "panels/viewers/FPObserver.h"
#include <cstring>

using namespace fq::jq::remoteobject;

namespace {

using Words = std::vector<uint32_t>;

class PanelHost : public TestHost {
public:
    PanelHost(const Gexon* unit, RunUntil runUntil)
        : TestHost(GetMyComputerJQContext()->GetRTProtocol()->Port(), std::move(runUntil)), m_ref(unit->m_execution.ServerRef())
    {
        EXPECT_EQ(Establish(), 0u);
        SendCommand(kOpAttach, Counted(Counted(unit->m_identity.GetDelimitedName())));
        (void)Await(kOpAttachAck);
    }
    void OpenPanel(bool open = true)
    {
        Change({kSetDSFPHeapStatusPrivate, 0, open, 0, 0});
        Change({kSetDSWindowStatusPrivate, 0, open});
    }
    Message Await(int32_t opCode)
    {
        Message message = ReceiveMessage();
        while (message.header.opCode != opCode)
            message = ReceiveMessage();
        return message;
    }

    // What the next update of an element shows: its value, and the new points of its chart.
    struct Shown {
        uint32_t value;
        Words points;
    };
    Shown AwaitValue(uint32_t element)
    {
        for (;;) {
            const Message message = Await(kOpRAsyncMethod);
            Words words(message.tail.size() / 4);
            std::memcpy(words.data(), message.tail.data(), words.size() * 4);
            enum { kTarget, kMethod, kFlags, kElement, kCharts, kSize, kWord, kLength, kPacket };
            constexpr size_t kTable = kPacket + DisplayPacket::kHeaderSize / 4;
            if (words.at(kTarget) != m_ref || words.at(kMethod) != kUpdateDCOFromExecData || words.at(kElement) != element)
                continue;
            const size_t value = kTable + 3 * words.at(kCharts), chart = value + 1;
            return {words.at(value), words.at(kCharts) ? Words(words.begin() + chart + 2, words.end()) : Words()};
        }
    }

private:
    void Change(const Words& method)
    {
        Words words = {m_ref};
        words.insert(words.end(), method.begin(), method.end());
        SendCommand(kOpRAsyncMethod, Bytes(words.data(), words.size() * 4));
    }
    const uint32_t m_ref;
};

class PanelValues : public RunningEngine {
protected:
    PanelValues() : RunningEngine("RT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_unit = Load("counts.kq");
    }
    void TearDown() override
    {
        m_host.reset();
        Stop();
        RunningEngine::TearDown();
    }
    void Start() { ASSERT_EQ(ContextRunKQ(m_unit, 0, 0, 0), kNoErr); }
    void Stop()
    {
        if (IsActive(m_unit)) {
            EXPECT_EQ(ContextResetKQ(m_unit->m_execution.DataBlock(), 1), kNoErr);
        }
        RunUntil([this] { return !IsActive(m_unit); });
    }
    PanelHost& Connect()
    {
        m_host = std::make_unique<PanelHost>(m_unit, [](const std::function<bool()>& done) { RunUntil(done); });
        return *m_host;
    }
    // The points go on from the one before, and the last of them is the value.
    void ExpectCount(uint32_t from, uint32_t atLeast)
    {
        while (from < atLeast) {
            const PanelHost::Shown shown = m_host->AwaitValue(kCount);
            for (const uint32_t point : shown.points)
                ASSERT_EQ(point, ++from) << Lines();
        }
    }

    enum Terminal : int32_t { kStep, kCount };
    Gexon* m_unit = nullptr;
    std::unique_ptr<PanelHost> m_host;
};

}  // namespace

TEST_F(PanelValues, ReachADevelopmentHostWithTheirCharts)
{
    Connect().OpenPanel();
    EXPECT_EQ(m_host->AwaitValue(kStep).value, 1u);
    Start();
    ExpectCount(0, 20);
}

TEST_F(PanelValues, AreAllThereForAHostThatComesLater)
{
    Start();
    RunUntil([this] { return Get(m_unit, kCount) > 10; });
    EXPECT_FALSE(m_unit->m_execution.DataBlock()->Header()->updateQueue) << "nobody has looked";
    Connect().OpenPanel();
    ExpectCount(0, 30);

    m_host.reset();  // the cable is pulled
    const DSHeader* const header = m_unit->m_execution.DataBlock()->Header();
    RunUntil([&] { return !header->fpHeapStatus; });
    EXPECT_FALSE(header->windowOpen || header->debugFlags[0]);
    const int32_t before = Get(m_unit, kCount);
    RunUntil([&] { return Get(m_unit, kCount) > before; });

    Connect().OpenPanel();
    const PanelHost::Shown shown = m_host->AwaitValue(kCount);
    EXPECT_GT(int32_t(shown.value), before);
    EXPECT_EQ(shown.points.size(), shown.points.back()) << "all since the start";
}
