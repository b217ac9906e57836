// Defers recalculations of good and bad states until the end of the scope. Scopes can be nested: the outermost scope
// that defers is in charge, unless an inner one suspends it. Create only on the stack of the linker's thread.
#pragma once

class RecalcLinkObjDeferMgr {
public:
    explicit RecalcLinkObjDeferMgr(bool defer = false, bool suspendOuter = false);
    ~RecalcLinkObjDeferMgr() { Resume(); }
    RecalcLinkObjDeferMgr(const RecalcLinkObjDeferMgr&) = delete;
    RecalcLinkObjDeferMgr& operator=(const RecalcLinkObjDeferMgr&) = delete;

    void Defer();   // does nothing inside another scope that defers
    void Resume();  // Defer has no effect afterwards
    void SetRecalcOnResume() { m_recalcOnResume = true; }

    static RecalcLinkObjDeferMgr* gmInProgress;

private:
    bool m_deferring = false;
    bool m_resumed = false;
    bool m_recalcOnResume = false;
    RecalcLinkObjDeferMgr* m_suspended = nullptr;
};
