// The scope of a recalculation of good and bad. Scopes nest: the outermost that defers is the one in progress, unless
// an inner one suspends it. On the stack of the linker's thread.
#pragma once

class RecalcLinkObjDeferMgr {
public:
    explicit RecalcLinkObjDeferMgr(bool defer = false, bool suspendOuter = false);
    ~RecalcLinkObjDeferMgr() { Resume(); }
    RecalcLinkObjDeferMgr(const RecalcLinkObjDeferMgr&) = delete;
    RecalcLinkObjDeferMgr& operator=(const RecalcLinkObjDeferMgr&) = delete;

    void Defer();   // inside another one that defers, nothing changes
    void Resume();  // for good
    void SetRecalcOnResume() { m_recalcOnResume = true; }

    static RecalcLinkObjDeferMgr* gmInProgress;

private:
    bool m_deferring = false;
    bool m_resumed = false;
    bool m_recalcOnResume = false;
    RecalcLinkObjDeferMgr* m_suspended = nullptr;
};
