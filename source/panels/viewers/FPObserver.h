// The observers of a unit's front panel: the panel on this machine, and those that clients have opened. One of them may have control,
// which means that it may operate the panel. A unit has at most one local observer.
//
// Any thread may change a unit's list of observers. Only the main thread and the protocols' threads may read it.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <vector>

class FPServerConnection;
class IPanelObserver;

class FPObserver {
public:
    // The last three have control. With kTookControl the observer keeps it until it gives it up itself, with kIsToGiveUp it has been
    // told to give it up, and with kControls it loses control when another observer asks.
    enum Status : int32_t { kWatches, kWaitsForControl, kTookControl, kIsToGiveUp, kControls };

    FPObserver();
    virtual ~FPObserver() = default;
    FPObserver(const FPObserver&) = delete;
    FPObserver& operator=(const FPObserver&) = delete;

    virtual bool IsRemotePanelObserver() const { return false; }
    virtual bool IsLocalPanelObserver() const { return false; }
    virtual bool IsPublishingDataToRemoteObserver() const { return IsRemotePanelObserver(); }
    virtual FPServerConnection* GetConnection() const { return nullptr; }
    // Returns the object that carries out calls to the panel's objects, or null if this observer can't.
    virtual IPanelObserver* AsksForObjects() { return nullptr; }
    virtual void DeleteSelf() = 0;

    virtual void SetFPObserverStatus(Status status) { SetFPObserverStatusInternal(status); }
    void SetFPObserverStatusInternal(Status status);  // without notifying the client
    virtual MgErr GiveupControlRight() = 0;
    virtual void AcceptControlRight(bool taken) {}
    Status GetStatus() const { return m_status; }
    bool HasControl() const { return m_status >= kTookControl; }
    uint32_t CreateTime() const { return m_created; }  // by UptimeInSecs, as StatusTime
    uint32_t StatusTime() const { return m_statusTime; }

    // True for panel clients from the start, for debuggers and development hosts once a user has opened the panel.
    bool showsPanel = false;
    bool wasEdited = false;     // local observers: whether the unit was in edit mode before clients showed it

private:
    friend class FPObserverList;
    const uint32_t m_created;
    uint32_t m_statusTime;
    Status m_status = kWatches;
    uint32_t m_turn = 0;  // increases with each observer; the unit's list begins with the newest
    FPObserver* m_next = nullptr;
};

class LocalFPObserver : public FPObserver {
public:
    bool IsLocalPanelObserver() const override { return true; }
    void DeleteSelf() override { delete this; }
    MgErr GiveupControlRight() override;
    void AcceptControlRight(bool taken) override { SetFPObserverStatus(taken ? kTookControl : kControls); }
};

// -- A unit's list of observers, which owns them
void AddFPObserver(Gexon* unit, FPObserver* observerGivenAway);
void RemoveFPObserver(Gexon* unit, FPObserver* observer);
void DeleteAllFPObservers(Gexon* unit);
std::vector<FPObserver*> FPObserversOf(const Gexon* unit);
FPObserver* GetLocalFPObserver(const Gexon* unit);        // null if there is none
FPObserver* FindControllingFPObserver(const Gexon* unit);  // null if there is none
void RemoveLocalFPObserver(Gexon* unit);
void SetLocalFPObserver(Gexon* unit, FPObserver* observerGivenAway);  // replaces the present one
// Gives a unit that runs or is reserved a local observer, unless it has one. Returns kMemErr. `observer` may be null.
[[nodiscard]] MgErr EnsureLocalFPObserver(Gexon* unit, OrNull<FPObserver**> observer);
// Works like EnsureLocalFPObserver, but also for units that don't run. Returns null if there is no memory.
FPObserver* NeedLocalFPObserver(Gexon* unit);
