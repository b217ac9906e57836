#include "app/events/UnhandledErrors.h"
#include "app/events/MainEvents.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/calls/CallChain.h"
#include "exec/calls/Callers.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ExecQ.h"
#include "files/resources/ResourceManager.h"
#include "headless/AppSwitches.h"
#include "server/calls/CallKQ.h"
#include "server/refs/TemporaryRef.h"
#include "services/errors/ErrorClusters.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include <deque>
#include <memory>

namespace {

// An error that no program has handled. Its clump waits until the error unit has ended or the program is
// stopped; whoever sets `clump` to null resumes the clump.
struct UnhandledError {
    UnhandledError(int32_t itsCode, QElement* itsClump) : clump(itsClump), code(itsCode) {}
    ~UnhandledError()
    {
        if (QElement* const waiting = clump.exchange(nullptr)) {
            (void)SetElementCleanup(waiting, nullptr, nullptr);
            EnQRunQ(waiting);
        }
        DSDisposeHandle(cluster.source);
        DSDisposeHandle(node);
        DSDisposeHandle(callers);
    }
    UnhandledError(const UnhandledError&) = delete;
    UnhandledError& operator=(const UnhandledError&) = delete;

    // Called during a reset. It only resumes the clump, since the error may already be deleted at the next
    // reset.
    static void LetGo(void* error)
    {
        if (QElement* const waiting = static_cast<UnhandledError*>(error)->clump.exchange(nullptr)) {
            (void)SetElementCleanup(waiting, nullptr, nullptr);
            EnQRunQ(waiting);
        }
    }

    std::atomic<QElement*> clump;
    int32_t code;
    LStrHandle node = nullptr, callers = nullptr;
    ErrorIOClust cluster{};
    uint32_t ref = 0;
    KQRefReservation reservation = kKQRefFree;  // reserves the unit that is called
    int32_t stopOutput = -1;
};

std::deque<std::unique_ptr<UnhandledError>> gErrors;  // the error unit is running for the first one

std::string FirstText(int32_t list)
{
    std::string text;
    return !list || RGetIndStringToStdString(gRsrcFiles[0], &text, list, 1) ? std::string() : text;
}

void Describe(UnhandledError* error, const DSHeader* header, OrNull<const ErrorIOClust*> cluster, int32_t nodeList)
{
    constexpr int32_t kNoSourceText = 3000;
    std::string chain;
    for (const DSHeader* calling = header; calling && calling->unit; calling = GetCallerDS(calling, nullptr))
        (chain += chain.empty() ? "" : "->") += ExecUnits().QualifiedName(calling->unit);
    const std::string node = FirstText(nodeList);
    OrThrow(SetLStrHandleText(&error->callers, chain.data(), int32_t(chain.size())));
    OrThrow(SetLStrHandleText(&error->node, node.data(), int32_t(node.size())));
    error->cluster.status = 1;
    error->cluster.code = error->code;
    if (cluster && LHStrLen(cluster->source))
        return OrThrow(SetLStrHandleText(&error->cluster.source, LHStrBuf(cluster->source), LHStrLen(cluster->source)));
    const std::string source = FirstText(kNoSourceText);
    OrThrow(SetLStrHandleText(&error->cluster.source, source.data(), int32_t(source.size())));
}

// Passes only the values for which the unit has terminals.
KQCallParams ParamsFor(UnhandledError* error, const TDRFunction& pane)
{
    const KQCallParam all[] = {
        {.isOutput = false, .name = "error code", .type = GetiL(), .data = &error->code},
        {.isOutput = false, .name = "instrName", .type = GetStringTD(), .data = &error->node},
        {.isOutput = false, .name = "callChain", .type = GetStringTD(), .data = &error->callers},
        {.isOutput = false, .name = "error in (no error)", .type = GetErrorIOCTD(), .data = &error->cluster},
    };
    KQCallParams params;
    int32_t terminal = -1;
    for (const KQCallParam& param : all)
        if (!MatchKQCallParam(param, pane, &terminal))
            params.push_back(param);
    if (!MatchKQCallParam({.isOutput = true, .name = "stop event propagated", .type = GetBoolTD()}, pane, &terminal))
        error->stopOutput = terminal;
    return params;
}

void HandleNextError();

void StopProgramOf(const UnhandledError& error)
{
    QElement* const clump = error.clump;
    DataSpace* const top = clump ? FindTopLevelDataSpace(clump->dataSpace->owner, false, nullptr) : nullptr;
    if (top)
        (void)ContextResetKQ(top, 0);
}

void ErrorHandlerHasEnded(ProxyCallerAsyncRef* call, void* userData)
{
    const auto* const error = static_cast<UnhandledError*>(userData);
    gErrorHandlerCall = nullptr;
    const bool stops = error->stopOutput >= 0 && call->Stage() == ProxyCallerAsyncRef::kKQRefDoneSuccessful &&
                       *static_cast<const uint8_t*>(call->pTab->Params()[error->stopOutput].value);
    (void)CleanupAfterCallInstrumentAsyncCore(error->ref, error->reservation);
    if (stops)
        StopProgramOf(*error);
    gErrors.pop_front();
    if (gErrors.empty())
        return;
    if (PostWork<HandleNextError>({}))
        gErrors.clear();
}

MgErr CallErrorHandler(UnhandledError* error)
{
    if (!gPathDefaultErrorHandlerKQ || !gEditorJQContext || !error->clump)
        return kNotFoundErr;
    TemporaryRef opened(gEditorJQContext->GetImportedHandle(), gPathDefaultErrorHandlerKQ);
    if (opened.Error())
        return opened.Error();
    Gexon* const unit = TargetKQ(opened.Ref());
    if (!unit || KQIsActive(unit))
        return kWrongStateErr;  // the unit might wait for the clump that called it
    const KQCallParams params = ParamsFor(error, TDRFunction(unit->GetCPTM()));
    const MgErr err = CallInstrumentAsync(gPathDefaultErrorHandlerKQ, ErrorHandlerHasEnded, error, &error->ref, &error->reservation, params);
    if (!err)
        gErrorHandlerCall = PxCallerDS(error->ref)->Header();
    return err;
}

void HandleNextError()
{
    while (!gErrors.empty()) {
        const MgErr err = CodeOf([] { return CallErrorHandler(gErrors.front().get()); });
        if (!err)
            return;
        DBG_REPORT(kDPrintf, "Error " << gErrors.front()->code << " wasn't passed to the unit that handles errors: error " << err);
        gErrors.pop_front();
    }
}

void HandleUnhandledError(const uint32_t args[8])
{
    auto* const clump = reinterpret_cast<QElement*>(uintptr_t(args[1]));
    const auto* const cluster = reinterpret_cast<const ErrorIOClust*>(uintptr_t(args[2]));
    std::unique_ptr<UnhandledError> error(new (std::nothrow) UnhandledError(int32_t(args[0]), clump));
    if (!error)
        return EnQRunQ(clump);
    const MgErr err = CodeOf([&] {
        Describe(error.get(), clump->dataSpace, cluster, int32_t(args[3]));
        OrThrow(SetElementCleanup(clump, UnhandledError::LetGo, error.get()));
        gErrors.push_back(std::move(error));
    });
    if (!err && gErrors.size() == 1)
        HandleNextError();
}

}  // namespace

MgErr StartUnhandledErrors()
{
    RegisterCodeHandler(kUnhandledErrorEvent, HandleUnhandledError);
    return kNoErr;
}

void StopUnhandledErrors()
{
    RegisterCodeHandler(kUnhandledErrorEvent, nullptr);
    gErrorHandlerCall = nullptr;
    gErrors.clear();
}
