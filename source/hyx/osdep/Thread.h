// A thread as an object: derived classes say in proc what it does.
#pragma once
#include "core/Types.h"
#include "hyx/Memory.h"
#include <cstdint>

struct Semaphore;

namespace fq::hyx::osdep {

class Thread : public DLLAlloced {
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    // A derived class calls release in its own destructor: proc still uses what that destroys.
    virtual ~Thread() = default;

    // A stack size of 0 means the caller's. PosixError: there is no thread, and start may be tried again.
    void start(uint32_t stackSizeOrOwn = 0);
    void waitForExit();  // returns at once when nothing was started or proc has returned
    void release();      // waits too; then the thread may be started anew
    void setName(const char* name);

protected:
    virtual int32_t proc() = 0;

private:
    static int32_t thread_func(Thread* thread, OrNull<Semaphore*> start);

    int32_t m_task = 0;
    Semaphore* m_done = nullptr;  // given when proc has returned
    bool m_joined = true;         // nothing to wait for
};

void Yield();  // lets other threads run

}  // namespace fq::hyx::osdep
