// The event queue's interface for unit execution and services.
#pragma once
#include "exec/interfaces/IJQManager.h"

class JQManagerInterface : public IJQManager {
public:
    void TriggerBGAppTasks() override;
    int32_t WEventAvail() override;
    // filter receives an event as QueuedCodeEvent describes it, and returns non-zero to remove it.
    int32_t WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), OrNull<void*> argument) override;
    void PostCloseOrPurge(OrNull<LinkObjWatcher*> watcherGivenAway) override;
    void BeginUnitWait() override;
    void EndUnitWait() override;
    bool MustWaitForRootLoop() override;
    void DoRootLoopWork() override;
};
JQManagerInterface* GetJQManagerInterface();
