// The main loop's interface for other folders.
#pragma once
#include "components/IJQMain.h"
#include "config/CfgTokens.h"

// Other components see this class through IJQMain. It adds no data members, so the single object
// from GetJQMainInterface serves all callers.
class JQMainInterface : public IJQMain {
public:
    MgErr WPostUserProc(const PostedCall& call) override;
    int32_t PurgePostedProcs(PostedProc proc, void* firstArgument) override;
    bool WIsAtRootLevel() override;
    // The array is taken by reference with its length, so passing an array of another size doesn't
    // compile.
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], Bool32 unique) override;  // args: as listed for the code in CODE_EVENTS
    void StartTimer(int32_t timerId, uint32_t delayMs) override;
    void KillTimer(int32_t timerId) override;
    MgErr ReleaseAppResources() override;
    void WQuit() override;
    bool IsAppExiting() override;
    bool IgnoreDueToNestingFlags(uint32_t loops) override;
    uint32_t WLoopMask(LoopKind loopKind) override;
    // runner may be null, and then only the state of the whole application counts. The result is 1
    // or 0.
    int32_t UIThreadExecutionStatus(OrNull<EContext*> runner) override;
    // The :: selects the global function, as the plain name would call this method again.
    std::string CfgToken(SettingNumber settingNumber) { return ::CfgToken(settingNumber); }
    void* GetJQInternalStructRect() override;
    void RecordStatusPStr(ConstPStr line) override;
    int32_t SystemStateActive() override;
    void SetSystemActive(Bool32 active) override;
    int32_t AnxiousMemoryDeallocation() override;
};
JQMainInterface* GetJQMainInterface();
