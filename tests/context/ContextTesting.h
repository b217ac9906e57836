// Contexts on this machine's node, with units, a server and a main loop that the test controls.
#pragma once
#include "context/CompNode.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/ContextImports.h"
#include "context/ContextIterators.h"
#include "context/JQSystem.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TestApp.h"
#include "support/Texts.h"
#include <deque>
#include <gmock/gmock.h>

// Installs a component until the end of the scope.
template <class Interface, class Fake> struct Provided : Fake {
    // The fake is derived from, so a test can set its fields directly through the Provided object.
    Provided() { Component<Interface>::Provide(this); }
    // Leaves no component installed instead of going back to an earlier one, so two of these for
    // the same interface should not be nested.
    ~Provided() { Component<Interface>::Provide(nullptr); }
};

// A main loop that runs posted procedures only when the test asks it to.
class TestMain : public IJQMain {
public:
    // May be called from any thread, hence the lock. With m_refuses set nothing is queued and the
    // caller gets kMemErr; CodeOf turns a failing push_back into an error code too.
    MgErr WPostUserProc(const PostedCall& call) override
    {
        std::lock_guard lock(m_lock);
        return m_refuses ? kMemErr : CodeOf([&] { m_calls.push_back(call); });
    }
    // Removes the calls that match in both procedure and first argument and returns how many there
    // were. Other calls of the same procedure stay.
    int32_t PurgePostedProcs(PostedProc proc, void* first) override
    {
        std::lock_guard lock(m_lock);
        return int32_t(std::erase_if(m_calls, [&](const PostedCall& call) { return call.proc == proc && call.args[0] == first; }));
    }
    bool WIsAtRootLevel() override { return m_atRoot; }
    int32_t SystemStateActive() override { return m_active; }
    void SetSystemActive(int32_t active) override { m_active = active; }

    // Goes on until the queue is empty, including what the procedures post themselves: if one
    // posts another, the result is 2. The lock is free while a procedure runs, so posting from
    // inside one doesn't block.
    int RunPosted()
    {
        int count = 0;
        for (PostedCall call; Take(&call); count++)
            call.proc(call.args[0], call.args[1], call.args[2], call.args[3]);
        return count;
    }

    // Runs the procedures that are waiting now. What they post themselves waits for the next call.
    int RunOnce()
    {
        int count = 0;
        // The number is read once at the start, which keeps newly posted calls for the next time.
        // Take may still find nothing, because a procedure can purge calls that were waiting.
        for (size_t left = Waiting(); left > 0; left--, count++)
            if (PostedCall call; Take(&call))
                call.proc(call.args[0], call.args[1], call.args[2], call.args[3]);
        return count;
    }

    // Set by a test to make posting fail, or to pretend that the main loop is inside a nested
    // call.
    bool m_refuses = false, m_atRoot = true;
    int32_t m_active = 1;

private:
    size_t Waiting()
    {
        std::lock_guard lock(m_lock);
        return m_calls.size();
    }
    // Copies and removes the oldest call under one lock, so no two threads can get the same one.
    // If the queue is empty, *call stays as it was.
    bool Take(PostedCall* call)
    {
        std::lock_guard lock(m_lock);
        if (m_calls.empty())
            return false;
        *call = m_calls.front();
        m_calls.pop_front();
        return true;
    }
    std::mutex m_lock;
    std::deque<PostedCall> m_calls;
};

// Records the calls that it gets.
class TestBehavior : public TargetExecBehavior {
public:
    // The log is borrowed and must outlive the behaviour, whose destructor still writes to it.
    // initErr is what Initialize will return.
    explicit TestBehavior(std::vector<std::string>* log, MgErr initErr = kNoErr) : m_log(log), m_initErr(initErr) {}
    ~TestBehavior() override { m_log->push_back("deleted"); }

