// A peer talks to the engine as a script says, on a thread of its own. The test's own thread is the engine's main loop.
#pragma once
#include "diagnostics/DebugTools.h"
#include "engine/support/RunningEngine.h"
#include "support/EngineThread.h"

class ScriptedEngine : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    template <class Script> void Play(Script script)
    {
        std::atomic<bool> isOver = false;
        EngineThread thread([&] {
            try {
                script();
            } catch (const std::exception& failure) {  // otherwise the main loop would wait for ever
                ADD_FAILURE() << failure.what();
            }
            isOver = true;
        });
        RunUntil([&] {
            const std::function<bool()>* const step = m_step;
            if (step && (*step)()) {
                m_step = nullptr;
                m_step.notify_all();
            }
            return isOver.load();
        });
    }

    // -- For the script: what it does without the socket

    // Calls the step on the main loop, again and again until it returns true.
    void Until(const std::function<bool()>& step)
    {
        m_step = &step;
        m_step.wait(&step);
    }
    template <class Step> void OnMainLoop(Step step)
    {
        Until([&] { return step(), true; });
    }

private:
    std::atomic<const std::function<bool()>*> m_step = nullptr;
};

// An engine that can be started again within a test, and then finds what was saved before.
class RestartedEngine : public ScriptedEngine {
protected:
    explicit RestartedEngine(const std::string& settings = "") : m_moreSettings(settings) {}

    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs("[jqrt]\nParallelExecutions=2\ndebugging=True\nRT_FPProtocol.Port=0\n" + m_moreSettings);
        StartEngine();
    }
    void TearDown() override { StopEngine(); }
    void StartEngine()
    {
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
        ASSERT_EQ(m_engine.Start(), kNoErr) << m_engine.FailedStep() << Lines();
    }
    void StopEngine()
    {
        m_engine.Stop();
        StartedEngine::TearDown();
    }

private:
    const std::string m_moreSettings;
    StartSequence m_engine{AppSteps()};
};
