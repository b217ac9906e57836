// References to sessions of outside libraries are copied with their session, so that each program or client has a session of its own.
#include "engine/support/PanelClients.h"
#include "exec/panel/DCOCopy.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "objects/sessions/GMSession.h"
#include "server/methods/PanelValues.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"

// Runs units that make and look at slides, which are sessions of the library slides.out, and
// counts the sessions that are open afterwards. Each slide has a colour, so a test can tell by
// ColourOf whether a reference still leads to the slide it expects. References are passed on
// through terminals, variants, flattened data, calling units and viewers. A count that stays the
// same over repeated rounds, and is 0 once the unit is gone, shows that each copy was ended. SetUp
// must load the library before the tests use its functions, and TearDown asks it for mistakes
// before unloading it.
class CopiedSessions : public PanelClientsOfTheEngine {
protected:
    enum Terminal : int32_t { kGiven, kColour, kSeen, kMade };
    enum Count { kOpen, kMistakes };

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        InstallModule("slides.out");
        ASSERT_EQ(LoadExternalLib("slides.out", &m_library), kNoErr);
        ASSERT_EQ(LoadExternalFunc("slide_count", &m_library, reinterpret_cast<void**>(&m_count)), kNoErr);
        ASSERT_EQ(LoadExternalFunc("slide_look", &m_library, reinterpret_cast<void**>(&m_look)), kNoErr);
    }
    void TearDown() override
    {
        // Must come before the library is unloaded, because m_count points into it.
        EXPECT_EQ(m_count(kMistakes), 0);
        UnloadExternalLib(m_library);
        PanelClientsOfTheEngine::TearDown();
    }
    // Asks the library itself by the session's number, so the colour comes from the session and
    // not from anything kept in the reference.
    int32_t ColourOf(const RefObject* slide)
    {
        uint32_t session = 0;
        EXPECT_EQ(GMCookieToSesn(slide, &session, nullptr), kNoErr);
        return m_look(session);
    }

    // Passes each argument by its address.
    static void Call(uint32_t ref, int32_t method, std::initializer_list<void*> data)
    {
        // The call gets a bare pointer into this vector, which therefore has to live until the
        // call returns. A null in the list becomes a parameter whose data is null.
        std::vector<JQObjParamRec> parameters(data.size());
        std::ranges::transform(data, parameters.begin(), [](void* datum) { JQObjParamRec parameter; parameter.data = datum; return parameter; });
        EXPECT_EQ(KQRefDoMethod(ref, {.method = method, .count = int32_t(data.size()), .parameters = parameters.data(), .caller = kLocalCaller}), kNoErr);
    }

    ExtLib_t* m_library = nullptr;
    int32_t (*m_count)(Count) = nullptr;
    int32_t (*m_look)(uint32_t session) = nullptr;
};

TEST_F(CopiedSessions, OutliveTheProgramsRun)
{
    Gexon* const unit = Load("slides.kq");
    ASSERT_FALSE(unit->IsBad()) << Lines();
    for (int32_t run = 1; run <= 5; run++) {
        Set(unit, kColour, 10 * run);
        RunToEnd(unit);
        // Each run sees the slide that the run before it has made: run 1 was given none and sees
        // 0, run 2 makes colour 20 and sees 10.
        EXPECT_EQ(Get(unit, kSeen), 10 * (run - 1)) << Lines();
        RefObject* slide = Get<RefObject*>(unit, kMade);
        EXPECT_EQ(ColourOf(slide), 10 * run);
        Set(unit, kGiven, slide);
        // The test gives up its own reference before the next run starts. That run can see the
        // colour only if the terminal has a session of its own.
        EXPECT_EQ(GMDisposeSesnInternal(&slide), kNoErr);
    }
    RemoveUnit(unit);
    EXPECT_EQ(m_count(kOpen), 0);
}

