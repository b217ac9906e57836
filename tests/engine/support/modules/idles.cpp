// An outside library whose thread waits for work that never comes.
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <thread>

static std::mutex lock;
static std::condition_variable work;
static const bool isStarted = [] {
    std::thread([] {
        std::unique_lock hold(lock);
        std::puts("the library waits");
        std::fflush(stdout);
        work.wait(hold, [] { return false; });
    }).detach();
    return true;
}();
