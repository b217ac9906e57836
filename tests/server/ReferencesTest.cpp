/*
 * Checks that references to applications, units and targets end exactly once, also when a thread,
 * a running call or the end of their application comes in between. A reference made by NewKQRefObj
 * has a gate that counts its calls. When it has been released and the last call is over, the
 * application's Release is called, which deletes it in FakeApp. The fixture creates the jars and
 * the mutex that this needs, and its destructor requires empty jars, so each test has to end
 * whatever it makes. Some tests use the real ThisApp instead of the fake.
 */
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "server/AppServerExec.h"
#include "server/AsyncRef.h"
#include "server/JQTargetRef.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "types/kinds/TestDatum.h"
#include "units/KQFactory.h"
#include "units/KQKinds.h"
#include <atomic>
#include <thread>

namespace {

// Plays an application of another engine, which only has to release references.
class FakeApp : public AppRefCore {
public:
    explicit FakeApp(JQContext* context) : AppRefCore(context), ref(NewAppRef()) {}
    const uint32_t ref;
    int released = 0;
    void End() { m_hasEnded = true; }

    // Has to delete the reference itself, as the caller leaves this to the application. The
    // counter tells the tests when, and how often, a release got this far.
    MgErr Release(KQRef* kqRef) override
    {
        released++;
        EXPECT_TRUE(DeleteKQRefObj(kqRef));
        return kNoErr;
    }

    using Properties = const PropertyCall&;
    using Method = const JQMethCallRec&;
    // Most of the other requests answer 1, so a test that expects kNoErr fails if its request ends
    // up in one of them.
    MgErr GetRefByName(uint32_t, const QualifiedName&, const KQRefRequest&, KQRef**, GetKQAsyncRef**) override { return 1; }
    MgErr GetRefByPath(uint32_t, ConstPath, const KQRefRequest&, KQRef**, GetKQAsyncRef**) override { return 1; }
    void CheckKQRefObj(KQRef*) override {}
    MgErr KQAttrVector(KQRef*, Properties, VectorOutcome*) override { return 1; }
    MgErr AppAttrVector(uint32_t, Properties, VectorOutcome*) override { return 1; }
    // Returns the number of the method as its error, which lets a test see what was asked for.
    MgErr KQDoMethod(KQRef*, Method call, MethodOutcome*) override { return call.method; }
    MgErr AppDoMethod(uint32_t, Method, MethodOutcome*) override { return 1; }
    MgErr GetObjRef(uint32_t, uint32_t, const TDR&, int32_t, LStrHandle, _LStrArray**, int32_t, LStrHandle, uint32_t, JQObjRef**, std::string*,
                    GetObjAsyncRef**) override { return 1; }
    MgErr ReleaseAppRef(uint32_t appRef) override { return FreeAppRef(appRef); }
    // Only reports the count and deletes nothing, since the tests themselves own most of these
    // objects.
    int32_t DieIfUnreferenced() override { return NumAppRefs(); }
    MgErr ReleaseObjRef(JQObjRef*) override { return 1; }
    MgErr DestroyObjRef(JQObjRef*) override { return 1; }
    MgErr ReleaseProjRef(ProjRef*) override { return 1; }
    MgErr DestroyProjRef(ProjRef*) override { return 1; }
    MgErr ReleaseJQTargetRef(JQTargetRef*) override { return 1; }
    MgErr DestroyJQTargetRef(JQTargetRef*) override { return 1; }
    MgErr ObjAttrVector(JQObjRef*, int32_t, Properties, VectorOutcome*) override { return 1; }
    MgErr ObjDoMethod(JQObjRef*, int32_t, Method, MethodOutcome*) override { return 1; }
    MgErr TypeCastObjRef(JQObjRef*, const TDR&, const TDR&, int32_t, PStr**, PStr, TypeCastAsyncRef**) override { return 1; }
    MgErr ProjAttrVector(ProjRef*, int32_t, Properties, VectorOutcome*) override { return 1; }
    MgErr ProjDoMethod(ProjRef*, int32_t, Method, MethodOutcome*) override { return 1; }
    MgErr TypeCastProjRef(ProjRef*, const TDR&, const TDR&, int32_t, PStr**, PStr, TypeCastAsyncRef**) override { return 1; }
    MgErr TypeCastKQRef(KQRef*, const TDR&, const TDR&, int32_t, PStr**, PStr, TypeCastAsyncRef**) override { return 1; }
    MgErr JQTargetAttrVector(JQTargetRef*, int32_t, Properties, VectorOutcome*) override { return 1; }
    MgErr JQTargetDoMethod(JQTargetRef*, int32_t, Method, MethodOutcome*) override { return 1; }
    MgErr TypeCastJQTargetRef(JQTargetRef*, const TDR&, const TDR&, int32_t, PStr**, PStr, TypeCastAsyncRef**) override { return 1; }
    bool Equal(const AppRefCore* other) const override { return other == this; }
    bool IsThisApp() const override { return false; }
    void DPrintfAppRef(const char*, ...) const override {}
};

class References : public ContextTest {
protected:
    References() : m_context(Open("Refs"))
    {
        EXPECT_EQ(gAppRefJar.Create() | gKQRefJar.Create() | JQTargetRefJarInit() | ThMutexCreate(&gKQRefMutex, "gKQRefMutex"), kNoErr);
    }
    ~References() override
    {
        // Sizes can't be negative, so a sum of 0 means that all three jars are empty.
        EXPECT_EQ(gAppRefJar.Size() + gKQRefJar.Size() + gJQTargetRefJar.Size(), 0);
        gAppRefJar.Dispose(), gKQRefJar.Dispose(), JQTargetRefJarUninit();
        // The global pointer is cleared before the mutex is destroyed, so it never points to a
        // mutex that is gone.
        ThMutexDestroy(std::exchange(gKQRefMutex, nullptr));
        CloseJQContextObj(&m_context), m_main.RunPosted();
    }

