/*
 * Checks the service that sets up the engine's own contexts and takes them down again. Init
 * creates four named contexts and then opens the apps listed in AutoLaunchApps; Uninit removes
 * what is there, even contexts that are still held. Both work on the global lists and pointers, so
 * ExpectNothingLeft looks at these after a stop or a failed start. Preferences must be written
 * before Init, which reads them.
 */
#include "TestUnits.h"
#include "ContextTesting.h"
#include "context/ContextHelpers.h"
#include "context/ContextLists.h"
#include "context/ContextNotify.h"
#include "context/ContextService.h"
#include "context/ContextSupport.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// Lists the names in the order of the context list, which shows the order of opening.
std::vector<std::string> ContextNames()
{
    std::vector<std::string> names;
    for (ContextListIter context; context.GetContext(); context.NextContext())
        names.emplace_back(JQContextGetName(context.GetContext()));
    return names;
}

// Not derived from ContextTest, because that fixture creates the system and the local node itself,
// and here this is the work of the service.
class ContextServiceTest : public testing::Test {
protected:
    void ExpectNothingLeft()
    {
        ContextLists& lists = TheContextLists();
        EXPECT_TRUE(lists.contexts.empty() && lists.nodes.empty() && lists.systems.empty());
        // The casts give pointers of different types a common one, so that they fit into a single
        // list.
        for (const void* global : {(void*)gMyComputerJQContext, (void*)gNoKQsInThisContext, (void*)gEditorJQContext,
                                   (void*)gAutoLaunchKQsJQContext, (void*)gLocalHost, (void*)gFPJQSystem, (void*)gTargetsDir})
            EXPECT_EQ(global, nullptr);
    }
    std::vector<std::string> Warnings()
    {
        std::vector<std::string> texts;
        // Take also empties the log, so the result covers the lines since the last call. Lines
        // below kDWarnInternal are left out.
        for (const DebugLine& line : m_lines.Take())
            if (line.severity >= kDWarnInternal)
                texts.push_back(line.text);
        return texts;
    }

    TestApp m_app;
    SettingsServices m_settings;
    DebugLines m_lines;
    Provided<IJQMain, TestMain> m_main;
    IServiceObject& m_service = *GetContextService();
};

TEST_F(ContextServiceTest, StartsAndStopsManyTimes)
{
    // Repeated so that something left behind by one round would show up in the next or in the
    // warnings at the end.
    for (int i = 0; i < 100; i++) {
        ASSERT_EQ(m_service.Init(), kNoErr);
        ASSERT_EQ(ContextNames().size(), 4u);
        ASSERT_EQ(m_service.Uninit(), kNoErr);
        ExpectNothingLeft();
    }
    EXPECT_THAT(Warnings(), IsEmpty());
}

TEST_F(ContextServiceTest, NamesItsContextsAndTheirPort)
{
    PutPrefs("[jqrt]\nserver.tcp.port=99\n");
    EXPECT_EQ(m_service.Init(), kNoErr);
    EXPECT_THAT(ContextNames(), ElementsAre("Main Application Instance", "FQ.JQ.NoKQs", "FQ.JQ.Editor", "FQ.JQ.AutoLaunch"));
    EXPECT_EQ(gMyComputerJQContext->Config().tcpPort, 99);
    EXPECT_EQ(gNoKQsInThisContext->Flags(), kPrivateContext | kPrivateButAllowSaveChanges);
    JQContext* const main = gMyComputerJQContext;
    // A second Init succeeds and keeps the existing contexts. The calls aren't counted: one Uninit
    // is enough, as the changed port after the next Init shows.
    EXPECT_EQ(m_service.Init(), kNoErr);
    EXPECT_EQ(gMyComputerJQContext, main);
    EXPECT_EQ(m_service.Uninit(), kNoErr);

    PutPrefs("[jqrt]\n");
    EXPECT_EQ(m_service.Init(), kNoErr);
    EXPECT_EQ(gMyComputerJQContext->Config().tcpPort, kDefaultServerPort);
    EXPECT_EQ(m_service.Uninit(), kNoErr);
}

// The apps are opened from the last to the first. A faulty one doesn't stop the others from being opened.
TEST_F(ContextServiceTest, OpensTheAppsThatStartByThemselves)
{
    // The stream is a temporary, so the file is closed and complete when the statement ends.
    auto put = [](const char* name, const char* settings) { std::ofstream(RootFolder() + "/c/" + name) << "[jqrt]\n" << settings; };
    put("a.ini", "url=\"Cell A\"\n");
    put("b.ini", "url=\"FQ.JQ.Editor\"\n");
    put("c.ini", "server.tcp.port=7\n");
    // Of the five entries two lead to new contexts, which makes six with the engine's own four:
    // c.ini, which names no url and gets an untitled name, and a.ini.
    PutPrefs("[jqrt]\nAutoLaunchApps=\"/c/a.ini;rel.ini;/c/b.ini;/c/missing.ini;/c/c.ini\"\n");
    EXPECT_EQ(m_service.Init(), kNoErr);
    const auto names = ContextNames();
    ASSERT_EQ(names.size(), 6u);
    // c.ini is the last entry and is opened first, so its context comes before "Cell A".
    EXPECT_THAT(names[4], testing::StartsWith("AppInstance Untitled"));
    EXPECT_EQ(names[5], "Cell A");
    EXPECT_EQ(gLocalHost->FindJQContext(PText(names[4]))->Config().tcpPort, 7);
    // The order again follows the list backwards: the second warning is for the relative path
    // rel.ini.
    EXPECT_THAT(Warnings(), ElementsAre(testing::HasSubstr("cannot be opened: error 1426"), testing::HasSubstr("has a bad path type")));

    // When a connection that used such a context ends, the context is closed.
    {
        // The interface has usable default methods and serves as its own fake. It is declared
        // before the holder, so it is still installed when the holder's destructor lets go of the
        // context.
        Provided<IAppServerExec, IAppServerExec> server;
        ContextRefHolder holder;
        holder.Attach(gLocalHost->FindJQContext(PText("Cell A")));
    }
    EXPECT_EQ(ContextNames().size(), 5u);
    EXPECT_EQ(m_service.Uninit(), kNoErr);
    ExpectNothingLeft();
}

