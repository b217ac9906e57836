// Clients change values on the panel of a running program, while the program keeps its own values.
#include "engine/support/PanelClients.h"
#include "exec/calls/Turnstile.h"
#include "exec/dataspace/CodeMsg.h"
#include "server/calls/CallRecord.h"
#include "support/Texts.h"

namespace {

// Checks that values and defaults set by a client leave alone what a running unit has written
// itself. SetUp starts stands.kq through a client and waits for the text "written"; the unit then
// stays active until LetGo sets kGo. Set and Use send messages as the client, while Word and Get
// read the unit in this process.
class RunningPrograms : public PanelClientsOfTheEngine {
protected:
    enum Terminal : uint32_t { kGo, kLevel, kWord };
    enum Defaults : uint32_t { kShow, kMake };

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        m_unit = Load("stands.kq");
        // m_unit is a bare pointer, so the unit must not be purged while a test uses it.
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
        // The reply to the ping shows that the engine has handled the message about defaults
        // before the test reads values.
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
    // The leading colons are needed because the fixture's own Word hides the function that encodes
    // a number.
    Set(kWord, ::Word(4) + "seen");
    Set(kLevel, ::Word(5));
    Use(kMake);
    Set(kLevel, ::Word(6));
    Use(kShow);
    // The default was made while the level was 5, so showing the defaults takes back the 6.
    EXPECT_EQ(Get(m_unit, kLevel), 5);
    LetGo();
    Use(kShow);
    // The client's "seen" was sent before the defaults were made, yet the program's own text has
    // to remain.
    EXPECT_EQ(Word(), "written");
    EXPECT_EQ(Get(m_unit, kLevel), 5);
}

// The unit stays reserved as long as a client may call it, so its new defaults must not wait until that ends.
TEST_F(RunningPrograms, GiveTheNextCallWhatBecameADefaultDuringTheLast)
{
    enum { kLeft, kRight };
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {}, &ref), kNoErr);
    ASSERT_EQ(KQRefSetRefReservation(ref, kKQRefReserved), kNoErr);
    Gexon* const unit = TargetKQ(ref);
    DataSpace* const data = unit->m_execution.dataBlock;
    QElement caller{};
    // Enters the unit as a caller would, so the defaults change while a call is under way.
    ASSERT_TRUE(Turnstile(data->Header()).TryEnter(&caller));
    RunningEngine::Set(unit, kRight, 7);
    EXPECT_EQ(CodeSetAllDfltsMsg(data, true), kNoErr);
    EXPECT_TRUE(Turnstile(data->Header()).TryLeave(&caller));

    DSHeader* record = nullptr;
    ASSERT_EQ(KQRefGetKQParamTable(ref, nullptr, &record, false), kNoErr);
    EXPECT_EQ(CallRecord(record, unit->GetCPTM()).TakeUnitsInputs(), kNoErr);
    // The next call's inputs are taken from the unit, and the right one must be the 7 set during
    // the last call.
    EXPECT_EQ(*static_cast<int32_t*>(record->paramTable->Params()[kRight].value), 7);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}
