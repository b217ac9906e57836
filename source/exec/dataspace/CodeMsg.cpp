#include "exec/dataspace/CodeMsg.h"
#include "components/IEditor.h"
#include "components/IRemotePanel.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/outside/PxCaller.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/systems/ESystem.h"
#include "gencode/PatchJQRTRefs.h"
#include "platform/Processor.h"
#include <algorithm>

// Calls a procedure of the unit's code and returns its result, or `missing` if the code doesn't have that procedure.
template <class Result, class... Args>
static Result CallProc(DataSpace* dataSpace, CodeProcSlot slot, Result missing, Args... args)
{
    DSHeader* const header = dataSpace->Header();
    if (!header->procs || !header->procs[slot])
        return missing;
    return CodeProcAs<Result(DSHeader*, Args...)>(header->procs[slot])(header, args...);
}

// Calls a procedure of the unit's code as CallProc does, but never one of a unit with bad code.
template <class... Args> static MgErr CallGoodProc(DataSpace* dataSpace, CodeProcSlot slot, Args... args)
{
    return IsCompileBad(dataSpace->Header()) ? kMemErr : CallProc<MgErr>(dataSpace, slot, kArgErr, args...);
}

static bool RefuseBad(DataSpace* dataSpace, const char* message)
{
    const bool bad = IsCompileBad(dataSpace->Header());
    if (bad)
        DBG_REPORT(kDWarn, "compileBadMask set in " << message);
    return bad;
}

// -- The procedure table

CodeProc gKQFPClientCodePtrs[kCodeProcs];
CodeProc gDialogKQCodePtrs[kCodeProcs];

static bool IsSharedTable(const CodeProc* procs) { return procs == gKQProxyCallerCodePtrs || procs == gKQFPClientCodePtrs || procs == gDialogKQCodePtrs; }

void InitFPClientCodePtrs()
{
    DSHeader header = {};
    header.procs = gKQFPClientCodePtrs;
    KQNormalInitCProcsHelper(&header);
}

static void ClearCodePtrs(DSHeader* header)
{
    if (header->procs && !IsSharedTable(header->procs))
        std::fill_n(header->procs, int(kCodeProcs), nullptr);
}

static bool HasCodePtrs(DSHeader* header)
{
    if (!header->procs)
        header->procs = new (std::nothrow) CodeProc[kCodeProcs]{};
    if (!header->procs)
        DBG_REPORT(kDWarn, "out of memory");
    return header->procs;
}

void CodeDisposeCodePtrs(DSHeader* header)
{
    if (!IsSharedTable(header->procs))
        delete[] header->procs;
    header->procs = nullptr;
}

// Lets compiled code fill the table by its own routine.
static void LetCodeFillTable(DSHeader* header)
{
    if (!HasCodePtrs(header))
        return;
    CodeProc& fill = header->procs[kProcInitCodePtrs];
    if (!fill) {
        DSCheckDataBlock(header);
        const IKQExecutionState* const state = DSExecutionState(header);
        const AlignedBlock* const code = state ? state->CodeBlock() : nullptr;
        if (code)
            fill = reinterpret_cast<CodeProc>(code->data + reinterpret_cast<CodeEntry*>(code->data)->initCodePtrs);
    }
    if (fill)
        CodeProcAs<void(DSHeader*)>(fill)(header);
    else
        DBG_REPORT(kDWarn, "CodeInitCodePtrsMsg: proc pointer is NULL");
}

void CodeInitCodePtrsMsg(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    const IKQExecutionState* const state = DSExecutionState(header);
    if (IsCompileBad(header))
        ClearCodePtrs(header);
    else if (state && state->IsKQCompiledForDifferentCodeID()) {
        if (HasCodePtrs(header))
            KQNormalInitCProcsHelper(header);
    } else if (ExecUnits().RemoteClientPanel(header->unit))
        header->procs = gKQFPClientCodePtrs;
    else if (IsCompiledKind(header))
        LetCodeFillTable(header);
    else if (ExecUnits().IsADialogResourceKQ(header->unit))
        header->procs = gDialogKQCodePtrs;
    else if (DSUnitKind(header) == kPxCallerKQ)
        KQProxyInitCodePtrProc(header);
    else if (DSUnitKind(header) == kPxCalleeKQ)
        Component<IRemotePanel>::Get().PxCalleeInitCodePtrsProc(header);
}

// -- Loading

namespace {

// A unit's code as it was read from its file. Nothing in it can be trusted.
class LoadedCode {
public:
    explicit LoadedCode(AlignedBlock* block) : m_block(block) {}

