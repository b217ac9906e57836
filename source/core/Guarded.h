// Wraps functions for callers without unwind tables: compiled program code, C libraries, the system. An exception
// that reached such a caller would end the engine (docs/errors.md).
#pragma once
#include "core/JQExcept.h"
#include <utility>

// Returns the error code of the exception being handled, 42 if GetExceptionInCatch doesn't know its type. Call it
// only in a catch handler.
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

// Guarded<&Routine> is a function with the signature of Routine. If Routine throws, it returns null, false or 0. For
// a signed result, say which value to return: Guarded<&Open, kErrorCode> returns the exception's code (2 if memory is
// exhausted), Guarded<&CountOf, 0> returns 0.
template <auto routine, auto... answer>
inline constexpr auto Guarded = GuardOf<routine, decltype(routine), answer...>::Call;
