/*
 * Opens units in an engine inside the test's process, either by posting an open-document event
 * that the main event procedure handles or by calling OpenDocumentList. The tests then look a unit
 * up by the identity made from its path, which shows whether it was loaded and from where. Units
 * that were loaded are removed again by the test.
 */
#include "app/events/OpenDocument.h"
#include "app/AppInfo.h"
#include "app/events/MainEvents.h"
#include "app/events/PostEvents.h"
#include "context/ContextApi.h"
#include "engine/support/StartedEngine.h"
#include "support/DebugLines.h"
#include "support/PrefFile.h"
#include "support/UnitFiles.h"

namespace {

class OpenDocumentTest : public StartedEngine {
protected:
    // The preferences and parts.ini are written before the engine starts, and the event procedure
    // is set before the application's steps run. TearDown goes the other way round.
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs("[jqrt]\nenableFileRedirection=True\n");
        std::filesystem::create_directories(Root("/c/fq-rt/ComponentSpecifications"));
        std::ofstream(Root("/c/fq-rt/ComponentSpecifications/parts.ini")) << "[jqrt]\nReplacePath=/c/parts\n";
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
        ASSERT_EQ(m_app.Start(), kNoErr) << m_app.FailedStep();
    }
    void TearDown() override
    {
        m_app.Stop();
        StartedEngine::TearDown();
    }

    static std::string Root(const std::string& path) { return RootFolder() + path; }
    static PathRef At(const std::string& path) { return PathRef(path, PathRef::kStringUnix); }
    static void PutUnit(const std::string& path) { std::filesystem::copy_file(std::string(UNIT_FILES) + "/hello.kq", Root(path)); }
    // Gives null when no unit with this path is loaded.
    static Gexon* Loaded(const std::string& path)
    {
        const PathRef place = At(path);
        return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&place, GetMyComputerJQContext()));
    }
    // Dispatches the queue at once, so the effect of the event can be checked as soon as this
    // returns.
    static void Post(const PathRef& path, JQContext* context = nullptr)
    {
        WEvent event;
        event.what = kWEventOpenDocument;
        event.window = wAPPWIND;
        ASSERT_EQ(path.CopyToPath(&event.document.path), kNoErr);
        event.document.context = context;
        ASSERT_EQ(WPostEvent(event, false, 0), kNoErr);
        WDispatchQueuedEvents();
    }

    DebugLines m_lines;

private:
    StartSequence m_app{AppSteps()};
};

}  // namespace

TEST_F(OpenDocumentTest, AnEventOpensTheFileThatThePathLeadsTo)
{
    PutUnit("/c/fq-rt/moved.kq");
    PutUnit("/c/near.kq");
    // The first path lies under the ReplacePath of parts.ini and leads to the folder above that
    // file's own. The bare names are found in /c and in the engine's folder.
    struct { PathRef path; const char* opened; } const cases[] = {
        {At("/c/parts/moved.kq"), "/c/fq-rt/moved.kq"}, {At("near.kq"), "/c/near.kq"}, {At("moved.kq"), "/c/fq-rt/moved.kq"}};
    for (const auto& c : cases) {
        // Without this check a unit left from an earlier case could pass for the one just opened.
        ASSERT_FALSE(Loaded(c.opened));
        Post(c.path);
        Gexon* const unit = Loaded(c.opened);
        ASSERT_TRUE(unit) << c.opened << testing::PrintToString(m_lines.Take());
        EXPECT_TRUE(unit->m_identity.GetPath()->IsEqual(At(c.opened), kExactCase));
        RemoveUnit(unit);
    }
    Post(At("/c/none.kq"));
    // The pointer is not a context at all. The file exists and was opened in the loop above, so
    // only the context can keep it from loading.
    Post(At("/c/near.kq"), reinterpret_cast<JQContext*>(&m_lines));
    EXPECT_FALSE(Loaded("/c/near.kq"));
}

TEST_F(OpenDocumentTest, AListIsOpenedDespiteErrors)
{
    PutUnit("/c/last.kq");
    std::ofstream(Root("/c/text.txt")) << "no unit";
    // The good unit stands last, so it is loaded only if the list goes on after both errors, while
    // the call still reports one.
    EXPECT_EQ(OpenDocumentList({At("/c/text.txt"), At("/c/none.kq"), At("/c/last.kq")}, GetMyComputerJQContext()), kNotSupportedErr);
    Gexon* const unit = Loaded("/c/last.kq");
    ASSERT_TRUE(unit);
    RemoveUnit(unit);
}
