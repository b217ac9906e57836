// Somebody at the panel of a running program changes what is shown, and the program has its own values.
#include "engine/support/PanelClients.h"
#include "support/Texts.h"

namespace {

class RunningPrograms : public PanelClientsOfTheEngine {
protected:
    enum Terminal : uint32_t { kGo, kLevel, kWord };
    enum Defaults : uint32_t { kShow, kMake };

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        m_unit = Load("stands.kq");
        m_unit->SetPurgeability(false);
        m_client = &Connect();
        m_ref = Show(*m_client, "stands.kq");
        TakeControlAndRun(*m_client, m_ref);
        RunUntil([this] { return Word() == "written"; });
    }
    void Set(Terminal terminal, const std::string& value) { m_client->SayOf(m_ref, kFPSetControlValues, value, {terminal, uint32_t(value.size()), 0}); }
    void Use(Defaults defaults)
    {
        m_client->SayOf(m_ref, kFPKQMessage, "", {defaults});
        m_client->Say(kFPPing);
        (void)HearUntil(*m_client, kFPPingReply);
    }
    std::string Word()
    {
        LText word;
        word.h = Get<LStrHandle>(m_unit, kWord);
        return word.Str();
    }
    void LetGo()
    {
        Set(kGo, "\1");
        RunUntil([this] { return !IsActive(m_unit); });
    }

    Gexon* m_unit = nullptr;
    PanelClient* m_client = nullptr;
    uint32_t m_ref = 0;
};

}  // namespace

TEST_F(RunningPrograms, KeepWhatTheyHaveWrittenWhateverBecomesADefault)
{
    Set(kWord, ::Word(4) + "seen");
    Set(kLevel, ::Word(5));
    Use(kMake);
    Set(kLevel, ::Word(6));
    Use(kShow);
    EXPECT_EQ(Get(m_unit, kLevel), 5);
    LetGo();
    Use(kShow);
    EXPECT_EQ(Word(), "written");
    EXPECT_EQ(Get(m_unit, kLevel), 5);
}
