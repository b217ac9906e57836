// What a development host is told of units that are unloaded, and of what the engine has noted for the host.
#include "app/interfaces/JQMGUIAppInterface.h"
#include "engine/support/PanelHost.h"
#include "engine/support/RunningEngine.h"
#include "libraries/JQLibrary.h"

class HostNotices : public RunningEngine {
protected:
    HostNotices() : RunningEngine("RT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_unit = Load("doubles.kq");
        m_host = std::make_unique<PanelHost>("doubles.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    }
    void TearDown() override
    {
        m_host.reset();
        RunningEngine::TearDown();
    }

    Gexon* m_unit = nullptr;
    std::unique_ptr<PanelHost> m_host;
};

// Notices wait in a queue, and by the time that they are sent, another library may use the same memory.
TEST_F(HostNotices, NameALibraryThatHasGoneThoughAnotherOneLiesInItsPlace)
{
    class PlacedLibrary final : public JQLibrary {
    public:
        PlacedLibrary(const char* name, int32_t channel)
            : JQLibrary(LinkIdentity(QualifiedName(name), GetMyComputerJQContext(), nullptr), 0, true, true)
        {
            SetEjqChannel(channel);
        }
        static void* operator new(size_t size)
        {
            alignas(16) static std::byte place[sizeof(JQLibrary)];
            return place;
        }
        static void operator delete(void*) {}
    };
    EXPECT_EQ((new PlacedLibrary("pumps.jqlib", 111))->RemoveNoRecurse(), kNoErr);
    LinkObj* const other = new PlacedLibrary("valves.jqlib", 222);
    EXPECT_EQ(m_host->Await(kOpJQLibClosed).header.targetChannel, 111u);
    EXPECT_EQ(other->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(m_host->Await(kOpJQLibClosed).header.targetChannel, 222u);
}

TEST_F(HostNotices, SayWhichLibrariesWereUnloaded)
{
    JQMGUIAppInterfaceGet()->EJQLogUnloadingLib(reinterpret_cast<void*>(0xAB));
    m_host->SendCommand(kOpGetEJQErrors);
    EXPECT_NE(m_host->Await(kOpGetEJQErrorsAck).tail.find("Unloading Handle=ab"), std::string::npos);
}

// For example, memory ran out while the unit was made. Such a unit remains listed until it is removed.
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
