// The site's VISA library. It is loaded when somebody first needs it, and called through here only: a call may be inside
// while the engine stops.
//
// Results are statuses: below 0 errors, above 0 warnings of the library, or one of the engine's small MgErr codes. Any thread
// may call; gRefObjMutex is never held while the library runs.
#pragma once
#include "core/MgErr.h"
#include "core/threads/ThMutex.h"
#include "external/DeviceCalls.h"
#include "instruments/visa/VisaCalls.h"
#include "platform/Tasks.h"
#include <atomic>
#include <functional>
#include <type_traits>

using RegisterTypeCode = int32_t;  // kTCUInt8, kTCUInt16, kTCUInt32 or kTCUInt64

// What the VISA standard, or the instrument, has for that argument. The library gets it as it is.
using VisaValue16 = uint16_t;
using VisaValue32 = uint32_t;
using VisaSigned16 = int16_t;
using VisaObject = uint32_t;  // the library's number of a session, a list or an event
using VisaResult = int32_t;   // below 0 an error, above 0 a warning, or one of the engine's small codes

extern VisaCalls gVisaLib;                    // filled when the library is loaded
extern std::atomic<uint32_t> gDefaultRMSesn;  // the resource manager by which sessions are opened. 0: not open yet
extern std::atomic<uint32_t> gVISATagRMSesn;  // the one that finds names for controls
extern ThMutex gFindRsrcRights;               // for the mode in which the first one searches

// Brings both up. kVisaNoLibrary: they can't be had; the next call tries again.
int32_t VisaInitRM();
inline int32_t VisaNeedRM() { return gDefaultRMSesn.load(std::memory_order_acquire) ? int32_t(kNoErr) : VisaInitRM(); }
int32_t VisaInitTagRM();  // the same for the other one, with the library's own statuses

// Who may still call the library. While the engine stops, programs go on for a while, and would open anew what was closed.
enum VisaCallers : int32_t { kVisaServesAll, kVisaOnlyCloses, kVisaOnlyItsEnd };
void LetCallVisa(VisaCallers callers);

[[nodiscard]] MgErr StartVisaLibrary();  // only the locks
bool StopVisaLibrary();  // closes the managers. False: a call is still inside after a while, and the library stays

// Counts a call as long as it is inside.
class VisaCallScope {
public:
    explicit VisaCallScope(VisaCallers last);  // until then such calls are let in
    ~VisaCallScope();
    VisaCallScope(const VisaCallScope&) = delete;
    VisaCallScope& operator=(const VisaCallScope&) = delete;
    bool IsLetIn() const { return m_isLetIn; }

private:
    bool m_isLetIn;
    const DeviceCall m_call;
    const OutsideCall m_scope;
};

// For several calls in one scope.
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

// kResourceNotFoundErr: the library lacks the function. Those that answer nothing give kNoErr then, too.
inline bool HasVisaFailed(VisaResult status) { return status < 0 || status == kResourceNotFoundErr; }
template <class Result, class... Params, class... Args> int32_t CallVisa(Result (*VisaCalls::*function)(Params...), Args... args)
{
    return CallVisaUntil(kVisaServesAll, function, args...);
}

// Sessions, lists and events.
inline int32_t CloseVisaObject(VisaObject object) { return CallVisaUntil(kVisaOnlyCloses, &VisaCalls::viClose, object); }

// An instrument that has been unplugged may keep the library for seconds, and the main loop serves everybody: so other threads do what calls
// it and isn't done by a clump. Here only if there is no memory for that.
void CallVisaElsewhere(const std::function<void()>& work) noexcept;
bool AwaitVisaElsewhere();  // false: some of that is still under way, though the engine's end has waited long enough
