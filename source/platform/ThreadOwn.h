// Gives each thread its own object of type T, made at its first use and destroyed when the thread ends:
//     std::vector<pollfd>& polled = ThreadOwn<std::vector<pollfd>>();
// Use it instead of a thread_local object with a destructor. The first use of such an object takes the loader's
// lock, and can block for ever if a library's start-up code holds that lock and waits for the thread.
#pragma once
#include <cstddef>
#include <memory>
#include <new>

// A function to call when the thread ends. The record must lie in the thread's own memory.
struct ThreadEnd {
    void (*proc)() = nullptr;  // null if there is nothing to do
    ThreadEnd* earlier = nullptr;
};
void AtThreadEnd(ThreadEnd* endToKeep, void (*proc)());  // functions are called in reverse order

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