    AlignedTypes m_types;
    JQContext* m_context;
};

TEST_F(References, ApplicationRefnumsEndOnce)
{
    ThisApp app(m_context);
    const uint32_t ref = app.CreateJQAppReference();
    EXPECT_EQ(ResolveJQAppRef(ref), &app);
    // The application's own reference isn't counted, only the one that was just made.
    EXPECT_EQ(app.NumAppRefs(), 1);
    EXPECT_EQ(JQAppRefRelease(app.GetSelfRef()), kNoErr) << "releasing the application's own reference must have no effect";
    EXPECT_EQ(ResolveJQAppRef(app.GetSelfRef()), &app);
    EXPECT_EQ(app.ReleaseAppRef(0), kBadAppRefErr);
    EXPECT_EQ(JQAppRefRelease(ref), kNoErr);
    // The number is gone from the jar by now, and the error differs from the one that the
    // application itself gives for 0.
    EXPECT_EQ(JQAppRefRelease(ref), kArgErr);
    EXPECT_EQ(app.NumAppRefs(), 0);
    EXPECT_NE(app.CreateJQAppReference(), 0u);  // isn't released here: the end of the application has to do it
}

// A program releases the last refnum of an application on its thread, while the main loop wants to delete the application.
TEST_F(References, AnApplicationStaysWhileAThreadReleasesIt)
{
    struct SlowApp final : FakeApp {
        using FakeApp::FakeApp;
        bool IsThisApp() const override { return true; }
        MgErr ReleaseAppRef(uint32_t appRef) override
        {
            releases = true;
            releases.notify_one();
            // Keeps the program's thread in the middle of the release until the test lets it go
            // on. If the flag is set already, wait returns at once, so it doesn't matter which
            // side is first.
            mayGoOn.wait(false);
            return FreeAppRef(appRef);
        }
        std::atomic<bool> releases = false, mayGoOn = false;
    };
    JQContext* context = Open("Guest");
    // CloseJQContextObj gets the address of the other pointer, so this copy is kept for asking
    // about the context afterwards.
    JQContext* const closed = context;
    SlowApp app(context);
    std::jthread program([&] { EXPECT_EQ(JQAppRefRelease(app.ref), kNoErr); });
    // Closing must not begin before the thread is inside ReleaseAppRef, or the test would miss the
    // case it is about.
    app.releases.wait(false);
    CloseJQContextObj(&context);
    m_main.RunPosted();
    // The main loop has had its chance to delete the context, but must put it off while the
    // release is under way.
    EXPECT_TRUE(JQContext::IsValidContext(closed));
    app.mayGoOn = true;
    app.mayGoOn.notify_one();
    // Only after the thread has left the release may the next round of the main loop delete the
    // context.
    program.join();
    m_main.RunPosted();
    EXPECT_FALSE(JQContext::IsValidContext(closed));
}

TEST_F(References, AnApplicationMayEndWithAnAnswer)
{
    class Request final : public MethAsyncRef {
    public:
        Request(AppRefCore* app, int32_t* answers) : MethAsyncRef(app, 1, 0, 0, nullptr)
        {
            uDat = answers;
            // A lambda without captures can be used as a plain callback, so the counter has to
            // come through uDat. The first answer already marks the application as ended, while
            // two more requests are waiting.
            cbak = [](MethAsyncRef* ref, void* count) {
                ++*static_cast<int32_t*>(count);
                static_cast<FakeApp*>(ref->apro)->End();
            };
        }
        const char* GetClassString() const override { return "Request"; }
    };
    // Nobody deletes this object here: it has to go by itself once the last request is answered.
    // The pointer must not be used after AwakenAllSleepers.
    auto* const app = new FakeApp(m_context);
    int32_t answers = 0;
    for (int32_t i = 0; i < 3; i++)
        AddAsyncRef(new Request(app, &answers));
    AwakenAllSleepers(app, kConnClosedErr, "");
    EXPECT_EQ(answers, 3) << "every waiting request must be answered";
    EXPECT_EQ(gAppRefJar.Size(), 0) << "references are left after the last request was answered";
}

TEST_F(References, CallsUnderWayDelayTheRelease)
{
    FakeApp app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    KQRef *ref = nullptr, *uncounted = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroPlain, kKQRefPlain, &ref), kNoErr);
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroIsThisMask, kKQRefUncounted, &uncounted), kNoErr);
    int32_t count = 0;
    EXPECT_TRUE(KQHasReferences(unit.get(), &count));
    // Two references exist, but the one made with kKQRefUncounted must not appear in the count.
    EXPECT_EQ(count, 1);

    // The numbers are copied because the objects are deleted in the course of the test.
    const uint32_t number = ref->selfRef, own = uncounted->selfRef;
    // Stands for a call under way. The release below succeeds and makes the number useless, but
    // released stays 0 until this call is finished.
    EXPECT_TRUE(ref->gate->AddCall());
    EXPECT_EQ(KQRefRelease(number), kNoErr);
    EXPECT_EQ(KQRefRelease(number), kBadKQRefErr) << "the reference could be released twice";
    EXPECT_EQ(KQRefAbort(number), kBadKQRefErr);
    EXPECT_EQ(app.released, 0);
    EXPECT_EQ(KQRefFinishNativeCall(number), kNoErr);  // there is no main loop to post to, so this releases it at once
    EXPECT_EQ(app.released, 1);
    EXPECT_FALSE(KQRefIsARefNum(number));
    // There is no call left to finish, so the count in the gate can't drop below zero.
    EXPECT_EQ(KQRefFinishNativeCall(number), kFailureErr);

    EXPECT_FALSE(KQHasReferences(unit.get(), nullptr));
    EXPECT_EQ(KQRefRelease(own), kNoErr) << "releasing the unit's own reference must have no effect";
    // The abort reaches the application as method 1004, and FakeApp returns that number. For the
    // released reference above it didn't get that far.
    EXPECT_EQ(KQRefAbort(own), 1004);
    // Disposing of the list also ends the unit's own reference, which a release leaves alone, so
    // released goes from 1 to 2.
    EXPECT_EQ(DisposeKQRefList(unit.get()), 0);
    EXPECT_EQ(app.released, 2);
}

