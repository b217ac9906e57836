#include "server/opening/OnMainThread.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "headless/interfaces/IJQMain.h"
#include "server/KQRef.h"
#include <atomic>
#include <memory>

static OpenedRef Open(const std::function<OpenedRef()>& open)
{
    OpenedRef opened;
    const MgErr err = CodeOf([&] { return opened = open(), kNoErr; });
    return err ? OpenedRef{err, 0} : opened;
}

namespace {

// Whoever leaves second cleans up.
struct PostedWork {
    std::function<OpenedRef()> open;
    OpenedRef opened;
    std::atomic<bool> hasOneLeft = false;

    static void Do(void* argument, void*, void*, void*)
    {
        auto* const work = static_cast<PostedWork*>(argument);
        if (!work->hasOneLeft)  // what it needs may have gone with the caller
            work->opened = Open(work->open);
        if (!work->hasOneLeft.exchange(true))
            return;
        (void)KQRefPtrRelease(&work->opened.ref);
        delete work;
    }
};

}  // namespace

OpenedRef OpenOnMainThread(std::function<OpenedRef()> open)
{
    constexpr MgErr kEngineEndsErr = 1039;
    if (ThIsStartUpThread())
        return Open(open);
    auto work = std::make_unique<PostedWork>();
    work->open = std::move(open);
    if (const MgErr err = Component<IJQMain>::Get().WPostUserProc({.proc = PostedWork::Do, .args = {work.get()}, .loopKind = 0, .level = PostLevel::kAny}))
        return {err, 0};
    while (!work->hasOneLeft && gMyComputerJQContext)
        ThSleep(1);
    if (work->hasOneLeft.exchange(true))
        return work->opened;
    (void)work.release();
    return {kEngineEndsErr, 0};
}
