// Routines as callers without unwind tables may have them: compiled program code, C libraries, the system. An
// exception that reached such a caller would end the engine (docs/errors.md).
#pragma once
#include "core/JQExcept.h"
#include <utility>

// Only inside a catch handler: the code of whatever is in flight, 42 for what GetExceptionInCatch doesn't know.
MgErr CodeOfCaught(std::source_location where = std::source_location::current()) noexcept;

template <auto routine, class Signature, auto... answer> struct GuardOf;

template <auto routine, class Result, class... Args, auto... answer>
struct GuardOf<routine, Result (*)(Args...), answer...> {
    static_assert(sizeof...(answer) <= 1);
    static Result Call(Args... args) noexcept
    {
        try {
            return routine(std::forward<Args>(args)...);
        } catch (...) {
            [[maybe_unused]] const MgErr err = CodeOfCaught();
            if constexpr (sizeof...(answer) == 1)
                return Result(answer...);
            else if constexpr (std::is_same_v<Result, MgErr>)
                return err;
            else
                return Result();
        }
    }
};

template <auto routine, class Result, class... Args, auto... answer>
struct GuardOf<routine, Result (*)(Args...) noexcept, answer...> {
    static constexpr auto Call = routine;  // needs no guard
};

// Guarded<&Routine> is a function of the same signature. In place of an exception it answers the error code where
// the result is an MgErr (2 when memory is short), else zero or null. An int32_t that is no error code gets its
// answer by name: Guarded<&CountOf, 0>.
template <auto routine, auto... answer>
inline constexpr auto Guarded = GuardOf<routine, decltype(routine), answer...>::Call;