// A client that reads a panel again and again opens no further sessions.
TEST_F(CopiedSessions, AreNotOpenedForClientsWhoLook)
{
    constexpr int32_t kRead = 1052, kReadFlat = 1010;
    Gexon* const unit = Load("slides.kq");
    Set(unit, kColour, 7);
    RunToEnd(unit);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    // Taken after the run, so that the sessions that the unit itself holds are part of the number
    // to compare with.
    const int32_t before = m_count(kOpen);
    AutoDSHandle<LStrHandle> name(NewLStrFromStdString("made"));
    for (int32_t look = 0; look < 5; look++) {
        JqVariant variant;
        // The method takes the address of a pointer to the variant, not that of the variant.
        JqVariant* slot = &variant;
        JQObjParamRec parameters[2];
        parameters[0].data = &slot, parameters[1].data = name.Slot();
        ASSERT_EQ(KQRefDoMethod(ref, {.method = kRead, .count = 2, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
        RefObject* slide = nullptr;
        ASSERT_EQ(variant.GetContents(&slide, variant.GetType()), kNoErr);
        EXPECT_EQ(ColourOf(slide), 7);
        AutoDSHandle<LStrHandle> flat;
        parameters[0].data = flat.Slot();
        ASSERT_EQ(KQRefDoMethod(ref, {.method = kReadFlat, .count = 2, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
        // The flattened slide ends with its colour as a four-byte number, highest byte first. The
        // length 4 is given because the literal contains zero bytes, at which the string would
        // otherwise end.
        EXPECT_TRUE(StdStringFromLStr(flat).ends_with(std::string("\0\0\0\7", 4)));
    }
    EXPECT_EQ(m_count(kOpen), before);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

TEST_F(CopiedSessions, AreNotOpenedForOutsideCodeThatLooks)
{
    Gexon* const unit = Load("slides.kq");
    Set(unit, kColour, 7);
    RunToEnd(unit);
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    const int32_t before = m_count(kOpen);
    // Reads the same terminal twice, first the value that the code works with, then the one that
    // the panel shows. Neither look may open a session.
    for (const bool ofCode : {true, false}) {
        JqVariant variant;
        JqVariant* slot = &variant;
        ASSERT_EQ(GetCtlValueVariant(dataSpace, DSFPElement(dataSpace->Header(), kMade), ofCode, &slot), kNoErr);
        RefObject* slide = nullptr;
        ASSERT_EQ(variant.GetContents(&slide, variant.GetType()), kNoErr);
        EXPECT_EQ(ColourOf(slide), ofCode ? 0 : 7) << "the program's own slide must end with its run, and that of the panel remain";
    }
    EXPECT_EQ(m_count(kOpen), before);
}

TEST_F(CopiedSessions, EndWithTheCallerThatGotThem)
{
    enum { kColourOfCaller, kSeenByCaller };
    // The called unit is only placed in the folder, before the unit that is run here is loaded.
    Place("slides.kq");
    Gexon* const unit = Load("lectures.kq");
    ASSERT_FALSE(unit->IsBad()) << Lines();
    for (int32_t run = 1; run <= 3; run++) {
        Set(unit, kColourOfCaller, 10 * run);
        RunToEnd(unit);
        // Here the caller sees the slide of the same run: 10, then 20, then 30.
        EXPECT_EQ(Get(unit, kSeenByCaller), 10 * run) << Lines();
    }
    RemoveUnit(unit);
    EXPECT_EQ(m_count(kOpen), 0);
}

TEST_F(CopiedSessions, EndWhenClientsSetOthers)
{
    constexpr int32_t kWriteFlat = 1009, kReadFlat = 1010;
    Gexon* const unit = Load("slides.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    Set(unit, kColour, 7);
    RunToEnd(unit);
    AutoDSHandle<LStrHandle> made(NewLStrFromStdString("made")), given(NewLStrFromStdString("given"));
    AutoDSHandle<LStrHandle> flat;
    AutoDSHandle<UHandle> type;
    // Reads the flattened slide and its type once. All rounds below write these same bytes, so
    // each of them has to lead to a slide of colour 7.
    Call(ref, kReadFlat, {flat.Slot(), made.Slot(), type.Slot()});
    int32_t before = 0;
    for (int32_t round = 0; round < 5; round++) {
        Call(ref, kWriteFlat, {nullptr, given.Slot(), type.Slot(), flat.Slot()});
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kSeen), 7) << Lines();
        // In the first round the terminal had no slide yet that could be replaced. From the second
        // on each write replaces one, so the count must stand still: if one session were left
        // behind each time, the last round would end with three more.
        if (round == 1)
            before = m_count(kOpen);
    }
    EXPECT_EQ(m_count(kOpen), before);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);  // also removes the unit
    EXPECT_EQ(m_count(kOpen), 0);
}

TEST_F(CopiedSessions, LeaveAClientItsOwn)
{
    constexpr int32_t kWrite = 1051;
    Gexon* const unit = Load("slides.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    Set(unit, kColour, 7);
    RunToEnd(unit);
    DSHeader* const header = unit->m_execution.dataBlock->Header();
    // The session is registered with the very type of the terminal into which it is written later.
    const TDR type = DCOValueType(header, DSFPElement(header, kMade));
    uint32_t (*make)(int32_t colour) = nullptr;
    ASSERT_EQ(LoadExternalFunc("slide_make", &m_library, reinterpret_cast<void**>(&make)), kNoErr);
    RefObject* own = nullptr;
    {
        const ThMutexHolder hold(gRefObjMutex);
        // The reference is registered with kNoCleanup, and the test ends it itself in its last
        // lines.
        ASSERT_EQ(GMRegisterSesnTDR(nullptr, make(5), 0, &own, type, kNoCleanup, nullptr), kNoErr);
    }
    JqVariant variant;
    JqVariant* given = &variant;
    EXPECT_EQ(variant.SetContents(&own, type), kNoErr);
    AutoDSHandle<LStrHandle> made(NewLStrFromStdString("made"));
    // Each write puts the client's slide into the terminal "made", and the run then replaces it
    // there with a slide of colour 8 or 9. The client's own slide must survive that with its
    // colour 5.
    for (int32_t colour = 8; colour < 10; colour++) {
        Call(ref, kWrite, {nullptr, made.Slot(), &given});
        Set(unit, kColour, colour);
        RunToEnd(unit);
        EXPECT_EQ(ColourOf(own), 5);
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);  // also removes the unit
    EXPECT_EQ(ColourOf(own), 5);
    EXPECT_EQ(GMDisposeSesnInternal(&own), kNoErr);
    // The variant still exists here, so it must not keep a session open either.
    EXPECT_EQ(m_count(kOpen), 0);
}

TEST_F(CopiedSessions, EndWhenViewersSetOthers)
{
    Gexon* const unit = Load("slides.kq");
    Set(unit, kColour, 7);
    RunToEnd(unit);
    PanelClient& viewer = Connect();
    const uint32_t ref = Open(viewer, "slides.kq");
    viewer.SayOf(ref, kFPClientDownloadKQAck);
    std::string slide;
    // Reads on until the unit's state arrives and keeps the slide as the engine has sent it, to
    // send the same bytes back later.
    for (PanelClient::Message message = viewer.HearOfUnits(); message.header.opCode != kFPKQState; message = viewer.HearOfUnits())
        if (message.header.opCode == kFPControlValue && message.header.args[0] == kMade)
            slide = message.data;
    viewer.SayOf(ref, kFPRequestControl);
    int32_t before = 0;
    for (int32_t round = 0; round < 5; round++) {
        viewer.SayOf(ref, kFPSetControlValues, slide, {kGiven, uint32_t(slide.size()), 0});
        viewer.SayOf(ref, kFPRun);
        // Skips the states that are reported before the unit is idle again, since the terminals
        // are read only after the run.
        while (true)
            if (const PanelClient::Message message = HearUntil(viewer, kFPKQState); message.header.args[1] == kKQIdle)
                break;
        EXPECT_EQ(Get(unit, kSeen), 7) << Lines();
        if (round == 1)
            before = m_count(kOpen);
    }
    EXPECT_EQ(m_count(kOpen), before);
    // Destroys the client, so the reference "viewer" must not be used from here on.
    m_clients.clear();
    RunUntil([] { return AllFPConnections().empty(); });  // the unit is unloaded with its last viewer
    EXPECT_EQ(m_count(kOpen), 0);
}
