// The engine's only close operation, and a collector for link objects that a load leaves without an owner.
#pragma once
#include "linker/close/AutoCloseOperation.h"
#include "linker/close/RemoveQueue.h"

class LinkObj::CloseOperation {
public:
    static CloseOperation& GCloseOp();

    bool IsInProgress() const { return m_state != kIdle; }
    void StartCloseOp(AutoCloseOperation::Order order);
    MgErr FinishCloseOp();  // ends the operation even if some objects couldn't be removed; these remain
    [[nodiscard]] MgErr AddToCloseList(LinkObj* object, bool direct);
    void TakeFromCloseList(LinkObj* object);

    // Number of the present pass; 0 if there is none. What stays in memory is decided once in each pass.
    uint32_t Pass() const { return m_state == kFinishing ? m_pass : 0; }

    // The object whose removal started the operation. The operation doesn't remove it by itself. Null if there is
    // none.
    LinkObj* PrincipalObject() const { return m_principal; }
    void SetPrincipalObject(LinkObj* object) { m_principal = object; }

private:
    enum State { kIdle, kOpen, kOpenDeferAll, kFinishing };

    void TakeCloseList();
    void RunPass();
    void EndCloseOp();
    void QueueMarked(LinkObjQueue& queue);
    void DisposeCollected(LinkObjQueue& queue);
    static bool IsNeeded(LinkObj* object);
    static void EndRuns(std::vector<LinkObj*>& units, std::vector<LinkObj*>& others);
    static void Keep(LinkObj* object);
    void RemoveQueued(LinkObjQueue& queue);

    State m_state = kIdle;
    uint32_t m_pass = 0;
    LinkObj* m_principal = nullptr;
    std::vector<LinkObj*> m_purgeList;  // each has the flag kObjOnPurgeList
    std::vector<LinkObj*> m_closeList;  // each has the flag kObjOnCloseList; handled in the next pass
};

// While active, it collects all new savable objects. At the end it purges those that no other object needs.
class LinkObj::LeakProofer {
public:
    static LeakProofer& GLeakProofer();

    bool IsRunning() const { return m_running; }
    void Start(int32_t unused);
    void Finish();
    bool Add(OrNull<LinkObj*> object);  // true: the object was added
    bool Remove(LinkObj* object);  // true: the object was in the list
    std::vector<LinkObj*> TakeList() { return std::exchange(m_list, {}); }

private:
    bool m_running = false;
    int32_t m_purgeMode = 0;
    std::vector<LinkObj*> m_list;
};

// Activates the leak proofer until the end of the scope. A nested scope does nothing.
class LeakProofScope {
public:
    LeakProofScope(bool start, int32_t unused);
    ~LeakProofScope();
    LeakProofScope(const LeakProofScope&) = delete;
    LeakProofScope& operator=(const LeakProofScope&) = delete;

    std::vector<LinkObj*> TakeList();  // returns the objects collected so far

private:
    bool m_active;
};

class CSuppressCloseOperationDlgs {
public:
    virtual ~CSuppressCloseOperationDlgs() = default;

private:
    AutoCloseOperation m_scope;
};

extern bool gOutOfOrderClose;  // true while units are being disposed of
