// Sessions of outside libraries behind references that are copied with their session: whoever sees or passes one has his own.
#include "engine/support/ClientEngine.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "objects/sessions/GMSession.h"
#include "server/refs/KQRef.h"
#include "types/core/variants/JqVariant.h"

class CopiedSessions : public ClientEngine {
protected:
    enum Terminal : int32_t { kGiven, kColour, kSeen, kMade };
    enum Count { kOpen, kMistakes };

    void SetUp() override
    {
        ClientEngine::SetUp();
        InstallModule("slides.out");
        ASSERT_EQ(LoadExternalLib("slides.out", &m_library), kNoErr);
        ASSERT_EQ(LoadExternalFunc("slide_count", &m_library, reinterpret_cast<void**>(&m_count)), kNoErr);
        ASSERT_EQ(LoadExternalFunc("slide_look", &m_library, reinterpret_cast<void**>(&m_look)), kNoErr);
    }
    void TearDown() override
    {
        EXPECT_EQ(m_count(kMistakes), 0);
        UnloadExternalLib(m_library);
        ClientEngine::TearDown();
    }
    int32_t ColourOf(const RefObject* slide)
    {
        uint32_t session = 0;
        EXPECT_EQ(GMCookieToSesn(slide, &session, nullptr), kNoErr);
        return m_look(session);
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
        EXPECT_EQ(Get(unit, kSeen), 10 * (run - 1)) << Lines();
        RefObject* slide = Get<RefObject*>(unit, kMade);
        EXPECT_EQ(ColourOf(slide), 10 * run);
        Set(unit, kGiven, slide);
        EXPECT_EQ(GMDisposeSesnInternal(&slide), kNoErr);
    }
    RemoveUnit(unit);
    EXPECT_EQ(m_count(kOpen), 0);
}

// Who looks at a panel again and again opens none.
TEST_F(CopiedSessions, AreNotOpenedForClientsWhoLook)
{
    constexpr int32_t kRead = 1052, kReadFlat = 1010;
    Gexon* const unit = Load("slides.kq");
    Set(unit, kColour, 7);
    RunToEnd(unit);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    const int32_t before = m_count(kOpen);
    AutoDSHandle<LStrHandle> name(NewLStrFromStdString("made"));
    for (int32_t look = 0; look < 5; look++) {
        JqVariant variant;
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
        EXPECT_TRUE(StdStringFromLStr(flat).ends_with(std::string("\0\0\0\7", 4)));
    }
    EXPECT_EQ(m_count(kOpen), before);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}
