// An object that each thread has for itself, from its first use to its end:
//     std::vector<pollfd>& polled = ThreadOwn<std::vector<pollfd>>();
// It stands in for a thread_local object with a destructor. Such a one asks for the loader's lock at its first use, and a library whose
// start-up code waits for the thread holds that.
#pragma once
#include <cstddef>
#include <memory>
#include <new>

// What the thread does when it ends. It lies in memory of the thread's own.
struct ThreadEnd {
    void (*proc)() = nullptr;  // null: there is nothing to do, or no longer
    ThreadEnd* earlier = nullptr;
};
void AtThreadEnd(ThreadEnd* endToKeep, void (*proc)());  // the latest first

template <class T> T& ThreadOwn()
{
    struct Place {
        alignas(T) std::byte bytes[sizeof(T)] = {};
        ThreadEnd end;
        T* Object() { return std::launder(reinterpret_cast<T*>(bytes)); }
    };
    static constinit thread_local Place place;
    if (!place.end.proc) [[unlikely]] {
        new (place.bytes) T();
        AtThreadEnd(&place.end, [] { std::destroy_at(place.Object()); });
    }
    return *place.Object();
}