    bool IsSound() const;
    void NoteOwner(DSHeader* header);
    bool Patch();

private:
    template <class T> T* At(int32_t offset) const  // returns null unless all of it lies inside the code
    {
        const bool inside = offset >= 0 && offset % 4 == 0 && offset <= m_block->size - int32_t(sizeof(T));
        return inside ? reinterpret_cast<T*>(m_block->data + offset) : nullptr;
    }
    CodeEntry* Entry() const { return At<CodeEntry>(0); }
    CodeEnd* End() const { return At<CodeEnd>(Entry()->endRecord); }

    AlignedBlock* m_block;
};

bool LoadedCode::IsSound() const
{
    if (AlignedBlockRecordSize(m_block) < int32_t(sizeof(CodeEntry)) || Entry()->verifier != MakeQuadChar("code")) {
        DBG_REPORT(kDWarn, "CodeEntry has wrong verifirer");
        return false;
    }
    if (!End() || End()->verifier != MakeQuadChar("CODE")) {
        DBG_REPORT(kDWarn, "CodeEnd has wrong verifier");
        return false;
    }
    const bool hasStart = Entry()->initCodePtrs >= int32_t(sizeof(CodeEntry)) && At<int32_t>(Entry()->initCodePtrs);
    return hasStart && At<int32_t>(Entry()->routineRefs);
}

void LoadedCode::NoteOwner(DSHeader* header)
{
    Entry()->unit = header->unit;
    End()->unit = header->unit;
    End()->typeMap = header->typeMap;
    if (End()->backDistance != Entry()->endRecord)
        DBG_REPORT(kDWarn, "CodeEnd does not look right!");
}

bool LoadedCode::Patch()
{
    UPtr const code = m_block->data;
    if (const int32_t refs = Entry()->routineRefs)
        return PatchJQRTRefs({At<int32_t>(refs), size_t(m_block->size - refs) / 4}, code, m_block->size, code) == 0;
    FlushCodeRange(code, m_block->size);
    return true;
}

}  // namespace

MgErr CodeAttachCodeMsg(AlignedBlock* codeBlock, DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    const IKQExecutionState* const state = DSExecutionState(header);
    if (state && state->IsKQCompiledForDifferentCodeID())
        return kArgErr;
    LoadedCode code(codeBlock);
    if (!code.IsSound()) {
        SetCompiledBad(header);
        return kMemErr;
    }
    code.NoteOwner(header);
    if (!IsCompileBad(header) && !code.Patch())
        SetCompiledBad(header);
    return IsCompileBad(header) ? kMemErr : kNoErr;
}

MgErr CodeSetExecSystemMsg(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (IsCompileBad(header)) {
        ClearCodePtrs(header);
        return kMemErr;
    }
    const KQTypes kind = DSUnitKind(header);
    if (kind == 3 || kind == 5 || uint16_t(kind) >= kKQKinds)
        return kNoErr;
    header->priority = header->lookupPriority = ExecUnits().KQPriority(header->unit);
    header->prefEClass = ExecUnits().KQPrefEClass(header->unit);
    header->systemIndex = ESystemIndexFor(header->lookupPriority, header->prefEClass);
    header->systemsOfPriority = ESystemIndexEntry(header->lookupPriority);
    return CallProc<MgErr>(dataSpace, kProcInit, kMemErr);
}

// What the code's procedure for constants can ask for, in units whose indicators can be constants.
enum ConstantStatus : int32_t { kCallersChange = 4, kNeedsCompile = 5, kRunAgain = 7 };

static int32_t HandleConstantStatus(Gexon* unit, int32_t status)
{
    constexpr int32_t kConstantsChanged = 0x1000;
    const bool indicators = ExecUnits().IndicatorConstantsEnabled(unit);
    if (indicators && status == kNeedsCompile)
        return Component<IEditor>::Get().SetKQCompileNeeded(unit, kConstantsChanged), 0;
    if (indicators && status == kCallersChange)
        return ExecUnits().SetKQRerunConstProcMaskForAllCallers(unit), 0;
    if (status > 0)
        ExecUnits().SetKQRerunConstProcMask(unit, true);
    return indicators && status == kRunAgain ? 0 : status;
}