    // Stores the context before it returns, even when it reports an error. GetJQTarget relies on
    // it.
    MgErr Initialize(JQContext* context, int32_t, int32_t) override { return m_context = context, Note("init", m_initErr); }
    MgErr Uninitialize() override { return Note("uninit"); }
    MgErr DownloadApp(DownLoadableLinkObj*, int32_t, IjqContextDownloadNotify*) override { return kNoErr; }
    MgErr CanDoRunCommand(IKQExecutionState*) override { return kNoErr; }
    MgErr DoRunCommand(IKQExecutionState*, int32_t, int32_t) override { return Note("run"); }
    MgErr DoFreeRunCommand(IKQExecutionState*, int32_t) override { return kNoErr; }
    MgErr DoResetCommand(IKQExecutionState*, uint8_t) override { return Note("reset"); }
    MgErr DoPauseCommand(IKQExecutionState*) override { return Note("pause"); }
    MgErr ForceCompile(Gexon*, int32_t) override { return kNoErr; }
    MgErr DoFPCloseCommand(Gexon*) override { return kNoErr; }
    void Resume(IKQExecutionState*) override {}
    void Retry(IKQExecutionState*) override {}
    void Reset(DataSpace*, int32_t) override { Note("reset data space"); }
    MgErr ResetKQ(DataSpace*, int32_t) override { return Note("reset unit"); }
    MgErr ResetTopLevelExecKQDS(IKQExecutionState*, DataSpace*) override { return kNoErr; }
    JQTarget* GetJQTarget() override { return m_context->GetJQTarget(); }
    FPObserver* GenerateLocalFPObserver(Gexon*) override { return nullptr; }
    bool SupportsWiglets() override { return true; }
    int32_t GetStateButton(int32_t, int32_t) override { return 0; }

private:
    // The comma operator logs first and then yields the result, so a call that fails is recorded
    // as well.
    MgErr Note(const char* what, MgErr result = kNoErr) { return m_log->push_back(what), result; }
    std::vector<std::string>* const m_log;
    const MgErr m_initErr;
};

class ContextTest : public testing::Test {
protected:
    // The members are complete when this body runs, so the settings are there for
    // GetConfigManager. The system is opened before the node that will hold it.
    explicit ContextTest(const std::string& settings = "") : m_settings(settings)
    {
        gDefaultJQSystem = OpenJQSystem(nullptr, false, nullptr);
        CreateLocalHostNode(GetConfigManager());
    }
    ~ContextTest() override
    {
        // Checked first, since an open context would keep the node and the system alive and make
        // the checks below fail as well.
        EXPECT_EQ(ContextListIter().GetContext(), nullptr) << "the test has left a context open";
        ReleaseCompNode(&gLocalHost);
        ReleaseJQSystemRef(&gDefaultJQSystem);
        EXPECT_EQ(gLocalHost, nullptr);
        // Looks the system up by name, because the global pointer alone doesn't show whether
        // somebody else still holds a reference.
        EXPECT_EQ(FindJQSystemByName(PText("Default JQSystem")), nullptr) << "the node or a context still holds its system";
    }

    // Returns an already open context of that name if the flags agree, with one more reference
    // that the caller must close. On failure the test is marked as failed but goes on with the
    // null pointer. Without config the context takes the defaults.
    static JQContext* Open(std::string_view name, uint32_t flags = 0, ConfigManager* config = nullptr)
    {
        MgErr err = 0;
        JQContext* context = OpenJQContextUnder(nullptr, PText(name), JQContextFlags(flags), kContextOpen, false, config, 1, &err);
        EXPECT_EQ(err, 0);
        return context;
    }
    static bool Exists(std::string_view name) { return gLocalHost->FindJQContext(PText(name)); }

    // The order matters: members are built from top to bottom and destroyed in reverse, after the
    // destructor's body has released the node and the system.
    TestApp m_app;
    SettingsServices m_settings;
    DebugLines m_lines;
    Provided<IJQMain, TestMain> m_main;
};
