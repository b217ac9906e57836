// What waits until a panel client has answered. It goes to him as a number, which his answer repeats. Main loop.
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

    virtual void TakeAnswer(int32_t buttonNumberOrNone) {}   // before it finishes, where there is something to choose
    virtual void Finish() = 0;                         // he has answered, or won't
    virtual void UserCancel() { m_isCancelled = true; }  // nobody waits for the answer any more
    virtual bool NeedReset() { return false; }         // the run that waits is being reset: who asks finishes it

    const Gexon* const unit;  // on whose behalf

protected:
    bool m_isCancelled = false;
};

// For compiled code that wants no answer any more, by the number that it was given. Any thread; what waited may be gone.
extern "C" void KillFPAsyncRef(uint32_t asyncRef);

// A clump whose call goes on once a client has opened or closed the called unit's panel.
class FPSubKQAsyncRef final : public FPAsyncRef {
public:
    FPSubKQAsyncRef(const Gexon* shown, const QElement* waiting);
    void Finish() override;
    bool NeedReset() override;

private:
    QElement* Element() const;  // null: its data space has gone

    DataSpace* const m_space;
    const uint32_t m_index, m_call;  // of the run: an element belongs to the next one, too
};

// Those of one connection.
class FPAsyncRefList {
public:
    [[nodiscard]] MgErr Add(std::unique_ptr<FPAsyncRef> ref, uint32_t* number);  // kMemErr: it is gone, and hasn't been finished
    std::unique_ptr<FPAsyncRef> Take(uint32_t asyncRef);  // null: there is none
    void Finish(uint32_t asyncRef);                     // nothing, if there is none
    void FinishAll(OrNull<const Gexon*> unit = nullptr);  // of a unit, or all
    void FinishThoseOfResets();
    bool Cancel(uint32_t asyncRef);                     // false: it isn't one of these

private:
    template <class Test> void FinishIf(Test test);  // test(const FPAsyncRef&)

    static inline constinit uint32_t s_last = 0;  // of all connections: none is given twice
    std::map<uint32_t, std::unique_ptr<FPAsyncRef>> m_refs;
};
