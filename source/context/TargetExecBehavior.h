// How the units of a context are run, paused and reset: each context has one such object, made by its target.
// Commands arrive on the main loop; resets also from other threads.
#pragma once
#include "components/Forward.h"
#include "context/IKQExecutionState.h"
#include "core/memory/Counted.h"

class FPObserver;
class IjqContextDownloadNotify;
class RDProtocolGlobals;
class RTProtocol;

// Commands answer kInProgressErr when the main loop will do it, kNotSupportedErr without a debugger to pause with, and else
// kWrongStateErr, kKQBadErr, kWrongKQKindErr for units that run only when called, or kNoExecBehaviorErr. A refused command
// changes nothing.
class TargetExecBehavior : public RefCounted<TargetExecBehavior> {
public:
    TargetExecBehavior(const TargetExecBehavior&) = delete;
    TargetExecBehavior& operator=(const TargetExecBehavior&) = delete;

    virtual MgErr Initialize(JQContext* context, int32_t unused, int32_t unused2) = 0;  // kInProgressErr also lets the context live
    virtual MgErr Uninitialize() = 0;

    virtual MgErr DownloadApp(DownLoadableLinkObj* app, int32_t unused, IjqContextDownloadNotify* listener) = 0;
    virtual MgErr CanDoRunCommand(IKQExecutionState* state) = 0;
    // retrySuspended: a suspended unit tries again what stopped it, instead of answering kWrongStateErr.
    virtual MgErr DoRunCommand(IKQExecutionState* state, Bool32 retrySuspended, Bool32 flushAutoSaves) = 0;
    virtual MgErr DoFreeRunCommand(IKQExecutionState* state, int32_t unused) = 0;
    virtual MgErr DoResetCommand(IKQExecutionState* state, uint8_t unused) = 0;
    virtual MgErr DoPauseCommand(IKQExecutionState* state) = 0;
    virtual MgErr ForceCompile(Gexon* unit, int32_t unused) = 0;
    virtual MgErr DoFPCloseCommand(Gexon* unit) = 0;

    [[nodiscard]] virtual MgErr Go(OrNull<DataSpace*> dataSpace) { return kNoErr; }
    virtual void Resume(IKQExecutionState* state) = 0;
    virtual void Retry(IKQExecutionState* state) = 0;
    virtual void Reset(DataSpace* dataSpace, Bool32 wait) = 0;
    virtual MgErr ResetKQ(DataSpace* dataSpace, Bool32 wait) = 0;
    virtual MgErr ResetTopLevelExecKQDS(IKQExecutionState* state, OrNull<DataSpace*> dataSpace) = 0;

    virtual JQTarget* GetJQTarget() = 0;
    virtual void* RTProtoServer() { return nullptr; }
    virtual RTProtocol* GetRTProtocol() { return nullptr; }
    virtual RDProtocolGlobals* GetRemoteDebugProtocol() { return nullptr; }
    virtual FPObserver* GenerateLocalFPObserver(Gexon* unit) = 0;  // the caller's
    virtual bool IsRemoteExecution() { return false; }
    virtual bool SupportsWiglets() = 0;
    virtual bool IsOnLine() { return false; }
    virtual int32_t GetStateButton(int32_t unused, int32_t unused2) = 0;

protected:
    friend RefCounted;
    TargetExecBehavior() = default;
    virtual ~TargetExecBehavior() = default;

    JQContext* m_context = nullptr;  // set by Initialize, not counted
};

// Makes the behaviour of contexts whose units run in this engine; handed over at the start. Null: units can't run.
using NewExecBehaviorProc = TargetExecBehavior* (*)();
inline constinit NewExecBehaviorProc gNewDefaultExecBehavior = nullptr;
