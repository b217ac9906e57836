// Runs, pauses and resets the units of a context that run in this engine.
#pragma once
#include "context/TargetExecBehavior.h"

class DefaultExecBehavior : public TargetExecBehavior {
public:
    MgErr Initialize(JQContext* context, int32_t unused, int32_t unused2) override { return m_context = context, kNoErr; }
    MgErr Uninitialize() override { return kNoErr; }
    MgErr DownloadApp(DownLoadableLinkObj* app, int32_t unused, IjqContextDownloadNotify* listener) override { return kNoErr; }

    MgErr CanDoRunCommand(IKQExecutionState* state) override;
    MgErr DoRunCommand(IKQExecutionState* state, Bool32 retrySuspended, Bool32 flushAutoSaves) override;
    MgErr DoFreeRunCommand(IKQExecutionState* state, int32_t unused) override;  // switches free running on or off; also starts an idle unit
    MgErr DoResetCommand(IKQExecutionState* state, uint8_t unused) override;
    MgErr DoPauseCommand(IKQExecutionState* state) override;  // pauses the unit, or lets it continue
    MgErr ForceCompile(Gexon* unit, int32_t unused) override;
    MgErr DoFPCloseCommand(Gexon* unit) override { return kNoErr; }

    MgErr Go(OrNull<DataSpace*> dataSpace) override;
    void Resume(IKQExecutionState* state) override;
    void Retry(IKQExecutionState* state) override;
    void Reset(DataSpace* dataSpace, Bool32 wait) override;
    MgErr ResetKQ(DataSpace* dataSpace, Bool32 wait) override;
    MgErr ResetTopLevelExecKQDS(IKQExecutionState* state, OrNull<DataSpace*> dataSpace) override;

    JQTarget* GetJQTarget() override;
    FPObserver* GenerateLocalFPObserver(Gexon* unit) override;
    bool SupportsWiglets() override { return true; }
    bool IsOnLine() override { return true; }
    int32_t GetStateButton(int32_t unused, int32_t unused2) override;
};

TargetExecBehavior* NewDefaultExecBehavior();  // see gNewDefaultExecBehavior
