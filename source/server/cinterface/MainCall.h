// What the functions for outside code have in common: the main thread does their work, and their errors come with a text.
#pragma once
#include "core/JQExcept.h"
#include "server/AsyncRef.h"
#include "server/CallFrame.h"
#include "server/refs/OnMainThread.h"

constexpr int32_t kErrorTextSize = 256;

// From the start of the server until the engine closes its units. Before and after that those who need it answer kFailureErr.
bool IsCInterfaceReady();
void StartCInterface();
void StopCallsFromOutside();  // for good; main thread, as the next one
void StopCInterface();        // also closes what outside code has left open

void AwaitExplanations();     // that have begun before the interface was stopped

// The error, which it also explains in the buffer, which may be null: by the server's text, or by that of the code.
MgErr Explain(MgErr err, OrNull<ErrorTextBuffer> errorText, OrNull<ConstPStr> serverText = nullptr);

// One piece of work. An answer that comes later is taken out of the reference that brings it.
class MainCall : public MainThreadWork {
public:
    MgErr Ask(Place place = kInAnyLoop) { return Run(place, kFailureErr); }
    bool EndsWithMainLoop() const override { return true; }
    ConstPStr ErrorText() const { return m_errorText; }

protected:
    // For Do: what the server answered. Take writes what the caller wanted, and gives the error.
    template <class Ref, class Take> MgErr AnswerOf(MgErr err, OrNull<Ref*> async, Take take)  // take(MainCall&, const Ref&) gives a MgErr
    {
        if (err == kInProgressErr && !async)
            return kFailureErr;
        if (err == kInProgressErr)
            Expect(async, take);
        return err;
    }
    template <class Ref, class Take> void Expect(Ref* async, Take take)  // as for AnswerOf
    {
        static_assert(std::is_empty_v<Take>);
        AddRef();
        m_async = async;
        async->uDat = this;
        async->cbak = [](Ref* ended, void* held) {
            const CountedPtr<MainCall> call(static_cast<MainCall*>(held));
            call->ExpectNothing();
            call->TakeText(ended->eStr);
            call->Answer(Take()(*call, *ended));
        };
    }
    void ExpectNothing();
    void Forget() override;

    uint8_t m_errorText[kErrorTextSize] = {};

private:
    void TakeText(const std::string& text);

    AsyncRef* m_async = nullptr;  // while it waits
};

// Work that answers at once.
template <class Work> class MainCallOf final : public MainCall {
public:
    explicit MainCallOf(Work work) : m_work(std::move(work)) {}  // work(PStr errorText) gives a MgErr
    MgErr Do() override { return m_work(m_errorText); }

private:
    Work m_work;
};
// The work is given a place for its error text. It may use what the caller has on his stack.
template <class Work> MgErr AskMain(Work work, OrNull<ErrorTextBuffer> errorText = nullptr, MainThreadWork::Place place = MainThreadWork::kInAnyLoop)
{
    return CodeOf([&] {
        const CountedPtr<MainCallOf<Work>> call(new MainCallOf<Work>(std::move(work)));
        return Explain(call->Ask(place), errorText, call->ErrorText());
    });
}
