// Routines as callers without unwind tables may have them: compiled program code, C libraries, the system. An
// exception that reached such a caller would end the engine (docs/errors.md).
#pragma once
#include "core/JQExcept.h"
#include <utility>

// Only inside a catch handler: the code of whatever is in flight, 42 for what GetExceptionInCatch doesn't know.
MgErr CodeOfCaught(std::source_location where = std::source_location::current()) noexcept;

struct ErrorOfException {};
inline constexpr ErrorOfException kErrorCode;

template <auto routine, class Signature, auto... answer> struct GuardOf;

template <auto routine, class Result, class... Args, auto... answer>
struct GuardOf<routine, Result (*)(Args...), answer...> {
    static_assert(sizeof...(answer) <= 1);
    static_assert(sizeof...(answer) || !std::is_same_v<Result, MgErr>, "Is the result an error code, or what else stands for a failure?");
    static constexpr bool kGivesError = (std::is_same_v<std::remove_cv_t<decltype(answer)>, ErrorOfException> || ...);
    static Result Call(Args... args) noexcept
    {
        try {
            return routine(std::forward<Args>(args)...);
        } catch (...) {
            [[maybe_unused]] const MgErr err = CodeOfCaught();
            if constexpr (kGivesError)
                return err;
            else
                return Result(answer...);
        }
    }
};

template <auto routine, class Result, class... Args, auto... answer>
struct GuardOf<routine, Result (*)(Args...) noexcept, answer...> {
    static constexpr auto Call = routine;  // needs no guard
};

// Guarded<&Routine> is a function of the same signature, which answers null, false or 0 in place of an exception. Of a signed number
// it must be said what it is: Guarded<&Open, kErrorCode> answers the exception's code (2 when memory is short), Guarded<&CountOf, 0> a 0.
template <auto routine, auto... answer>
inline constexpr auto Guarded = GuardOf<routine, decltype(routine), answer...>::Call;
