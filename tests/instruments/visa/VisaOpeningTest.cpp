#include "exec/systems/QElement.h"
#include "instruments/visa/StandIn.h"
#include "support/EngineThread.h"
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

static std::string NameOf(const RefObject* refnum)
{
    LText name;
    EXPECT_EQ(CopyRsrcObjNameToStr(refnum, &name.h, -1), kNoErr);
    return name.Str();
}
static bool IsOpen(const RefObject* refnum) { return refnum->visaRecord && refnum->visaRecord->session; }

TEST_F(VisaTest, OpensAndCloses)
{
    RefObject* const refnum = Refnum("GPIB2::5::INSTR");
    RefObject* opened = nullptr;
    EXPECT_EQ(VisaOpen(refnum, 4, 700, &m_types, 0, &opened, 0), kNoErr);
    EXPECT_EQ(opened, refnum);
    EXPECT_THAT(m_standIn.TakeLog(), HasSubstr("viOpen(1, GPIB2::5::INSTR, 4, 700)\n"));
    EXPECT_EQ(refnum->visaRecord->facts.board, 2);
    EXPECT_EQ(Open(refnum, &opened), kNoErr);
    EXPECT_THAT(m_standIn.TakeLog(), Not(HasSubstr("viOpen"))) << "a session that is open was opened again";
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    EXPECT_EQ(m_standIn.OpenObjects(), 0);
    EXPECT_EQ(VisaClose(refnum), kVisaNullObject);
    EXPECT_EQ(VisaClose(reinterpret_cast<RefObject*>(5)), kVisaNullObject);
}

TEST_F(VisaTest, KnowsRemoteInstruments)
{
    EXPECT_TRUE(Opened("VISA://far/VXI0::1::INSTR")->visaRecord->facts.isRemote);
    EXPECT_FALSE(Opened("VXI0::1::INSTR")->visaRecord->facts.isRemote);
}

TEST_F(VisaTest, SaysWhatCannotBeOpened)
{
    RefObject* opened = nullptr;
    EXPECT_EQ(Open(nullptr, &opened), kArgErr);
    EXPECT_EQ(Open(reinterpret_cast<RefObject*>(5), &opened), kArgErr);
    EXPECT_EQ(Open(Refnum("ASRL1::INSTR"), nullptr), kArgErr);
    EXPECT_EQ(Open(Refnum(""), &opened), kVisaInvalidName);
    EXPECT_LT(Open(Refnum("nowhere"), &opened), 0);
    EXPECT_EQ(opened, nullptr);
    EXPECT_EQ(m_standIn.OpenObjects(), 0);
}

TEST_F(VisaTest, GivesASecondSessionARefnumOfItsOwn)
{
    RefObject* const first = Opened("GPIB2::5::INSTR");
    RefObject *second = nullptr, *third = nullptr;
    EXPECT_EQ(Open(first, &second, 1), kNoErr);
    EXPECT_EQ(NameOf(second), "GPIB2::5::INSTR (1)");
    EXPECT_EQ(second->owner, first);
    EXPECT_EQ(Open(second, &third, 1), kNoErr) << "duplicating a duplicate failed";
    EXPECT_EQ(NameOf(third), "GPIB2::5::INSTR (2)");
    EXPECT_EQ(m_standIn.OpenObjects(), 3);
    EXPECT_EQ(VisaClose(second), kNoErr);
    EXPECT_EQ(Open(first, &second, 1), kNoErr);
    EXPECT_EQ(NameOf(second), "GPIB2::5::INSTR (1)") << "the number of a closed session must be used again";
    EXPECT_EQ(VisaClose(first), kNoErr);
    EXPECT_TRUE(IsOpen(second) && IsOpen(third));
}

TEST_F(VisaTest, OpensOnFirstUseOnlyWhatIsOfVISA)
{
    RefObject* const refnum = Refnum("ASRL1::INSTR");
    uint32_t session = 5;
    EXPECT_EQ(VGetSession(refnum, TDR(), &session), kVisaInvalidObject);
    EXPECT_EQ(session, 0u);
    EXPECT_EQ(VGetSession(refnum, TDRVisaRefnum("Instr"), &session), kNoErr);
    EXPECT_THAT(m_standIn.TakeLog(), HasSubstr("viOpen(1, ASRL1::INSTR, 4, 0)\n")) << "the session must be opened with the site's configuration";
    EXPECT_NE(session, 0u);
    EXPECT_EQ(VGetSession(reinterpret_cast<RefObject*>(5), TDRVisaRefnum("Instr"), &session), kVisaInvalidObject);
}

// A slow instrument delays only the programs that use it.
TEST_F(VisaTest, OpensWithoutHoldingOthersUp)
{
    RefObject* const slow = Opened("GPIB2::5::INSTR");
    const VisaHold hold{slow->visaRecord, slow->visaRecord->session};
    uint32_t count = 0;
    const std::string command = "OPEN 1000";
    EXPECT_EQ(CallVisa(&VisaCalls::viWrite, hold.session, reinterpret_cast<const uint8_t*>(command.data()), uint32_t(command.size()), &count), 0);
    EXPECT_EQ(VisaClose(slow), kNoErr);
    (void)m_standIn.TakeLog();
    std::atomic<bool> isOpen = false;
    EngineThread opener([&] {
        (void)Opened("GPIB2::5::INSTR");
        isOpen = true;
    });
    while (m_standIn.TakeLog().find("viOpen(") == std::string::npos)
        ThSleep(1);
    EXPECT_NE(Opened("ASRL1::INSTR"), nullptr);
    EXPECT_FALSE(isOpen);
    uint32_t session = 0;
    EXPECT_EQ(VGetSession(slow, TDRVisaRefnum("Instr"), &session), kNoErr) << "the call must wait for the session that is being opened";
    EXPECT_NE(session, 0u);
    opener.Join();
    EXPECT_EQ(m_standIn.OpenObjects(), 2);
}

