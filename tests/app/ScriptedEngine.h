// Somebody outside talks to the engine as a script says, on a thread of his own: the test's is the engine's main loop.
#pragma once
#include "app/RunningEngine.h"
#include "support/EngineThread.h"

class ScriptedEngine : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    template <class Script> void Play(Script script)
    {
        std::atomic<bool> isOver = false;
        EngineThread thread([&] {
            script();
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

    // -- For the script: what isn't said over the socket

    // On the main loop, again and again until it is so.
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
