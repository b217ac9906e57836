// The main loop, as the folders below it see it: they post work there, which then runs on the start-up thread.
#pragma once
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"

using PostedProc = void (*)(void*, void*, void*, void*);
using PostedHoldProc = int32_t (*)(void*, void*, void*, void*);  // not 0: not yet
using PostedDuplicateProc = void (*)(void*, void*);

// At which depth of nested calls on the main loop a procedure may run.
enum class PostLevel : int32_t { kAny = -1, kRoot = 0, kOwn = 1 };

struct PostedCall {
    PostedProc proc;
    void* args[4] = {};
    bool unique = false;       // an equal one that still waits is enough: then duplicate is called instead
    int32_t loopKind = 1;      // of the event loops that may run it
    PostLevel level = PostLevel::kOwn;
    PostedHoldProc hold = nullptr;
    PostedDuplicateProc duplicate = nullptr;
    void* duplicateArgs[2] = {};
};

class IJQMain {
public:
    constexpr virtual ~IJQMain() = default;

    // From any thread; never runs it at once. kMemErr: it will not run, and the caller keeps what it holds.
    // Without a main loop nothing would ever run it.
    [[nodiscard]] virtual MgErr WPostUserProc(const PostedCall&) { return kMemErr; }
    // Takes back what waits with this procedure and first argument; the number of calls.
    virtual int32_t PurgePostedProcs(PostedProc, void* firstArgument) { return 0; }
    // Whether the caller runs outside of every nested event loop.
    virtual bool WIsAtRootLevel() { return true; }
    // One line for the log of what ran when, if the settings ask for it.
    virtual void RecordStatusPStr(ConstPStr) {}
    virtual void SetSystemActive(int32_t active) {}
};
