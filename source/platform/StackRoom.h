// For functions that call themselves for data in data. Programs nest data as deep as they like, and stacks of threads are small:
// when one is nearly used up, the walk goes on on another. The thread stays the same, with all that it has locked.
#pragma once
#include <cstdint>
#include <exception>
#include <functional>
#include <optional>
#include <type_traits>

extern constinit thread_local uintptr_t gStackFloor;  // below that the present stack is needed for what doesn't ask

bool HasStackLeft();                                   // for a thread that hasn't asked yet, too
void RunOnNewStack(const std::function<void()>& task);  // which throws nothing. std::bad_alloc: no memory, or there are 64 already

// The task's result, or its exception. std::bad_alloc as above.
template <class Task> auto WithStackLeft(Task task) -> decltype(task())
{
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > gStackFloor || HasStackLeft()) [[likely]]
        return task();
    using Result = decltype(task());
    std::exception_ptr failure;
    std::optional<std::conditional_t<std::is_void_v<Result>, bool, Result>> result;
    RunOnNewStack([&] {
        try {
            if constexpr (std::is_void_v<Result>)
                task();
            else
                result.emplace(task());
        } catch (...) {
            failure = std::current_exception();
        }
    });
    if (failure)
        std::rethrow_exception(failure);
    if constexpr (!std::is_void_v<Result>)
        return *std::move(result);
}
