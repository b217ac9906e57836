// Stack space for functions that call themselves for nested data. Programs nest data as deeply as they like, but
// threads have small stacks: when a stack is nearly full, the function continues on another one. It still runs on
// the same thread, with all locks that the thread holds.
#pragma once
#include <cstdint>
#include <exception>
#include <functional>
#include <optional>
#include <type_traits>

extern constinit thread_local uintptr_t gStackFloor;  // the stack below this address is reserved for code that doesn't check

bool HasStackLeft();                                   // also works for a thread that hasn't called it before
// Runs the task, which must not throw. Throws std::bad_alloc if memory runs out, or if there are 64 such stacks
// already.
void RunOnNewStack(const std::function<void()>& task);

// Runs the task, on a new stack if necessary. Returns its result, or throws its exception. Throws std::bad_alloc
// if memory runs out, or if there are 64 such stacks already.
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
