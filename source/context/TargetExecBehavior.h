// Runs, pauses and resets the units of a context. Each context has one such object, made by its target. Commands
// come from the main loop; resets also come from other threads.
#pragma once
#include "components/Forward.h"
#include "context/IKQExecutionState.h"
#include "core/memory/Counted.h"

class FPObserver;
class IjqContextDownloadNotify;
class RDProtocolGlobals;
class RTProtocol;

// Errors of commands: kInProgressErr if the main loop will carry out the command; kNotSupportedErr if pausing
// needs a debugger that isn't there; kWrongStateErr; kKQBadErr; kWrongKQKindErr for units that run only when
// called; kNoExecBehaviorErr. A refused command changes nothing.
class TargetExecBehavior : public RefCounted<TargetExecBehavior> {
public:
    TargetExecBehavior(const TargetExecBehavior&) = delete;
    TargetExecBehavior& operator=(const TargetExecBehavior&) = delete;

    virtual MgErr Initialize(JQContext* context, int32_t unused, int32_t unused2) = 0;  // the context can also be used after kInProgressErr
    virtual MgErr Uninitialize() = 0;

    virtual MgErr DownloadApp(DownLoadableLinkObj* app, int32_t unused, IjqContextDownloadNotify* listener) = 0;
    virtual MgErr CanDoRunCommand(IKQExecutionState* state) = 0;
    // retrySuspended: a suspended unit retries the step at which it stopped. Otherwise returns kWrongStateErr for
    // such a unit.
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
    virtual FPObserver* GenerateLocalFPObserver(Gexon* unit) = 0;  // the caller owns the result
    virtual bool IsRemoteExecution() { return false; }
    virtual bool SupportsWiglets() = 0;
    virtual bool IsOnLine() { return false; }
    virtual int32_t GetStateButton(int32_t unused, int32_t unused2) = 0;

protected:
    friend RefCounted;
    TargetExecBehavior() = default;
    virtual ~TargetExecBehavior() = default;

    JQContext* m_context = nullptr;  // set by Initialize; holds no reference
};

// Makes the behaviour of contexts whose units run in this engine. Set at the start of the engine; while it is
// null, units can't run.
using NewExecBehaviorProc = TargetExecBehavior* (*)();
inline constinit NewExecBehaviorProc gNewDefaultExecBehavior = nullptr;
