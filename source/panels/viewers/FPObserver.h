// Who watches a unit's front panel: the panel on this machine, and those that clients have opened. One of them may operate
// its controls. A unit has at most one local observer.
//
// Any thread may change a unit's list of observers. Looking into it is for the main thread and the protocols' own.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <vector>

class FPServerConnection;
class IPanelObserver;

class FPObserver {
public:
    // The last three have control: until it is theirs no more; but have been told to give it up; until somebody asks.
    enum Status : int32_t { kWatches, kWaitsForControl, kTookControl, kIsToGiveUp, kControls };

    FPObserver();
    virtual ~FPObserver() = default;
    FPObserver(const FPObserver&) = delete;
    FPObserver& operator=(const FPObserver&) = delete;

    virtual bool IsRemotePanelObserver() const { return false; }
    virtual bool IsLocalPanelObserver() const { return false; }
    virtual bool IsPublishingDataToRemoteObserver() const { return IsRemotePanelObserver(); }
    virtual FPServerConnection* GetConnection() const { return nullptr; }
    virtual IPanelObserver* AsksForObjects() { return nullptr; }  // who carries out what is asked of the panel's objects; null: nobody
    virtual void DeleteSelf() = 0;

    virtual void SetFPObserverStatus(Status status) { SetFPObserverStatusInternal(status); }
    void SetFPObserverStatusInternal(Status status);  // tells nobody
    virtual MgErr GiveupControlRight() = 0;
    virtual void AcceptControlRight(bool taken) {}
    Status GetStatus() const { return m_status; }
    bool HasControl() const { return m_status >= kTookControl; }
    uint32_t CreateTime() const { return m_created; }  // both by UptimeInSecs
    uint32_t StatusTime() const { return m_statusTime; }

    bool showsPanel = false;    // panel clients do from the beginning; debuggers and development hosts when a person opens it
    bool wasEdited = false;     // of a local one: the unit was, before clients showed it

private:
    friend class FPObserverList;
    const uint32_t m_created;
    uint32_t m_statusTime = 0;
    Status m_status = kWatches;
    uint32_t m_turn = 0;  // later ones have higher numbers, and stand before it in the unit's list
    FPObserver* m_next = nullptr;
};

class LocalFPObserver : public FPObserver {
public:
    bool IsLocalPanelObserver() const override { return true; }
    void DeleteSelf() override { delete this; }
    MgErr GiveupControlRight() override;
    void AcceptControlRight(bool taken) override { SetFPObserverStatus(taken ? kTookControl : kControls); }
};

// -- The observers of a unit, which owns them
void AddFPObserver(Gexon* unit, FPObserver* observerGivenAway);
void RemoveFPObserver(Gexon* unit, FPObserver* observer);
void DeleteAllFPObservers(Gexon* unit);
std::vector<FPObserver*> FPObserversOf(const Gexon* unit);
FPObserver* GetLocalFPObserver(const Gexon* unit);        // null: none
FPObserver* FindControllingFPObserver(const Gexon* unit);  // null: none
void RemoveLocalFPObserver(Gexon* unit);
void SetLocalFPObserver(Gexon* unit, FPObserver* observerGivenAway);  // instead of the one that it has
// Gives a unit that runs or is reserved a local observer, unless it has one. kMemErr. The output may be null.
[[nodiscard]] MgErr EnsureLocalFPObserver(Gexon* unit, OrNull<FPObserver**> observer);
FPObserver* NeedLocalFPObserver(Gexon* unit);  // also to one that doesn't run. Null: no memory