TEST_F(ContextServiceTest, AStartThatFailsLeavesNothing)
{
    // Static because the lambda below captures nothing; the value is set afresh for each run.
    static int left;
    static std::vector<std::string> log;
    left = 2;
    // With left = 2 the first two behaviours start well and the third fails with 77, so Init has
    // to undo contexts that were already complete.
    gNewDefaultExecBehavior = [] { return static_cast<TargetExecBehavior*>(new TestBehavior(&log, left-- > 0 ? 0 : 77)); };
    EXPECT_EQ(m_service.Init(), 77);
    gNewDefaultExecBehavior = nullptr;
    ExpectNothingLeft();
    // After the failure a new start must work as if the first had not happened.
    EXPECT_EQ(m_service.Init(), kNoErr);
    EXPECT_EQ(m_service.Uninit(), kNoErr);
}

TEST_F(ContextServiceTest, StopsInSpiteOfWhatIsStillHeld)
{
    Provided<IGexon, TestUnits> units;
    Provided<IKQStuff, TestCleanUp> cleanUp;
    EXPECT_EQ(m_service.Init(), kNoErr);
    // A running unit in the main context must not hold up the stop either.
    TestUnit unit(gMyComputerJQContext, kKQActive);
    // The error pointer may be null when the caller doesn't want the code.
    JQContext* forgotten = OpenJQContextUnder(nullptr, PText("Forgotten"), kPlainContext, kContextOpen, false, nullptr, 1, nullptr);
    JQContext* busy = OpenJQContextUnder(nullptr, PText("Busy"), kPlainContext, kContextOpen, false, nullptr, 1, nullptr);
    // This reference outlives the ReleaseRef below, so the context is still open when the service
    // stops.
    busy->AddAppServerIncDecMethodRefCount();
    busy->ReleaseRef();
    m_lines.Take();
    EXPECT_EQ(m_service.Uninit(), kNoErr);
    // The two are "Forgotten", whose reference was not released, and "Busy", which a server method
    // still holds.
    EXPECT_THAT(Warnings(), Contains("2 JQContext(s) leaks"));
    EXPECT_FALSE(JQContext::IsValidContext(busy));
    EXPECT_FALSE(JQContext::IsValidContext(forgotten));
    EXPECT_EQ(std::string(JQContextGetName(forgotten)), "Forgotten") << "the context's name must remain readable for code that still holds it";
}

// Clients may ask any context to close with its last unit. The engine's own contexts must ignore it: they are often empty, but needed.
TEST_F(ContextServiceTest, ItsOwnContextsNeverCloseByThemselves)
{
    Provided<IGexon, TestUnits> units;
    EXPECT_EQ(m_service.Init(), kNoErr);
    for (JQContext* context : {gMyComputerJQContext, gNoKQsInThisContext, gEditorJQContext, gAutoLaunchKQsJQContext}) {
        context->SetFlag(kCloseWhenLastUnitLeaves, true);
        CntxtNotifyObservers(context, kContextKQRemoved);
    }
    // No close was posted, although the flag is set and the contexts have no units.
    EXPECT_EQ(m_main.RunPosted(), 0);
    EXPECT_EQ(ContextNames().size(), 4u);
    EXPECT_EQ(m_service.Uninit(), kNoErr);
}

TEST_F(ContextServiceTest, TheUnitsOfABuiltAppAreRemembered)
{
    Provided<IGexon, TestUnits> units;
    Provided<IKQStuff, TestCleanUp> cleanUp;
    EXPECT_EQ(m_service.Init(), kNoErr);
    TestUnit unit(gMyComputerJQContext, kKQIdle);
    // Collecting twice must record the unit once: the first Remove below finds it, the second
    // doesn't.
    for (int i = 0; i < 2; i++)
        CollectTopLevelKQsInDark(gMyComputerJQContext);
    JQContextInDarkHelper& dark = *gMyComputerJQContext->InDark();
    EXPECT_TRUE(dark.Remove(unit.AsKQ()));
    EXPECT_FALSE(dark.Remove(unit.AsKQ()));
    EXPECT_FALSE(dark.HasUnits());
    EXPECT_EQ(m_service.Uninit(), kNoErr);
}

}  // namespace
