// What a development host is told of units that go, and of what the engine notes for him.
#include "app/interfaces/JQMGUIAppInterface.h"
#include "engine/support/PanelHost.h"
#include "engine/support/RunningEngine.h"

class HostNotices : public RunningEngine {
protected:
    HostNotices() : RunningEngine("RT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_unit = Load("doubles.kq");
        m_host = std::make_unique<PanelHost>(m_unit, [](const std::function<bool()>& done) { RunUntil(done); });
    }
    void TearDown() override
    {
        m_host.reset();
        RunningEngine::TearDown();
    }

    Gexon* m_unit = nullptr;
    std::unique_ptr<PanelHost> m_host;
};

// Their messages wait in a queue, and memory is used again at once.
TEST_F(HostNotices, NameAUnitThatHasGoneThoughAnotherOneLiesInItsPlace)
{
    constexpr size_t kMostTries = 50;
    const LinkObj* const place = m_unit->m_linkObj;
    const auto channel = uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel());
    RemoveUnit(m_unit);
    std::vector<Gexon*> others;
    while (others.size() < kMostTries && (others.empty() || others.back()->m_linkObj != place))
        others.push_back(Load("tally.kq", "tally" + std::to_string(others.size()) + ".kq"));
    EXPECT_EQ(m_host->Await(kOpInstrumentClosed).header.targetChannel, channel);
    for (Gexon* const other : others)
        RemoveUnit(other);
}

TEST_F(HostNotices, SayWhichLibrariesWereUnloaded)
{
    JQMGUIAppInterfaceGet()->EJQLogUnloadingLib(reinterpret_cast<void*>(0xAB));
    m_host->SendCommand(kOpGetEJQErrors);
    EXPECT_NE(m_host->Await(kOpGetEJQErrorsAck).tail.find("Unloading Handle=ab"), std::string::npos);
}

// One that ran out of memory as it was made, say, until it is taken out.
TEST_F(HostNotices, AndCommandsMayBeAboutAUnitWithoutData)
{
    DataSpace* const dataSpace = std::exchange(m_unit->m_execution.dataBlock, nullptr);
    m_host->OpenPanel();
    m_host->AskForValue(0, true);
    m_host->SetValue(0, std::string(4, '\0'));
    m_host->UseDefaults(true);
    m_host->Run();
    m_host->SendCommand(kOpPing);
    (void)m_host->Await(kOpPingAck);
    m_unit->m_execution.dataBlock = dataSpace;
}
