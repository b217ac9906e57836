// A thread as an object. Derived classes implement proc, which runs on the thread.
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
    // The destructor of a derived class must call release, because proc may still use members which that
    // destructor destroys.
    virtual ~Thread() = default;

    // A stack size of 0 means the size of the caller's stack. Throws PosixError if the thread can't be
    // created; start may then be called again.
    void start(uint32_t stackSizeOrOwn = 0);
    void waitForExit();  // returns at once if no thread was started or proc has returned
    void release();      // waits for proc to return; start may be called again afterwards
    void setName(const char* name);

protected:
    virtual int32_t proc() = 0;

private:
    static int32_t thread_func(Thread* thread, Semaphore* start);

    int32_t m_task = 0;
    Semaphore* m_done = nullptr;  // signalled when proc has returned
    bool m_joined = true;         // true if there is no thread to wait for
};

void Yield();  // lets other threads run

}  // namespace fq::hyx::osdep
