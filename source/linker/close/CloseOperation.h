// The one close operation of the engine, and who catches link objects that it left without an owner.
#pragma once
#include "linker/close/AutoCloseOperation.h"
#include "linker/close/RemoveQueue.h"

class LinkObj::CloseOperation {
public:
    static CloseOperation& GCloseOp();

    bool IsInProgress() const { return m_state != kIdle; }
    void StartCloseOp(AutoCloseOperation::Order order);
    MgErr FinishCloseOp();  // what could not be removed stays, and the operation ends all the same
    [[nodiscard]] MgErr AddToCloseList(LinkObj* object, bool direct);
    void TakeFromCloseList(LinkObj* object);

    // The object whose removal opened the operation: it does not go by itself. Null: none.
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
    LinkObj* m_principal = nullptr;
    std::vector<LinkObj*> m_purgeList;  // each carries kObjOnPurgeList
    std::vector<LinkObj*> m_closeList;  // each carries kObjOnCloseList; its turn comes in the next pass
};

// While it runs, savable objects that are made join its list; at the end they are purged, unless somebody needs them.
class LinkObj::LeakProofer {
public:
    static LeakProofer& GLeakProofer();

    bool IsRunning() const { return m_running; }
    void Start(int32_t unused);
    void Finish();
    bool Add(OrNull<LinkObj*> object);  // true: collected
    bool Remove(LinkObj* object);  // true: it was there
    std::vector<LinkObj*> TakeList() { return std::exchange(m_list, {}); }

private:
    bool m_running = false;
    int32_t m_purgeMode = 0;
    std::vector<LinkObj*> m_list;
};

// Inside another one it does nothing.
class LeakProofScope {
public:
    LeakProofScope(bool start, int32_t unused);
    ~LeakProofScope();
    LeakProofScope(const LeakProofScope&) = delete;
    LeakProofScope& operator=(const LeakProofScope&) = delete;

    std::vector<LinkObj*> TakeList();  // what was collected so far

private:
    bool m_active;
};

class CSuppressCloseOperationDlgs {
public:
    virtual ~CSuppressCloseOperationDlgs() = default;

private:
    AutoCloseOperation m_scope;
};

extern bool gOutOfOrderClose;  // while units are being disposed of