// A unit with a static reference may end while another program is still calling by that reference.
TEST_F(References, OfStaticCallsStayUntilTheLastCallEnds)
{
    FakeApp app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroStaysOnRelease, kKQRefPlain, &ref), kNoErr);
    const uint32_t number = ref->selfRef;
    DataSpace* dataSpace = nullptr;
    // Two calls are counted. The first one to finish leaves one under way, so released must still
    // be 0; the second brings it to 1.
    EXPECT_TRUE(ref->gate->AddCall() && ref->gate->AddCall());
    EXPECT_EQ(KQRefDestroyMessage(number), kNoErr);
    EXPECT_EQ(KQRefFinishNativeCall(number), kNoErr);
    EXPECT_EQ(app.released, 0);
    EXPECT_EQ(KQRefPrepNativeCall(number, &dataSpace), kBadKQRefErr) << "a new call began although the reference was released";
    EXPECT_EQ(KQRefFinishNativeCall(number), kNoErr);
    EXPECT_EQ(app.released, 1);
}

// A program releases its reference on its thread, while the main thread wants to delete it together with the application.
TEST_F(References, StayWhileAnotherThreadReleasesThem)
{
    struct SlowApp final : FakeApp {
        using FakeApp::FakeApp;
        // Deletes nothing, unlike the fake's own version, because here the main thread deletes the
        // reference.
        MgErr Release(KQRef*) override
        {
            releases = true;
            // Gives the main thread up to 50 short pauses to get past DeleteKQRefObj. If the
            // deletion didn't wait for this function, hasEnded would be set in the meantime.
            for (int32_t i = 0; i < 50 && !hasEnded; i++)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            EXPECT_FALSE(hasEnded);
            return kNoErr;
        }
        std::atomic<bool> releases = false, hasEnded = false;
    } app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroPlain, kKQRefPlain, &ref), kNoErr);
    const uint32_t number = ref->selfRef;
    std::jthread program([=] { EXPECT_EQ(KQRefRelease(number), kNoErr); });
    // The deletion has to start while the other thread is inside Release, so this waits for its
    // sign.
    while (!app.releases)
        std::this_thread::yield();
    EXPECT_TRUE(DeleteKQRefObj(ref));
    // Reached only after DeleteKQRefObj has returned. The thread is joined before the unit and the
    // application go, as it was declared after them.
    app.hasEnded = true;
}

