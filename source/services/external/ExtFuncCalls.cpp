#include "services/external/ExtFuncCalls.h"
#include "core/threads/ThThread.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/running/RunStage.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/Shared.h"
#include "external/ExtFuncName.h"
#include "external/ModuleEntries.h"
#include "external/OutsideCode.h"
#include "text/strings/StringUtils.h"
#include "units/KQReservation.h"
#include <exception>
#include <utility>

template <class Call> static int32_t CallFunction(Bool32 setRTEHandle, bool mayCatch, Call call)
{
    const int32_t token = setRTEHandle ? TlsSetRTEHandle() : 0;
    const int32_t result = CallOutside(call, mayCatch);
    if (setRTEHandle)
        TlsResetRTEHandle(token);
    return result;
}

int32_t ExtFuncWrapper(ExtFuncGlue glue, Bool32 setRTEHandle, Bool32 noCatch, DSHeader* header, int32_t clumpOffset)
{
    auto* const clump = DSDatum<QElement>(header, clumpOffset);
    EContext* const runner = clump->runner;
    const uint32_t stage = std::exchange(clump->stage, kStageInLibrary);
    if (runner)
        // A reset of all systems doesn't wait for a function outside the engine, which may take long.
        runner->inCode = kOutsideCode;
    int32_t result = kExternalExceptionErr;
    std::exception_ptr thrown;  // passed on to the caller of the program
    try {
        result = CallFunction(setRTEHandle, !noCatch, [=] { return CallLoaded(glue, header); });
    } catch (...) {
        thrown = std::current_exception();
    }
    (void)SetElementCleanup(clump, nullptr, nullptr);
    clump->stage = stage;
    if (runner)
        runner->inCode = runner->resetAware ? kInCodeAwareOfReset : kInCode;
    if (runner && runner->running != clump) {
        EnqESystemRunQ(runner->system, clump);
        return 1;
    }
    if (thrown)
        std::rethrow_exception(thrown);
    if (runner)
        // The clump may ask the library for its last error next, which many libraries keep for each thread.
        runner->hasCalled = true;
    return result;
}

static constinit Shared<const void*> gCallback = nullptr;  // the one that the main thread is in
static constinit Shared<uint32_t> gCallbacks = 0;          // how many there have been

namespace {

class CallbackMark {
public:
    explicit CallbackMark(const void* callback) : m_isOnMainThread(ThIsStartUpThread())
    {
        if (m_isOnMainThread)
            gCallbacks = gCallbacks + 1, m_outer = gCallback.Exchange(callback);
    }
    ~CallbackMark()
    {
        if (m_isOnMainThread)
            gCallback = m_outer;
    }
    CallbackMark(const CallbackMark&) = delete;
    CallbackMark& operator=(const CallbackMark&) = delete;

private:
    const bool m_isOnMainThread;
    const void* m_outer = nullptr;
};

}  // namespace

MainThreadsCallback GetMainThreadsCallback() { return {gCallbacks, gCallback}; }

MgErr ExtFuncCBWrapper(ExtFuncCallback callback, Bool32 setRTEHandle, void** argument)
{
    const CallbackMark mark(reinterpret_cast<const void*>(callback));
    const KQReservation::Aside aside;
    return CallFunction(setRTEHandle, true, [=] {
        callback(argument);
        return int32_t(kNoErr);
    });
}

// -- Libraries by path

static PathRef PlatformPath(OrNull<ConstPath> path)
{
    PathRef result(path);
    if (const std::string name = result.IsValid() && result.Depth() ? result.Name() : ""; !name.empty())
        result.replace(-1, ReplaceWildcard(name));
    return result;
}

static MgErr FindRoutine(const ExtFuncRecord& record, OrNull<LStrHandle> name, void** routine)
{
    *routine = nullptr;
    const std::string text = StdStringFromLStr(name);
    return text.empty() ? kNoErr : LoadExternalFunc(text.c_str(), &record.library, routine);
}

// Clears the record but for its setting, which belongs to the compiled code.
static void Clear(ExtFuncRecord* record)
{
    (void)PathRef::DisposePath(&record->path);
    const int32_t setRTEHandle = record->setRTEHandle;
    *record = {};
    record->setRTEHandle = setRTEHandle;
}

static MgErr RunCallback(ExtFuncRecord* record, ExtFuncCallbackKind kind)
{
    return ExtFuncCBWrapper(reinterpret_cast<ExtFuncCallback>(record->callbacks[kind]), record->setRTEHandle, &record->instanceData);
}

static MgErr Unload(ExtFuncRecord* record)
{
    MgErr err = kNoErr;
    if (record->callbacks[kExtFuncUnreserve])
        err = RunCallback(record, kExtFuncUnreserve);
    UnloadExternalLib(record->library);
    Clear(record);
    return err;
}

static MgErr Load(ExtFuncRecord* record, const DynLibCallDesc& names, const PathRef& path)
{
    MgErr err = OpenModuleAt(path, &record->library);
    err = err ? err : FindRoutine(*record, names.function, &record->function);
    for (int32_t i = 0; i < kExtFuncCallbacks && !err; i++)
        err = FindRoutine(*record, names.callbacks[i], &record->callbacks[i]);
    return err || !record->callbacks[kExtFuncReserve] ? err : RunCallback(record, kExtFuncReserve);
}

MgErr ExtFuncDynLibWrapper(OrNull<ConstPath> path, DSHeader* header, int32_t descriptorOffset)
{
    const DynLibCallDesc& names = *DSDatum<DynLibCallDesc>(header, descriptorOffset);
    auto* const record = DSDatum<ExtFuncRecord>(header, names.record);
    const PathRef wanted = PlatformPath(path);
    if (record->library && wanted.IsEqual(PlatformPath(record->path), kIgnoreCase))
        return kNoErr;
    const MgErr unloaded = record->library ? Unload(record) : kNoErr;
    if (!wanted.IsValid() || !wanted.Depth())
        return unloaded;
    MgErr err = Load(record, names, wanted);
    err = err ? err : PathRef(path).CopyToPath(&record->path);
    if (err) {
        UnloadExternalLib(record->library);
        Clear(record);
    }
    return err;
}
