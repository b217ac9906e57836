// The VISA library that is installed at the site. It is loaded on first use. Only call it through these functions: they keep track of
// calls that are still inside the library when the engine stops.
//
// Results are below 0 for errors, and above 0 for warnings of the library or for one of the engine's small MgErr codes. Any thread may
// call these functions. Never hold gRefObjMutex while the library runs.
//
// The VISA standard or the instrument defines the values of modes, attributes, lines and commands. They are passed to the library
// unchanged.
#pragma once
#include "core/MgErr.h"
#include "core/threads/ThMutex.h"
#include "external/DeviceCalls.h"
#include "instruments/visa/VisaCalls.h"
#include "platform/Tasks.h"
#include <atomic>
#include <functional>
#include <type_traits>

extern VisaCalls gVisaLib;                    // filled when the library is loaded
extern std::atomic<uint32_t> gDefaultRMSesn;  // resource manager that opens sessions; 0: not open yet
extern std::atomic<uint32_t> gVISATagRMSesn;  // resource manager that finds names for controls
extern ThMutex gFindRsrcRights;               // held while gDefaultRMSesn searches in a special mode

// Loads the library and opens gDefaultRMSesn. Returns kVisaNoLibrary if that fails; the next call tries again. A missing library is
// reported if a program needs it. Lists of names do without it.
int32_t VisaInitRM(bool isNeeded = true);
inline int32_t VisaNeedRM(bool isNeeded = true) { return gDefaultRMSesn.load(std::memory_order_acquire) ? int32_t(kNoErr) : VisaInitRM(isNeeded); }
int32_t VisaInitTagRM();  // opens gVISATagRMSesn; returns the library's own status

// Which calls of the library are still allowed. While the manager is being stopped, searches and outside code may still use it, and could
// reopen what has just been closed.
enum VisaCallers : int32_t { kVisaServesAll, kVisaOnlyCloses, kVisaOnlyItsEnd };
void LetCallVisa(VisaCallers callers);

[[nodiscard]] MgErr StartVisaLibrary();  // only creates the locks
// Closes the resource managers. Returns false if a call is still inside the library after a while; the library then remains loaded.
bool StopVisaLibrary();

// Registers a call for as long as it is inside the library.
class VisaCallScope {
public:
    explicit VisaCallScope(VisaCallers last);  // `last`: the last stage of stopping that still allows the call
    ~VisaCallScope();
    VisaCallScope(const VisaCallScope&) = delete;
    VisaCallScope& operator=(const VisaCallScope&) = delete;
    bool IsLetIn() const { return m_isLetIn; }

private:
    bool m_isLetIn;
    const DeviceCall m_call;
    const OutsideCall m_scope;
};

// For several calls in one scope. Returns kVisaNoLibrary if the scope wasn't let in, and kResourceNotFoundErr if the library lacks the
// function.
template <class Result, class... Params, class... Args>
int32_t CallVisaInScope(const VisaCallScope& scope, Result (*VisaCalls::*function)(Params...), Args... args)
{
    if (!scope.IsLetIn())
        return kVisaNoLibrary;
    const auto call = gVisaLib.*function;
    if constexpr (std::is_void_v<Result>) {
        if (call)
            call(args...);
        return kNoErr;
    } else {
        return call ? call(args...) : int32_t(kResourceNotFoundErr);
    }
}

template <class Result, class... Params, class... Args>
int32_t CallVisaUntil(VisaCallers last, Result (*VisaCalls::*function)(Params...), Args... args)
{
    return CallVisaInScope(VisaCallScope(last), function, args...);
}

// Returns true also for kResourceNotFoundErr, which means that the library lacks the function. Functions without a result return kNoErr
// even then.
inline bool HasVisaFailed(int32_t status) { return status < 0 || status == kResourceNotFoundErr; }
template <class Result, class... Params, class... Args> int32_t CallVisa(Result (*VisaCalls::*function)(Params...), Args... args)
{
    return CallVisaUntil(kVisaServesAll, function, args...);
}

// Closes a session, a list or an event.
inline int32_t CloseVisaObject(uint32_t object) { return CallVisaUntil(kVisaOnlyCloses, &VisaCalls::viClose, object); }

// Runs `work`, which calls the library, on another thread. Use it for calls that no clump makes: an instrument that has been unplugged can
// block the library for seconds, which must not hold up the main loop. Only if there is no memory for that, it runs on the calling thread.
void CallVisaElsewhere(const std::function<void()>& work) noexcept;
// Call at the engine's end: waits for the work given to CallVisaElsewhere. Returns false if some of it takes too long.
bool AwaitVisaElsewhere();