TEST_F(References, ForgetTheDataSpaceThatGoes)
{
    FakeApp app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    DataSpace own, clone;
    unit->m_execution.dataBlock = &own;
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroPlain, kKQRefPlain, &ref), kNoErr);
    ref->targetDS = &clone;
    EXPECT_EQ(UpdateKQRefsTargetDS(unit.get(), &clone), 1);
    // When the clone goes, the reference falls back to the unit's own data space. When that one
    // goes too, nothing is left and the target becomes null.
    EXPECT_EQ(ref->targetDS, &own);
    EXPECT_EQ(UpdateKQRefsTargetDS(unit.get(), &own), 1);
    EXPECT_EQ(ref->targetDS, nullptr);
    // Both data spaces live in this function, so the unit must let go of them before it is
    // destroyed.
    unit->m_execution.dataBlock = nullptr;
    EXPECT_EQ(DisposeKQRefList(unit.get()), 0);
}

// The data space was deleted first, and with it the code that could have been told of the end.
TEST_F(References, AUnitGoesThoughACallNeverEnds)
{
    FakeApp app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroPlain, kKQRefPlain, &ref), kNoErr);
    // This call is never finished, so the reference would wait forever if disposing of the list
    // depended on its gate.
    EXPECT_TRUE(ref->gate->AddCall());
    EXPECT_EQ(DisposeKQRefList(unit.get()), 0);
    EXPECT_EQ(ref->targetKQ, nullptr);
    EXPECT_FALSE(DeleteKQRefObj(ref)) << "the unit still lists the reference";
}

