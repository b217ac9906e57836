// How the sessions of a refnum type are served by a library from outside: where the library is, which of its procedures does
// what, and how the type behaves. Class managers have such a record for all their classes, and classes one of their own.
#pragma once
#include "external/ExtCode.h"
#include "files/paths/PathRef.h"
#include "objects/sessions/SessionCleanup.h"
#include <array>
#include <atomic>
#include <string>

// How a library says that it wants to be called. It is only kept for it: on this target all are called alike.
using CallingConvention = int32_t;

using PropFunction = int32_t;  // 0 gets, 1 sets, 2 resets a property; 3 and 4 do several, here and through another library

// Finds and loads the library. Any thread may ask for it; the setters belong to whoever registers the type.
class OMRCPropsLibraryResolver {
public:
    OMRCPropsLibraryResolver() = default;
    OMRCPropsLibraryResolver(const OMRCPropsLibraryResolver&) = delete;
    OMRCPropsLibraryResolver& operator=(const OMRCPropsLibraryResolver&) = delete;
    virtual ~OMRCPropsLibraryResolver();  // unloads it

    // Loads it when needed; it stays this object's. kNotFoundErr: no name, or the loader's error, and then the next call
    // tries again.
    [[nodiscard]] virtual MgErr GetLibraryExtLib(ExtLib_t** library);
    [[nodiscard]] MgErr Load(ExtLib_t** library) const;  // once more: the caller unloads it
    virtual PathRef GetLibraryPathNameRef() const;   // folder and name; not a path when it can't be made
    virtual std::string GetLibraryPathName() const;  // the same as text
    virtual int32_t GetCallingConvention() const { return m_callingConvention; }  // all are called alike on this target

    const PathRef& GetLibraryPath() const { return m_libraryPath; }  // the folder
    const std::string& GetLibraryName() const { return m_libraryName; }  // "*" and the ending are the platform's
    void SetLibraryPath(OrNull<ConstPath> folder) { m_libraryPath = PathRef(folder); }
    void SetLibraryName(const std::string& nameOrNone) { m_libraryName = nameOrNone; }
    void SetCallingConvention(CallingConvention callingConvention) { m_callingConvention = callingConvention; }

private:
    MgErr LoadByName(ExtLib_t** library) const;

    std::atomic<ExtLib_t*> m_library = nullptr;
    PathRef m_libraryPath;
    std::string m_libraryName;
    int32_t m_callingConvention = 1;
};

// What a procedure of the library is for. Registrations hand over their names in this order.
enum ProcSelection : uint32_t {
    kProcCompareUserData, kProcWidenUserData, kProcGetUserDataError, kProcGetRightClickMenuItems, kProcHandleRightClickMenuItem,
    kProcOpen, kProcClose, kProcCloseProxy, kProcFlatten, kProcUnflatten, kProcDuplicate, kProcClassInfo, kProcEventFree,
    kProcOpenWithContext, kProcOpenWithContextProxy, kProcFlatten2, kProcOnLoad, kProcLoadKQVersionChange, kProcLeafClassForTag,
    kProcPropGet, kProcPropSet, kProcPropReset, kProcPropBatch, kProcPropBatchProxy,
    kProcHasEmbeddedDataType, kProcGetEmbeddedDataType, kProcSetEmbeddedDataType,
    kProcSelections
};
static_assert(kProcSelections == 27);
using OMRCProcNames = std::array<std::string, kProcSelections>;

void MergeProcNames(OMRCProcNames& names, const OMRCProcNames& defaults);  // fills in the empty ones
// Reported and answered with an empty text or the first name: there is no such procedure.
const std::string& ProcNameAt(const OMRCProcNames& names, ProcSelection selection);
std::string& ProcNameAt(OMRCProcNames& names, ProcSelection selection);
// Numbers of procedures in calls for properties (0 to 4), and in messages about sessions. Others are reported and give
// kProcPropGet and kProcCompareUserData.
ProcSelection ProcSelectionForPropFunction(PropFunction function);
// function: which procedure for sessions a library is asked for: 0 (kProcUnflatten) to 14 (kProcLeafClassForTag), but not 6 to 8.
ProcSelection ProcSelectionForFunction(int32_t function);

// One procedure of a library. Any thread may resolve it.
class OMRCHook {
public:
    const std::string& GetName() const { return m_name; }  // empty: the library has no such procedure
    void Set(OMRCPropsLibraryResolver* owner, const std::string& nameOrNone);

    // Null, and no error, when there is no such procedure. An error of the loader leaves null.
    [[nodiscard]] MgErr Resolve(void** address) const;
    template <class Proc> [[nodiscard]] MgErr Resolve(Proc** proc) const
    {
        void* address = nullptr;
        const MgErr err = Resolve(&address);
        *proc = reinterpret_cast<Proc*>(address);
        return err;
    }
    // Calls it, if there is one. *flagInOut becomes true when the procedure says so.
    [[nodiscard]] MgErr Call(OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d, OrNull<void*> e, OrNull<bool*> flagInOut) const;

private:
    OMRCPropsLibraryResolver* m_owner = nullptr;
    std::string m_name;
    mutable std::atomic<void*> m_address = nullptr;
};

// What a registration says beside the library and its procedures. Numbers without a meaning here are for the library.
struct OMRCPropValues {
    int32_t inheritanceMode = 0;         // a ClassMatch; kMatchParents: strict inheritance
    int32_t cleanupMode = 0;             // a SessionCleanupMode: what ends the sessions
    int32_t eventProcTakesArgument = 0;  // the procedure for events takes a third one
    int32_t caseSensitiveNames = 0;      // of the objects' names
    std::array<std::string, 5> texts;
    std::array<int32_t, 2> flags{};
    std::array<int32_t, 14> words{};
};

struct OMRCAuxRecord {
    std::array<std::string, 3> texts;
    PathRef path;
};

class OMRCProps : public OMRCPropsLibraryResolver {
public:
    void Init(const std::string& libraryNameOrNone, const PathRef& libraryFolderOrNone, const OMRCProcNames& procNames,
              CallingConvention callingConvention, const OMRCPropValues& values, OrNull<const OMRCAuxRecord*> auxRecord = nullptr);

    OMRCHook& Hook(ProcSelection selection) { return m_hooks[selection]; }
    const OMRCHook& Hook(ProcSelection selection) const { return m_hooks[selection]; }
    const OMRCHook& HookForPropFunction(PropFunction function) const { return m_hooks[ProcSelectionForPropFunction(function)]; }

    const OMRCPropValues& Values() const { return m_values; }
    int32_t GetInheritanceMode() const { return m_values.inheritanceMode; }
    int32_t GetCleanupMode() const { return m_values.cleanupMode; }
    void SetCleanupMode(SessionCleanupMode mode) { m_values.cleanupMode = mode; }

private:
    std::array<OMRCHook, kProcSelections> m_hooks;
    OMRCPropValues m_values;
    std::unique_ptr<const OMRCAuxRecord> m_auxRecord;
};

class OMRCGenTypeProps final : public OMRCProps {};  // of the types that libraries register

OMRCProcNames GetProcNames(const OMRCProps& props);

// As flattened refnum data names libraries: without the first "/". What has no text leaves *text as it was.
[[nodiscard]] MgErr PathToUnixNameString(ConstPath path, std::string* text);
