// The event queue as execution and services reach it.
#pragma once
#include "exec/interfaces/IJQManager.h"

class JQManagerInterface : public IJQManager {
public:
    void TriggerBGAppTasks() override;
    int32_t WEventAvail() override;
    int32_t WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), OrNull<void*> argument) override;  // filter: gets a QueuedEvent; not 0 takes it out
    void PostCloseOrPurge(OrNull<LinkObjWatcher*> watcherGivenAway) override;
    void BeginUnitWait() override;
    void EndUnitWait() override;
    void DoRootLoopWork() override;
};
JQManagerInterface* GetJQManagerInterface();
