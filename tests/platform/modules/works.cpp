// An ordinary C++ library: it has a static object, and a thread that ends when a program calls StopBeats.
#include <atomic>
#include <chrono>
#include <map>
#include <thread>
static std::map<int, int> numbers;
static std::atomic<int> beats;
static std::atomic<bool> isOver;
static std::thread* worker;
extern "C" int StartBeats()
{
    numbers[1]++;
    worker = new std::thread([] {
        for (; !isOver; std::this_thread::sleep_for(std::chrono::microseconds(100)))
            beats++;
    });
    return 0;
}
extern "C" void StopBeats()
{
    isOver = true;
    worker->join();
}
extern "C" int Beats() { return beats; }