int32_t CodeConstantMsg(DataSpace* dataSpace)
{
    Gexon* const unit = dataSpace->Header()->unit;
    const IKQExecutionState* const state = DSExecutionState(dataSpace->Header());
    if (IsCompileBad(dataSpace->Header()))
        return kMemErr;
    if ((state && state->IsKQCompiledForDifferentCodeID()) || Component<IEditor>::Get().GetKQCompileNeeded(unit))
        return 0;
    if (ExecUnits().IndicatorConstantsEnabled(unit) &&
        (ExecUnits().HasBadSubKQLink(unit) || Component<IEditor>::Get().TypePropNeeded(unit))) {
        ExecUnits().SetKQRerunConstProcMask(unit, true);
        return 0;
    }
    const bool wasBad = ExecUnits().IsKQBad(unit);
    ExecUnits().SetKQRerunConstProcMask(unit, false);
    if (wasBad && !ExecUnits().IsKQBad(unit))
        ExecUnits().ChgKQState(unit, false);
    return HandleConstantStatus(unit, CallProc<int32_t>(dataSpace, kProcConstant, 1));
}

MgErr CodeLoadMsg(DataSpace* dataSpace) { return CallGoodProc(dataSpace, kProcLoad); }

void CodeDisposeMsg(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (!header->initialized || !header->procs || !header->procs[kProcDispose])
        return;
    CallProc<int32_t>(dataSpace, kProcDispose, 0);
    header->initialized = 0;
}

// -- Running

void CodeGoMsg(DataSpace* dataSpace)
{
    if (!RefuseBad(dataSpace, "CodeGoMsg"))
        CallProc<int32_t>(dataSpace, kProcGo, 0);
}

QElement* CodeRetryMsg(DataSpace* dataSpace)
{
    return RefuseBad(dataSpace, "CodeRetryMsg") ? nullptr : CallProc<QElement*>(dataSpace, kProcRetry, nullptr);
}

QElement* CodeResumeMsg(DataSpace* dataSpace)
{
    return RefuseBad(dataSpace, "CodeResumeMsg") ? nullptr : CallProc<QElement*>(dataSpace, kProcResume, nullptr);
}

DSHeader* CodeResetMsg(DataSpace* dataSpace, OrNull<QElement*> clump)
{
    if (RefuseBad(dataSpace, "CodeResetMsg"))
        return nullptr;
    DSHeader* const running = CallProc<DSHeader*>(dataSpace, kProcReset, nullptr, clump);
    Component<IDebuggee>::Get().CodeResetStage(dataSpace->Header());
    return running;
}

void CodeErrorStopMsg(DataSpace* dataSpace, int32_t node, MgErr error, Gexon* unit)
{
    if (!IsCompileBad(dataSpace->Header()))
        CallProc<int32_t>(dataSpace, kProcErrorStop, 0, node, error, unit);
}

// -- Values of panel elements

int32_t CodeSetDefaultsMsg(DataSpace* dataSpace, Bool32 toDefault)
{
    constexpr int32_t kAllElements = -1;
    DSCheckDataBlock(dataSpace->Header());
    if (IKQExecutionState* const state = DSExecutionState(dataSpace->Header()))
        state->SetDefaultVal(kAllElements, toDefault);
    return 0;
}

MgErr CodeSetAllDfltsMsg(DataSpace* dataSpace, Bool32 toDefault) { return CallGoodProc(dataSpace, kProcSetAllDefaults, toDefault); }

MgErr CodeDCODfltMsg(DataSpace* dataSpace, int32_t element, bool toDefault)
{
    return CallGoodProc(dataSpace, kProcDefault, element, Bool32(toDefault));
}

MgErr CodeDCOCopyToOpMsg(DataSpace* dataSpace, int32_t element, void* source)
{
    return CallGoodProc(dataSpace, kProcCopyToOp, element, source, int32_t(kTransferAlways), 0);
}

MgErr CodeDCOCopyFrOpMsg(DataSpace* dataSpace, int32_t element, void* destination, TransferMode mode)
{
    return CallGoodProc(dataSpace, kProcCopyFrOp, element, destination, mode);
}

int32_t CodeCompareMsg(DataSpace* dataSpace, void* a, void* b, void* argument)
{
    return IsCompileBad(dataSpace->Header()) ? 0 : CallProc<int32_t>(dataSpace, kProcCompare, 0, a, b, argument);
}

MgErr CallFPDCOCopyProc(DataSpace* dataSpace, int32_t element, void* source, void* destination)
{
    if (!dataSpace) {
        DBG_REPORT(kDWarnInternal, "NULL ds passed");
        return kArgErr;
    }
    DSHeader* const header = dataSpace->Header();
    if (IsCompileBad(header))
        return kMemErr;
    FPDCOInfoTableEntry* const entry = DSFPElement(header, element);
    return entry ? CopyDCOValue(header, entry, source, destination) : kArgErr;
}
