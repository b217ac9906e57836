// What the functions for outside code share: the main thread does their work, and errors come with
// an explanation.
#pragma once
#include "core/JQExcept.h"
#include "server/AsyncRef.h"
#include "server/CallFrame.h"
#include "server/refs/OnMainThread.h"

constexpr int32_t kErrorTextSize = 256;

// True from the start of the server until the engine closes its units. Otherwise functions that
// need the server return kFailureErr.
bool IsCInterfaceReady();
void StartCInterface();
void StopCallsFromOutside();  // permanently. Call it and StopCInterface on the main thread
void StopCInterface();        // also closes what outside code has left open

void AwaitExplanations();     // waits for explanations that were begun before the interface was stopped

// Returns err, and writes an explanation to errorText: serverText, or else the text for the code.
MgErr Explain(MgErr err, OrNull<ErrorTextBuffer> errorText, OrNull<ConstPStr> serverText = nullptr);

// One piece of work for the main thread. If the answer comes later, it is taken from the
// asynchronous reference that brings it.
class MainCall : public MainThreadWork {
public:
    MgErr Ask(Place place = kInAnyLoop) { return Run(place, kFailureErr); }
    bool EndsWithMainLoop() const override { return true; }
    ConstPStr ErrorText() const { return m_errorText; }

protected:
    // Call from Do with the server's result. When the answer is there, take(MainCall&, const Ref&)
    // writes the caller's outputs and returns a MgErr.
    template <class Ref, class Take> MgErr AnswerOf(MgErr err, OrNull<Ref*> async, Take take)
    {
        if (err == kInProgressErr && !async)
            return kFailureErr;
        if (err == kInProgressErr)
            Expect(async, take);
        return err;
    }
    template <class Ref, class Take> void Expect(Ref* async, Take take)  // AnswerOf explains `take`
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

    AsyncRef* m_async = nullptr;  // set while it waits
};

// Work whose result is there at once.
template <class Work> class MainCallOf final : public MainCall {
public:
    explicit MainCallOf(Work work) : m_work(std::move(work)) {}  // work(PStr errorText) returns a MgErr
    MgErr Do() override { return m_work(m_errorText); }

private:
    Work m_work;
};
// Has the main thread call work(PStr errorText), and waits for the result. The work may use
// variables on the caller's stack.
template <class Work> MgErr AskMain(Work work, OrNull<ErrorTextBuffer> errorText = nullptr, MainThreadWork::Place place = MainThreadWork::kInAnyLoop)
{
    return CodeOf([&] {
        const CountedPtr<MainCallOf<Work>> call(new MainCallOf<Work>(std::move(work)));
        return Explain(call->Ask(place), errorText, call->ErrorText());
    });
}
