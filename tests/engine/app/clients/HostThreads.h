// Outside code runs on threads of its own, while the test's thread is the main loop.
#pragma once
#include "engine/support/RunningEngine.h"
#include "components/IJQMain.h"
#include "external/ExtCode.h"
#include "support/EngineThread.h"
#include <atomic>
#include <functional>

class OutsideCode : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    // Loads a module from tests/engine/support/modules.
    void LoadModule(const char* name)
    {
        std::filesystem::copy_file(std::string(TEST_MODULES "/") + name, RootFolder() + "/c/" + name);
        const PathRef path(std::string("/c/") + name, PathRef::kStringUnix);
        ASSERT_EQ(LoadExternalLib(&path, &m_library), kNoErr);
    }
    template <class Function> Function* Find(const char* name)
    {
        auto* const found = reinterpret_cast<Function*>(FindExternalFunc(name, m_library));
        EXPECT_TRUE(found) << name;
        return found;
    }

    static void AsHost(const std::function<void()>& work)
    {
        std::atomic<bool> done = false;
        const EngineThread host([&] { work(), done = true; });
        RunUntil([&] { return done.load(); });
    }
    // Does the work in an event on the main thread, as drivers, hosts and clients do.
    static void InAnEvent(const std::function<void()>& work)
    {
        struct Event {
            const std::function<void()>& work;
            bool isOver = false;
        } event{work};
        const PostedProc handle = [](void* posted, void*, void*, void*) {
            auto* const event = static_cast<Event*>(posted);
            event->work();
            event->isOver = true;
        };
        ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = handle, .args = {&event}}), kNoErr);
        RunUntil([&] { return event.isOver; });
    }

private:
    ExtLib_t* m_library = nullptr;
};
