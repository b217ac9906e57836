// Posts work to the main thread: a function with its arguments.
//
//     PostWork<EndReleased>({.disturbs = Disturbs::kEvents}, number)
//
// The function may have up to four parameters: numbers and pointers that fit into a machine word, and
// std::unique_ptr. Plain pointers must stay valid until the work has run. A std::unique_ptr remains the caller's
// if posting fails. The function's result is ignored.
#pragma once
#include "components/IJQMain.h"
#include <cstring>
#include <initializer_list>
#include <memory>
#include <type_traits>
#include <utility>

template <class T> struct PostedWord {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(void*));
    using Given = T;

    static void* Of(T value)
    {
        void* word = nullptr;
        std::memcpy(&word, &value, sizeof value);
        return word;
    }
    static T Take(OrNull<void*> word)
    {
        T value;
        std::memcpy(&value, &word, sizeof value);
        return value;
    }
    static void LetGo(T value) {}
};

template <class T> struct PostedWord<std::unique_ptr<T>> {
    using Given = std::unique_ptr<T>&&;

    static void* Of(const std::unique_ptr<T>& value) { return value.get(); }
    static std::unique_ptr<T> Take(OrNull<void*> word) { return std::unique_ptr<T>(static_cast<T*>(word)); }
    static void LetGo(std::unique_ptr<T>& value) { (void)value.release(); }
};

// Adapts the function to the signature that the main loop calls.
template <auto kWork> struct PostedWork;

template <class Result, class... Parameters, Result (*kWork)(Parameters...)> struct PostedWork<kWork> {
    static_assert(sizeof...(Parameters) <= 4);

    template <size_t... kIndex> static Result Do(std::initializer_list<void*> words, std::index_sequence<kIndex...>)
    {
        return kWork(PostedWord<Parameters>::Take(words.begin()[kIndex])...);
    }
    static void Call(OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d)
    {
        (void)Do({a, b, c, d}, std::index_sequence_for<Parameters...>());
    }
    static int32_t Ask(OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d)
    {
        return Do({a, b, c, d}, std::index_sequence_for<Parameters...>());
    }

    static MgErr Post(PostedCall call, typename PostedWord<Parameters>::Given... given)
    {
        call.proc = Call;
        [[maybe_unused]] void** word = call.args;
        ((*word++ = PostedWord<Parameters>::Of(given)), ...);
        const MgErr err = Component<IJQMain>::Get().WPostUserProc(call);
        if (!err)
            (PostedWord<Parameters>::LetGo(given), ...);
        return err;
    }
};

// Returns the errors of IJQMain::WPostUserProc. `given` are the arguments of kWork. The work is delayed while
// kWaits returns something other than 0; kWaits gets the same arguments, or the first of them.
template <auto kWork, auto kWaits = nullptr, class... Given> [[nodiscard]] MgErr PostWork(PostedCall how, Given&&... given)
{
    if constexpr (!std::is_null_pointer_v<decltype(kWaits)>)
        how.hold = PostedWork<kWaits>::Ask;
    return PostedWork<kWork>::Post(how, std::forward<Given>(given)...);
}

// Removes waiting calls of kWork that have this first argument. Returns their number.
template <auto kWork> int32_t PurgeWork(const void* firstArgument)
{
    return Component<IJQMain>::Get().PurgePostedProcs(PostedWork<kWork>::Call, const_cast<void*>(firstArgument));
}
