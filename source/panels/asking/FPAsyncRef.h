// A question that waits for a panel client's answer. The client gets the question's number, and repeats it in its answer. Main loop
// only.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <cstdint>
#include <map>
#include <memory>

class FPAsyncRef {
public:
    explicit FPAsyncRef(OrNull<const Gexon*> forUnit) : unit(forUnit) {}
    virtual ~FPAsyncRef() = default;
    FPAsyncRef(const FPAsyncRef&) = delete;
    FPAsyncRef& operator=(const FPAsyncRef&) = delete;

    virtual void TakeAnswer(int32_t buttonNumberOrNone) {}   // called before Finish, for questions with a choice
    virtual void Finish() = 0;                         // the client has answered, or won't answer
    virtual void UserCancel() { m_isCancelled = true; }  // the answer is no longer needed
    virtual bool NeedReset() { return false; }         // true if the waiting run is being reset: the caller then finishes it

    const Gexon* const unit;  // the unit that asks

protected:
    bool m_isCancelled = false;
};

// Called by compiled code that no longer needs an answer, with the number that it was given. The question may have ended already. Any
// thread may call it.
extern "C" void KillFPAsyncRef(uint32_t asyncRef);

// A clump whose call continues when a client has opened or closed the called unit's panel.
class FPSubKQAsyncRef final : public FPAsyncRef {
public:
    FPSubKQAsyncRef(const Gexon* shown, const QElement* waiting);
    void Finish() override;
    bool NeedReset() override;

private:
    QElement* Element() const;  // null if its data space has been deleted

    DataSpace* const m_space;
    // m_call identifies the run, because the next run uses the same element.
    const uint32_t m_index, m_call;
};

// The questions of one connection.
class FPAsyncRefList {
public:
    [[nodiscard]] MgErr Add(std::unique_ptr<FPAsyncRef> ref, uint32_t* number);  // kMemErr deletes `ref` without finishing it
    std::unique_ptr<FPAsyncRef> Take(uint32_t asyncRef);  // null if there is none
    void Finish(uint32_t asyncRef);                     // does nothing if there is none
    void FinishAll(OrNull<const Gexon*> unit = nullptr);  // those of one unit, or all
    void FinishThoseOfResets();
    void FinishThoseOfCalls();                          // those of FPSubKQAsyncRef
    bool IsEmpty() const { return m_refs.empty(); }
    bool Cancel(uint32_t asyncRef);                     // false if it isn't in this list

private:
    template <class Test> void FinishIf(Test test);  // test(const FPAsyncRef&)

    static inline constinit uint32_t s_last = 0;  // shared by all connections, so that numbers are unique
    std::map<uint32_t, std::unique_ptr<FPAsyncRef>> m_refs;
};
