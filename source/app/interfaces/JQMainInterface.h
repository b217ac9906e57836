// The main loop as other folders reach it.
#pragma once
#include "components/IJQMain.h"
#include "config/CfgTokens.h"

class JQMainInterface : public IJQMain {
public:
    MgErr WPostUserProc(const PostedCall&) override;
    int32_t PurgePostedProcs(PostedProc, void* firstArgument) override;
    bool WIsAtRootLevel() override;
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], Bool32 unique) override;
    void StartTimer(int32_t id, uint32_t ms) override;
    void KillTimer(int32_t id) override;
    MgErr ReleaseAppResources() override;
    void WQuit() override;
    bool IsAppExiting() override;
    bool IgnoreDueToNestingFlags(uint32_t loops) override;
    uint32_t WLoopMask(LoopKind loopKind) override;
    int32_t UIThreadExecutionStatus(OrNull<EContext*> runner) override;
    std::string CfgToken(int32_t number) { return ::CfgToken(number); }
    void* GetJQInternalStructRect() override;
    void RecordStatusPStr(ConstPStr line) override;
    int32_t SystemStateActive() override;
    void SetSystemActive(int32_t active) override;
    int32_t AnxiousMemoryDeallocation() override;
};
JQMainInterface* GetJQMainInterface();