// Many instruments allow only one session at a time.
TEST_F(VisaTest, OpensAgainWhenAnotherProgramHasClosed)
{
    static RefObject* refnum;
    refnum = Opened("GPIB2::5::INSTR");
    const OtherCalls calls;
    static std::atomic<bool> isClosing, isTooEarly;
    isClosing = isTooEarly = false;
    gVisaLib.viClose = [](uint32_t session) {
        const uint32_t begin = MilliSecs();
        isClosing = true;
        while (!refnum->isBusy && !isTooEarly)
            ThSleep(1);
        ThSleep(20);
        if (MilliSecs() - begin > 900)  // programs don't wait for longer than a second
            isTooEarly = false;
        isClosing = false;
        return OtherCalls::standIn.viClose(session);
    };
    gVisaLib.viOpen = [](uint32_t manager, const char* name, uint32_t mode, uint32_t timeout, uint32_t* session) {
        isTooEarly = isTooEarly || isClosing;
        return OtherCalls::standIn.viOpen(manager, name, mode, timeout, session);
    };
    EngineThread other([] {
        while (!isClosing)
            ThSleep(1);
        uint32_t session = 0;
        EXPECT_EQ(VGetSession(refnum, TDRVisaRefnum("Instr"), &session), kNoErr);
    });
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    other.Join();
    EXPECT_FALSE(isTooEarly);
}

TEST_F(VisaTest, ClosesWhatItCannotDescribe)
{
    const OtherCalls calls;
    gVisaLib.viGetAttribute = [](uint32_t, uint32_t, void*) { return int32_t(kVisaConnectionLost); };
    RefObject* opened = nullptr;
    EXPECT_EQ(Open(Refnum("GPIB2::5::INSTR"), &opened), kVisaConnectionLost);
    EXPECT_EQ(opened, nullptr);
    EXPECT_EQ(m_standIn.OpenObjects(), 0);
}

// A refnum is closed while it is opened again and a duplicate of it is opened. Both openings must notice that.
TEST_F(VisaTest, LosesNoSessionWhenOpeningsMeetAClose)
{
    RefObject* const refnum = Opened("GPIB2::5::INSTR");
    const OtherCalls calls;
    static std::atomic<int32_t> begun, ended;
    begun = ended = 0;
    gVisaLib.viOpen = [](uint32_t manager, const char* name, uint32_t mode, uint32_t timeout, uint32_t* session) {
        const int32_t status = OtherCalls::standIn.viOpen(manager, name, mode, timeout, session);
        const bool isFirst = ++begun == 1;
        while (isFirst ? begun < 2 : !ended)
            ThSleep(1);
        return status;
    };
    EngineThread duplicating([&] {
        RefObject* duplicate = nullptr;
        EXPECT_EQ(Open(refnum, &duplicate, 1), kNoErr);
        ended = 1;
    });
    while (!begun)
        ThSleep(1);
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    RefObject* opened = nullptr;
    EXPECT_EQ(Open(refnum, &opened), kNoErr);
    duplicating.Join();
    EXPECT_EQ(m_standIn.OpenObjects(), 1);
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    EXPECT_EQ(m_standIn.OpenObjects(), 0);
}

// The calls of a stopped program are ended, but its session stays open, as other programs use it, too.
TEST_F(VisaTest, EndsTheCallsOfStoppedProgramsBeforeTheirSessions)
{
    RefObject* const refnum = Opened("GPIB2::5::INSTR");
    VisaSesnRecord* const record = refnum->visaRecord;
    QElement stopped{}, other{};
    stopped.isBeingStopped = 1;
    const auto setWaiting = [=](std::vector<VisaWaitingClump> waiting) {
        const ThMutexHolder hold(gRefObjMutex);
        record->waiting = std::move(waiting);
    };
    setWaiting({{&stopped}, {&other}});
    EngineThread reading([&] {
        VisaIOState state{};
        LText answer;
        uint32_t count = 0;
        EXPECT_EQ(CallVisa(&VisaCalls::viSetAttribute, record->session, uint32_t(kVisaTimeoutAttribute), kVisaNoTimeout), 0);
        EXPECT_EQ(VisaRead(refnum, &answer.h, 100, &count, &state, &m_types, 0), kNoErr);
        EXPECT_EQ(state.status, kVisaAborted) << "the read must end when its session is closed";
    });
    const auto awaitRead = [this] {
        while (m_standIn.TakeLog().find("viRead(") == std::string::npos)
            ThSleep(1);
        while (!m_standIn.Reads())
            ThSleep(1);
    };
    awaitRead();
    for (int32_t i = 0; i < 2; i++) {
        VisaEndCallsForResets();
        awaitRead();  // waits until the library reads again
        EXPECT_TRUE(IsOpen(refnum));
    }
    setWaiting({{.clump = &stopped, .wasTold = true}});
    VisaEndCallsForResets();
    EXPECT_FALSE(IsOpen(refnum)) << "a call that doesn't end when told must lose its session";
    reading.Join();
    setWaiting({});
}

TEST(VisaWithoutLibrary, SaysSo)
{
    const StartedClasses classes;
    EXPECT_EQ(InitExtCode(), kNoErr);
    EXPECT_EQ(VisaMgrInit(), kNoErr);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(VisaInitRM(), kVisaNoLibrary);
    EXPECT_EQ(VisaClose(nullptr), kVisaNoLibrary);
    VisaMgrUninit();
}