TEST_F(References, AreNotMarkedAsRunningWhenTheirUnitCannotRun)
{
    FakeApp app(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kControlKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Knob"), m_context, nullptr), nullptr));
    unit->m_persistFlags1 |= kKQReentrant;
    DSHeader header{};
    DataSpace own{};
    own.m_header = &header;
    // The data space is put together by hand, and its header is what leads from it to the unit.
    header.unit = unit.get();
    KQRef* ref = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app.ref, kKqroPlain, kKQRefOwnChoiceOfDS | kKQRefClonesHere, &ref), kNoErr);
    ref->targetDS = &own;
    // If the first attempt left the reference marked as running, the second one could fail for
    // that reason instead of the kind of the unit.
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(GetAppServerExecInterface()->KqroDoRunCommand(&own), kWrongKQKindErr) << "the second call must fail as the first one did";
    EXPECT_FALSE(IsKqroReentrantTargetRunning(ref));
    EXPECT_EQ(DisposeKQRefList(unit.get()), 0);
}

// Programs of other applications may still have the references' numbers.
TEST_F(References, EndWithTheirApplication)
{
    auto app = std::make_unique<ThisApp>(m_context);
    const std::unique_ptr<Gexon> unit(
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
    KQRef* toUnit = nullptr;
    JQTargetRef* toTarget = nullptr;
    ASSERT_EQ(NewKQRefObj(unit.get(), app->GetSelfRef(), kKqroPlain, kKQRefPlain, &toUnit), kNoErr);
    ASSERT_EQ(NewJQTargetRefObj(app.get(), kJQTargetClass, 0, m_context->GetJQTarget(), &toTarget), kNoErr);
    // The objects go with the application, so only their numbers can be used after the reset.
    const uint32_t unitRef = toUnit->selfRef, targetRef = toTarget->SelfRef();
    app.reset();
    // The unit outlives the application and must no longer list a reference that belonged to it.
    EXPECT_FALSE(KQHasReferences(unit.get(), nullptr));
    EXPECT_EQ(KQRefRelease(unitRef), kBadKQRefErr);
    EXPECT_EQ(JQTargetRefRelease(targetRef), kBadObjRefErr);
}

TEST_F(References, TargetsAreReadAndReleased)
{
    ThisApp app(m_context);
    JQTargetRef* ref = nullptr;
    // A class that isn't one of targets is refused with the same error as a lack of memory.
    EXPECT_EQ(NewJQTargetRefObj(&app, 90, 0, m_context->GetJQTarget(), &ref), kMemErr);
    ASSERT_EQ(NewJQTargetRefObj(&app, kJQTargetClass, 0, m_context->GetJQTarget(), &ref), kNoErr);
    uint32_t unused = 0;
    LStrHandle url = nullptr;
    JQObjParamRec properties[2];
    properties[0].id = 0x5D37C003, properties[0].data = &unused;
    properties[1].id = 0x5D37C001, properties[1].data = &url;
    properties[0].flags = properties[1].flags = kParamIsRead;
    const uint32_t number = ref->SelfRef();
    VectorOutcome outcome;
    // The option lets the vector go on after the first entry has failed, so the URL is still read.
    // The call itself succeeds, and the failure is told by the outcome.
    EXPECT_EQ(JQTargetRefAttrVectorEntry(number, kJQTargetClass, {properties, kLocalCaller, PropMethOptions(PropMethOptions::kGoOnAfterErrors)}, &outcome),
              kNoErr);
    EXPECT_EQ(outcome.error, kNotSupportedErr);
    EXPECT_EQ(outcome.failingIndex, 1u);
    // The first byte of the URL is its length, which the string handle has to match.
    EXPECT_EQ(LHStrLen(url), m_context->GetJQTarget()->URL()[0]);
    // The handle that the read delivered belongs to the caller, who has to dispose of it.
    DSDisposeHandle(url);
    EXPECT_EQ(JQTargetRefRelease(number), kNoErr);
    EXPECT_EQ(JQTargetRefRelease(number), kBadObjRefErr);
    EXPECT_EQ(JQTargetRefRelease(0), kBadObjRefErr);
}

}  // namespace
